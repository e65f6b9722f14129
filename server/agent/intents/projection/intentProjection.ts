import type { DefinitionNeeds } from '../definitionNeeds.ts'
import type { ReadGate } from '../intentDefinition.ts'
import type { ResolvedIntents } from '../intentEngine.ts'
import type { IntentRegistry } from '../intentRegistry.ts'
import { type ExposingDefinition, findEnabledIntents } from './enabledIntents.ts'
import { renderFields } from './fields.ts'
import { type ProjectedTools, renderGuidance } from './guidance.ts'
import { legacyProjectionNames, type ProjectionNames } from './projectionNames.ts'

/** Turns what was recognised into the tools of a run and the words about them. */
export interface IntentProjector {
  projectIntentExposure(resolved: ResolvedIntents): ProjectedIntents
  /** The one text that tells why the tools of a run are these. */
  resolveIntentProjectionReason(resolved: ResolvedIntents): string | null
  renderIntentGuidanceLines(projection: ProjectedTools): string[]
  /** What the projection of a run may leave to the conversation's later runs. */
  listIntentRatchetRules(): RatchetRule[]
}

export interface ProjectedIntents {
  /** By intent key, for every intent that has tools. */
  exposed: Record<string, boolean>
  enabled: Record<string, boolean>
  enabledBy: Record<string, string[]>
  unavailable: Record<string, string>
  mcpServers: Record<string, boolean>
  enabledToolPacks: string[]
  hiddenToolPacks: string[]
  toolPacks: Record<string, { tools: string[] }>
  taskScopedTools: string[]
  runtimeExposureTools: Record<string, string[]>
  /** What consumers find at the top level of the projection. */
  fields: Record<string, unknown>
}

export interface RatchetRule {
  /** The field to read, and the key under which the hint is kept. */
  key: string
  recommendedToolPack: string
  recommendedMcpServer: string
  excludeMatchedBy: string[]
}

export function createIntentProjector(
  registry: IntentRegistry,
  needs: DefinitionNeeds,
  readGate: ReadGate,
): IntentProjector {
  const listExposing = () =>
    registry.list().filter((definition): definition is ExposingDefinition => !!definition.exposure)

  function projectIntentExposure(resolved: ResolvedIntents): ProjectedIntents {
    const definitions = listExposing()
    const decision = findEnabledIntents(definitions, resolved, readGate)
    const { exposed, enabled, enabledBy, unavailable } = decision
    const mounts = definitions.map((definition) => {
      const isEnabled = enabled.has(definition.key)
      const tools = isEnabled ? definition.exposure.tools(resolved.context, needs) : []
      return { names: legacyProjectionNames(definition), isEnabled, tools }
    })
    const servers = mergeBy('mcpServerKey', mounts)
    const packs = mergeBy('toolPackName', mounts)
    const enabledPacks = packs.filter((pack) => pack.isEnabled)
    const flags = (keys: ReadonlySet<string>) =>
      Object.fromEntries(definitions.map(({ key }) => [key, keys.has(key)]))
    return {
      exposed: flags(exposed),
      enabled: flags(enabled),
      enabledBy,
      unavailable,
      mcpServers: Object.fromEntries(servers.map(({ name, isEnabled }) => [name, isEnabled])),
      enabledToolPacks: enabledPacks.map(({ name }) => name),
      hiddenToolPacks: packs.filter((pack) => !pack.isEnabled).map(({ name }) => name),
      toolPacks: Object.fromEntries(enabledPacks.map(({ name, tools }) => [name, { tools }])),
      taskScopedTools: [...new Set(mounts.flatMap(({ tools }) => tools))],
      runtimeExposureTools: Object.fromEntries(
        mergeBy('exposureToolsKey', mounts).map(({ name, tools }) => [name, tools]),
      ),
      fields: renderFields(registry.list(), resolved, decision),
    }
  }

  function resolveIntentProjectionReason({ matches, byKey }: ResolvedIntents): string | null {
    const matchOf = new Map(matches.map((match) => [match.key, match]))
    const speakers = registry.list().flatMap((definition) => {
      const { reason, reasonPrefix } = legacyProjectionNames(definition)
      if (typeof definition.priority !== 'number' || reason === false) return []
      const match = matchOf.get(definition.key)
      const byHit = match?.matched && match.exposable ? reason || `${reasonPrefix}_${match.matchedBy}` : null
      return [{ priority: definition.priority, text: reason === 'view' ? byKey[definition.key] : byHit }]
    })
    // Two endless priorities are equal, though their difference is no number.
    speakers.sort((a, b) => (a.priority === b.priority ? 0 : b.priority - a.priority))
    const first = speakers.find(({ text }) => typeof text === 'string' && text !== '')
    return (first?.text as string | undefined) ?? null
  }

  return {
    projectIntentExposure,
    resolveIntentProjectionReason,
    renderIntentGuidanceLines: (projection) => renderGuidance(listExposing(), projection, needs),
    listIntentRatchetRules: () =>
      listExposing()
        .filter(({ ratchet }) => ratchet?.enabled)
        .map((definition) => {
          const names = legacyProjectionNames(definition)
          return {
            key: names.field,
            recommendedToolPack: names.toolPackName ?? definition.exposure.toolPack,
            recommendedMcpServer: names.mcpServerKey ?? definition.exposure.mcpServer,
            excludeMatchedBy: [...(definition.ratchet?.excludeMatchedBy ?? [])],
          }
        }),
  }
}

interface Mount {
  names: ProjectionNames
  isEnabled: boolean
  tools: readonly string[]
}

/** Definitions that share a server or a pack are mounted once, with the tools of those that are enabled. */
function mergeBy(shared: 'mcpServerKey' | 'toolPackName' | 'exposureToolsKey', mounts: readonly Mount[]) {
  const byName = Map.groupBy(mounts, ({ names }) => names[shared])
  return [...byName].flatMap(([name, members]) => {
    if (!name) return []
    const tools = [...new Set(members.flatMap((member) => member.tools))]
    return [{ name, isEnabled: members.some((member) => member.isEnabled), tools }]
  })
}
