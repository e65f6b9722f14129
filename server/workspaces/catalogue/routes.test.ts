/*
 * Sends requests to the workspace routes through Fastify's `inject`, so no port is opened, and
 * compares status and body. Each test gets a new catalogue, whose routes are registered on an app
 * that signs every request in as user 1. `call` sends a request and reads the answer as JSON, with
 * `pathOf` turning a folder into the URL of its workspace. The two tests of a failing or slow list
 * use `openList` instead, which registers the routes on a server of its own with a mock in place
 * of `getProjects`.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import Fastify, { type FastifyInstance, type InjectOptions } from 'fastify'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createProjectRoutes } from './projectRoutes.ts'
import { createTestCatalogue, type TestCatalogue } from './testCatalogue.ts'

let it: TestCatalogue
let app: FastifyInstance

beforeEach(async () => {
  it = createTestCatalogue()
  app = createApp()
  await app.register(it.catalogue.routes)
})
afterEach(async () => {
  // The app closes first, so that no request is still using the catalogue when it ends.
  await app.close()
  await it.end()
})

function createApp(): FastifyInstance {
  // Fastify answers 404 for a path parameter of more than 100 characters unless this limit is
  // raised, and a workspace key, made from a path, can be longer than that.
  const server = Fastify({ routerOptions: { maxParamLength: 4096 } })
  server.addHook('onRequest', async (request) => {
    request.user = { id: 1, username: 'ann' } as RequestUser
  })
  return server
}

async function call(method: InjectOptions['method'] & string, path: string, payload?: object) {
  // Without a payload the member is left out altogether, so a GET carries no body.
  const answer = await app.inject({
    method,
    url: `/api${path}`,
    ...(payload && { payload }),
  } as InjectOptions)
  // `json()` throws on a body that isn't JSON, so refusals have to answer in JSON as well.
  return { status: answer.statusCode, body: answer.json() }
}

const pathOf = (folder: string) => `/projects/${encodeURIComponent(it.keyOf(folder))}`

test('a workspace is added, seen, described and renamed, and every page hears of it', async () => {
  // A percent sign and Chinese characters in the path show up a key that is encoded or decoded
  // once too often.
  it.write('100%/财务/a.txt')
  const folder = join(it.root, '100%/财务')
  expect(await call('POST', '/projects/create-manual', { path: '  ' })).toEqual({
    status: 400,
    body: { error: 'Project path is required' },
  })
  const added = await call('POST', '/projects/create-manual', { path: ` ${folder} ` })
  expect(added.body).toMatchObject({ success: true, project: { fullPath: folder } })
  // The same folder without the blanks around it is refused: the path was trimmed before it was
  // stored.
  expect(await call('POST', '/projects/create-manual', { path: folder })).toMatchObject({
    status: 500,
    body: { error: `Project already configured for path: ${folder}` },
  })

  const url = pathOf('100%/财务')
  await call('PUT', `${url}/metadata`, { workspace: { icon: { abbr: '财' } }, gitBranch: 'dev' })
  await call('PUT', `${url}/config`, { banner: 'b.webp', description: 'd', other: 1 })
  expect((await call('PUT', `${url}/rename`, { displayName: ' 财务部 ' })).body).toEqual({ success: true })
  // Polled, as a broadcast may come after the answer. Six requests were sent, but the two refused
  // ones tell nobody, which leaves four.
  await expect.poll(() => it.sent).toHaveLength(4)
  expect(it.sent.map(({ userId, message }) => [userId, message.type, message.changeType])).toEqual([
    [1, 'projects_updated', 'project-added'],
    [1, 'projects_updated', 'project-metadata'],
    [1, 'projects_updated', 'project-config'],
    [1, 'projects_updated', 'project-renamed'],
  ])

  // The banner sent to `config` comes back twice, at the top level and inside `workspace`, where
  // it joins the icon that `metadata` had set. The comparison below is exact, so the unknown
  // member `other` must not appear.
  const workspace = { icon: { abbr: '财' }, banner: 'b.webp' }
  const configured = { displayName: '财务部', description: 'd', banner: 'b.webp', workspace }
  expect((await call('GET', url)).body).toEqual({
    name: it.keyOf('100%/财务'),
    type: 'custom',
    path: folder,
    fullPath: folder,
    gitRemote: null,
    gitBranch: 'dev',
    gitStatus: 'clean',
    manuallyAdded: true,
    originalPath: folder,
    ...configured,
  })
  expect((await call('GET', `${url}/config`)).body).toMatchObject({ name: '财务部', ...configured })
  const list = (await call('GET', '/projects')).body as { id: string }[]
  // The list identifies the workspace by the last part of its path, not by its key.
  expect(list.find((project) => project.id === '财务')).toMatchObject({
    displayName: '财务部',
    banner: 'b.webp',
  })
})

test('a request can’t say which folder a workspace is, or that there is one', async () => {
  it.write('sales/a.txt')
  const fields = { originalPath: '/etc', path: '/etc', fullPath: '/etc', manuallyAdded: true, deleted: true }
  await call('PUT', `${pathOf('sales')}/metadata`, { ...fields, category: 'x' })
  // Of the six members sent only `category` is stored; the exact comparison would show any of the
  // others.
  expect((await it.catalogue.loadProjectConfig())[it.keyOf('sales')]).toEqual({ category: 'x' })
  // `%2F` doesn't split the URL, so the second key reaches the route as one parameter and is
  // decoded to `../../etc`. Malformed keys get 400, well-formed ones without a workspace 404.
  for (const key of ['__proto__', '..%2F..%2Fetc']) {
    expect(await call('PUT', `/projects/${key}/metadata`, { category: 'x' }), key).toMatchObject({
      status: 400,
    })
  }
  for (const change of ['config', 'metadata', 'rename']) {
    expect(await call('PUT', `${pathOf('gone')}/${change}`, { displayName: 'x' }), change).toMatchObject({
      status: 404,
    })
  }
  expect((await call('DELETE', '/projects/..%2F..%2Fetc', { force: true })).status).toBe(400)
  expect((await call('DELETE', '/projects/nobody', { force: true })).status).toBe(404)
})

test('deleting with the folder also removes what runs left in the progress stores', async () => {
  const { name, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  const deleteProject = vi.fn()
  it.needs.progress.progressEventStore.deleteProject = deleteProject
  // One store works and the other throws: the deletion still answers 200, and the failure appears
  // only in the log.
  it.needs.progress.taskExecutionStore.deleteProject = () => {
    throw new Error('locked')
  }
  expect(await call('DELETE', `/projects/${name}`, { deleteWorkspace: true })).toEqual({
    status: 200,
    body: { success: true },
  })
  expect(existsSync(fullPath)).toBe(false)
  expect(deleteProject).toHaveBeenCalledWith(name, '1')
  expect(it.env.logged.join()).toContain('[TaskExecutions] project delete degraded: locked')
})

test('a failing list is tried three times', async () => {
  const getProjects = vi.fn<() => Promise<never[]>>()
  const list = await openList(getProjects)
  // The first request uses up two failures and a success, three calls. From then on every call
  // fails, so the second request gives up after three more, which makes six.
  getProjects
    .mockRejectedValueOnce(new Error('a'))
    .mockRejectedValueOnce(new Error('b'))
    .mockResolvedValueOnce([])
  expect(await list()).toEqual([200, []])
  getProjects.mockRejectedValue(new Error('c'))
  expect((await list())[0]).toBe(500)
  expect(getProjects).toHaveBeenCalledTimes(6)
})

test('a slow list is answered in time, and its failure begins no other', async () => {
  // The test itself decides when the scan ends, so the deadline of 1 ms is sure to pass first.
  const scan = Promise.withResolvers<never[]>()
  const getProjects = vi.fn(() => scan.promise)
  const list = await openList(getProjects, { listDeadlineMs: 1 })
  expect(await list()).toEqual([408, { error: 'Projects loading timeout' }])
  // The failure comes after the 408 has been sent. It must neither start another try nor surface
  // as an unhandled rejection.
  scan.reject(new Error('d'))
  // Longer than the pause before another try.
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect(getProjects).toHaveBeenCalledTimes(1)
})

async function openList(getProjects: () => Promise<never[]>, options?: { listDeadlineMs: number }) {
  const server = createApp()
  await server.register(createProjectRoutes(it.env, { ...it.catalogue, getProjects }, options))
  return async () => {
    const answer = await server.inject('/api/projects')
    return [answer.statusCode, answer.json()]
  }
}
