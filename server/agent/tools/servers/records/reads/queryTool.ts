import { createHash } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { z } from 'zod'
import { writeFileAtomic } from '../../../../../base/files/atomicFile.ts'
import { isPathInside, resolveLinks } from '../../../../../base/files/pathInside.ts'
import type {
  Dataset,
  DatasetRecord,
  Payload,
  RecordPage,
  RecordQuery,
  SnapshotRecord,
} from '../../../../../records/datasets/index.ts'
import {
  fitRecordsToBudget,
  QUERY_FILE_DEFAULT_LIMIT,
  QUERY_INLINE_HARD_CAP_BYTES,
} from '../../../../../records/datasets/reads/queryBudget.ts'
import { buildRecordCite } from '../../../../../records/ledger/cites.ts'
import type { NameOf } from '../../../../../records/ledger/index.ts'
import { type BuiltInTool, defineBuiltInTool, toolAnswer } from '../../../builtInTool.ts'
import { READ_ONLY } from '../../frame/toolCallLog.ts'
import { rejection } from '../answering.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsServerNeeds, type RecordsSession } from '../recordsSession.ts'
import { findDataset, notRegistered } from './catalogueTools.ts'

const INPUT = {
  datasetId: z.string().describe('Id as list_datasets returns it'),
  fields: z.array(z.string()).optional().describe('Only these payload fields'),
  status: z.string().optional().describe('saved (default), candidate (proposed, not accepted yet) or all'),
  atRevision: z.number().optional().describe('Read the dataset as it was at this revision'),
  limit: z.number().optional().describe('At most 200, which is the default'),
  offset: z.number().optional().describe('Take it from nextOffset of the page before'),
  outputFile: z
    .string()
    .optional()
    .describe('Absolute path of a .json file in the workspace that gets the complete records for a script'),
  allPages: z.boolean().optional().describe('With outputFile: write every page, as an array'),
}

type ShowPage = (page: FoundPage, room: PageRoom) => ShownPage

export function createQueryTool({ needs, actor, sessionId }: RecordsSession): BuiltInTool {
  const { datasets } = needs
  return defineBuiltInTool(RECORDS_MCP_SERVER_NAME, {
    name: 'query_records',
    description:
      'Read the records of a dataset, ordered by business key. Large pages end early: continue at nextOffset. Use outputFile when a script needs complete records.',
    inputSchema: INPUT,
    annotations: READ_ONLY,
    async handler({ datasetId: givenId, fields: asked, outputFile, allPages, ...query }) {
      const dataset = findDataset(needs, givenId)
      if (!dataset) return notRegistered(givenId)
      const access = datasets.checkDatasetAccess({ dataset, orgId: needs.ledger.readOrgId() })
      if (!access.ok) throw rejection('DATASET_FOREIGN', `${access.message}本次未查询。`)

      const fields = asked && asked.length > 0 ? asked : undefined
      const path =
        outputFile === undefined ? null : await resolveOutputFile(needs, outputFile, actor.workspacePath)
      const nameOf = await needs.ledger.createActorNameResolver()
      const showRecord = createShowRecord(needs, dataset, nameOf, fields)
      const show: ShowPage = (page, room) => buildPage(page, showRecord, room, fields)

      const found = findPage(datasets, { ...query, datasetId: dataset.id })
      needs.progress.telemetry.recordDatasetRead({
        conversationId: sessionId(),
        datasetId: dataset.id,
        revision: found.datasetRevision,
      })
      if (path === null) return toolAnswer({ ok: true, data: show(found, INLINE) }, { compact: true })
      const pages = allPages ? await showAll(found, show) : [show(found, IN_FILE)]
      const receipts = pages.map((data) => JSON.stringify({ ok: true, data }))
      const saved = await saveText(path, allPages ? `[${receipts.join(',\n')}]\n` : `${receipts[0]}\n`)
      return toolAnswer({ ok: true, data: summaryOf(pages, { path: outputFile, ...saved }, allPages) })
    },
  })

  async function showAll(first: FoundPage, show: ShowPage): Promise<ShownPage[]> {
    const all = await findAll(datasets, first)
    const pages: ShownPage[] = []
    for (let offset: number | null = first.offset; offset !== null; ) {
      const page = show({ ...first, offset, records: all.slice(offset, offset + first.limit) }, AMONG_PAGES)
      pages.push(page)
      offset = page.nextOffset
      await setImmediate()
    }
    return pages
  }
}

/** What the model has to know of a file: not the records, which would be as long as the file. */
function summaryOf(pages: readonly ShownPage[], file: object, allPages = false) {
  const { records: _, fields: __, notice, ...first } = pages[0]!
  const records = pages.reduce((sum, { returned }) => sum + returned, 0)
  const { hasMore, nextOffset } = pages.at(-1)!
  const shape = allPages ? { shape: 'array_of_receipts', pages: pages.length } : { shape: 'receipt' }
  return {
    ...first,
    returned: records,
    hasMore,
    nextOffset,
    ...(notice && !allPages && { notice }),
    savedTo: { ...file, records, ...shape },
  }
}

/** Where a file that the model names really lies, when it may be written there. Makes nothing. */
async function resolveOutputFile(
  needs: RecordsServerNeeds,
  outputFile: string,
  workspacePath: string,
): Promise<string> {
  const named = resolve(outputFile)
  const standing = await lstat(named).catch(() => null)
  if (!isAbsolute(outputFile) || !named.endsWith('.json') || (standing && !standing.isFile())) {
    throw rejection(
      'OUTPUT_PATH_INVALID',
      'outputFile 必须是以 .json 结尾的绝对路径，也不能是已有的链接或文件夹。本次未落盘。',
    )
  }
  const workspace = await resolveLinks(workspacePath)
  const path = join(await resolveLinks(dirname(named)), basename(named))
  // What the agent's own tools may not write, this one may not either.
  const write = { toolName: 'Write', input: { file_path: named }, workingDir: workspacePath }
  if (!isPathInside(workspace, path) || needs.permissions.enforceLocalToolUse(write).decision === 'deny') {
    throw rejection(
      'OUTPUT_OUT_OF_SCOPE',
      'outputFile 必须在当前场所目录之内，并且不在 .sorvane、.system、.claude、.git 这些受保护目录里。本次未落盘。',
    )
  }
  return path
}

/** Writes the text, and answers by what its reader recognises it. */
async function saveText(path: string, text: string): Promise<{ bytes: number; sha256: string }> {
  const contents = Buffer.from(text)
  await writeFileAtomic(path, contents)
  return { bytes: contents.length, sha256: createHash('sha256').update(contents).digest('hex') }
}

type Reads = Pick<RecordsServerNeeds['datasets'], 'listActiveRecords' | 'queryRecords'>

function findPage(datasets: Pick<Reads, 'queryRecords'>, query: RecordQuery): FoundPage {
  const page = datasets.queryRecords(query)
  if (!page.ok) throw notReadable(page.reason)
  return page
}

/** Everything that a query finds of which a page is known, as it stands at the revision of that page. */
async function findAll(datasets: Reads, page: FoundPage): Promise<readonly FoundRecord[]> {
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

/** How much a page may weigh, and what its reader is told when that has ended it. */
interface PageRoom {
  budgetBytes: number
  hardCapBytes: number
  /** Whether a record that is too large alone comes without its largest fields. */
  shrinkOversize: boolean
  readOn: string
}

const MAX_FILE_BYTES = 32 * 1024 * 1024

/** A page that the model reads. */
const INLINE: PageRoom = {
  budgetBytes: QUERY_INLINE_HARD_CAP_BYTES,
  hardCapBytes: QUERY_INLINE_HARD_CAP_BYTES,
  shrinkOversize: true,
  readOn: '要整页完整记录给脚本用，传 outputFile 落盘。',
}

/** A page that a script reads. */
const IN_FILE: PageRoom = {
  budgetBytes: MAX_FILE_BYTES,
  hardCapBytes: MAX_FILE_BYTES,
  shrinkOversize: false,
  readOn: '落盘也是按记录边界截的，从 nextOffset 接着落到下一个文件。',
}

/** One of several pages in a file. */
const AMONG_PAGES: PageRoom = { ...IN_FILE, readOn: '它就在本文件的下一页。' }

const SHRUNK_NOTICE =
  '有记录太大，大字段没随本次回执返回（见该条 omittedFields）。要完整内容传 outputFile 落盘，或用 fields 只取需要的字段——不要当作这些字段为空。'

/** Records as they were found, before it is known how many of them have room. */
type FoundPage = Omit<RecordPage, 'records' | 'ok' | 'atRevision'> & {
  atRevision: number | null
  records: readonly FoundRecord[]
}

/** Shows as many records of a page as there is room for, and says where the next page begins. */
function buildPage(
  { datasetId, datasetRevision, atRevision, status, total, limit, offset, records: rawRecords }: FoundPage,
  showRecord: (record: FoundRecord) => RecordView,
  { readOn, ...budget }: PageRoom,
  fields: readonly string[] | undefined,
) {
  const envelope = {
    enabled: true,
    found: true,
    datasetId,
    datasetRevision,
    atRevision,
    status,
    total,
    limit,
    offset,
    ...(fields && { fields }),
  }
  const { records, stoppedByBudget, shrunk } = fitRecordsToBudget({
    envelope,
    rawRecords,
    mapRecord: showRecord,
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
    returned,
    hasMore,
    nextOffset,
    ...(notices.length > 0 && { notice: notices.join(' ') }),
    records,
  }
}

type ShownPage = ReturnType<typeof buildPage>

type FoundRecord = DatasetRecord | SnapshotRecord

/** A record as the model gets it: its content, how to cite it, and whether it counts. */
interface RecordView {
  businessKey: string
  payload: Payload
  revision: number
  updatedAt: string
  cite?: string | null
  citeHref?: string | null
  [standing: string]: unknown
}

/** How the records of a query are shown. Only `fields` of their payloads, when it is given. */
function createShowRecord(
  { datasets }: Pick<RecordsServerNeeds, 'datasets'>,
  dataset: Dataset,
  nameOf: NameOf,
  fields: readonly string[] | undefined,
): (record: FoundRecord) => RecordView {
  const wanted = fields && new Set(fields)
  return (record) => {
    const { businessKey, payload, revision, updatedAt } = record
    const entries = Object.entries(payload)
    const view = {
      businessKey,
      payload: wanted ? Object.fromEntries(entries.filter(([field]) => wanted.has(field))) : payload,
      revision,
      updatedAt,
    }
    // Who answers for a record, and whether it is confirmed, is known of its present version only.
    if (!('fingerprint' in record)) return { ...view, ...buildRecordCite(record) }
    const { cite, citeHref, state, responsible, inUserWords, confirmation } =
      datasets.describeRecordForReceipt(record, dataset, { nameOf })
    return {
      ...view,
      ...(cite && { cite, citeHref }),
      fingerprint: record.fingerprint,
      ...(state && { state, responsible, inUserWords }),
      ...(confirmation && { confirmation }),
    }
  }
}
