/*
 * Offers the activation tools only while the run reports available connectors. The snapshot source
 * reads the connector state of the run, not the snapshot, and its evidence becomes the projected
 * field.
 */
import { defineIntent, toolsOf } from '../defineIntent.ts'

/** Enterprise connectors that the user may activate. Without any, the tools would only cost words. */
export const connectorActivationIntent = defineIntent({
  key: 'connector-activation',
  exposure: {
    mcpServer: 'connector-activation',
    toolPack: 'connector-activation',
    tools: toolsOf({ toolPack: 'connector-activation' }),
  },
  sources: {
    snapshot(_snapshot, { connectorActivation }) {
      const { available, unactivated, mountKeys, enforced } = connectorActivation ?? {}
      // Covers a run without connector state too, as the fallback to an empty object leaves
      // `available` undefined.
      if (!Array.isArray(available) || available.length === 0) return null
      return {
        matchedBy: 'enterprise_connectors_available',
        reason: 'this instance has enterprise connectors to activate',
        evidence: {
          enforced: enforced === true,
          available: available.length,
          mounted: mountKeys?.size ?? 0,
          unactivated: Array.isArray(unactivated) ? unactivated.map(({ key }) => key) : [],
        },
      }
    },
  },
  legacy: {
    projection: {
      fieldName: 'connectorActivation',
      // Null tells readers of the field that there is nothing to activate.
      field: ({ match }) => (match.matched ? match.evidence : null),
    },
  },
})
