/*
 * Checks how the owner is read from the binding, how a stamp is found on a thing, and when a
 * delivered thing is blocked. Each test gets a new fixture, because the first one expects to start
 * unbound and then rewrites the binding. The other two pass plain values and leave the binding
 * alone.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestIdentity } from './testIdentity.ts'

let fixture: Awaited<ReturnType<typeof createTestIdentity>>
beforeEach(async () => {
  fixture = await createTestIdentity()
})
afterEach(() => fixture.env.end())

test('the installation names its present owner and the one before', async () => {
  const { kavroDb, resolveBoundIdentity, buildRoutineProvenance } = fixture.identity
  expect([resolveBoundIdentity(), await buildRoutineProvenance()]).toEqual([null, null])
  kavroDb.setBinding({ orgId: 'o-1', sub: 's-1', username: 'bo' })
  const owner = { orgId: 'o-1', sub: 's-1', username: 'bo', source: 'enrolled' }
  expect(resolveBoundIdentity()).toEqual({ ...owner, prev: null })
  expect(await buildRoutineProvenance()).toMatchObject({ orgId: 'o-1', sub: 's-1' })
  kavroDb.unbindBinding()
  expect([resolveBoundIdentity(), await buildRoutineProvenance()]).toEqual([null, null])
  // Unbinding in between must not lose the former owner: prev names o-1 and s-1 once o-2 is bound.
  kavroDb.setBinding({ orgId: 'o-2', sub: 's-2' })
  expect(resolveBoundIdentity()).toMatchObject({ orgId: 'o-2', prev: { orgId: 'o-1', sub: 's-1' } })
})

test('a thing tells whose it is, wherever it bears its stamp', () => {
  const { readProvenance, stampProvenance } = fixture.identity
  const stamp = stampProvenance({ orgId: 'o-1', sub: 's-1', sourceKey: 'crm', materializedBy: 'sync' })
  const bearers = [
    { provenance: stamp },
    { kavro: { provenance: stamp } },
    { metadata: { provenance: stamp } },
  ]
  for (const bearer of bearers) expect(readProvenance(bearer)).toEqual(stamp)
  // Without a stamp, the managedBy mark with an orgId is enough; what it lacks comes back as null.
  expect(readProvenance({ managedBy: 'kavro-cloud', orgId: 'o-1' })).toMatchObject({
    orgId: 'o-1',
    sub: null,
  })
  // An orgId without that mark proves nothing, nor does a provenance object without an orgId.
  const others = [null, 'text', { orgId: 'o-1' }, { provenance: { playbookId: 'p' } }, { kavro: null }]
  for (const other of others) expect(readProvenance(other)).toBeNull()
})

test('only delivered things of another organisation, or of nobody, stay out of use', () => {
  const blocks = (cloudManaged: boolean, provenanceOrgId: string | null, boundOrgId: string | null) =>
    fixture.identity.blocksForeignCloudAsset({ cloudManaged, provenanceOrgId, boundOrgId })
  expect([blocks(true, 'a', 'a'), blocks(false, 'b', 'a'), blocks(false, null, null)]).toEqual([
    ...[false, false, false],
  ])
  // In the last case both organisations are null and so equal, yet it is blocked because nobody is
  // bound.
  expect([blocks(true, 'b', 'a'), blocks(true, null, 'a'), blocks(true, null, null)]).toEqual([
    ...[true, true, true],
  ])
})
