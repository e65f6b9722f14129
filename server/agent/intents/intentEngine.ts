import type { Log } from '../../base/log.ts'
import {
  type DefinitionNeeds,
  type IntentDefinition,
  type IntentMatch,
  missOf,
  renderView,
} from './intentDefinition.ts'
import type { IntentRegistry } from './intentRegistry.ts'
import { type ChannelTrust, type ResolveContext, readRunMaterial } from './ladder/resolveContext.ts'
import { climbLadder } from './ladder/sourceLadder.ts'
import type { CapabilitySnapshot, RunRequest } from './runRequest.ts'

/** Recognises what a run is about. It calls no model and changes nothing: equal runs give equal results. */
export interface IntentEngine {
  resolveIntents(run?: RunRequest | null): ResolvedIntents
  /** One intent with its published view; null for a key that nobody registered. */
  resolveIntent(key: string, run?: RunRequest | null): { match: IntentMatch; view: unknown } | null
  /** The published view of one intent; null for a key that nobody registered. */
  resolveIntentView(key: string, run?: RunRequest | null): unknown
  resolveIntentGroup(group: string, run?: RunRequest | null): IntentMatch[]
}

export interface ResolvedIntents {
  /** One for every definition, in the order of their registration. */
  matches: IntentMatch[]
  /** The published views. */
  byKey: Record<string, unknown>
  context: { untrusted: boolean; actorType: string | null; snapshot: CapabilitySnapshot | null }
}

export function createIntentEngine(
  registry: IntentRegistry,
  needs: DefinitionNeeds & { permissions: ChannelTrust },
  log: Pick<Log, 'warn'>,
): IntentEngine {
  /** Resolves each intent once, and others on the way when a rule looks at them. */
  function read(run: RunRequest | null | undefined) {
    const matches = new Map<IntentDefinition, IntentMatch>()
    const climbing = new Set<IntentDefinition>()

    const resolve = (definition: IntentDefinition): IntentMatch => {
      const known = matches.get(definition)
      if (known) return known
      // Two rules that look at each other cost the run one intent, and not the run.
      if (climbing.has(definition)) return missOf(definition.key)
      climbing.add(definition)
      try {
        const match = climbLadder(definition, context)
        matches.set(definition, match)
        return match
      } finally {
        climbing.delete(definition)
      }
    }
    const groupMatches = (group: string) =>
      registry
        .list()
        .filter((definition) => definition.group === group)
        .map(resolve)
    const view = (definition: IntentDefinition) =>
      renderView(definition, resolve(definition), { groupMatches })
    const viewOf = (key: string) => {
      const definition = registry.get(key)
      return definition ? view(definition) : undefined
    }

    const context: ResolveContext = {
      ...readRunMaterial(run ?? {}, needs.permissions),
      log,
      needs,
      groupMatches,
      viewOf,
    }
    return { context, resolve, view }
  }

  const engine: IntentEngine = {
    resolveIntents(run) {
      const { context, resolve, view } = read(run)
      const definitions = registry.list()
      const { untrusted, actorType, snapshot } = context
      return {
        matches: definitions.map(resolve),
        byKey: Object.fromEntries(definitions.map((definition) => [definition.key, view(definition)])),
        context: { untrusted, actorType, snapshot },
      }
    },
    resolveIntent(key, run) {
      const definition = registry.get(key)
      if (!definition) return null
      const { resolve, view } = read(run)
      return { match: resolve(definition), view: view(definition) }
    },
    resolveIntentView: (key, run) => engine.resolveIntent(key, run)?.view ?? null,
    resolveIntentGroup: (group, run) => read(run).context.groupMatches(group),
  }
  return engine
}
