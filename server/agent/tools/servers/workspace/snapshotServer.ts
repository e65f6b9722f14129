/*
 * Gives an agent tools to save, list, compare and restore the states of its workspace. Each
 * handler finds the project of the run, checks the ids if it takes any, calls the snapshot service
 * and shapes the result into a tool answer. Restoring takes two calls: one without an approval
 * only gets a preview, and a later one that carries the approval does the work. At the end all
 * tools are wrapped, so that their calls are logged.
 */
import { z } from 'zod'
import { AppError } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { WorkspaceSnapshotService } from '../../../../workspaces/snapshots/index.ts'
import type { Confirmations } from '../../../permissions/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { type BuiltInTool, toolAnswer } from '../../builtInTool.ts'
import { createToolCallLog, READ_ONLY } from '../frame/toolCallLog.ts'

export interface SnapshotServerNeeds {
  snapshots: Pick<
    WorkspaceSnapshotService,
    'createSnapshot' | 'listSnapshots' | 'diffSnapshot' | 'rollbackSnapshot'
  >
  permissions: Pick<Confirmations, 'createConfirmationTool' | 'createTakeApproval' | 'previewAnswer'>
}

const SERVER = 'snapshot'
const RESTORE = 'restore_protection_point'
/**
 * The default for a comparison and the fixed limit of the preview; it bounds the files listed, not
 * totalFiles.
 */
const MAX_FILES = 100
const LOGGED_REASON_LENGTH = 60

/**
 * The schema lets any string through; assertPointId checks the form in the handlers, with an error
 * that names the wrong argument.
 */
const ref = z.string().describe('The id of a protection point, as the other tools answer it')

/** Lets an agent make its workspace safe before a risky step, and go back when the user says so. */
export function createSnapshotServer(log: Log, needs: SnapshotServerNeeds): MakeTools {
  return (run) => {
    const { actor } = run
    const calls = createToolCallLog(log, SERVER, run)
    const takeApproval = needs.permissions.createTakeApproval(SERVER, actor)
    const declare = needs.permissions.createConfirmationTool({ server: SERVER, actor })

    // Asked at the call and not when the server is made, so a run without a project still has its
    // server and only the calls fail. An empty name counts as none.
    function requireProject(): string {
      if (actor.projectName) return actor.projectName
      throw new AppError(
        'WORKSPACE_REQUIRED',
        'Snapshot tools require a workspace-bound session (missing projectName).',
      )
    }

    // Goes with each point and each restoring, so that the list can tell who was behind it. With
    // || an empty name also falls through to the user id, and an empty id to agent.
    const cause = () => ({
      actor: actor.employeeName || actor.userId || 'agent',
      sessionId: actor.conversationId,
      origin: 'agent',
    })

    const tools = [
      declare(
        'create_protection_point',
        'Save the current state of all files of the workspace as a protection point. Do this before you change, move or delete many files, or anything that would be hard to put right by hand.',
        { reason: z.string().describe('What is about to happen, in a few words that the user understands') },
        async ({ reason }) => {
          const result = await needs.snapshots.createSnapshot(requireProject(), { ...cause(), reason })
          return toolAnswer({
            ok: true,
            data: result.committed
              ? { created: true, protectionPointId: result.commitId }
              : { created: false, reason: result.reason, headCommit: result.headCommit },
          })
        },
        { annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true } },
      ),
      declare(
        'list_protection_points',
        'List the protection points of the workspace, newest first, with who made each and why.',
        { limit: z.number().int().min(1).max(200).optional().describe('50 unless given') },
        async ({ limit }) => {
          const userId = actor.userId ?? undefined
          const snapshots = await needs.snapshots.listSnapshots(requireProject(), { limit, userId })
          return toolAnswer({ ok: true, data: { snapshots } })
        },
        { annotations: READ_ONLY },
      ),
      declare(
        'diff_protection_point',
        'Tell which files have changed since a protection point, without their contents.',
        {
          ref,
          base: z.string().optional().describe('Compares with this protection point instead of the present'),
          maxFiles: z.number().int().min(1).max(1000).optional().describe(`${MAX_FILES} unless given`),
        },
        async ({ ref, base, maxFiles = MAX_FILES }) => {
          const projectName = requireProject()
          assertPointId(ref, 'ref')
          if (base !== undefined) assertPointId(base, 'base')
          const data = await needs.snapshots.diffSnapshot(projectName, ref, { base, maxFiles })
          return toolAnswer({ ok: true, data: { ...data } })
        },
        { annotations: READ_ONLY },
      ),
      declare(
        RESTORE,
        'Put all files of the workspace back to their state at a protection point. It first previews what would change; it only happens after the user has agreed. The present state is saved before.',
        { ref, reason: z.string().optional() },
        async (input) => {
          // input is kept whole for takeApproval, since what a confirmation carries, such as the
          // token, is not among the fields named here. The default reason only serves the
          // rollback.
          const { ref, reason = 'agent restore' } = input
          const projectName = requireProject()
          assertPointId(ref, 'ref')
          // Without an approval no file is touched: the handler compares, answers a preview and
          // ends here. The comparison comes before previewAnswer, so a ref that the service
          // refuses fails before there is a plan to agree to.
          if (!takeApproval(RESTORE, input)) {
            const affected = await needs.snapshots.diffSnapshot(projectName, ref, { maxFiles: MAX_FILES })
            return needs.permissions.previewAnswer({
              action: RESTORE,
              restored: false,
              ref,
              affected,
              userFacingNotes: [
                `恢复会把整个工作空间回到该保护点(影响 ${affected.totalFiles} 个文件)。恢复前会自动保存当前状态,恢复后可以随时反悔。`,
              ],
            })
          }
          const result = await needs.snapshots.rollbackSnapshot(projectName, ref, { ...cause(), reason })
          const { rolledBack, commitId = null, backupRef, warnings, partial, remainingPaths } = result
          return toolAnswer({
            ok: true,
            executed: rolledBack,
            data: {
              restored: rolledBack,
              protectionPointId: commitId,
              backupRef,
              warnings,
              // Otherwise the user would be told that everything is back.
              ...(partial && { partial, remainingPaths }),
            },
          })
        },
        { annotations: { readOnlyHint: false, destructiveHint: true, idempotentHint: false } },
      ),
    ]
    return tools.map(
      (tool): BuiltInTool =>
        calls.wrap(tool, {
          // reason is free text, so its type is checked and it is cut: of 200 characters 60 reach
          // the log. The other fields are logged as they came, or as null.
          input: ({ reason, ref = null, base = null, limit = null, dryRun = null }) => ({
            reason: typeof reason === 'string' ? reason.slice(0, LOGGED_REASON_LENGTH) : null,
            ref,
            base,
            limit,
            dryRun,
          }),
          // dryRun follows the stage of the answer, so a call that asked for the real thing but
          // got a preview is logged as a dry run.
          end: ({ stage, data }) => ({
            resultSize: countOf(data),
            ...(stage === 'preview' && { dryRun: true as const }),
          }),
        }),
    )
  }
}

/** Anything else may mean something to git: a branch, an option, an expression. */
function assertPointId(value: string, label: string): void {
  // Anchored at both ends and lower case only: abc1234 passes, abc123 is one short, and ABCDEF1 is
  // refused.
  if (/^[0-9a-f]{7,40}$/.test(value)) return
  throw new AppError('INVALID_REF', `Invalid ${label}: expected a protection point id (7-40 hex chars)`)
}

/**
 * Looks for the number that fits the answer: a list of 3 points gives 3, a comparison its
 * totalFiles, a preview the totalFiles within affected, a point just saved 1. Where nothing had
 * changed to be saved there is no id, so it is null. A totalFiles of 0 stays 0, as only the type
 * is tested.
 */
function countOf(data: unknown): number | null {
  const { snapshots, totalFiles, affected, protectionPointId } = (data ?? {}) as Record<string, unknown>
  if (Array.isArray(snapshots)) return snapshots.length
  const changed = totalFiles ?? (affected as { totalFiles?: unknown } | undefined)?.totalFiles
  if (typeof changed === 'number') return changed
  return protectionPointId ? 1 : null
}
