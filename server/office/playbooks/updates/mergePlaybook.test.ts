/*
 * Checks the three-way merge, the pointers it uses and the naming of a move between releases. One
 * small tree with a single rule serves as base, local and target in the merge cases.
 */
import { expect, test } from 'vitest'
import {
  applyProjectedChange,
  mergePlaybook,
  pathParts,
  pointerTo,
  type Resolutions,
} from './mergePlaybook.ts'
import { releaseTransition } from './planFacts.ts'

const desk = (rules: object) => ({ workspaces: { desk: { rules } } })
const [base, local, target] = [{ check: 'old' }, { check: 'trained' }, { check: 'new' }].map(desk)
const path = '/workspaces/desk/rules/check'

// Each row gives the arguments of the merge and the counts that aren't zero; the comparison fills
// in zero for the others.
test.for<
  [string, Parameters<typeof mergePlaybook>, { changes?: number; conflicts?: number; overrides?: number }]
>([
  ['both have changed it', [base, local, target], { conflicts: 1 }],
  ['it stays as people want it', [base, local, target, { [path]: 'local' }], { overrides: 1 }],
  ['the release has the last word', [base, local, target, { [path]: 'target' }], { changes: 1 }],
  ['only people have changed it', [base, local, base], { overrides: 1 }],
  ['and take that back', [base, local, base, { [path]: 'target' }], { changes: 1 }],
  ['only the release has changed it', [base, base, target], { changes: 1 }],
  ['both have come to the same', [base, target, target], {}],
  ['people have removed what the release changes', [base, desk({}), target], { conflicts: 1 }],
  [
    'a choice above it says nothing',
    [base, local, target, { '/workspaces/desk': 'target' }],
    { conflicts: 1 },
  ],
])('%s', ([, given, expected]) => {
  const { changes, conflicts, overrides } = mergePlaybook(...given)
  expect({ changes: changes.length, conflicts: conflicts.length, overrides: overrides.length }).toEqual({
    changes: 0,
    conflicts: 0,
    overrides: 0,
    ...expected,
  })
})

test('whatever differs, all changes together make the release of what is there', () => {
  const resolutions: Resolutions = { [path]: 'target' }
  // The four changes are `ann` removed, `teaching` added as null, the rule modified by choice, and
  // the array modified as a whole, since the merge doesn't go into arrays.
  const before = { ...local!, staff: { ann: { name: 'Ann' } }, 'a/b~c': [1] }
  const after = { ...target!, staff: {}, 'a/b~c': [1, null], teaching: null }
  const { changes } = mergePlaybook({ ...before, ...base }, before, after, resolutions)
  expect(changes.map(({ kind }) => kind).sort()).toEqual(['add', 'modify', 'modify', 'remove'])
  // Applied from last to first, which also shows that the order doesn't matter for separate paths.
  expect(changes.reduceRight(applyProjectedChange<object>, before)).toEqual(after)
})

test('a path names exactly one thing, and nothing that every object has', () => {
  // These become `/a~1b/~01/`. Reading `~01` back gives `~1` only if `~1` is decoded before `~0`;
  // the other way round it would end as a slash.
  const names = ['a/b', '~1', '']
  expect(pathParts(pointerTo(...names))).toEqual(names)
  for (const wrong of ['desk', '/a/__proto__/b', '/constructor'])
    expect(() => pathParts(wrong)).toThrow('Invalid')
})

// An equal hash wins over the versions, so 2.0.0 to 1.0.0 is `same`. The last row needs numbers to
// be compared, as text would put 1.10.0 before 1.2.0.
test.for([
  [null, null, '1.0.0', 'initial'],
  ['2.0.0', 'same', '1.0.0', 'same'],
  ['1.2.0', 'other', '1.1.0', 'downgrade'],
  ['1.2.0', 'other', '1.2.0', 'revision'],
  ['latest', 'other', '1.2.0', 'unversioned'],
  ['1.2.0', 'other', '1.10.0', 'upgrade'],
] as const)('from %s (%s) to %s is called %s', ([appliedVersion, appliedHash, version, direction]) => {
  const manifest = {
    meta: { id: 'desk', name: 'Desk', version },
    workspaces: [],
    employees: [],
    assignments: [],
  }
  const transition = releaseTransition({ appliedVersion, appliedHash }, { manifest, manifestHash: 'same' })
  const requiresAcknowledgement = ['downgrade', 'revision', 'unversioned'].includes(direction)
  expect(transition).toEqual({ from: appliedVersion, to: version, direction, requiresAcknowledgement })
})
