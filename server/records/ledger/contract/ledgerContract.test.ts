/*
 * Checks the two contract shapes, a new account and a fact to be stamped, against submissions that
 * must pass and ones that must be refused. It also ties the contract to its surroundings: its word
 * lists must equal the ledger's vocabulary, and the exported schema file must match the code.
 */
import { expect, test } from 'vitest'
import * as vocabulary from '../vocabulary.ts'
import { exportLedgerContract } from './exportSchema.ts'
import { getLedgerContractSchema, LEDGER_CONTRACT_ENUMS } from './ledgerContract.ts'

const entry = { type: 'sample.entry', description: '样例', subjectKeyRule: '单号', origin: 'manual' }
const fact = { factType: 'sample.entry', subjectKey: 'A-1' }
/**
 * The two complete facts differ in what vouches for them: a person needs a confirmationRef, a rule
 * needs a ruleRef and a readable name. The refused cases below are made by changing one or two
 * members of these.
 */
const human = { ...fact, actorKind: 'human', confirmedBy: '甲', confirmationRef: 'interaction-1' }
const rule = { ...fact, actorKind: 'rule', confirmedBy: '金额核对规则', ruleRef: 'sample-skill:0.1.0' }

test('what the ledger takes is what the contract says, and the exported schema is current', async () => {
  // The contract repeats these lists instead of importing them, so this comparison is what catches
  // a change made on one side only.
  expect(LEDGER_CONTRACT_ENUMS).toEqual({
    actorKinds: vocabulary.LEDGER_ACTOR_KINDS,
    origins: vocabulary.LEDGER_FACT_TYPE_ORIGINS,
    typeStatuses: vocabulary.LEDGER_FACT_TYPE_STATUSES,
    sensitivities: vocabulary.LEDGER_SENSITIVITIES,
    reservedTypePrefix: vocabulary.LEDGER_RESERVED_TYPE_PREFIX,
  })
  expect(await exportLedgerContract({ check: true })).toBe(true)
})

test('complete submissions pass', () => {
  const definition = getLedgerContractSchema('factTypeDefinition')
  // Parsing fills in the two members that have defaults, so the result holds more than was sent.
  expect(definition.parse(entry)).toEqual({ ...entry, sensitivity: 'normal', status: 'active' })
  definition.parse({ ...entry, fieldHints: null, origin: 'skill', originRef: 'x', status: 'deprecated' })
  const input = getLedgerContractSchema('recordFactInput')
  input.parse({ ...human, payload: { a: 1 }, recordRef: { datasetId: 'roster', businessKey: 'E-1' } })
  input.parse(rule)
  // The cast gets past the compiler to reach the check made at run time.
  expect(() => getLedgerContractSchema('invoice' as never)).toThrow('未知的台账契约面：invoice')
})

// 'Ledger.close' shows that the reserved prefix is recognised in any case. The row with a ruleRef
// but no confirmationRef expects the longer message, which tells the sender that one can't replace
// the other. In the row where confirmedBy repeats the ruleRef, both are given, and still the rule
// has no name.
test.each([
  [
    'factTypeDefinition',
    { ...entry, type: 'Ledger.close', origin: 'skill' },
    'reserved for platform accounts',
  ],
  ['factTypeDefinition', { ...entry, subjectKeyRule: ' ' }, 'subjectKeyRule is required'],
  ['factTypeDefinition', { ...entry, type: 'sample entry' }, 'must not contain whitespace'],
  ['recordFactInput', { ...human, factType: 'ledger.file_sent' }, 'platform account'],
  ['recordFactInput', { ...human, confirmationRef: ' ' }, 'requires confirmationRef'],
  [
    'recordFactInput',
    { ...human, confirmationRef: undefined, ruleRef: 'x:1' },
    'not a substitute for confirmationRef',
  ],
  ['recordFactInput', { ...rule, ruleRef: undefined }, 'requires ruleRef'],
  ['recordFactInput', { ...rule, confirmedBy: undefined }, 'human-readable name'],
  ['recordFactInput', { ...rule, confirmedBy: rule.ruleRef }, 'human-readable name'],
  ['recordFactInput', { ...human, workspaceId: 'sales' }, 'Unrecognized keys'],
] as const)('%s refuses %o', (face, submission, reason) => {
  // One submission can raise several issues, so the reason is looked for in all messages together.
  const { error } = getLedgerContractSchema(face).safeParse(submission)
  expect(error?.issues.map(({ message }) => message).join('\n')).toContain(reason)
})
