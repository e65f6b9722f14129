import { setImmediate } from 'node:timers/promises'
import { QUERY_FILE_DEFAULT_LIMIT } from '../../../../../records/datasets/reads/queryBudget.ts'
import type { RecordQuery } from '../../../../../records/datasets/reads/queryRecords.ts'
import type { RecordsServerNeeds } from '../recordsSession.ts'
import { rejection } from '../rejections.ts'
import type { FoundPage } from './recordPage.ts'
import type { FoundRecord } from './recordView.ts'

type Reads = Pick<RecordsServerNeeds['datasets'], 'listActiveRecords' | 'queryRecords'>

export function findPage(datasets: Pick<Reads, 'queryRecords'>, query: RecordQuery): FoundPage {
  const page = datasets.queryRecords(query)
  if (!page.ok) throw notReadable(page.reason)
  return page
}

/** Everything that a query finds of which a page is known, as it stands at the revision of that page. */
export async function findAll(datasets: Reads, page: FoundPage): Promise<readonly FoundRecord[]> {
  const { datasetId, atRevision, status } = page
  if (atRevision !== null) {
    const found: FoundRecord[] = []
    for (const records of listPages(datasets, { datasetId, atRevision })) {
      found.push(...records)
      // What was is read as it was, however long it takes.
      await setImmediate()
    }
    return found
  }
  // The present is read in one go, since it may change at the next pause. A query would sort it anew for each page.
  const saved = status === 'candidate' ? [] : listSaved(datasets, datasetId)
  if (status === 'saved') return saved
  const candidates = [...listPages(datasets, { datasetId, status: 'candidate' })].flat()
  return [...saved, ...candidates].sort((one, other) => (one.businessKey < other.businessKey ? -1 : 1))
}

function* listPages(datasets: Reads, query: RecordQuery): Generator<readonly FoundRecord[]> {
  const limit = QUERY_FILE_DEFAULT_LIMIT
  for (let offset = 0, total = 1; offset < total; offset += limit) {
    const page = findPage(datasets, { ...query, offset, limit })
    total = page.total
    yield page.records
  }
}

function listSaved(datasets: Reads, datasetId: string): readonly FoundRecord[] {
  const listed = datasets.listActiveRecords(datasetId)
  if (!listed.ok) throw notReadable(listed.reason)
  return listed.records
}

const notReadable = (reason: string) =>
  rejection(reason.toUpperCase(), '这个数据集现在读不到。本次未查询，不能当作没有记录。')
