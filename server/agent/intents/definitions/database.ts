/*
 * Mounts the database tools when the capability snapshot exposes the database server, and names
 * those the connectors allow.
 */
import { defineIntent } from '../defineIntent.ts'

/** The databases that are connected to the workspace, with as many tools as their connectors allow. */
export const databaseIntent = defineIntent({
  key: 'database',
  exposure: {
    mcpServer: 'database',
    toolPack: 'database',
    tools({ snapshot }, { tools }) {
      // An empty list means that nothing was specified, not that nothing is allowed: the read-only
      // tools stand in.
      const allowed = snapshot?.runtimeExposure?.tools?.database ?? []
      const names =
        allowed.length > 0
          ? allowed
          : tools
              .listSystemTools({ toolPack: 'database' })
              .filter((tool) => tool.readOnly)
              .map((tool) => tool.name)
      // Names may come short or complete, so query_database becomes mcp__database__query_database
      // and a complete name stays as it is.
      return names.map((name) => (name.startsWith('mcp__') ? name : `mcp__database__${name}`))
    },
  },
  sources: {
    snapshot: (snapshot) =>
      snapshot?.runtimeExposure?.mcpServers?.database === true
        ? {
            matchedBy: 'snapshot_database_exposure',
            reason: 'workspace capability snapshot exposes database connectors',
          }
        : null,
  },
})
