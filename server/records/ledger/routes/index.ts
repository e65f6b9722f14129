import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { createFactRoutes, type FactRoutesLedger, type FactRoutesNeeds } from './factRoutes.ts'
import { createRecordRoutes, type RecordRoutesLedger, type RecordRoutesNeeds } from './recordRoutes.ts'

export type LedgerRoutesNeeds = FactRoutesNeeds & RecordRoutesNeeds

/** What the page sees of facts and records, and does with them. They stand behind the session check. */
export const createLedgerRoutes =
  (
    env: Environment,
    needs: LedgerRoutesNeeds,
    ledger: FactRoutesLedger & RecordRoutesLedger,
  ): FastifyPluginAsync =>
  async (app) => {
    await app.register(createFactRoutes(env, needs, ledger))
    await app.register(createRecordRoutes(env, needs, ledger))
  }
