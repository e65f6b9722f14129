import { setImmediate } from 'node:timers/promises'
import { z } from 'zod'
import { type BuiltInTool, defineBuiltInTool, toolAnswer } from '../../../builtInTool.ts'
import { READ_ONLY } from '../../frame/declareTool.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsSession } from '../recordsSession.ts'
import { rejection } from '../rejections.ts'
import { findDataset, notRegistered } from './findDataset.ts'
import { resolveOutputFile, saveText } from './outputFile.ts'
import {
  AMONG_PAGES,
  buildPage,
  type FoundPage,
  IN_FILE,
  INLINE,
  type PageRoom,
  type ShownPage,
} from './recordPage.ts'
import { createShowRecord } from './recordView.ts'
import { findAll, findPage } from './wholeQuery.ts'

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

export function createQueryTool({ needs, actor }: RecordsSession): BuiltInTool {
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
      const path = outputFile === undefined ? null : await resolveOutputFile(outputFile, actor.workspacePath)
      const nameOf = await needs.ledger.createActorNameResolver()
      const showRecord = createShowRecord(needs, dataset, nameOf, fields)
      const show: ShowPage = (page, room) => buildPage(page, showRecord, room, fields)

      const found = findPage(datasets, { ...query, datasetId: dataset.id })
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
    ...{ ...first, returned: records, hasMore, nextOffset },
    ...(notice && !allPages && { notice }),
    savedTo: { ...file, records, ...shape },
  }
}
