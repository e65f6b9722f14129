import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { CloudNeeds } from './index.ts'

/** Tells the connectors which tool servers the organisation of this installation publishes. Never fails. */
export function createPublishConnectors({ log }: Pick<Environment, 'log'>, needs: CloudNeeds) {
  return async function publishConnectors(): Promise<void> {
    try {
      const { kavroDb } = needs.identity
      const orgId = kavroDb.getBinding()?.org_id ?? null
      const stored = orgId ? kavroDb.getEntitlements(orgId)?.mcp_presets : '[]'
      const entries = parseJson(stored ?? '')
      // A list that the cloud left out says nothing.
      if (!Array.isArray(entries)) return
      await needs.connectors.syncConnectorAvailability({ orgId, entries: entries.filter(isJsonObject) })
    } catch (error) {
      log.warn('[KavroCloud] The published connectors could not be passed on:', messageOf(error))
    }
  }
}
