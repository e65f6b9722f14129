/*
 * Checks how stored actors turn into names to show, and how records get the id of the installation
 * behind them. Each test has a ledger of its own from createTestLedger, so a change to
 * `it.known.binding` can't leak into the next test. The binding is changed in the middle of a
 * test, and the ledger must notice that on its next call.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { requireActorNameResolver, signerNameOf, withSignerName } from './actorNames.ts'
import { createTestLedger } from './testLedger.ts'

let it: ReturnType<typeof createTestLedger>
beforeEach(() => {
  it = createTestLedger()
})
afterEach(() => it.end())

test('people are shown names, never ids', async () => {
  const nameOf = await it.ledger.createActorNameResolver()
  const actors = [
    9,
    ' 9 ',
    'user:9',
    'emp-1',
    '张三',
    'emp-2',
    '12',
    'user:unknown',
    'user:',
    'default',
    '',
    null,
  ]
  // The first three are one user, since the text is trimmed and `user:` cut off. 'emp-2' has no
  // name in the employee list and isn't a number, so it passes through as it stands. The last six
  // yield null: '12' is a number without a user, and neither 'unknown' nor the empty rest of
  // 'user:' is a number.
  expect(actors.map(nameOf)).toEqual([
    '周宁',
    '周宁',
    '周宁',
    '小林',
    '张三',
    'emp-2',
    ...Array(6).fill(null),
  ])
})

test('a rule is shown by its name, if it has one', async () => {
  const nameOf = await it.ledger.createActorNameResolver()
  // The default reference equals the name in the second case below, which is how a rule without a
  // name is recognised.
  const rule = (confirmedBy: string, confirmationRef = 'importer:1') =>
    signerNameOf({ actorKind: 'rule', confirmedBy, confirmationRef }, nameOf)
  expect(rule('导入核对规则')).toBe('导入核对规则')
  expect(rule('importer:1')).toBeNull()
  // The platform prefix is looked at before name and reference are compared; otherwise these equal
  // values would give null.
  expect(rule('platform:mail-send@1', 'platform:mail-send@1')).toBe('平台')
  const fact = { actorKind: 'human', confirmedBy: '9', confirmationRef: 'x' } as const
  expect(withSignerName(fact, nameOf)).toEqual({ ...fact, confirmedByName: '周宁' })
  expect(() => requireActorNameResolver(undefined, 'a view')).toThrow('nameOf is required')
})

test('a confirmation through a tool is signed by the best name there is', async () => {
  const sign = (userId: string | number | null) => it.ledger.resolveSignerName({ userId })
  // User 12 has no name and nothing is bound yet, so what remains is a reference made from the id,
  // or from 'unknown' without one.
  expect([await sign('9'), await sign(12), await sign(null)]).toEqual(['周宁', 'user:12', 'user:unknown'])
  it.known.binding = { org_id: 'org-1', username: '李娜' }
  expect(await sign(12)).toBe('李娜')
  // The name stays on record after the installation has left its organisation.
  it.known.binding.org_id = null
  // The username is still in the binding here, but it counts only together with an org_id.
  expect(await sign(12)).toBe('user:12')
})

test('records are stamped with the installation that the organisation knows', () => {
  const { ledger, known } = it
  expect([ledger.readOrgId(), ledger.deriveOriginInstanceId(null)]).toEqual([null, null])
  known.binding = { org_id: 'org-1', username: null }
  expect(ledger.deriveOriginInstanceId(ledger.readOrgId())).toBe('i-1')
  expect(ledger.deriveOriginInstanceId('org-2')).toBeNull()
})
