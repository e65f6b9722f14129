import { z } from 'zod'
import { enterpriseEventSchema, sharedParts } from './enterpriseEvents.ts'

/** The event shapes for the organisation's cloud, which generates its own checks from them and pins them. */
export function buildJsonSchema(): Record<string, unknown> {
  const names = z.registry<{ id: string }>()
  for (const [name, part] of Object.entries(sharedParts)) names.add(part, { id: name })
  const { $schema, ...schema } = z.toJSONSchema(enterpriseEventSchema, { target: 'draft-7', metadata: names })
  return {
    $schema,
    $id: 'urn:kavro:contracts:mivo-events:v1',
    title: 'Mivo enterprise events v1 — review draft 0.2',
    description:
      'Generated from the contract mivo-events-v1. Cross-field and authorization checks are outside JSON Schema.',
    ...schema,
  }
}
