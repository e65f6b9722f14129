/*
 * Makes the two tools that write saved records: one for a single record, one for many at once,
 * given as rows or as a JSON file. Each checks the dataset, builds one request and hands
 * writeApproved an attempt, which runs dry for the preview and for real after approval. A file is
 * read anew on each call, so its hash goes into the plan and is compared before the write. The
 * schemas for a row and a dataset id are shared with the tools for proposals.
 */
import { createHash } from 'node:crypto'
import { readFile, realpath, stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { isJsonObject } from '../../../../../base/data/jsonValues.ts'
import { messageOf } from '../../../../../base/errors.ts'
import { isPathInside } from '../../../../../base/files/pathInside.ts'
import { masterDataRoot } from '../../../../../records/datasets/packages/masterDataRoot.ts'
import { parseRowsJson } from '../../../../../records/datasets/writes/parseRowsJson.ts'
import type { BuiltInTool } from '../../../builtInTool.ts'
import { mcpToolName } from '../../../registry/mcpToolName.ts'
import { rejection, writeRejection } from '../answering.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsSession } from '../recordsSession.ts'
import type { RecordWriting } from './recordWriting.ts'

/**
 * Accepts any fields with any values. Which of them are required is left to the dataset, so the
 * same schema also fits a proposal that is incomplete.
 */
export const row = z.record(z.string(), z.unknown())
export const datasetId = z.string().describe('Id as list_datasets returns it')

/**
 * An approved write can turn out to change nothing; the revision named is then the old one.
 */
const savedMessage = (revision: number, changed: boolean) =>
  changed
    ? `已写入，数据集修订号现在是 ${revision}。`
    : `内容与现有的完全一致，没有改动。数据集修订号仍是 ${revision}。`

/** What changes the contents of a dataset, and therefore waits for a person. */
export function createSaveTools(
  { paths, needs, actor }: RecordsSession,
  { declare, assertWritableDataset, writeActor, writeApproved }: RecordWriting,
): BuiltInTool[] {
  const { datasets, permissions } = needs
  // A function, so the folders are worked out only when a call names a file.
  const folders = () => [actor.workspacePath, masterDataRoot(paths, { userId: actor.userId })]

  return [
    declare(
      'save_record',
      'Save one record: creates it, or updates the one with the same business key. Previews first; a person approves.',
      { datasetId, payload: row.describe('The whole record, with its business key field') },
      async (input) => {
        const dataset = assertWritableDataset(input.datasetId)
        const request = { datasetId: dataset.id, payload: input.payload, ...writeActor() }
        return writeApproved({
          action: 'save_record',
          input,
          dataset,
          message: savedMessage,
          withRecord: true,
          attempt: (dryRun) => datasets.saveRecord({ ...request, dryRun }),
        })
      },
    ),
    declare(
      'import_records',
      'Save many records at once, all or none: give either rows or filePath. Previews first; a person approves.',
      {
        datasetId,
        rows: z.array(row).optional().describe('At most 2000; put more of them into a file'),
        filePath: z
          .string()
          .optional()
          .describe('Absolute path of a JSON file with an array of records, in the workspace or master data'),
        mode: z
          .enum(['upsert', 'replace'])
          .optional()
          .describe('upsert (default) keeps the other records; replace retires those that are not given'),
      },
      async (input) => {
        const dataset = assertWritableDataset(input.datasetId)
        const { filePath, mode } = input
        // True when both are missing or both are given: {} compares true with true, rows together
        // with filePath compares false with false. It comes before the file is read, so such a
        // call is refused whatever the path points to.
        if ((input.rows === undefined) === (filePath === undefined)) throw ambiguousRows()
        const file = filePath === undefined ? null : await readRowsFromFile(filePath, folders())
        // Rows from a file are marked unbounded: 2100 of them are taken from a file, while the
        // same 2100 given in the call are refused for exceeding 2000.
        const request = {
          datasetId: dataset.id,
          rows: file?.rows ?? input.rows,
          mode,
          sourceKind: 'import' as const,
          unbounded: file !== null,
          ...writeActor(),
        }
        // Only an import from a file has a target. Rows given in the call are part of the input,
        // which the approval covers already.
        return writeApproved({
          action: 'import_records',
          input,
          dataset,
          message: savedMessage,
          ...(file && { target: { fileSha256: file.sha256 } }),
          attempt(dryRun) {
            // Has to come before the import, since the path in the input stays the same when the
            // contents change. A dry run has no approved plan to compare with.
            if (file && !dryRun) assertApprovedFile(input, file.sha256)
            return datasets.importRecordsInTurns({ ...request, dryRun })
          },
        })
      },
    ),
  ]

  /** The card shows the path of a file. What was approved are the contents that it had then. */
  function assertApprovedFile(input: object, sha256: string): void {
    const toolName = mcpToolName(RECORDS_MCP_SERVER_NAME, 'import_records')
    const context = actor.confirmationContext
    // writeApproved asks for a real write only after takeApproval has accepted the call, hence the
    // plan is looked up among those being executed.
    const call = { input: { ...input }, toolName, context, states: ['executing'] }
    if (permissions.readConfirmationPlan(call).summary.fileSha256 !== sha256) throw permissions.planError()
  }
}

/**
 * Has a code of its own but borrows the wording of the rejection for missing rows.
 */
const ambiguousRows = () =>
  rejection('ROWS_SOURCE_AMBIGUOUS', writeRejection({ reason: 'rows_required' }).message)

/** Rows that stand in a file below one of the folders, with the hash by which the file is known again. */
async function readRowsFromFile(
  filePath: string,
  folders: readonly string[],
): Promise<{ rows: unknown[]; sha256: string }> {
  if (!isAbsolute(filePath)) throw rejection('FILE_PATH_INVALID', '只接受绝对路径。本次未导入。')
  // Resolves symbolic links first, so that a link in the workspace is judged by the place it leads
  // to.
  const path = await realpath(filePath).catch(() => null)
  if (path === null) throw notFound(filePath)
  // A folder that doesn't exist becomes null and is passed over. Otherwise a missing master data
  // folder would make the import fail even for a file in the workspace.
  const roots = await Promise.all(folders.map((folder) => realpath(folder).catch(() => null)))
  // The file has to lie below a root; the root itself is refused as out of scope.
  if (!roots.some((root) => root !== null && root !== path && isPathInside(root, path))) {
    throw rejection('FILE_OUT_OF_SCOPE', '文件不在当前场所目录或主数据目录内，拒绝读取。本次未导入。')
  }
  // Read once: the rows and the hash come from the same bytes, so a later change to the file can't
  // slip in between check and import.
  const contents = await readPlainFile(path)
  if (contents === null) throw notFound(filePath)
  return { rows: parseRows(contents.toString()), sha256: createHash('sha256').update(contents).digest('hex') }
}

/** Null for what can't be read, also for a pipe, which might never end. */
async function readPlainFile(path: string): Promise<Buffer | null> {
  try {
    // The await matters: without it a failed read would escape the catch below and not become
    // null.
    return (await stat(path)).isFile() ? await readFile(path) : null
  } catch {
    return null
  }
}

/**
 * Takes a bare array or an object with an array under "records"; {rows: [...]} is refused. The
 * elements aren't looked at here.
 */
function parseRows(text: string): unknown[] {
  const parsed = parse(text)
  const rows = isJsonObject(parsed) ? parsed.records : parsed
  if (Array.isArray(rows)) return rows
  throw rejection('FILE_SHAPE_INVALID', '文件里应当是一个对象数组（或 {records: [...]}）。本次未导入。')
}

function parse(text: string): unknown {
  try {
    // Some programs begin their files with a byte order mark.
    return parseRowsJson(text.replace(/^\uFEFF/, ''))
  } catch (error) {
    // Passes on the parser's own message, so that the agent can tell where the file is broken.
    throw rejection('FILE_UNREADABLE', `文件不是合法 JSON：${messageOf(error)}。本次未导入。`)
  }
}

const notFound = (filePath: string) => rejection('FILE_NOT_FOUND', `读不到文件 "${filePath}"。本次未导入。`)
