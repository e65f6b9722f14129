/*
 * Checks the readers of skill frontmatter and the merging of what several skills declare, with
 * plain values and no ledger or catalogue. The first tests feed one frontmatter to a reader and
 * compare the whole result, so a field that slips through fails as surely as one that is lost. The
 * last test hands several skills to the collector and settles who owns a dataset and who uses it.
 */
import { expect, test } from 'vitest'
import { parse } from 'yaml'
import { createLog } from '../../../../base/log.ts'
import { collectDatasetDeclarations } from './collectDatasetDeclarations.ts'
import {
  createReadSkillLedgerFactTypes,
  readSkillDatasetDeclarations,
  readSkillDatasetUsage,
  readSkillLedgerRequirement,
} from './skillDeclarations.ts'

/**
 * The padding makes the order of names equal the order of numbers: unpadded, `set-10` would sort
 * before `set-2` and the sorted usage would no longer match `ids(40)`.
 */
const ids = (count: number) => Array.from({ length: count }, (_, i) => `set-${String(i).padStart(2, '0')}`)

test('a skill’s datasets are read whole or not at all', () => {
  const frontmatter = parse(`
datasets: [{ id: hidden, label: behind the metadata }]
metadata:
  datasets:
    - { id: " Roster ", label: 花名册, version: 1.2, business_key: employee_id, owner_org_id: org-9,
        package: { file: roster.json, rows: employees }, schema: }
    - { id: roster, label: again }
    - { id: plain, label: 7 }
    - { id: no-label, label: " " }
    - { id: has space, label: x }
    - { id: ../escape, label: x }
    - { id: [listed], label: x }
    - { label: no id }
    - text
    -
`)
  // The second `roster` is dropped because the first entry with an id stays. `owner_org_id` isn't
  // among the fields that are read, and the empty `schema` is null in YAML, which counts as not
  // declared.
  expect(readSkillDatasetDeclarations(frontmatter)).toEqual([
    {
      id: 'roster',
      label: '花名册',
      version: '1.2',
      businessKey: 'employee_id',
      package: { file: 'roster.json', rows: 'employees' },
    },
    { id: 'plain', label: '7' },
  ])
  // A string under `metadata` still hides the list on top: only null or undefined falls through to
  // it.
  expect(
    readSkillDatasetDeclarations({ datasets: [{ id: 'a', label: 'x' }], metadata: { datasets: 'a' } }),
  ).toEqual([])
  // The limit counts accepted declarations and not entries, so the leading string takes no place
  // and `set-00` to `set-19` remain.
  const many = ids(25).map((id) => ({ id, label: id }))
  expect(readSkillDatasetDeclarations({ datasets: ['no mapping', ...many] })).toEqual(many.slice(0, 20))
})

test.each([
  [{ datasets: 'b, a ,a,,NOT VALID' }, ['a', 'b']],
  [{ datasets: ['not valid', ...ids(45)] }, ids(40)],
  [{ datasets: { a: 1 } }, []],
  ['datasets', []],
])('used datasets %j', (requires, used) => {
  expect(readSkillDatasetUsage({ requires })).toEqual(used)
})

test('a skill opens complete fact types, and never one of the system’s own', () => {
  const logged: string[] = []
  const read = createReadSkillLedgerFactTypes(createLog((_, line) => logged.push(line)))
  const complete = { description: 'd', subject_key_rule: 'r' }
  const factTypes = [
    { ...complete, type: ' Org.Declared', sensitivity: ' RESTRICTED', fieldHints: { a: 'A' } },
    { ...complete, type: 'ORG.DECLARED' },
    { ...complete, type: 'ledger.file_sent' },
    { ...complete, type: 'has space' },
    { ...complete, type: 'no.description', description: '' },
    { type: 'no.rule', description: 'd' },
    { ...complete, type: 'plain', sensitivity: 'secret', fieldHints: ['a'] },
  ]
  // The second entry equals the first once lower-cased. An unknown sensitivity or a list of hints
  // costs `plain` only that field, not the whole entry.
  const expected = [
    {
      type: 'org.declared',
      description: 'd',
      subjectKeyRule: 'r',
      fieldHints: { a: 'A' },
      sensitivity: 'restricted',
    },
    { type: 'plain', description: 'd', subjectKeyRule: 'r' },
  ]
  expect(read({ ledger: { factTypes } })).toEqual(expected)
  expect(read({ metadata: { ledger: { factTypes } }, ledger: {} })).toEqual(expected)
  // One warning for each of the two reads; incomplete and repeated entries are dropped without a
  // word.
  expect(logged).toEqual(Array(2).fill(expect.stringMatching(/^\[LedgerSkill\].*ledger\.file_sent/)))

  const asks = (ledger: unknown) => readSkillLedgerRequirement({ requires: { ledger } })
  expect([true, 'Yes', ' true '].map(asks)).toEqual([true, true, true])
  expect([false, 'maybe', undefined, {}, 1].map(asks)).toEqual([false, false, false, false, false])
})

test('a dataset belongs to the first skill by name, in whatever order skills are found', () => {
  const roster = (label: string) => [{ id: 'roster', label }]
  const skills = [
    { name: 'z-skill', datasetDeclarations: roster('z'), datasetUsage: ['constructor'] },
    { name: ' a-skill ', frontmatter: { datasets: roster('a'), requires: { datasets: 'rules' } } },
    { name: 'm-skill', datasetUsage: ['rules', 'roster'] },
    { name: '', datasetUsage: ['roster'] },
  ]
  // `constructor` is a name that every plain object inherits, so usage gathered by careless
  // look-ups would find a function there. The skill without a name leaves no trace among the users
  // of `roster`.
  const collected = {
    declarations: [{ id: 'roster', label: 'a', declaredBy: 'a-skill' }],
    usage: { rules: ['a-skill', 'm-skill'], roster: ['m-skill'], constructor: ['z-skill'] },
    conflicts: [
      {
        id: 'roster',
        declaredBy: 'a-skill',
        rejected: 'z-skill',
        reason: 'duplicate_dataset_declaration',
      },
    ],
  }
  expect(collectDatasetDeclarations(skills)).toEqual(collected)
  expect(collectDatasetDeclarations(skills.toReversed())).toEqual(collected)
})
