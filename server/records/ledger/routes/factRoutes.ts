/*
 * Serves the page's view of single facts and the two things a person can do to one: correct it or
 * void it. The GET routes gather a fact with its chain, references, audit, record and workspace
 * name; the POST routes check the body and the signer, then hand the write to the ledger. Handlers
 * throw refusals, which the error handler set at the start of the plugin turns into answers. Who
 * signs comes from the session, never from the body.
 */
import { randomUUID } from 'node:crypto'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { UserId } from '../../../base/installation/userId.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Datasets } from '../../datasets/index.ts'
import { withSignerName } from '../actorNames.ts'
import { buildFactCite } from '../cites.ts'
import type { Ledger } from '../index.ts'
import { LEDGER_CONSTANTS } from '../vocabulary.ts'
import { answerRefusals, refusal, signerOf, splitList, tooMany } from './refusals.ts'

export interface FactRoutesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  datasets: Pick<Datasets, 'buildFactRecordBlock' | 'buildFactRecordBlocks'>
}

type Parts = Pick<
  Ledger,
  | 'createActorNameResolver'
  | 'listLedgerAudit'
  | 'getFactType'
  | 'correctFact'
  | 'voidFact'
  | 'getFact'
  | 'summarizeFacts'
  | 'getFactChain'
  | 'listFactReferences'
>

interface OfFact {
  Params: { id: string }
  Querystring: { ids?: string }
  Body: unknown
}

/**
 * The same number caps both the references and the fact's own audit entries.
 */
const LISTED_ENTRIES = 20
const LISTED_CORRECTIONS = 5

/** One fact with all that belongs to it, and what a person can do about it. */
export function createFactRoutes(
  { log }: Environment,
  needs: FactRoutesNeeds,
  ledger: Parts,
): FastifyPluginAsync {
  // The name is an extra to the fact detail. A catalogue that fails is logged and gives null, so
  // the fact can still be read.
  async function findWorkspaceName(workspaceId: string | null, userId: UserId): Promise<string | null> {
    if (!workspaceId) return null
    try {
      const workspaces = await needs.catalogue.listProjectsMetadata(userId)
      // A stored workspace id may match a project's name or its id. The name is tried over the
      // whole list first, so a project of that name wins over another one with that id.
      const workspace =
        workspaces.find(({ name }) => name === workspaceId) ?? workspaces.find(({ id }) => id === workspaceId)
      return workspace?.displayName ?? null
    } catch (error) {
      log.warn('[LedgerRoutes] workspace name not readable:', messageOf(error))
      return null
    }
  }

  /** With the entry of the fact's own correction, which is filed under the fact that took its place. */
  function listAudit(factId: string, successorId: string | undefined) {
    // Own entries come first and the successor's are appended without sorting again, so the list
    // isn't strictly by time. It holds at most 20 + 5 = 25 entries.
    const own = ledger.listLedgerAudit({ factId, limit: LISTED_ENTRIES })
    if (!successorId) return own
    const limit = LISTED_CORRECTIONS
    return [...own, ...ledger.listLedgerAudit({ factId: successorId, action: 'correct', limit })]
  }

  return async (app) => {
    // This comes before the routes, whose handlers rely on it for their thrown refusals. In
    // Fastify it holds for this plugin's scope, not for sibling plugins.
    answerRefusals(app, ROUTER, log)

    app.get<OfFact>(
      '/api/ledger/facts/:id/summary',
      { config: { failure: 'summary failed' } },
      async ({ params, query }) => {
        // The id in the path joins those of the query, and splitList drops repeats before the
        // count. With a most of 50, a path id and 50 different others make 51 and are refused,
        // while 49 others plus the path id again pass.
        const ids = splitList(`${query.ids ?? ''},${params.id}`)
        const most = LEDGER_CONSTANTS.MAX_SUMMARY_IDS
        if (ids.length > most) throw tooMany('LEDGER_TOO_MANY_IDS', most, ids.length)
        const found = ledger.summarizeFacts(ids)
        const records = needs.datasets.buildFactRecordBlocks(ids)
        const nameOf = await ledger.createActorNameResolver()
        const facts = found.map((fact) => {
          // A fact without a record block gets no `record` member at all, rather than one that is
          // undefined.
          const record = records.get(fact.id)
          return { ...withSignerName(fact, nameOf), ...(record && { record }) }
        })
        // Unknown ids don't fail the batch. They come back in `missing`, in the order asked: for
        // a, b, c with only b found, that is a, c.
        const known = new Set(found.map(({ id }) => id))
        return { ok: true, facts, missing: ids.filter((id) => !known.has(id)) }
      },
    )

    app.get<OfFact>(
      '/api/ledger/facts/:id',
      { config: { failure: 'fact detail failed' } },
      async ({ params, user }) => {
        // Unlike the summary, the detail is about one fact, so an unknown id is a 404.
        const fact = ledger.getFact(params.id)
        if (!fact) {
          const message = `账目 ${params.id} 不存在，或不在本容器的明细账里。`
          throw refusal(404, 'LEDGER_FACT_NOT_FOUND', message)
        }
        // The chain is fetched before the answer is built because listAudit needs the first entry
        // of supersededBy. A fact that nobody corrected has none, and then its own entries are the
        // whole audit.
        const chain = ledger.getFactChain(fact.id)
        return {
          ok: true,
          fact: withSignerName(fact, await ledger.createActorNameResolver()),
          factType: ledger.getFactType(fact.factType),
          chain,
          references: ledger.listFactReferences(fact.id, { limit: LISTED_ENTRIES }),
          audit: listAudit(fact.id, chain.supersededBy[0]?.id),
          workspaceDisplayName: await findWorkspaceName(fact.workspaceId, user.id),
          record: needs.datasets.buildFactRecordBlock(fact.id),
          integrity: { enabled: false, reason: 'hash-chain-not-enabled' },
        }
      },
    )

    app.post<OfFact>(
      '/api/ledger/facts/:id/correct',
      { config: { failure: 'correct failed' } },
      async (request) => {
        // Reason, payload and signer are checked in this order, all before the ledger is touched,
        // so a refused request writes nothing.
        const reason = readReason(request.body)
        const payload = readPayload(request.body)
        const confirmedBy = signerOf(request)
        if (!confirmedBy) {
          throw refusal(401, 'LEDGER_CONFIRMED_BY_REQUIRED', '拿不到鉴权主体，无法盖章。')
        }
        const corrected = ledger.correctFact({
          factId: request.params.id,
          payload,
          reason,
          actorKind: 'human',
          confirmedBy,
          ...actOf(request),
        })
        // An answer that isn't ok means that the ledger is switched off. It must become an error
        // here, or the page would take the correction for done.
        if (!corrected.ok) throw refusal(503, 'LEDGER_DISABLED', '组织台账通道已关闭，更正未执行。')
        const { id, supersededId, fact } = corrected
        return { ok: true, id, supersededId, ...buildFactCite(fact) }
      },
    )

    app.post<OfFact>(
      '/api/ledger/facts/:id/void',
      { config: { failure: 'void failed' } },
      async (request) => {
        // The same checks as for a correction, without a payload: voiding changes no content.
        const reason = readReason(request.body)
        const voidedBy = signerOf(request)
        if (!voidedBy) throw refusal(401, 'LEDGER_CONFIRMED_BY_REQUIRED', '拿不到鉴权主体，无法作废。')
        const voided = ledger.voidFact({ factId: request.params.id, voidedBy, reason, ...actOf(request) })
        if (!voided.ok) throw refusal(503, 'LEDGER_DISABLED', '组织台账通道已关闭，作废未执行。')
        // alreadyVoided is passed on, so that the page can tell a repeated request from the one
        // that did the voiding.
        return { ok: true, id: voided.id, status: 'voided', alreadyVoided: voided.alreadyVoided }
      },
    )
  }
}

/**
 * Declared below its use, which works because the plugin body runs after the module has been
 * evaluated.
 */
const ROUTER = {
  tag: '[LedgerRoutes]',
  internal: { code: 'LEDGER_INTERNAL_ERROR', message: '组织台账内部错误，请稍后重试或联系管理员。' },
}

/** The credential of what a person does here, and who it was by the session. */
const actOf = ({ user }: FastifyRequest) => ({
  confirmationRef: `ledger-ui:${randomUUID()}`,
  auditContext: { channel: 'ui', sessionActor: { userId: user.id } },
})

function readReason(body: unknown): string {
  // A body that isn't an object, a reason that isn't text and one of mere blanks all end as '' and
  // are refused alike. " typo " is kept as "typo".
  const reason = isRecord(body) && typeof body.reason === 'string' ? body.reason.trim() : ''
  if (reason) return reason
  throw refusal(
    400,
    'LEDGER_REASON_REQUIRED',
    '理由必填：更正与作废都会进审计流水，一句话写清为什么改（如"金额录错，以发票原件为准"）。',
  )
}

function readPayload(body: unknown): object {
  const payload = isRecord(body) ? body.payload : null
  // Tested against null and undefined, not for truthiness: 0, false or "" count as given and fall
  // through to LEDGER_PAYLOAD_INVALID, so the person learns that the form is wrong and not that
  // the payload is absent.
  if (payload === null || payload === undefined) {
    throw refusal(
      400,
      'LEDGER_PAYLOAD_REQUIRED',
      '更正必须给新的 payload（内容）。自然键错了不走更正——作废旧账，让来源重新记。',
    )
  }
  if (isJsonObject(payload)) return payload
  throw refusal(400, 'LEDGER_PAYLOAD_INVALID', 'payload 必须是键值对象（不是数组或标量）。')
}
