import type { AttentionRow, CompanionStore, ItemRow } from '../store/index.ts'
import type { PromiseReading, Promises } from './promises.ts'

/** An item as far as its owner's present state depends on it. */
export type NowItem = ItemRow &
  Pick<
    AttentionRow,
    'away_at' | 'registered_at' | 'revision' | 'seen_revision' | 'voice_line' | 'voice_revision'
  > & {
    promise: PromiseReading | null
  }

export interface NowInputs {
  /** The open ones, what closed lately and still needs a look, and of what was simply done the last two. */
  items: NowItem[]
  /** How many were simply done, and are unseen: a duty that runs each minute has thousands. */
  handedBack: number
  /** They are still getting to know the assistant. */
  firstWeek: boolean
  /** They have never given anything away, nor said anything on a device. */
  neverHandedOff: boolean
  /** What they have had noted down and not read on the workbench. */
  notes: number
}

const WEEK_MS = 7 * 24 * 60 * 60_000

const OF_OWNER = `
  FROM tp_items AS item JOIN tp_attention USING (item_id) WHERE owner_user_id = @ownerUserId
`
const UNSEEN = 'closed_at >= @weekAgo AND (seen_revision IS NULL OR seen_revision < revision)'
/** It came to a good end, and there is something to look at. */
const DONE = `attention = 'none' AND outcome = 'done' AND page ->> '$.mode' <> 'none'`

export function loadNowInputs(
  { prepare }: Pick<CompanionStore, 'prepare'>,
  { readPromise }: Pick<Promises, 'readPromise'>,
  ownerUserId: string,
  nowMs: number,
): NowInputs {
  const weekAgo = new Date(nowMs - WEEK_MS).toISOString()
  const isTrue = (sql: string) => prepare(`SELECT 1 WHERE ${sql}`).get({ ownerUserId, weekAgo }) !== undefined
  const select = (condition: string) =>
    prepare<Omit<NowItem, 'promise'>>(`
      SELECT item.*, away_at, registered_at, revision, seen_revision, voice_line, voice_revision
      ${OF_OWNER} AND ${condition}
    `).all({ ownerUserId, weekAgo })
  const rows = [
    ...select('closed_at IS NULL'),
    ...select(`${UNSEEN} AND (attention = 'needed' OR away_at IS NOT NULL)`),
    ...select(`${UNSEEN} AND ${DONE} AND away_at IS NULL ORDER BY closed_at DESC LIMIT 2`),
  ]
  return {
    items: rows.map((row) => ({ ...row, promise: row.kind === 'work' ? readPromise(row) : null })),
    handedBack: prepare<{ count: number }>(
      `SELECT count(*) AS count ${OF_OWNER} AND ${UNSEEN} AND ${DONE}`,
    ).get({ ownerUserId, weekAgo })!.count,
    firstWeek: !isTrue(`EXISTS (
      SELECT 1 FROM tp_items JOIN tp_attention USING (item_id)
      WHERE owner_user_id = @ownerUserId AND registered_at < @weekAgo)`),
    neverHandedOff: !isTrue(`
      EXISTS (SELECT 1 FROM tp_items WHERE owner_user_id = @ownerUserId AND kind = 'work')
      OR EXISTS (SELECT 1 FROM tp_inbound WHERE owner_user_id = @ownerUserId)`),
    notes: prepare<{ count: number }>(
      'SELECT count(*) AS count FROM tp_notes WHERE owner_user_id = ? AND delivered_at IS NULL',
    ).get(ownerUserId)!.count,
  }
}
