import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { DatasetCatalogue } from '../catalogue/datasetCatalogue.ts'
import type { RecordHistory, RecordLookups } from '../reads/recordLookups.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import type { WriteGate } from '../writes/writeGate.ts'
import type { ConfirmationLinks } from './confirmationLinks.ts'

/** What everything here stands on: the records, and a way to read them where no answer may fail by it. */
export interface RecordsLayer
  extends DatasetCatalogue,
    WriteGate,
    ConfirmationLinks,
    RecordLookups,
    RecordHistory {
  records: RecordsDatabase
  quietly: Quietly
  log: Log
}

/** Runs a read on which no answer depends: where it fails, the answer says less, and the log says why. */
type Quietly = <Value, Fallback>(read: () => Value, fallback: Fallback) => Value | Fallback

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
