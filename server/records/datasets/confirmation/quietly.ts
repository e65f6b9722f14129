import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'

/** Runs a read on which no answer depends: where it fails, the answer says less, and the log says why. */
export type Quietly = <Value, Fallback>(read: () => Value, fallback: Fallback) => Value | Fallback

export const createQuietly =
  (log: Log): Quietly =>
  (read, fallback) => {
    try {
      return read()
    } catch (error) {
      log.warn('[RecordFactLink] 读取失败:', messageOf(error))
      return fallback
    }
  }
