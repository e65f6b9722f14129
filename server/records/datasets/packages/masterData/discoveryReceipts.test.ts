import { readFileSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { acquireProcessDirectoryLock } from '../../../../base/files/directoryLock.ts'
import { createTestPackages } from '../testPackages.ts'
import type { MemoryService } from './discoveryReceipts.ts'
import { masterDataHash } from './packageFile.ts'

let { env, datasets, masterRoot } = {} as ReturnType<typeof createTestPackages>
/**
 * Follows the naming rule of the publisher: one file for each asset, named by the hash of its id.
 */
let receiptPath = ''
beforeEach(() => {
  ;({ env, datasets, masterRoot } = createTestPackages())
  receiptPath = join(masterRoot, 'memory', `${masterDataHash('hr:main')}.json`)
})
afterEach(() => env.end())

const inspection = { assetId: 'hr:main', namespace: 'hr-skill', descriptionHash: 'd1', text: '说明' }
const readReceipt = () => JSON.parse(readFileSync(receiptPath, 'utf8'))

/** A memory service that notes what the receipt says while it is asked. */
function createMemoryService(answer: () => object) {
  const sent: { content: string; receipt: string }[] = []
  const service = {
    enabled: true,
    isEnabled: () => service.enabled,
    async createOrUpdateMemory({ content }: Parameters<MemoryService['createOrUpdateMemory']>[0]) {
      // The receipt is read during the request, which shows what would remain on disk if the
      // process ended right here.
      sent.push({ content, receipt: readReceipt().status })
      return answer()
    },
  }
  const publish = (more = {}) =>
    datasets.publishMasterDataDiscovery({
      inspection,
      masterRoot,
      memoryService: service,
      memoryIdentity: 'me',
      // Answers the same hash as the inspection. A test that publishes another hash has to replace
      // both, or the publisher takes the asset for changed.
      recheck: async () => inspection,
      ...more,
    })
  return { service, sent, publish }
}

test('a description is sent once to each memory service', async () => {
  const answer = { saved: true, status: 'accepted', sessionRef: 's-1', taskId: 't-1' }
  const { sent, publish } = createMemoryService(() => answer)
  const receipt = {
    schema: 'hr-skill/discovery-receipt.v1',
    asset_id: 'hr:main',
    description_hash: 'd1',
    memory_identity: 'me',
    at: expect.any(String),
    status: 'accepted',
    submitted: true,
    session_ref: 's-1',
    task_id: 't-1',
  }
  expect(await publish()).toEqual(receipt)
  expect(readReceipt()).toEqual(receipt)
  // The mask drops the bits for the file type and leaves the permissions: reading and writing for
  // the owner alone.
  expect(statSync(receiptPath).mode & 0o777).toBe(0o600)
  // submitted speaks of this call, which sent nothing; the stored receipt keeps its true.
  expect(await publish()).toEqual({ ...receipt, submitted: false, duplicate: true })
  // The receipt stood there before the request left.
  expect(sent).toEqual([{ content: '说明', receipt: 'submitting' }])

  await publish({ memoryIdentity: 'somebody else' })
  await publish({
    inspection: { ...inspection, descriptionHash: 'd2' },
    recheck: async () => ({ ...inspection, descriptionHash: 'd2' }),
  })
  // One request from the first call, none from its repetition, one for the other identity and one
  // for the new hash.
  expect(sent).toHaveLength(3)
})

// An unknown outcome blocks the second call, so one request goes out. After 'auth-revoked' or
// 'skipped' nothing was stored, so the second call tries again. An answer that is saved but still
// pending counts as unknown.
test.each<[string, object, number]>([
  ['unknown', { saved: true, status: 'pending' }, 1],
  ['auth-revoked', { saved: false, skipped: true, reason: 'auth-revoked' }, 2],
  ['skipped', { saved: false, skipped: true, reason: 'missing-session-ref' }, 2],
])('%s after %j: two calls send %i', async (status, answer, requests) => {
  const { sent, publish } = createMemoryService(() => answer)
  expect(await publish()).toMatchObject({ status, submitted: false, session_ref: null })
  await publish()
  expect(sent).toHaveLength(requests)
})

test('a request without an answer is never repeated blindly', async () => {
  const { sent, publish } = createMemoryService(() => {
    throw new Error('connection reset')
  })
  const unknown = {
    status: 'unknown',
    submitted: false,
    reason: 'Remote submission outcome unknown; inspect before retrying.',
  }
  expect(await publish()).toMatchObject(unknown)
  // This answer comes from the receipt of the first call, reason included.
  expect(await publish()).toMatchObject({ ...unknown, duplicate: true })
  expect(sent).toHaveLength(1)
})

test('nothing is sent when memory is off, the asset has changed or somebody else is at it', async () => {
  const { service, sent, publish } = createMemoryService(() => ({}))
  service.enabled = false
  expect(await publish()).toMatchObject({ status: 'disabled', submitted: false })
  // The receipt now says 'disabled', which doesn't block a later attempt, so the following calls
  // get past the check for duplicates.
  service.enabled = true

  const recheck = async () => ({ ...inspection, descriptionHash: 'd2' })
  await expect(publish({ recheck })).rejects.toThrow('Asset changed after preview; refresh discovery request')

  // The test holds the lock itself. A busy answer has just these three fields, since the receipt
  // isn't read without the lock.
  const release = acquireProcessDirectoryLock(`${receiptPath}.lock`)
  expect(await publish()).toEqual({ status: 'busy', submitted: false, description_hash: 'd1' })
  // Must come before the loop, where a held lock would give 'busy' instead of the expected faults.
  release()

  const places: [string, string][] = [
    [receiptPath, 'Invalid discovery receipt path'],
    [`${receiptPath}.lock`, 'Invalid discovery lock'],
    [join(masterRoot, 'memory'), 'Invalid discovery receipt directory'],
  ]
  // The folder comes last because the receipt and the lock lie in it. Each link is removed again
  // so that it can't cause the fault of the next round.
  for (const [path, fault] of places) {
    rmSync(path, { recursive: true, force: true })
    symlinkSync(env.root, path)
    await expect(publish()).rejects.toThrow(fault)
    rmSync(path)
  }
  expect(sent).toEqual([])
})
