import { defineIntent, toolsOf } from '../defineIntent.ts'
import type { IntentDefinition } from '../intentDefinition.ts'

/** What the assistant manages the installation with. These tools follow the session and no word of a message. */
export const MIVO_SYSTEM_DEFINITIONS: readonly IntentDefinition[] = Object.freeze([
  // The first pack speaks for all: whatever a message says, the assistant's tools are these because of who it is.
  managementPack('workspace-admin', { priority: Number.POSITIVE_INFINITY, reason: 'mivo_system_management' }),
  managementPack('knowledge'),
  managementPack('system-monitor'),
  managementPack('employee-admin'),
  managementPack('skill-admin'),
])

function managementPack(name: string, projection?: { priority: number; reason: string }): IntentDefinition {
  return defineIntent({
    key: name,
    priority: projection?.priority ?? null,
    exposure: { mcpServer: name, toolPack: name, tools: toolsOf({ server: name, actor: 'mivo' }) },
    sources: { actor: ['mivo'] },
    legacy: {
      reasons: { actor: 'mivo system console keeps system management tools resident' },
      projection: { exposureToolsKey: false, ...(projection && { reason: projection.reason }) },
    },
  })
}
