/*
 * Runs the git tools through a test tool server, on a folder where given.run plays git commands
 * and given.write puts files. Each test gets a folder of its own, which is no repository until the
 * test runs init. Both the answers and the log lines of the calls are checked.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestGit, type TestGit } from '../../../../workspaces/git/testGit.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createGitServer } from './gitServer.ts'

let given: TestGit
beforeEach(async () => {
  given = await createTestGit()
})
afterEach(() => given.end())

/**
 * The defaults are worked out at each call, so they take the folder and log of the running test,
 * not of an earlier one.
 */
const serve = (workspacePath = given.folder, log = given.env.log) =>
  startTestToolServer('git', createGitServer(log, given), { workspacePath })

it('answers what git says of the workspace, and nothing of any other folder', async () => {
  const server = await serve()
  for (const tool of ['get_git_summary', 'get_recent_commits', 'get_diff_summary']) {
    expect(await server.call(tool)).toEqual({
      ok: false,
      error: 'Current workspace is not inside a git work tree.',
    })
  }
  // From here on the same server finds a repository, so it has to look at each call and not once
  // at its start.
  given.run('.', 'init', '-q')
  given.write({ 'a.md': 'a', 'b.md': 'b' })
  given.run('.', 'add', 'a.md')
  given.run('.', 'commit', '-qm', 'first')
  // Handed along as if the agent could choose the folder; the answers must still be about
  // given.folder.
  const elsewhere = { workspacePath: '/' }
  expect(await server.call('get_git_summary', { maxFiles: 1, ...elsewhere })).toMatchObject({
    ok: true,
    changedFileCount: 1,
    files: [{ path: 'b.md' }],
  })
  expect(await server.call('get_recent_commits', elsewhere)).toMatchObject({
    commits: [{ subject: 'first' }],
  })
  expect(await server.call('get_diff_summary', { staged: true })).toMatchObject({ summary: 'No diff.' })
  expect(await server.call('get_recent_commits', { limit: 51 })).toMatchObject({ isError: true })
  await server.end()
})

it('leaves a line in the log for each call, with the conversation of its turn', async () => {
  const missing = await serve(join(given.folder, 'missing'))
  expect(await missing.call('get_diff_summary', { staged: false })).toMatchObject({
    isError: true,
    text: expect.stringContaining('ENOENT'),
  })
  expect(given.env.logged.at(-1)).toMatch(/\[SystemMcpTool\].*staged: false.*resultSize: null.*ENOENT/)
  await missing.end()

  given.run('.', 'init', '-q')
  given.write({ 'a.md': 'a' })
  const server = await serve()
  // Set after the server has started: the log line must take the conversation at the call.
  server.turnRef.conversationId = 'second-turn'
  await server.call('get_git_summary')
  expect(given.env.logged.at(-1)).toMatch(
    /conversationId: 'second-turn'.*resultSize: 1,.*'read_only'.*error: null/,
  )
  await server.end()

  // A log that fails at every info line must not cost the agent its answer.
  const full = {
    ...given.env.log,
    info() {
      throw new Error('ENOSPC')
    },
  }
  const unlogged = await serve(given.folder, full)
  expect(await unlogged.call('get_git_summary')).toMatchObject({ ok: true })
  await unlogged.end()
})
