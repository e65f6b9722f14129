/*
 * Serves the organisation's records: it mounts the dataset routes and adds the summaries of
 * references, the view of one record and its confirmation by a person. The error handler and the
 * hook that checks the switch are set first, and the nested dataset plugin works under both. Each
 * route here passes the bound organisation down, and the datasets layer decides what may be seen.
 */
import type { FastifyPluginAsync } from 'fastify'
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Environment } from '../../../base/environment.ts'
import type { DrawerConfirmation } from '../../datasets/confirmation/drawerConfirmation.ts'
import type { RecordReferences } from '../../datasets/confirmation/recordReferences.ts'
import type { RecordView } from '../../datasets/confirmation/recordView.ts'
import type { ActorNames } from '../actorNames.ts'
import type { BoundOrganisation } from '../boundOrganisation.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import { createDatasetRoutes, type DatasetRoutesNeeds } from './datasetRoutes.ts'
import { refusedFor } from './recordRefusals.ts'
import { answerRefusals, refusal, signerOf, splitList, tooMany } from './refusals.ts'

export interface RecordRoutesNeeds {
  /**
   * Includes the needs of the dataset routes, because the same object is handed on to
   * createDatasetRoutes.
   */
  datasets: DatasetRoutesNeeds['datasets'] &
    Pick<RecordReferences, 'resolveRecordRefSummaries'> &
    RecordView &
    DrawerConfirmation
}

export type RecordRoutesLedger = Pick<ActorNames, 'createActorNameResolver'> &
  Pick<BoundOrganisation, 'readOrgId'> &
  Pick<LedgerDatabase, 'isLedgerEnabled'>

interface OfRecord {
  Params: { datasetId: string; businessKey: string }
  Body: unknown
}

/**
 * Counted after splitList has dropped repeats, so 60 references of which 50 differ still pass.
 */
const MAX_REFS = 50

/** The organisation's records. The only thing that is written here is a person's confirmation of one. */
export function createRecordRoutes(
  env: Environment,
  needs: RecordRoutesNeeds,
  ledger: RecordRoutesLedger,
): FastifyPluginAsync {
  return async (app) => {
    answerRefusals(app, ROUTER, env.log)

    // An empty table must not look like one that is switched off.
    app.addHook('preHandler', async () => {
      // Throwing in preHandler ends the request before its handler runs. It is asked at each
      // request, so the answer follows the state of the ledger at that moment.
      if (!ledger.isLedgerEnabled()) throw refusedFor('ledger_disabled')
    })

    // Must stay below the hook: Fastify gives a nested plugin the hooks that its parent has when
    // it is registered, and one added later would not guard the dataset routes.
    await app.register(createDatasetRoutes(env, needs, ledger))

    app.get<{ Querystring: { refs?: string } }>(
      '/api/records/refs/summary',
      { config: { failure: 'ref summary failed' } },
      async ({ query }) => {
        const hrefs = splitList(query.refs)
        if (hrefs.length > MAX_REFS) throw tooMany('RECORDS_TOO_MANY_REFS', MAX_REFS, hrefs.length)
        const nameOf = await ledger.createActorNameResolver()
        const orgId = ledger.readOrgId()
        return { ok: true, ...needs.datasets.resolveRecordRefSummaries({ hrefs, orgId, nameOf }) }
      },
    )

    app.get<OfRecord>(
      '/api/records/datasets/:datasetId/records/:businessKey',
      { config: { failure: 'read record view failed' } },
      async ({ params }) => {
        const nameOf = await ledger.createActorNameResolver()
        const view = needs.datasets.buildRecordView({ ...params, orgId: ledger.readOrgId(), nameOf })
        if (view.ok) return view
        // "forbidden" carries its own code and message from the access check. The other reasons
        // are keys of the fixed refusals, which the type of refusedFor makes sure of.
        throw view.reason === 'forbidden' ? refusal(403, view.code, view.message) : refusedFor(view.reason)
      },
    )

    app.post<OfRecord>(
      '/api/records/datasets/:datasetId/records/:businessKey/confirm',
      { config: { failure: 'drawer confirm failed' } },
      async (request) => {
        // The signer is the trimmed name of the session. One that is blank gives null, and nothing
        // is confirmed without a name.
        const confirmedBy = signerOf(request)
        if (!confirmedBy) throw refusal(401, 'RECORDS_CONFIRMED_BY_REQUIRED', '拿不到登录身份，无法确认。')
        // The revision goes on unchecked, as undefined when the body is no object, so judging it
        // is up to the confirmation. The result is the answer as it stands.
        return needs.datasets.confirmRecordVersionFromDrawer({
          ...request.params,
          revision: isRecord(request.body) ? request.body.revision : undefined,
          orgId: ledger.readOrgId(),
          confirmedBy,
          userId: request.user.id,
        })
      },
    )
  }
}

const ROUTER = {
  tag: '[RecordsRoutes]',
  internal: { code: 'RECORDS_INTERNAL_ERROR', message: '业务记录层内部错误，请稍后重试或联系管理员。' },
}
