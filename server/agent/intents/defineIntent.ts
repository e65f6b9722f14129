import type { ToolFilters } from './definitionNeeds.ts'
import type { IntentDefinition, IntentExposure } from './intentDefinition.ts'
import { validateIntentDefinition } from './validateIntentDefinition.ts'

/** Checks a definition where its module loads: a wrong one stops the start and not some later run. */
export function defineIntent(definition: IntentDefinition): IntentDefinition {
  const { errors } = validateIntentDefinition(definition)
  if (errors.length > 0) {
    throw new Error(`[IntentDefinition] ${definition.key || '(unknown)'} 非法: ${errors.join('; ')}`)
  }
  return Object.freeze({ ...definition })
}

/** The tools that the tool registry lists under these conditions. */
export function toolsOf(filters: ToolFilters): IntentExposure['tools'] {
  return (_run, needs) => needs.tools.listSystemMcpToolNames(filters)
}

/** Guidance that is given only while the tools are there. */
export function whenPresent(lines: readonly string[]): NonNullable<IntentDefinition['guidance']> {
  return ({ present }) => (present ? lines : null)
}
