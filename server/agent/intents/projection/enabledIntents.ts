import { isExcludedActor } from '../actorSpec.ts'
import type { IntentDefinition, IntentExposure, ReadGate } from '../intentDefinition.ts'
import type { ResolvedIntents } from '../intentEngine.ts'
import { isDeniedHere } from '../ladder/sourceHit.ts'

export type ExposingDefinition = IntentDefinition & { exposure: IntentExposure }

export interface EnabledIntents {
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
export function findEnabledIntents(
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
