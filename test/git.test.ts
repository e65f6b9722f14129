/*
 * Drives a running server through its git routes, with two workspaces and a test remote that wants
 * a password. Work goes from the first workspace to the remote, is cloned as the second, changed
 * and pushed there, and pulled back into the first. The steps build on one another in this order,
 * and `server` is replaced by its restarted self halfway.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTestRemote, type TestRemote } from '../server/workspaces/git/testRemote.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/**
 * The slash would end the host part of an address, and `ö` isn't ASCII, so this credential fails
 * wherever it is put into a URL unencoded.
 */
const login = { authType: 'userpass', username: 'bo', credential: 'pass/wörd' }
let remote: TestRemote
let server: RunningServer

beforeAll(async () => {
  remote = await startTestRemote({ username: login.username, password: login.credential })
  // The remote signs its certificate itself.
  server = await startServer({ GIT_SSL_NO_VERIFY: '1' })
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await remote.end()
})

const post = (route: string, body: object) => server.json('POST', `/api/git/${route}`, body)
/**
 * Reads the body whatever the status is, so the caller has to check the error in it.
 */
const refused = async (route: string, body: object) =>
  (await server.request('POST', `/api/git/${route}`, body)).json()
const get = (route: string, project: string) =>
  server.json('GET', `/api/git/${route}?${new URLSearchParams({ project })}`)

test('two workspaces exchange their work through a remote that asks for a password', async () => {
  const home = await server.addWorkspace('文档')
  writeFileSync(join(home.folder, '报告[1].md'), '第一稿\r\n')
  await post('init', { project: home.key })
  const origin = { project: home.key, name: 'origin', url: remote.url }
  await post('add-remote', origin)
  expect(await refused('push', { project: home.key })).toEqual({
    error: 'Authentication failed',
    details: expect.stringContaining('add it again with a user name'),
  })
  await post('remove-remote', origin)
  await post('add-remote', { ...origin, ...login })
  await post('push', { project: home.key })

  // Of the workspace that had this name before, only the mark is left that it was put away.
  const before = await server.addWorkspace('同事')
  await server.json('DELETE', `/api/projects/${encodeURIComponent(before.key)}`, {})
  // Without `force` this throws if nothing is there, so the DELETE before must have left the
  // folder in place.
  rmSync(before.folder, { recursive: true })
  // Opened before the clone, since a socket only gets what is sent while it is open.
  const page = await server.openSocket()
  const clone = { url: remote.url, projectName: '同事' }
  expect(await refused('clone-new-project', clone)).toMatchObject({
    error: 'Clone failed',
    details: expect.stringContaining('Authentication failed'),
  })
  expect(existsSync(before.folder)).toBe(false)
  await post('clone-new-project', { ...clone, ...login })
  const { projects } = await page.next('projects_updated', (frame) => frame.changeType === 'project-added')
  const there = projects.find(({ id }: { id: string }) => id === '同事')
  await page.close()

  writeFileSync(join(there.fullPath, '报告[1].md'), '第二稿\r\n')
  // As a git pattern, `报告[1].md` also matches `报告1.md`; the status has to keep the two apart.
  writeFileSync(join(there.fullPath, '报告1.md'), 'not meant')
  expect(await get('status', there.name)).toMatchObject({ modified: ['报告[1].md'], untracked: ['报告1.md'] })
  await post('commit', { project: there.name, message: '改了', files: ['报告[1].md'] })

  await server.stop()
  server = await server.restart()
  await server.signIn()
  // Neither request carries the login, so what was given with `add-remote` and with the clone has
  // to outlast the restart.
  await post('push', { project: there.name })
  await post('pull', { project: home.key })
  expect(readFileSync(join(home.folder, '报告[1].md'), 'utf8')).toBe('第二稿\r\n')
  expect(
    (await get('commits', home.key)).commits.map((commit: { message: string }) => commit.message),
  ).toEqual(['改了', 'Initial commit'])
  expect(await get('remote-status', home.key)).toMatchObject({ isUpToDate: true })
  expect(server.output()).not.toContain(login.credential)

  // A clone is a workspace like any other: it can be deleted with its folder.
  await server.json('DELETE', `/api/projects/${encodeURIComponent(there.name)}`, { deleteWorkspace: true })
  expect(existsSync(there.fullPath)).toBe(false)
})
