/*
 * Builds a record of published fields by walking the definitions in order and reading the match
 * and view of each. A declared field holds either the view without its verdict or the result of
 * the definition's own function; a candidate field is filled independently of that. All write into
 * one record, so a later definition replaces an earlier one that uses the same name.
 */
import type { IntentDefinition } from '../intentDefinition.ts'
import type { ResolvedIntents } from '../intentEngine.ts'
import type { EnabledIntents } from './enabledIntents.ts'
import { legacyProjectionNames } from './projectionNames.ts'

/** What the intents publish at the top level of a run's projection, each under its own name. */
export function renderFields(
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
    // A definition without a match adds no field at all, not even a null one.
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

/**
 * A matched view gives null even if it still carries a candidate, and so does a null view.
 */
function candidateOf(view: unknown): unknown {
  const { matched, candidate = null } = (view as View) ?? {}
  return matched ? null : candidate
}
