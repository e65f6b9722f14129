/*
 * Sends injected requests to the snapshot routes in a Fastify instance and checks the status, the
 * body and what the routes passed on. Each test gets its own workspace and app, shared through
 * `it` and `app`. `ask` builds the address and merges status and JSON body into one object, while
 * `it.called` holds the cache and reconcile calls that a restore or a rollback sets off.
 */
import Fastify, { type FastifyInstance, type InjectOptions } from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { AppError } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
let app: FastifyInstance
beforeEach(async () => {
  // Parameters arrive decoded: this one would not survive being decoded twice.
  it = createTestWorkspace('报表 100%')
  app = Fastify()
  // The routes read `user.id` and `user.username`, so without this hook they would throw. The
  // number 7 reaches the calls checked below as the string '7'.
  app.addHook('onRequest', async (request) => {
    request.user = { id: 7, username: 'ada' } as RequestUser
  })
  await app.register(it.snapshots.routes)
})
afterEach(async () => {
  await app.close()
  await it.env.end()
})

/**
 * `it.name` is read at each call, so a test can change the workspace in the address just before it
 * asks.
 */
async function ask(method: 'GET' | 'POST', path: string, payload?: InjectOptions['payload']) {
  const url = `/api/projects/${encodeURIComponent(it.name)}/snapshots${path}`
  // Without a payload the request has no body at all, which the POST routes must cope with as
  // well.
  const response = await app.inject({ method, url, ...(payload !== undefined && { payload }) })
  return { status: response.statusCode, ...response.json() }
}

test('takes, lists, compares and reads protection points, and restores a file', async () => {
  it.write({ '文件.txt': 'a\n' })
  const first = await ask('POST', '', { reason: '第一个' })
  expect(first).toMatchObject({ status: 200, success: true, committed: true })
  expect(await ask('POST', '')).toMatchObject({ committed: false, headCommit: first.commitId })
  it.write({ '文件.txt': 'b\n', new: 'x' })
  const { commitId } = await ask('POST', '', { allowEmpty: true })

  // 'abc' is no number, so the service falls back to its own limit and lists both points, the
  // newest first.
  const { snapshots } = await ask('GET', '?limit=abc')
  expect(snapshots).toMatchObject([
    { commitId },
    { commitId: first.commitId, reason: '第一个', actor: 'ada' },
  ])
  expect((await ask('GET', '?limit=0')).snapshots).toHaveLength(1)
  const file = encodeURIComponent('文件.txt')
  expect((await ask('GET', `/file-history?filePath=${file}`)).history).toHaveLength(2)
  // `maxFiles=0` is raised to 1. Without a base the point is compared with the workspace as it is:
  // one file changed and one is new, so two are counted, one is listed and the list is truncated.
  expect(await ask('GET', `/${first.commitId}/diff?maxFiles=0`)).toMatchObject({
    success: true,
    totalFiles: 2,
    truncated: true,
    files: [{ path: 'new' }],
  })
  expect(await ask('GET', `/${first.commitId}/file?filePath=${file}`)).toMatchObject({ content: 'a\n' })
  const patch = await ask('GET', `/${commitId}/patch?base=${first.commitId}&filePath=${file}`)
  expect(patch.patch).toContain('-a\n+b\n')

  // The first point has no file `new`, so restoring it from there means removing it. The second
  // point already holds it and serves as the backup.
  expect(await ask('POST', `/${first.commitId}/restore-file`, { filePath: 'new' })).toMatchObject({
    status: 200,
    success: true,
    restored: true,
    removed: true,
    backupRef: commitId,
  })
  expect(it.called).toEqual([
    ['cache', it.name],
    ['reconcile', it.name, '7', 'new'],
  ])
})

test('rolls back together with the deliveries', async () => {
  const { deliveries } = it.needs
  const ref = 'a'.repeat(40)
  // Handing the input back makes it part of the answer, where the test can see what the route
  // passed on.
  deliveries.undoRunWithDeliveries = async (input) => ({
    conflict: true,
    reason: '工作空间在撤销后已推进',
    input,
  })
  expect(await ask('POST', `/${ref}/rollback`, { operationId: 'op' })).toMatchObject({
    status: 409,
    success: false,
    error: '工作空间在撤销后已推进',
    input: {
      projectName: it.name,
      workspacePath: it.folder,
      targetRef: ref,
      actor: 'ada',
      operationId: 'op',
    },
  })
  // Expected after a conflict, too, and without a file path, because a rollback isn't about a
  // single file.
  expect(it.called).toEqual([
    ['cache', it.name],
    ['reconcile', it.name, '7'],
  ])

  deliveries.undoRunWithDeliveries = async () => {
    throw new AppError('SNAPSHOT_LOCK_TIMEOUT', 'Snapshot lock timeout')
  }
  expect(await ask('POST', `/${ref}/rollback`)).toEqual({ status: 423, error: 'Snapshot busy, please retry' })
})

// Seven hex digits pass as a ref, names such as HEAD don't. With both `filePath` and `base`
// missing, the patch route complains of the path first.
test.each([
  ['GET', '/HEAD/diff', 400, 'Invalid snapshot ref'],
  ['GET', '/--output=x/file?filePath=a', 400, 'Invalid snapshot ref'],
  ['POST', '/HEAD/rollback', 400, 'Invalid snapshot ref'],
  ['GET', '/abcdef0/diff?base=HEAD', 400, 'Invalid base ref'],
  ['GET', '/abcdef0/patch', 400, 'filePath is required'],
  ['GET', '/abcdef0/patch?filePath=a', 400, 'Invalid base ref'],
  ['GET', '/abcdef0/file?filePath=../x', 400, 'Invalid file path'],
  ['POST', '/abcdef0/restore-file', 400, 'filePath is required'],
] as const)('refuses %s %s', async (method, path, status, error) => {
  expect(await ask(method, path)).toEqual({ status, error })
})

test('says in the page’s words that a protection point is gone', async () => {
  const gone = 'This protection point no longer exists. Choose another one from the list.'
  for (const id of ['abcdef0', 'a'.repeat(40)]) {
    for (const path of ['diff', 'file?filePath=a', `patch?filePath=a&base=${id}`]) {
      expect(await ask('GET', `/${id}/${path}`), path).toEqual({ status: 500, error: gone })
    }
  }
})

test('answers 404 for a workspace that does not exist', async () => {
  // The encoded slash keeps this name within one segment of the address, so the route still
  // matches and the lookup of the workspace has to refuse it.
  it.name = '../elsewhere'
  for (const [method, path] of [
    ['GET', ''],
    ['POST', '/abcdef0/rollback'],
  ] as const) {
    expect(await ask(method, path)).toEqual({ status: 404, error: 'Project not found' })
  }
})
