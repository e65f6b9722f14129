import {
  fitRecordsToBudget,
  QUERY_INLINE_HARD_CAP_BYTES,
} from '../../../../../records/datasets/reads/queryBudget.ts'
import type { RecordPage } from '../../../../../records/datasets/reads/queryRecords.ts'
import type { FoundRecord, RecordView } from './recordView.ts'

/** How much a page may weigh, and what its reader is told when that has ended it. */
export interface PageRoom {
  budgetBytes: number
  hardCapBytes: number
  /** Whether a record that is too large alone comes without its largest fields. */
  shrinkOversize: boolean
  readOn: string
}

const MAX_FILE_BYTES = 32 * 1024 * 1024

/** A page that the model reads. */
export const INLINE: PageRoom = {
  budgetBytes: QUERY_INLINE_HARD_CAP_BYTES,
  hardCapBytes: QUERY_INLINE_HARD_CAP_BYTES,
  shrinkOversize: true,
  readOn: '要整页完整记录给脚本用，传 outputFile 落盘。',
}

/** A page that a script reads. */
export const IN_FILE: PageRoom = {
  budgetBytes: MAX_FILE_BYTES,
  hardCapBytes: MAX_FILE_BYTES,
  shrinkOversize: false,
  readOn: '落盘也是按记录边界截的，从 nextOffset 接着落到下一个文件。',
}

/** One of several pages in a file. */
export const AMONG_PAGES: PageRoom = { ...IN_FILE, readOn: '它就在本文件的下一页。' }

const SHRUNK_NOTICE =
  '有记录太大，大字段没随本次回执返回（见该条 omittedFields）。要完整内容传 outputFile 落盘，或用 fields 只取需要的字段——不要当作这些字段为空。'

/** Records as they were found, before it is known how many of them have room. */
export type FoundPage = Omit<RecordPage, 'records' | 'ok' | 'atRevision'> & {
  atRevision: number | null
  records: readonly FoundRecord[]
}

/** Shows as many records of a page as there is room for, and says where the next page begins. */
export function buildPage(
  { datasetId, datasetRevision, atRevision, status, total, limit, offset, records: rawRecords }: FoundPage,
  showRecord: (record: FoundRecord) => RecordView,
  { readOn, ...budget }: PageRoom,
  fields: readonly string[] | undefined,
) {
  const envelope = {
    ...{ enabled: true, found: true, datasetId, datasetRevision, atRevision, status, total, limit, offset },
    ...(fields && { fields }),
  }
  const { records, stoppedByBudget, shrunk } = fitRecordsToBudget({
    ...{ envelope, rawRecords, mapRecord: showRecord },
    ...budget,
  })
  const returned = records.length
  const hasMore = offset + returned < total
  const nextOffset = hasMore ? offset + returned : null
  const notices = [
    stoppedByBudget &&
      `本页按体积上限只放了 ${returned} 条（共 ${total} 条）。下一页用 offset=${nextOffset}，不要按 limit 推算；${readOn}`,
    shrunk > 0 && SHRUNK_NOTICE,
  ].filter(Boolean)
  return {
    ...envelope,
    ...{ returned, hasMore, nextOffset },
    ...(notices.length > 0 && { notice: notices.join(' ') }),
    records,
  }
}

export type ShownPage = ReturnType<typeof buildPage>
