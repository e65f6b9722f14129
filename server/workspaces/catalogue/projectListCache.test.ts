/*
 * Drives the list cache with scans that the test finishes or fails by hand and a clock that moves
 * only when told. Each scan resolves with an array of its own, so `toBe` shows which scan answered
 * a caller, and the length of `scans` shows how many have begun. The last test uses the cache with
 * the broadcast to open pages instead.
 */
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createBroadcastProjectsUpdated, createProjectListCache } from './projectListCache.ts'
import type { Workspace } from './workspace.ts'

/** Scans that end when the test says so; each answers a list of its own. */
function createScans() {
  const scans: { finish: () => void; fail: () => void }[] = []
  const lists: Workspace[][] = []
  let time = 0
  const cache = createProjectListCache(
    () =>
      new Promise((resolve, reject) => {
        const list: Workspace[] = []
        lists.push(list)
        scans.push({ finish: () => resolve(list), fail: () => reject(new Error('no disk')) })
      }),
    { now: () => time },
  )
  return { cache, scans, lists, passTime: (ms: number) => (time += ms) }
}

/**
 * `setImmediate` comes after the pending promise callbacks, so a scan that waited for another has
 * begun by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve))

test('callers share one scan until it is too old', async () => {
  const { cache, scans, lists, passTime } = createScans()
  const first = cache.getProjects('1')
  // The text and the number name the same user and share an entry.
  expect(cache.getProjects(1)).toBe(first)
  scans[0]!.finish()
  expect(await first).toBe(lists[0])
  expect(cache.getProjects('1')).toBe(first)
  passTime(60_000)
  void cache.getProjects('1')
  void cache.getProjects('2')
  // The first scan, one more for user 1 because 60,000 ms exceed the time to live, and one for
  // user 2.
  expect(scans).toHaveLength(3)
})

test('whoever asks after a change waits for a scan that began after it, never two at once', async () => {
  const { cache, scans, lists } = createScans()
  const stale = cache.getProjects()
  cache.invalidateProjectsCache()
  const fresh = cache.getProjects()
  expect(fresh).not.toBe(stale)
  // The waiting scan hasn't begun: it will see this change as well.
  cache.invalidateProjectsCache()
  expect(cache.getProjects()).toBe(fresh)
  expect(scans).toHaveLength(1)

  // Even a failed scan has to let the waiting one begin, and its clean-up must not remove the
  // newer entry.
  scans[0]!.fail()
  await expect(stale).rejects.toThrow('no disk')
  await settled()
  expect(scans).toHaveLength(2)
  scans[1]!.finish()
  expect(await fresh).toBe(lists[1])
  // The second scan began after both invalidations, so its list still counts as fresh.
  expect(cache.getProjects()).toBe(fresh)
})

test('a failed scan is told to those who waited and never kept', async () => {
  const { cache, scans } = createScans()
  const failing = cache.getProjects()
  scans[0]!.fail()
  await expect(failing).rejects.toThrow('no disk')
  // The cache's own rejection handler was attached before the test's, so the entry is gone by now.
  expect(cache.getProjects()).not.toBe(failing)
  expect(scans).toHaveLength(2)
})

test('every page’s user hears of the own workspaces, once', async () => {
  const env = createTestEnvironment()
  const sent: unknown[] = []
  const sockets = {
    connectedClients: [1, 2, 1].map((userId) => ({ user: { userId } })),
    broadcastToUser: (userId: number | string, message: unknown) => void sent.push([userId, message]),
  }
  const cache = createProjectListCache(async (userId) => [{ id: `of ${userId}` } as Workspace])
  await createBroadcastProjectsUpdated(env, { sockets }, cache)('files')
  const message = { type: 'projects_updated', changeType: 'files', timestamp: expect.any(String) }
  expect(sent).toEqual([1, 2].map((userId) => [userId, { ...message, projects: [{ id: `of ${userId}` }] }]))
  await env.end()
})
