/*
 * Defines what may be submitted to the ledger, as two strict zod schemas: one opens an account,
 * the other stamps a fact. Each checks its members first and then, in superRefine, what they
 * demand of one another. Callers fetch a schema by its face through getLedgerContractSchema, and
 * buildLedgerContractJsonSchema turns the same schemas into one JSON Schema document. Names, enums
 * and the reserved prefix are held once in the constants at the top, so a change there reaches
 * both the checks and the export.
 */
import { z } from 'zod'

/** Changes with either shape, together with the exported schema. */
export const LEDGER_CONTRACT_VERSION = '1.2.0'

/** Written out, so that the contract can be exported without the ledger behind it. */
export const LEDGER_CONTRACT_ENUMS = {
  actorKinds: ['human', 'rule'],
  origins: ['blueprint', 'skill', 'manual', 'system'],
  typeStatuses: ['active', 'deprecated'],
  sensitivities: ['normal', 'restricted'],
  reservedTypePrefix: 'ledger.',
} as const

/** What is agreed on, and under which name each stands in the exported schema. */
export const LEDGER_CONTRACT_FACES = {
  factType: 'factTypeDefinition',
  recordFact: 'recordFactInput',
} as const
type Face = (typeof LEDGER_CONTRACT_FACES)[keyof typeof LEDGER_CONTRACT_FACES]

/**
 * Null, undefined and blank text all count as not given.
 */
const isGiven = (text: string | null | undefined) => Boolean(text?.trim())

/**
 * Trimmed and lowercased before the comparison, so that ' Ledger.close' can't slip past the prefix
 * 'ledger.'.
 */
const isReserved = (type: string) =>
  type.trim().toLowerCase().startsWith(LEDGER_CONTRACT_ENUMS.reservedTypePrefix)

/**
 * Only tests the text and doesn't trim it: ' A-1 ' passes and keeps its spaces in the parsed
 * result.
 */
const given = (member: string) => z.string().refine(isGiven, `${member} is required`)

/**
 * Any object with text keys; nothing is said about the values.
 */
const freeFields = z.record(z.string(), z.unknown())

/** A member that nobody declared may be an attempt to attribute a fact to someone: it is told, not dropped. */
const closed = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.strictObject(shape, {
    // Names the stray members, as in 'Unrecognized keys: workspaceId'. Undefined for every other
    // issue leaves the message to zod.
    error: (issue) =>
      issue.code === 'unrecognized_keys' ? `Unrecognized keys: ${issue.keys.join(', ')}` : undefined,
  })

/** What opens a new account of the ledger. */
export const ledgerFactTypeSchema = closed({
  type: given('type')
    .refine(
      (type) => !/\s/.test(type.trim()),
      'type must not contain whitespace; use a dotted lowercase identifier',
    )
    .describe('account identifier, dotted lowercase, opaque to the platform'),
  description: given('description').describe(
    'one sentence stating what this account records; shown in the account directory',
  ),
  subjectKeyRule: given('subjectKeyRule').describe(
    'how the natural key of a subject is built, in words, so writers and readers dedupe on the same key',
  ),
  fieldHints: freeFields
    .nullable()
    .optional()
    .describe('optional field hints; stored as-is and not validated at this stage'),
  sensitivity: z
    .enum(LEDGER_CONTRACT_ENUMS.sensitivities)
    .default('normal')
    .describe('account-level access class; stored only at this stage'),
  origin: z.enum(LEDGER_CONTRACT_ENUMS.origins).describe('who opened the account'),
  originRef: z
    .string()
    .nullable()
    .optional()
    .describe('identifier of the origin, e.g. the declaring skill or blueprint'),
  status: z
    .enum(LEDGER_CONTRACT_ENUMS.typeStatuses)
    .default('active')
    .describe("'deprecated' stops new rows while keeping history readable"),
}).superRefine(({ type, origin }, context) => {
  // Only the origin 'system' may open an account under the prefix: 'ledger.close' passes with it
  // and is refused with 'skill'.
  if (!isReserved(type) || origin === 'system') return
  const message = `the "${LEDGER_CONTRACT_ENUMS.reservedTypePrefix}" prefix is reserved for platform accounts; origin='${origin}' cannot claim it`
  // The path puts the issue on `type`, although it takes `origin` as well to raise it.
  context.addIssue({ code: 'custom', path: ['type'], message })
})

/** What a session may send to stamp one fact. Where it comes from is the platform's to say. */
export const ledgerRecordFactInputSchema = closed({
  factType: given('factType')
    .refine((type) => !isReserved(type), 'factType names a platform account, which no session may write')
    .describe('registered account name'),
  subjectKey: given('subjectKey').describe(
    'natural key of the subject, built per the account subject_key rule',
  ),
  payload: freeFields.optional().describe('free-form fields of this fact'),
  actorKind: z
    .enum(LEDGER_CONTRACT_ENUMS.actorKinds)
    .describe("'human' = a person confirmed it; 'rule' = a declared rule produced it"),
  confirmedBy: z
    .string()
    .optional()
    .describe(
      "who stamped it: the person who confirmed for human; the rule's human-readable name for rule (required, and not the ruleRef)",
    ),
  confirmationRef: z
    .string()
    .optional()
    .describe('required for actorKind=human: id of the confirmation / interaction'),
  ruleRef: z
    .string()
    .optional()
    .describe("required for actorKind=rule: rule attribution as 'source:version'"),
  confirmedAt: z.string().optional().describe('ISO 8601 confirmation time; defaults to now'),
  skillRef: z.string().optional().describe('skill name + version this write came from'),
  recordRef: closed({
    datasetId: z.string().describe('dataset the record lives in'),
    businessKey: z.string().describe('business key of the record inside that dataset'),
  })
    .optional()
    .describe(
      'bind this fact to one saved business record; the record must exist and must not already be confirmed',
    ),
}).superRefine(({ actorKind, confirmedBy, confirmationRef, ruleRef }, context) => {
  // Adds an issue without stopping, so the caller decides whether to go on checking.
  const refuse = (member: string, message: string) =>
    context.addIssue({ code: 'custom', path: [member], message })
  if (actorKind === 'human') {
    if (isGiven(confirmationRef)) return
    // A sender who gave a ruleRef has probably mixed up the two kinds, so the message says why it
    // doesn't count.
    const instead = isGiven(ruleRef) ? '; a ruleRef is not a substitute for confirmationRef' : ''
    refuse('confirmationRef', `actorKind='human' requires confirmationRef${instead}`)
    // The demands below are for rules only. For a person, confirmedBy isn't demanded here and may
    // be absent.
    return
  }
  // No return after this, so a rule that gives neither ruleRef nor confirmedBy is told about both
  // at once.
  if (!isGiven(ruleRef)) refuse('ruleRef', "actorKind='rule' requires ruleRef")
  // Both are trimmed first, so 'sample-skill:0.1.0 ' is still no name for the rule
  // 'sample-skill:0.1.0'. Signers are shown to people, and a reference tells them nothing.
  if (!isGiven(confirmedBy) || confirmedBy?.trim() === ruleRef?.trim()) {
    refuse(
      'confirmedBy',
      "actorKind='rule' requires confirmedBy: the rule's human-readable name, not its ruleRef",
    )
  }
})

/**
 * `satisfies` makes the compiler demand a schema for every face without widening the types, so a
 * lookup by face keeps the exact type of its schema.
 */
const SCHEMAS = {
  factTypeDefinition: ledgerFactTypeSchema,
  recordFactInput: ledgerRecordFactInputSchema,
} as const satisfies Record<Face, z.ZodType>

/**
 * The type already limits the face, but a name that arrives unchecked at run time must fail here
 * and not return undefined. Object.hasOwn also refuses inherited names such as 'toString'.
 */
export function getLedgerContractSchema<F extends Face>(face: F): (typeof SCHEMAS)[F] {
  if (!Object.hasOwn(SCHEMAS, face)) throw new Error(`未知的台账契约面：${face}`)
  return SCHEMAS[face]
}

/** Both shapes in one document. What one member demands of another can't be said in it. */
export function buildLedgerContractJsonSchema(): Record<string, unknown> {
  const definitionOf = (face: Face) => {
    // `$schema` is taken off because the document around the definitions states it once for both.
    // With `io: 'input'` the schema describes what is sent, not what parsing returns, so members
    // with a default, `sensitivity` and `status`, aren't listed as required.
    const { $schema, ...definition } = z.toJSONSchema(SCHEMAS[face], { io: 'input' })
    return definition
  }
  // The top level itself constrains nothing. Whoever validates with it has to point at one
  // definition, such as `#/$defs/recordFactInput`, so renaming a face breaks those references.
  return {
    $schema: 'https://json-schema.org/draft/2020-12/schema',
    $id: 'https://schemas.kavro.example/schemas/ledger-contract.json',
    title: 'Kavro 组织台账契约（科目定义 + record_fact 入参）',
    version: LEDGER_CONTRACT_VERSION,
    $defs: Object.fromEntries(Object.values(LEDGER_CONTRACT_FACES).map((face) => [face, definitionOf(face)])),
  }
}
