import { z } from 'zod'
import { AppError } from '../../../../../base/errors.ts'

const day = z.iso.date()
const moment = z.iso.datetime({ offset: true, local: true })

/**
 * A bound as the model gives it; null for none. A day is one of this machine's calendar and belongs to the window
 * whole. What can't be read is refused, since the window would be wider without it.
 */
export function readTimeBound(name: 'from' | 'to', value: string | undefined): Date | null {
  const text = value?.trim()
  if (!text) return null
  if (day.safeParse(text).success) {
    return new Date(`${text}T${name === 'from' ? '00:00:00.000' : '23:59:59.999'}`)
  }
  if (moment.safeParse(text).success) return new Date(text)
  throw new AppError(
    'LEDGER_TIME_WINDOW_INVALID',
    `时间窗参数 ${name} 解析失败（收到 "${value}"）。请传 ISO 8601（如 2026-08-31 或 2026-08-31T00:00:00Z）后重查——本次查询未执行，不能当作该时间段的结果。`,
    { statusCode: 400 },
  )
}
