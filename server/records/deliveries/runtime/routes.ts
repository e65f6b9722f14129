/*
 * Takes in requests from scripts under one route prefix, two POSTs that hand over an output and a
 * GET that asks about an earlier request. A hook checks where each request comes from and what
 * capability it carries before Fastify parses a body. The POST handlers then acquire the
 * capability again, turn the body into a declaration with workspace paths, and hold the run open
 * until their work has settled. Project, workspace and run come from the capability, not from the
 * body. Receipts go back through one function that picks the fields a script gets to see.
 */
import { realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf } from '../../../base/errors.ts'
import { isFromThisMachine } from '../../../base/http/fromThisMachine.ts'
import { invalid } from '../declaration/texts.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import type { DeliveryEvents } from '../events.ts'
import { withDeliveryErrors } from '../httpErrors.ts'
import type { RunReads } from '../reads/runReads.ts'
import type { DeliveryReceipt } from '../requests/receipts.ts'
import type { Submission } from '../requests/submission.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import {
  type Capabilities,
  DELIVERY_CAPABILITY_HEADER,
  RUNTIME_DELIVERY_ROUTE,
  type ScriptIdentity,
} from './capabilities.ts'

interface Parts extends Capabilities, Submission, RunReads, DeliveryEvents {
  stores: Pick<DeliveryStores, 'existing'>
}

const ACCEPTED_FIELDS = ['source', 'title', 'summary', 'requestId', 'idempotencyKey']
const ACTOR = { type: 'script' }

/**
 * How scripts deliver what they have made. Their capability is the only thing that lets them in, and says for which
 * workspace and which run; pages and proxies are kept out.
 */
export function createRuntimeDeliveryRoutes({ log }: Environment, parts: Parts): FastifyPluginAsync {
  // A missing header becomes an empty string, which is refused as too short, like any other
  // malformed capability.
  const capabilityOf = (request: FastifyRequest) => request.headers[DELIVERY_CAPABILITY_HEADER] ?? ''

  /** Passes a refusal on, and counts it. */
  function admit<T>(check: () => T): T {
    try {
      return check()
    } catch (error) {
      // A request refused in the hook never reaches its handler, so it is counted once.
      parts.countDeliveryEvent('runtime_denied', { code: codeOf(error) ?? 'unknown' })
      throw error
    }
  }

  /** The run can't be finished while its script is still being served. */
  async function serve<T>(
    request: FastifyRequest,
    work: (identity: ScriptIdentity, body: ScriptRequest) => Promise<T>,
  ): Promise<T> {
    // Resolved anew, since the run can have ended or changed while the body was being read. Taking
    // release out keeps it from being spread into the submission with the identity.
    const { release, ...identity } = admit(() => parts.acquireDeliveryCapability(capabilityOf(request)))
    try {
      // The await matters: without it the finally block would release the run while the work is
      // still going on, and closeDeliveryRun would stop waiting too early.
      return await work(identity, await readBody(request.body, identity))
    } finally {
      release()
    }
  }

  function describe({ projectName }: ScriptIdentity, receipt: DeliveryReceipt) {
    // Absent values become null, so that the script finds these fields in every answer.
    const { requestId, status, deliveryId = null, revision = null, title = null, source = null } = receipt
    const described = { requestId, status, deliveryId, revision, title, source, error: receipt.error }
    if (receipt.memberPath) return { ...described, memberPath: receipt.memberPath }
    if (status !== 'published' || !deliveryId) return described
    const { entry = null, fileCount = null, totalBytes = null } = receipt
    // Looks with existing, which makes no database file. The cite is left out when the store, the
    // revision or its entry file reference is missing.
    const cite = parts.stores.existing(projectName)?.getRevision(deliveryId, revision)?.entryFileRef?.cite
    return { ...described, entry, fileCount, totalBytes, ...(cite && { cite }) }
  }

  return (app) =>
    withDeliveryErrors(
      app,
      {
        log,
        statuses: { [DELIVERY_ERROR_CODES.SCOPE_CONFLICT]: 409 },
        failure: {
          code: 'DELIVERY_RUNTIME_FAILED',
          message: '交付接口暂时不可用',
          logged: '[RuntimeDelivery] request failed',
        },
      },
      (routes) => {
        routes.addHook('onRequest', async (request) => {
          admit(() => {
            const { forwarded, origin } = request.headers
            if (!isFromThisMachine(request) || forwarded !== undefined || origin !== undefined) {
              const message = '交付接口只接受本机执行域的直连请求'
              throw new AppError('NOT_LOOPBACK', message, { statusCode: 403 })
            }
            // Only resolved here, not acquired: if the body then failed to parse, no handler would
            // run to release it.
            parts.resolveDeliveryCapability(capabilityOf(request))
          })
        })

        routes.post(`${RUNTIME_DELIVERY_ROUTE}/prepare`, (request) =>
          serve(request, async (identity, { requestId: _, ...output }) => {
            const receipt = parts.prepareDeliveryOutput({ ...identity, ...output, actor: ACTOR })
            return { ok: true, delivery: describe(identity, receipt) }
          }),
        )

        routes.post(`${RUNTIME_DELIVERY_ROUTE}/submit`, (request, reply) =>
          serve(request, async (identity, output) => {
            const receipt = await parts.submitDeliveryOutput({
              ...identity,
              ...output,
              actor: ACTOR,
              origin: 'script',
            })
            // With any other status the receipt is still sent, under 422, so the script can read
            // its error.
            const ok = ['published', 'pending', 'member_ref'].includes(receipt.status)
            reply.code(ok ? 200 : 422)
            return { ok, delivery: describe(identity, receipt) }
          }),
        )

        routes.get<{ Params: { requestId: string } }>(
          `${RUNTIME_DELIVERY_ROUTE}/requests/:requestId`,
          async (request) => {
            // A plain look without any await, so there is nothing for the end of the run to wait
            // for.
            const identity = parts.resolveDeliveryCapability(capabilityOf(request))
            const { projectName, runId } = identity
            const { requestId } = request.params
            // A request of another run in the same project gets the same answer as one that
            // doesn't exist.
            const isOwn = parts.stores.existing(projectName)?.getRequest(requestId)?.runId === runId
            const receipt = isOwn ? parts.getDeliveryRequestStatus(projectName, requestId) : null
            if (receipt) return { ok: true, delivery: describe(identity, receipt) }
            throw new DeliveryError(DELIVERY_ERROR_CODES.NOT_FOUND, '没有这个请求')
          },
        )
      },
    )
}

/**
 * The strings are a promise to the type checker only: title and summary may still hold whatever
 * JSON value the script sent.
 */
interface ScriptRequest {
  source: unknown
  title: string
  summary: string
  requestId: string | null
  idempotencyKey: string | null
}

async function readBody(body: unknown, { runId, workspacePath }: ScriptIdentity): Promise<ScriptRequest> {
  if (!isJsonObject(body)) throw invalid('请求体必须是对象', 'body')
  // A misspelt field is reported instead of being dropped silently, and a body that names its own
  // runId or projectName is refused.
  const unknown = Object.keys(body).filter((field) => !ACCEPTED_FIELDS.includes(field))
  if (unknown.length > 0) {
    throw invalid(`请求含不接受的字段：${unknown.join(', ')}`, 'body', { unknown })
  }
  const { source = null, title, summary, requestId, idempotencyKey } = body
  // Null and a missing key both mean no key, while an empty string fails the pattern and is
  // refused.
  const hasKey = idempotencyKey !== undefined && idempotencyKey !== null
  if (hasKey && !(typeof idempotencyKey === 'string' && /^[\w.:-]{1,128}$/.test(idempotencyKey))) {
    throw invalid('idempotencyKey 只能是 1–128 位字母、数字、._:-', 'idempotencyKey')
  }
  // Built field by field, so spreading it after the identity can't overwrite the run or the
  // workspace. In run r1 the key build becomes script:r1:build.
  return {
    source: await toWorkspaceSource(source, workspacePath),
    // Judged with the rest of the declaration.
    title: (title ?? '') as string,
    summary: (summary ?? '') as string,
    requestId: typeof requestId === 'string' && requestId !== '' ? requestId : null,
    // The same key in another run is another key.
    idempotencyKey: hasKey ? `script:${runId}:${idempotencyKey}` : null,
  }
}

/** Scripts mostly know where their files lie on the disk. */
async function toWorkspaceSource(source: unknown, workspacePath: string): Promise<unknown> {
  if (!isJsonObject(source)) return source
  if (source.kind === 'file') {
    return { kind: 'file', path: await toWorkspaceWay(source.path, workspacePath) }
  }
  if (source.kind !== 'directory') return source
  const root = await toWorkspaceWay(source.root, workspacePath)
  // Both known kinds are rebuilt, so extra fields of the source are lost; entry goes on
  // unconverted.
  return { kind: 'directory', root, ...(source.entry ? { entry: source.entry } : {}) }
}

async function toWorkspaceWay(value: unknown, workspacePath: string): Promise<unknown> {
  const path = typeof value === 'string' ? value.trim() : value
  // Only absolute paths are converted; a relative one goes on as it is, trimmed.
  if (typeof path !== 'string' || !isAbsolute(path)) return path
  const shown = resolve(workspacePath)
  // A workspace reached through a link has two names, and a script may use either. With /w linking
  // to /data/w, /data/w/out/a.png gives out/a.png in the first round; /w/out/a.png gives
  // ../../w/out/a.png there and out/a.png in the second.
  for (const folder of [await realpath(shown).catch(() => shown), shown]) {
    const way = relative(folder, path)
    // An empty result is the workspace folder itself, which is refused too. On Windows the way to
    // another drive is absolute.
    if (way && !way.startsWith('..') && !isAbsolute(way)) return way.split(sep).join('/')
  }
  throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_DENIED, '输出范围必须在当前工作空间内')
}
