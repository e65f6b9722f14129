/*
 * Serves the list of a workspace's deliverables, the undoing of a run, and the mark on a run's
 * summary. An undo checks the commit id, finds the workspace, makes sure the run is not somebody
 * else's, and only then hands over to the deliveries, which report back through a callback that
 * marks the summary. Whatever comes of it, the file cache is cleared and the files are reconciled.
 * The mark can also be set by itself, which touches no files.
 */
import { isAbsolute, resolve } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { isCommitId } from '../../base/git/safeRef.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { isOfAnotherUser } from '../../base/installation/multiUserMode.ts'
import type { Deliveries } from '../../records/deliveries/index.ts'
import type { Catalogue } from '../catalogue/index.ts'
import type { Files } from '../files/index.ts'
import { isUnknownRef } from '../snapshots/readTree.ts'
import { refusal } from './errors.ts'
import type { RunChangeSummaries } from './runChangeSummaries.ts'
import type { SessionMetadataStore } from './sessionMetadata.ts'

export interface RunRoutesNeeds {
  catalogue: Pick<Catalogue, 'getProjectByName'>
  files: Pick<Files, 'clearProjectFileCache' | 'reconcileFilesAfterRestore'>
  deliveries: Pick<Deliveries, 'undoRunWithDeliveries' | 'aggregateProjectDeliverables'>
}

interface OfRun {
  Params: { projectName: string; sessionId: string; runId: string }
}

/** What runs have produced in a workspace, and taking a run back. */
export function createRunRoutes(
  env: Environment,
  needs: RunRoutesNeeds,
  sessions: RunChangeSummaries & Pick<SessionMetadataStore, 'loadSessionMetadata'>,
): FastifyPluginAsync {
  // Looks through the summaries of everybody for this run in this session. Whether a different
  // owner counts as another user also depends on the installation's variables.
  async function isRunOfAnother({ projectName, sessionId, runId }: OfRun['Params'], userId: string) {
    const cards = await sessions.listRunChangeSummaries(projectName)
    return cards.some(
      ({ userId: owner, summary }) =>
        summary.runId === runId &&
        summary.sessionId === sessionId &&
        isOfAnotherUser(env.variables, owner, userId),
    )
  }

  return async (app) => {
    answerErrors(app, 'plain', env.log)

    app.get<{ Params: { projectName: string }; Querystring: { limit?: unknown } }>(
      '/api/projects/:projectName/deliverables',
      async (request) => {
        const { projectName } = request.params
        const userId = String(request.user.id)
        const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
        const metadata = await sessions.loadSessionMetadata(projectName, userId, 'runChangeSummaries')
        const { stats, ...found } = await needs.deliveries.aggregateProjectDeliverables(metadata, {
          limit: request.query.limit,
          // Paths come from stored summaries, so each has to pass the check on leaving the
          // workspace before it is looked up on disk.
          resolvePath: (path) => resolveDeliverable(fullPath, path),
          exists: pathExists,
        })
        // The counts of what was left out go to the log only; the answer holds the rest of the
        // result.
        if (stats.missing || stats.outOfRoot || stats.capped) {
          env.log.info(`Some deliverables of ${projectName} are not listed:`, stats)
        }
        return { success: true, ...found }
      },
    )

    app.post<OfRun>(
      '/api/projects/:projectName/sessions/:sessionId/runs/:runId/undo',
      async (request, reply) => {
        // A body that is no object gives an empty text, which the next line refuses like any other
        // text that is no commit id.
        const targetRef = isJsonObject(request.body) ? textOf(request.body.preRef) : ''
        if (!isCommitId(targetRef)) throw refusal('INVALID_SNAPSHOT_REF')
        const { projectName, sessionId, runId } = request.params
        const userId = String(request.user.id)
        const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
        const summaries = await sessions.getSessionRunChangeSummaries(projectName, sessionId, userId)
        // Each undo after a reverted one is an operation of its own.
        const present = summaries.find((summary) => summary.runId === runId)
        // A run without any summary may still be undone, as generation 0. It is refused only when
        // the summary is missing here and found with another user, and then in the same words as
        // one that doesn't exist.
        if (!present && (await isRunOfAnother(request.params, userId))) {
          throw refusal('RUN_CHANGE_SUMMARY_NOT_FOUND')
        }
        // With two reverted undos in the history this is 2, which tells the new undo apart from
        // the earlier ones of the same run.
        const undoGeneration = present?.undoHistory?.length ?? 0
        // What another undo has taken back lies in its backup, and in no later one.
        const kept = present?.undone ? present.backupRef : null

        // Stays null when the undo ends without calling markSummaryUndone, as it can in a
        // conflict.
        let runChangeSummary: object | null = null
        try {
          const result = await needs.deliveries.undoRunWithDeliveries({
            projectName,
            workspacePath: fullPath,
            sessionId,
            runId,
            targetRef,
            actor: request.user.username || 'system',
            userId,
            undoGeneration,
            // The earlier backup is put behind the spread so that it replaces the new one: if a
            // run was undone with b1 and is undone again with b2, its summary keeps b1.
            markSummaryUndone: async (mark) => {
              runChangeSummary = await sessions.markSessionRunChangeSummaryUndone(
                projectName,
                sessionId,
                runId,
                { ...mark, ...(kept && { backupRef: kept }) },
                userId,
              )
            },
          })
          // A conflict is a result and not an error: it is answered with 409 and still carries the
          // details and the summary, if one was marked.
          if (!result.conflict) return { success: true, ...result, runChangeSummary }
          reply.code(409)
          return { success: false, error: result.reason, ...result, runChangeSummary }
        } catch (error) {
          // A repository that has grown too large begins anew, and cards are older than it.
          if (isUnknownRef(error)) throw refusal('SNAPSHOT_REF_UNAVAILABLE', error)
          // Only the lock's timeout is translated into a refusal; other errors go on unchanged to
          // the handler set up by answerErrors.
          throw codeOf(error) === 'SNAPSHOT_LOCK_TIMEOUT' ? refusal('SNAPSHOT_LOCK_TIMEOUT', error) : error
        } finally {
          // Also after a failure: it may have come when the files were already rolled back.
          needs.files.clearProjectFileCache(projectName)
          needs.files.reconcileFilesAfterRestore(projectName, userId)
        }
      },
    )

    app.patch<OfRun>(
      '/api/projects/:projectName/sessions/:sessionId/run-change-summaries/:runId',
      async (request) => {
        const { projectName, sessionId, runId } = request.params
        // Without a usable body the mark is empty, which sets the run as undone; { undone: false }
        // takes that back.
        const runChangeSummary = await sessions.markSessionRunChangeSummaryUndone(
          projectName,
          sessionId,
          runId,
          isJsonObject(request.body) ? request.body : {},
          String(request.user.id),
        )
        // Null means that this user's session has no such run.
        if (runChangeSummary) return { success: true, runChangeSummary }
        throw refusal('RUN_CHANGE_SUMMARY_NOT_FOUND')
      },
    )
  }
}

/** Where a recorded path lies; a path that leaves the workspace fails and is left out of the list. */
function resolveDeliverable(workspacePath: string, path: string): string {
  // Only relative paths are trimmed and have their backslashes turned: 'out\a.xlsx' becomes
  // out/a.xlsx in the workspace. An absolute path is merely normalised.
  const file = isAbsolute(path) ? resolve(path) : resolve(workspacePath, path.trim().replaceAll('\\', '/'))
  // Resolving comes first, so '../x' is judged by where it ends up. The workspace folder itself,
  // from '.' or an empty path, is refused as well.
  if (file !== resolve(workspacePath) && isPathInside(workspacePath, file)) return file
  throw refusal('INVALID_PATH')
}
