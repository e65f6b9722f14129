import {
  type DefinitionNeeds,
  type IntentDefinition,
  type IntentExposure,
  isExcludedActor,
  type ReadGate,
} from '../intentDefinition.ts'
import type { ResolvedIntents } from '../intentEngine.ts'
import type { IntentRegistry } from '../intentRegistry.ts'
import { isDeniedHere } from '../ladder/sourceLadder.ts'

/** Turns what was recognised into the tools of a run and the words about them. */
export interface IntentProjector {
  projectIntentExposure(resolved: ResolvedIntents): ProjectedIntents
  /** The one text that tells why the tools of a run are these. */
  resolveIntentProjectionReason(resolved: ResolvedIntents): string | null
  renderIntentGuidanceLines(projection: ProjectedTools): string[]
  /** What the projection of a run may leave to the conversation's later runs. */
  listIntentRatchetRules(): RatchetRule[]
}

interface ProjectedIntents {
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

interface RatchetRule {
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

type ExposingDefinition = IntentDefinition & { exposure: IntentExposure }

interface EnabledIntents {
  /** Keys of the intents whose own hit may bring tools. */
  exposed: ReadonlySet<string>
  /** Keys of the intents whose tools are mounted. */
  enabled: ReadonlySet<string>
  /** By key: which enabled intents would bring it along, even when it stays away. */
  enabledBy: Record<string, string[]>
  /** By key: why tools that were called for are missing. */
  unavailable: Record<string, string>
}

/** Which intents bring their tools: by their own hit, or along with another that does. */
function findEnabledIntents(
  definitions: readonly ExposingDefinition[],
  { matches, context }: ResolvedIntents,
  readGate: ReadGate,
): EnabledIntents {
  const exposed = new Set(matches.filter((match) => match.matched && match.exposable).map(({ key }) => key))
  const enabled = new Set<string>()
  const enabledBy: Record<string, string[]> = {}
  const unavailable: Record<string, string> = {}

  /** Gates are asked only here: about intents that nothing else keeps away. */
  const enable = (definition: ExposingDefinition): boolean => {
    const { key, unavailableReason } = definition
    const isAvailable = isIntentAvailable(definition, readGate)
    if (isAvailable) enabled.add(key)
    else if (unavailableReason) unavailable[key] = unavailableReason
    return isAvailable
  }

  for (const definition of definitions) {
    if (!exposed.has(definition.key) || !enable(definition)) continue
    for (const target of definition.exposure.alsoEnables ?? []) {
      enabledBy[target] = [...(enabledBy[target] ?? []), definition.key]
    }
  }
  for (const target of definitions) {
    if (!enabledBy[target.key] || enabled.has(target.key)) continue
    if (!isExcludedActor(target, context.actorType) && !isDeniedHere(target, context)) enable(target)
  }
  return { exposed, enabled, enabledBy, unavailable }
}

/** A gate that knows nothing must not take tools away. */
export function isIntentAvailable({ availability }: IntentDefinition, readGate: ReadGate): boolean {
  return availability?.(readGate) !== false
}

/** What the intents publish at the top level of a run's projection, each under its own name. */
function renderFields(
  definitions: readonly IntentDefinition[],
  { matches, byKey }: ResolvedIntents,
  { enabled, enabledBy }: EnabledIntents,
): Record<string, unknown> {
  const matchOf = new Map(matches.map((match) => [match.key, match]))
  const groupMatches = (group: string) =>
    definitions.filter((member) => member.group === group).flatMap(({ key }) => matchOf.get(key) ?? [])

  const fields: Record<string, unknown> = {}
  for (const definition of definitions) {
    const { key, legacy } = definition
    const match = matchOf.get(key)
    if (!match) continue
    const view = byKey[key]
    const { field, candidateField } = legacyProjectionNames(definition)
    const declared = legacy?.projection?.field
    if (declared === 'view') fields[field] = withoutVerdict(view)
    else if (declared) {
      fields[field] = declared({
        match,
        view,
        enabled: enabled.has(key),
        enabledBy: enabledBy[key] ?? [],
        viewOf: (other) => byKey[other],
        groupMatches,
      })
    }
    if (candidateField) fields[candidateField] = candidateOf(view)
  }
  return fields
}

type View = { matched?: boolean; candidate?: unknown } | null

function withoutVerdict(view: unknown): object | null {
  const { matched, candidate: _, ...published } = (view as View) ?? {}
  return matched ? published : null
}

function candidateOf(view: unknown): unknown {
  const { matched, candidate = null } = (view as View) ?? {}
  return matched ? null : candidate
}

/** What guidance reads of the projection of a run. */
interface ProjectedTools {
  actorType?: string | null
  mcpServers?: Readonly<Record<string, boolean>>
  runtimeExposure?: { tools?: Readonly<Record<string, readonly string[]>> }
  unavailable?: Readonly<Record<string, string>>
}

/** What the agent is told about the tools of a run, and about those that it was asked for and lacks. */
function renderGuidance(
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

/** Under which names an intent stands in the projection of a run. */
interface ProjectionNames {
  /** The top-level field, which is also the key of the hint that keeps the intent. */
  field: string
  candidateField: string | null
  mcpServerKey: string | null
  toolPackName: string | null
  /** False: the intent has no tool list of its own there. */
  exposureToolsKey: string | false | null
  reason: string | false | undefined
  reasonPrefix: string
}

function legacyProjectionNames({ key, exposure, legacy }: IntentDefinition): ProjectionNames {
  const names = legacy?.projection ?? {}
  return {
    field: names.fieldName ?? key,
    candidateField: names.candidateField ?? null,
    mcpServerKey: names.mcpServerKey ?? exposure?.mcpServer ?? null,
    toolPackName: names.toolPackName ?? exposure?.toolPack ?? null,
    exposureToolsKey: names.exposureToolsKey ?? exposure?.toolPack ?? null,
    reason: names.reason,
    reasonPrefix: names.reasonPrefix ?? key,
  }
}
