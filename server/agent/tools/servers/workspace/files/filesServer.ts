/*
 * Offers an agent two tools over the files of its workspace: one tells a file's state, the other
 * previews or signs its current version. Both go through `withFile`, which checks the ledger's
 * switch, finds the file and only then lets the tool answer, turning whatever is thrown into an
 * error answer. The helpers are made once per run and so share its actor and its log. Each
 * declared tool is wrapped at the end, so that a call is logged with the outcome that `endOf`
 * reads from the answer.
 */
import { z } from 'zod'
import type { Log } from '../../../../../base/log.ts'
import type { Ledger } from '../../../../../records/ledger/index.ts'
import type { Versions } from '../../../../../records/versions/index.ts'
import type { Confirmations } from '../../../../permissions/index.ts'
import type { MakeTools } from '../../../../runs/index.ts'
import { type BuiltInTool, type ToolAnswer, toolAnswer } from '../../../builtInTool.ts'
import { type CallEnd, createToolCallLog, errorAnswer, READ_ONLY } from '../../frame/toolCallLog.ts'
import { createFinalizeFile, FINALIZE, type FinalizeFileNeeds } from './finalizeFile.ts'
import { createFindFile, type FindFileNeeds, type FoundFile } from './findFile.ts'

export type FilesServerNeeds = FindFileNeeds &
  FinalizeFileNeeds & {
    ledger: Pick<Ledger, 'isLedgerEnabled'>
    versions: Pick<Versions, 'describeFileForReceipt'>
    permissions: Pick<Confirmations, 'createConfirmationTool'>
  }

const SERVER = 'workspace-files'
/**
 * The general code for failures. `endOf` compares with it to decide what is worth logging.
 */
const ERROR = 'WORKSPACE_FILES_TOOL_ERROR'

const DISABLED_REASON =
  '组织台账已关闭（LEDGER_ENABLED=false），这里查不到文件的版本和定稿情况，也不能定稿。本次没有改动任何内容。'

const NOTE = '状态与责任方按 state / responsible 用人话说；指纹只在用户问起时说前 12 位；不要说内部编号。'

const fileFields = {
  path: z.string().optional().describe('The path of the file, relative to the workspace'),
  id: z.string().optional().describe('Instead of the path: the id that a cite or a receipt names'),
}

/** Lets an agent tell what is known of a file of its workspace, and have a person sign a version of it. */
export function createFilesServer(log: Log, needs: FilesServerNeeds): MakeTools {
  return (run) => {
    const calls = createToolCallLog(log, SERVER, run)
    const declare = needs.permissions.createConfirmationTool({ server: SERVER, actor: run.actor })
    const findFile = createFindFile(needs, run)
    const finalizeFile = createFinalizeFile(needs, run.actor)

    /** What both tools have in common: the switch of the ledger, the search for the file, and failures. */
    async function withFile(
      named: { path?: string | undefined; id?: string | undefined },
      answer: (found: FoundFile) => ToolAnswer | Promise<ToolAnswer>,
    ): Promise<ToolAnswer> {
      try {
        // This comes before the search because finding a file may also register it, which mustn't
        // happen while the ledger is off.
        if (!needs.ledger.isLedgerEnabled()) {
          return toolAnswer({ ok: true, data: { enabled: false, reason: DISABLED_REASON } })
        }
        const found = await findFile(named)
        if ('refusal' in found) {
          return toolAnswer({ ok: false, reason: 'unavailable', message: found.refusal })
        }
        // The `await` matters: without it a rejected answer would get past the `catch` below.
        return await answer(found)
      } catch (error) {
        return errorAnswer(error, ERROR)
      }
    }

    const tools = [
      declare(
        'describe_file',
        'Tell what is known of one file of the workspace: its current version, whether a version is final, who answers for it, and to whom it was sent.',
        fileFields,
        (input) =>
          withFile(input, async ({ file }) => {
            const receipt = await needs.versions.describeFileForReceipt(file)
            return toolAnswer({ ok: true, file: receipt, note: NOTE })
          }),
        { annotations: READ_ONLY },
      ),
      declare(
        FINALIZE,
        'Make the current version of a file the final one, when the user has said so. It first previews; only the user can sign. Later changes are a new draft.',
        { ...fileFields, note: z.string().optional().describe('What the user wants to be noted with it') },
        (input) => withFile(input, (found) => finalizeFile(found, input)),
        { annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true } },
      ),
    ]
    return tools.map(
      (tool): BuiltInTool =>
        calls.wrap(tool, {
          // Only whether something was given gets logged, never the path, the id or the note. An
          // empty string counts as not given, and null stands for absent.
          input: ({ path, id, note, dryRun }) => ({
            hasPath: !!path || null,
            hasId: !!id || null,
            hasNote: !!note || null,
            dryRun: dryRun ?? null,
          }),
          end: endOf,
        }),
    )
  }
}

/**
 * Sorts an answer into one of four outcomes. The order counts: a refusal has no `data`, so it has
 * to be caught before the switch is read from there.
 */
function endOf(payload: Record<string, unknown>, { isError }: ToolAnswer): CallEnd {
  if (isError) {
    const { code, message } = payload.error as { code: string; message: string }
    // A specific code such as `FILE_VERSION_UNAVAILABLE` says enough by itself. The general one
    // says nothing, so the message is logged in its place.
    return { outcome: 'error', error: code === ERROR ? message : code }
  }
  if (payload.ok === false) return { outcome: 'rejected' }
  // Only an explicit false means that the ledger is off. An answer without `data`, as
  // `describe_file` gives for a found file, counts as ok.
  const { enabled } = (payload.data ?? {}) as { enabled?: boolean }
  return { outcome: enabled === false ? 'disabled' : 'ok' }
}
