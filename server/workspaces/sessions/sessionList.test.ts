/*
 * Checks which sessions a workspace lists, in what order and on which pages, and which transcript
 * files belong to them. The first test gives the list made-up files and counts how many are
 * parsed. The others write real transcripts for a fresh installation, choosing separately when the
 * conversation took place, when the file changed, in which folder it lies and whose it is. Listing
 * and finding files are often checked side by side, because a session must not be hidden from one
 * and reachable by the other.
 */
import { mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSessionList } from './sessionList.ts'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'
import { agentFolderName, pathOf } from './transcriptFolders.ts'

let it: TestSessions
let key: string
beforeEach(() => {
  it = createTestSessions()
  key = it.addWorkspace('sales')
})
afterEach(() => it.end())

/**
 * Gives the conversation and its file the same age; tests in which the two must differ call
 * `writeTranscript` themselves. The `cwd` in the entries ties the session to the workspace.
 */
function addSession(sessionId: string, minutesAgo: number, words = `about ${sessionId}`) {
  const cwd = it.folderOf(key)
  return it.writeTranscript(key, sessionId, turnOf(sessionId, words, { minutesAgo, cwd }), { minutesAgo })
}

const idsOf = (page: { sessions: { id: string }[] }) => page.sessions.map((session) => session.id)

test('pages follow one another, the latest session first, and read no more than they show', async () => {
  // s0 is the latest and each following one a second older, so the expected order is simply that
  // of the array.
  const files = Array.from({ length: 100 }, (_, index) => ({
    folder: '/folder',
    sessionId: `s${index}`,
    changedAt: 1_000_000 - index * 1000,
    size: 1,
  }))
  const parse = vi.fn(async (path: string) => {
    const file = files.find((each) => pathOf(each) === path)!
    const time = new Date(file.changedAt).toISOString()
    return [{ id: file.sessionId, summary: 's', messageCount: 1, lastActivity: time, createdAt: time }]
  })
  const { getSessionsSummary } = createSessionList(it.env, it.needs, {
    getSessionMetadata: async () => undefined,
    loadSessionMetadata: async () => ({}),
    parseJsonlSessions: parse,
    readTranscriptTimes: async (listed) => listed.map((file) => ({ ...file, latest: file.changedAt })),
    isSessionDeleted: () => false,
    openWorkspaceTranscripts: async () => ({
      listFolders: async () => [],
      // Handed over oldest first, so the right order can only come from the list's own sorting.
      list: async () => files.toReversed(),
      find: async () => [],
      isOwn: () => true,
    }),
  })
  const first = await getSessionsSummary(key, 20)
  expect(idsOf(first)).toEqual(files.slice(0, 20).map((file) => file.sessionId))
  expect(first).toMatchObject({ total: 100, hasMore: true, isLightweight: true, hasArchived: false })
  // Twenty sessions shown, twenty files parsed: the page has to be chosen by the times alone,
  // before any transcript is parsed.
  expect(parse).toHaveBeenCalledTimes(20)
  // Only five of the hundred are left after the first 95, so the page is shorter than its limit.
  expect(idsOf(await getSessionsSummary(key, 20, 95))).toEqual(['s95', 's96', 's97', 's98', 's99'])
})

test('a note that was added to an old transcript later doesn’t put it in front', async () => {
  addSession('latest', 10)
  const cwd = it.folderOf(key)
  // The words are 99 minutes old but the file changed 5 minutes ago. By file time it would come
  // before `latest`, which is 10 minutes old; by what was said it comes after.
  it.writeTranscript(key, 'old', turnOf('old', 'long ago', { minutesAgo: 99, cwd }), { minutesAgo: 5 })
  expect(idsOf(await it.sessions.getSessions(key, 1, 0, '1'))).toEqual(['latest'])
})

test('no link in the home of an agent leads to the sessions of somebody else', async () => {
  const file = addSession('private', 1)
  const [theirs, ours] = ['1', '2'].map((userId) => it.env.paths.getUserClaudeProjectsDir(userId)) as [
    string,
    string,
  ]
  // The link stands in turn for the transcript, for the folder around it and for the whole
  // projects directory. In the last case the relative path is empty, so the link takes the place
  // of `ours` itself.
  for (const place of [file, dirname(file), theirs]) {
    const link = join(ours, relative(theirs, place))
    // Clears the link of the round before. Removing a link leaves its target alone, which the last
    // check of the test relies on.
    rmSync(ours, { recursive: true, force: true })
    mkdirSync(dirname(link), { recursive: true })
    symlinkSync(place, link)
    expect.soft(idsOf(await it.sessions.getSessions(key, 5, 0, '2')), place).toEqual([])
    expect.soft(await it.sessions.getSessionTranscriptFiles(key, 'private', '2'), place).toEqual([])
  }
  // The owner still sees the session, so the empty answers above don't come from a transcript that
  // is gone.
  expect(idsOf(await it.sessions.getSessions(key, 5, 0, '1'))).toEqual(['private'])
})

test('after a restore every session is still there, in its order', async () => {
  const ids = Array.from({ length: 60 }, (_, index) => `s${index}`)
  const cwd = it.folderOf(key)
  for (const [index, id] of ids.entries()) {
    // The files were written in another order, long after the conversations.
    it.writeTranscript(key, id, turnOf(id, 'hi there', { minutesAgo: index, cwd }), {
      minutesAgo: (index * 7) % 60,
    })
  }
  // Three pages asked for at once must join without a gap or a repetition.
  const pages = await Promise.all(
    [0, 20, 40].map((from) => it.sessions.getSessionsSummary(key, 20, from, '1')),
  )
  expect(pages.flatMap(idsOf)).toEqual(ids)
})

test('sessions that were put away take no place of others, until they go on', async () => {
  for (let index = 0; index < 30; index++) {
    // These are 10 to 39 minutes old and so all later than `a` and `b`. If they were removed only
    // after cutting a page of 20, the first page would be empty.
    addSession(`away${index}`, index + 10)
    await it.sessions.updateSessionMetadata(
      key,
      `away${index}`,
      { archivedAt: new Date().toISOString() },
      '1',
    )
  }
  for (const id of ['a', 'b']) addSession(id, 100)
  const list = async (archived?: 'only' | 'include') =>
    it.sessions.getSessionsSummary(key, 20, 0, '1', archived && { archived })
  expect(await list()).toMatchObject({ sessions: [{}, {}], total: 2, hasMore: false, hasArchived: true })
  expect(await list('only')).toMatchObject({ total: 30, hasMore: true })
  expect(await list('include')).toMatchObject({ total: 32 })

  // Dated a minute ahead, its last words are later than the moment it was put away. That brings it
  // back to the front of the list and leaves 29 of the 30 among the archived.
  addSession('away7', -1)
  expect(idsOf(await list())[0]).toBe('away7')
  expect((await list('only')).total).toBe(29)
})

test('a session shows what is known about it, and nothing else', async () => {
  addSession('s1', 2, 'hello')
  addSession('s2', 1)
  // Title, source and origin are expected in the list as they are. The blank progress sentence and
  // the employee's id, stored beside them, must not appear.
  const known = { displayName: '周报', displayNameSource: 'user', origin: { kind: 'companion' } }
  await it.sessions.updateSessionMetadata(
    key,
    's2',
    { ...known, progressSentence: ' ', employeeId: 'e' },
    '1',
  )
  const { sessions } = await it.sessions.getSessions(key, 5, 0, '1')
  expect(sessions).toEqual([
    {
      id: 's2',
      summary: 'about s2',
      messageCount: 2,
      lastActivity: expect.any(String),
      createdAt: expect.any(String),
      cwd: it.folderOf(key),
      participants: [expect.objectContaining({ kind: 'user', id: '1' })],
      ...known,
    },
    expect.not.objectContaining({ displayName: expect.anything() }),
  ])
  // A mere "hello" gives no summary, so the general title is shown instead.
  expect(sessions[1]!.summary).toBe('New Session')
  expect((await it.sessions.getSessions(key, 5, 0, '2')).total).toBe(0)
})

test('deleted sessions and those that the assistant keeps to itself are not listed', async () => {
  for (const id of ['s1', 'deleted', 'internal']) addSession(id, 1)
  it.deleted.add('deleted')
  it.needs.assistant.sessionVisibilitySnapshot = () => ({ isVisible: (id) => id !== 'internal' })
  expect(idsOf(await it.sessions.getSessionsSummary(key, 5, 0, '1'))).toEqual(['s1'])
  // The file is still there, but a deleted session must not be reachable through its transcript
  // either.
  expect(await it.sessions.getSessionTranscriptFiles(key, 'deleted', '1')).toEqual([])
})

test('workspaces for which the agent program has one folder keep their sessions apart', async () => {
  // Both names lead to one folder of the agent program, so the folder can't tell whose a
  // transcript is; the `cwd` in its entries has to.
  const keys = ['a-b', 'a_b'].map((name) => it.addWorkspace(name))
  const files = keys.map((each, index) =>
    it.writeTranscript(each, `s${index}`, turnOf(`s${index}`, 'hi there', { cwd: it.folderOf(each) })),
  )
  for (const [index, each] of keys.entries()) {
    // The other workspace's session: 1 for 0, and 0 for 1. Its file lies in the same folder and
    // still must not be found.
    const other = `s${1 - index}`
    expect(idsOf(await it.sessions.getSessions(each, 5, 0, '1'))).toEqual([`s${index}`])
    expect(await it.sessions.getSessionTranscriptFiles(each, other, '1')).toEqual([])
    expect(await it.sessions.getSessionTranscriptFiles(each, `s${index}`, '1')).toEqual([files[index]])
    expect(await it.sessions.getWorkspaceTranscriptFiles(each, '1')).toEqual([files[index]])
  }
  // Also for a workspace whose folder is gone.
  it.needs.catalogue.resolveProjectFullPath = async () => null
  // With no path resolved for the workspace, its own file must be found and its neighbour's left
  // out all the same.
  expect(await it.sessions.getWorkspaceTranscriptFiles(keys[0]!, '1')).toEqual([files[0]])
})

test('a session that began in a folder of the workspace is its own, unless that is a workspace as well', async () => {
  const keys = { inner: it.addWorkspace('sales/inner'), beside: it.addWorkspace('sales-2026') }
  // Files each transcript under the folder name that belongs to its `cwd`, as if the agent had
  // been started there and not in the workspace's own folder.
  const begin = (sessionId: string, name: string) => {
    const cwd = join(it.env.root, name)
    const [folder, entries] = [agentFolderName(cwd), turnOf(sessionId, 'hi there', { cwd })]
    return it.writeTranscript(key, sessionId, entries, { folder })
  }
  const files = [begin('s1', 'sales/2026'), begin('s2', 'sales')]
  // `sales-2026` differs from `sales/2026` in one separator only, yet it is a workspace beside
  // `sales` and not a folder in it.
  begin('s3', 'sales-2026')
  // Lies within both `sales` and `sales/inner`; the innermost workspace gets it.
  begin('s4', 'sales/inner/deep')
  const listed = async (of: string) => idsOf(await it.sessions.getSessionsSummary(of, 5, 0, '1')).sort()
  expect(await listed(key)).toEqual(['s1', 's2'])
  expect(await listed(keys.beside)).toEqual(['s3'])
  expect(await listed(keys.inner)).toEqual(['s4'])
  expect(await it.sessions.getSessionTranscriptFiles(key, 's1', '1')).toEqual([files[0]])
  expect(await it.sessions.getSessionTranscriptFiles(key, 's3', '1')).toEqual([])
  expect((await it.sessions.getWorkspaceTranscriptFiles(key, '1')).sort()).toEqual(files.sort())
})

test('sessions are found in the folders of earlier releases, and where nobody would look', async () => {
  const cwd = it.folderOf(key)
  const parts = [
    turnOf('old', 'first', { minutesAgo: 9, cwd }),
    turnOf('old', 'second', { minutesAgo: 1, cwd }),
  ]
  // One conversation in two files, the first half in a folder named after the workspace key, the
  // second in the usual one. It must be listed once, with 2 + 2 = 4 messages.
  it.writeTranscript(key, 'old', parts[0]!, { folder: key })
  it.writeTranscript(key, 'old', parts[1]!)
  // One file of two sessions, named after neither.
  it.writeTranscript(key, 'both', [...turnOf('x', 'one'), ...turnOf('y', 'two')], {
    folder: key,
    minutesAgo: 3,
  })
  // A routine's, in which a user has gone on.
  const night = turnOf('night', 'report', { minutesAgo: 9, cwd })
  it.writeTranscript(key, 'night', night, { userId: 'default' })
  // The user's file repeats the routine's two messages and adds two. Entries that occur in both
  // files count once, so four are expected and not six.
  it.writeTranscript(key, 'night', [...night, ...turnOf('night', 'and more', { cwd })])
  const { sessions } = await it.sessions.getSessions(key, 5, 0, '1')
  expect(sessions.map(({ id, messageCount }) => [id, messageCount]).sort()).toEqual([
    ['night', 4],
    ['old', 4],
    ['x', 2],
    ['y', 2],
  ])
  // Found by what the file contains, since its name is `both`.
  expect(await it.sessions.getSessionTranscriptFiles(key, 'y', '1')).toHaveLength(1)
  expect(await it.sessions.getSessionMessages(key, 'old', '1')).toHaveLength(4)

  const moved = it.addWorkspace('moved')
  it.writeTranscript(moved, 's1', turnOf('s1', 'hi there', { cwd: it.folderOf(moved) }), {
    folder: 'some-name',
  })
  expect(idsOf(await it.sessions.getSessionsSummary(moved, 5, 0, '1'))).toEqual(['s1'])
  expect(await it.sessions.getSessionTranscriptFiles(moved, 's1', '1')).toHaveLength(1)
  // An id that is a path finds nothing, though a session `s1` exists.
  expect(await it.sessions.getSessionTranscriptFiles(moved, '../s1', '1')).toEqual([])
})
