import { isRecord } from '../../../../contracts/isRecord.ts'
import { valueText } from '../valueText.ts'

const SCHEMA_FIELD_TYPES = ['string', 'number', 'integer', 'boolean', 'date', 'enum'] as const
type SchemaFieldType = (typeof SCHEMA_FIELD_TYPES)[number]

export interface SchemaField {
  name: string
  /** Null for a type that isn't known here: such a field takes any value. */
  type: SchemaFieldType | null
  declaredType: string | null
  required: boolean
  /** What an enum allows; null when it doesn't say. */
  values: string[] | null
  description: string | null
}

export interface SchemaWarning {
  field: string
  reason: 'unknown_type' | 'enum_without_values'
  detail?: string
}

/** What can be checked of a declared schema. The declaration itself is kept as its skill wrote it. */
export interface SchemaDialect {
  fields: SchemaField[]
  byName: ReadonlyMap<string, SchemaField>
  /** Whether a record may have fields that aren't declared. */
  additionalFields: boolean
  declared: boolean
  warnings: SchemaWarning[]
}

export function readSchemaDialect(schema: unknown): SchemaDialect {
  const byName = new Map<string, SchemaField>()
  const warnings: SchemaWarning[] = []
  const declared = isRecord(schema) && Array.isArray(schema.fields) ? schema : { fields: [] }
  for (const declaration of declared.fields as unknown[]) {
    if (!isRecord(declaration)) continue
    const name = valueText(declaration.name).trim()
    if (name && !byName.has(name)) byName.set(name, readField(name, declaration, warnings))
  }
  return {
    fields: [...byName.values()],
    byName,
    additionalFields: declared.additionalFields !== false,
    declared: byName.size > 0,
    warnings,
  }
}

function readField(
  name: string,
  declaration: Record<string, unknown>,
  warnings: SchemaWarning[],
): SchemaField {
  const declaredType = valueText(declaration.type).trim().toLowerCase() || null
  const type = SCHEMA_FIELD_TYPES.find((known) => known === declaredType) ?? null
  if (declaredType && !type) warnings.push({ field: name, reason: 'unknown_type', detail: declaredType })

  const values =
    type === 'enum' && Array.isArray(declaration.values)
      ? declaration.values.map(valueText).filter((value) => value !== '')
      : null
  if (type === 'enum' && !values?.length) warnings.push({ field: name, reason: 'enum_without_values' })

  return {
    name,
    type,
    declaredType,
    required: declaration.required === true,
    values,
    description: typeof declaration.description === 'string' ? declaration.description : null,
  }
}
