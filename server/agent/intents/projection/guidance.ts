import type { DefinitionNeeds } from '../definitionNeeds.ts'
import type { ExposingDefinition } from './enabledIntents.ts'
import { legacyProjectionNames } from './projectionNames.ts'

/** What guidance reads of the projection of a run. */
export interface ProjectedTools {
  actorType?: string | null
  mcpServers?: Readonly<Record<string, boolean>>
  runtimeExposure?: { tools?: Readonly<Record<string, readonly string[]>> }
  unavailable?: Readonly<Record<string, string>>
}

/** What the agent is told about the tools of a run, and about those that it was asked for and lacks. */
export function renderGuidance(
  definitions: readonly ExposingDefinition[],
  projection: ProjectedTools,
  needs: DefinitionNeeds,
): string[] {
  return definitions.flatMap((definition) => {
    const { key, guidance } = definition
    const lines = guidance?.({
      present: isIntentGuidancePresent(definition, projection, needs),
      unavailableReason: projection.unavailable?.[key] ?? null,
    })
    return [lines ?? []].flat().filter((line) => line.trim() !== '')
  })
}

/**
 * The mounted server counts and not the intent's own hit: whoever has the tools needs the words. Intents that share
 * a server speak only when a tool of their own is there.
 */
function isIntentGuidancePresent(
  definition: ExposingDefinition,
  projection: ProjectedTools,
  needs: DefinitionNeeds,
): boolean {
  const { mcpServerKey, exposureToolsKey } = legacyProjectionNames(definition)
  if (projection.mcpServers?.[mcpServerKey ?? ''] !== true) return false
  const listed = projection.runtimeExposure?.tools?.[exposureToolsKey || '']
  if (!listed) return true
  const run = { snapshot: null, actorType: projection.actorType ?? null }
  return definition.exposure.tools(run, needs).some((tool) => listed.includes(tool))
}
