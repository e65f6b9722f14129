/*
 * Answers the page's requests about the protection points of one workspace. Each route checks its
 * input first, then hands the work to the service, or for a rollback to the deliveries, and
 * spreads the result into the answer. After files were put back, the file cache is cleared and the
 * files are reconciled. Errors pass through `inPageWords`, which rewrites a few of them, and then
 * go on to the enclosing plugin.
 */
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { recordOf, stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import { isCommitId } from '../../base/git/safeRef.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import type { Deliveries } from '../../records/deliveries/index.ts'
import type { Catalogue } from '../catalogue/index.ts'
import type { Files } from '../files/index.ts'
import { projectNotFound, refUnavailable } from './errors.ts'
import { isUnknownRef } from './readTree.ts'
import type { WorkspaceSnapshotService } from './service.ts'

export interface SnapshotRoutesNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName'>
  files: Pick<Files, 'clearProjectFileCache' | 'reconcileFilesAfterRestore'>
  deliveries: Pick<Deliveries, 'undoRunWithDeliveries'>
}

/**
 * Query values stay `unknown` because a parameter given twice arrives as an array; the helpers at
 * the end of the file narrow them before use.
 */
interface OfProject {
  Params: { projectName: string }
  Querystring: Record<string, unknown>
}
interface OfSnapshot extends OfProject {
  Params: { projectName: string; ref: string }
}

const MAX_DIFF_FILES = 500

/** What the page does with a workspace's protection points. */
export function createSnapshotRoutes(
  env: Environment,
  needs: SnapshotRoutesNeeds,
  service: WorkspaceSnapshotService,
): FastifyPluginAsync {
  const routes: FastifyPluginAsync = async (app) => {
    // Throwing from an error handler passes the error to the one of the enclosing context. So this
    // one only chooses the words, and the answer is still formed outside.
    app.setErrorHandler((error, request) => {
      throw inPageWords(error, request)
    })

    app.get<OfProject>('/', async ({ params, query, user }) => {
      // An unreadable limit becomes undefined, and the service then uses its default. The user's
      // id lets the service add the words that this reader wrote to their own runs.
      const options = { limit: integerOf(query.limit), userId: String(user.id) }
      const snapshots = await service.listSnapshots(params.projectName, options)
      return { success: true, snapshots }
    })

    app.post<OfProject>('/', async (request) => {
      const { reason, allowEmpty } = recordOf(request.body)
      const result = await service.createSnapshot(request.params.projectName, {
        reason: stringOf(reason),
        allowEmpty: allowEmpty === true,
        actor: actorOf(request),
      })
      return { success: true, ...result }
    })

    app.get<OfProject>('/file-history', async ({ params, query, user }) => {
      const options = { limit: integerOf(query.limit), userId: String(user.id) }
      const history = await service.fileHistory(params.projectName, filePathOf(query), options)
      return { success: true, history }
    })

    app.get<OfSnapshot>('/:ref/diff', async ({ params, query }) => {
      const ref = refOf(params.ref)
      // A missing or empty base means a comparison with the workspace as it is now.
      const base = query.base ? refOf(query.base, 'base') : null
      const wanted = integerOf(query.maxFiles)
      // Keeps the number between 1 and 500: 0 becomes 1 and 9999 becomes 500. A missing one stays
      // undefined, which leaves the choice to the service.
      const maxFiles = wanted === undefined ? wanted : Math.min(Math.max(wanted, 1), MAX_DIFF_FILES)
      return { success: true, ...(await service.diffSnapshot(params.projectName, ref, { base, maxFiles })) }
    })

    app.get<OfSnapshot>('/:ref/file', async ({ params, query }) => {
      const ref = refOf(params.ref)
      return { success: true, ...(await service.fileAtRef(params.projectName, ref, filePathOf(query))) }
    })

    app.get<OfSnapshot>('/:ref/patch', async ({ params, query }) => {
      const ref = refOf(params.ref)
      const filePath = filePathOf(query)
      // Unlike for a diff, the base is required here. It is the older side and goes to the service
      // before `ref`.
      const base = refOf(query.base, 'base')
      return { success: true, ...(await service.filePatch(params.projectName, base, ref, filePath)) }
    })

    app.post<OfSnapshot>('/:ref/restore-file', async (request) => {
      const { projectName } = request.params
      const ref = refOf(request.params.ref)
      const filePath = filePathOf(recordOf(request.body))
      const cause = { actor: actorOf(request), origin: 'manual' }
      const result = await service.restoreFile(projectName, ref, filePath, cause)
      // Reached only when the restore has succeeded; an error above skips both calls.
      needs.files.clearProjectFileCache(projectName)
      needs.files.reconcileFilesAfterRestore(projectName, String(request.user.id), filePath)
      return { success: true, ...result }
    })

    app.post<OfSnapshot>('/:ref/rollback', async (request, reply) => {
      const { projectName } = request.params
      const targetRef = refOf(request.params.ref)
      const userId = String(request.user.id)
      // The folder found here is the one rolled back. An unknown workspace ends before the `try`,
      // so nothing is cleared or reconciled for it.
      const project = await needs.catalogue.findProjectByName(projectName, userId)
      if (!project) throw projectNotFound()
      try {
        const result = await needs.deliveries.undoRunWithDeliveries({
          projectName,
          workspacePath: project.fullPath,
          targetRef,
          actor: actorOf(request),
          userId,
          operationId: stringOf(recordOf(request.body).operationId) || null,
        })
        // A conflict is a result, not an exception: `{ conflict: true, reason: 'x' }` becomes a
        // 409 with `success: false` and `error: 'x'`, and keeps its own two fields because
        // `result` is spread last.
        const outcome = result.conflict ? { success: false, error: result.reason } : { success: true }
        return reply.code(result.conflict ? 409 : 200).send({ ...outcome, ...result })
      } finally {
        // Also after a failure: it may have come when the files were already rolled back.
        needs.files.clearProjectFileCache(projectName)
        needs.files.reconcileFilesAfterRestore(projectName, userId)
      }
    })
  }

  // Two levels are needed: the routes are registered as a nested plugin, so that their error
  // handler can throw to what `answerErrors` sets up on this one.
  return async (app) => {
    answerErrors(app, 'plain', env.log)
    await app.register(routes, { prefix: '/api/projects/:projectName/snapshots' })
  }
}

/**
 * Returns the error to throw instead, or the same one when it has no special words for it. The
 * original goes along as the cause for a busy lock.
 */
function inPageWords(error: unknown, { params, query }: FastifyRequest): unknown {
  const code = codeOf(error)
  if (code === 'SNAPSHOT_LOCK_TIMEOUT') {
    return new AppError(code, 'Snapshot busy, please retry', { statusCode: 423, cause: error })
  }
  if (code === 'INVALID_PATH') return badRequest('Invalid file path')
  // A damaged repository complains of others, which were never in any list.
  const asked = [(params as { ref?: string }).ref, (query as { base?: string }).base]
  // The check for an empty `ref` matters: every message includes the empty string, so a blank base
  // would match them all.
  return isUnknownRef(error) && asked.some((ref) => ref && isAbout(error, ref))
    ? refUnavailable('This protection point no longer exists. Choose another one from the list.', error)
    : error
}

/** A message that names nothing is only ever given about what was asked for. */
function isAbout(error: unknown, ref: string): boolean {
  const message = messageOf(error)
  return message.includes(ref) || !/[0-9a-f]{40}/.test(message)
}

function badRequest(message: string): AppError {
  return new AppError('BAD_REQUEST', message, { statusCode: 400 })
}

/**
 * Lets only commit ids through, short or full. `name` just fills the message, as in 'Invalid base
 * ref'.
 */
function refOf(value: unknown, name = 'snapshot'): string {
  if (isCommitId(value)) return value
  throw badRequest(`Invalid ${name} ref`)
}

/**
 * Serves query and body alike. It checks only for a non-empty string; a path such as '../x' passes
 * here and is refused later with INVALID_PATH.
 */
function filePathOf({ filePath }: Record<string, unknown>): string {
  if (typeof filePath === 'string' && filePath !== '') return filePath
  throw badRequest('filePath is required')
}

/**
 * Reads leading digits as `parseInt` does: '12abc' gives 12, '-3' gives -3, and a missing value
 * gives undefined. Limiting the range is left to whoever uses the number.
 */
function integerOf(value: unknown): number | undefined {
  const number = Number.parseInt(String(value), 10)
  return Number.isNaN(number) ? undefined : number
}

function actorOf({ user }: FastifyRequest): string {
  return user.username || 'system'
}
