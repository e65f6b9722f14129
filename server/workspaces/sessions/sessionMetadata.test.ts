import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'

let it: TestSessions
let key: string
let file: string
beforeEach(() => {
  it = createTestSessions()
  key = it.addWorkspace('sales')
  file = join(it.env.paths.getUserClaudeProjectsDir('1'), key, 'session-meta.json')
})
afterEach(() => it.end())

const entry = async (sessionId = 's1') => (await it.sessions.loadSessionMetadata(key, '1'))[sessionId]

function write(path: string, contents: string) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, contents)
}

test('of titles that arrive together one stays, and none replaces the user’s', async () => {
  const { setSessionDisplayNameIfAbsent, setSessionDisplayName, updateSessionMetadata } = it.sessions
  const titles = ['a', 'b', ' '].map((title) => setSessionDisplayNameIfAbsent(key, 's1', title, '1'))
  expect(await Promise.all(titles)).toEqual([true, false, false])

  const rule = { source: 'auto', replaceOnlySources: ['auto'] }
  expect(await setSessionDisplayName(key, 's1', 'a', rule, '1')).toBe(false)
  expect(await setSessionDisplayName(key, 's1', ' b ', rule, '1')).toBe(true)
  expect(await entry()).toEqual({ displayName: 'b', displayNameSource: 'auto' })
  for (const source of [{}, { displayNameSource: 'user' }, { displayNameSource: 'fork' }]) {
    await updateSessionMetadata(key, 's2', { displayName: 'mine', ...source }, '1')
    expect(await setSessionDisplayName(key, 's2', 'c', rule, '1')).toBe(false)
  }
  expect(await setSessionDisplayName(key, 's2', 'c', { source: 'user' }, '1')).toBe(true)
  await expect(updateSessionMetadata(key, '', {}, '1')).rejects.toThrow('sessionId is required')
})

test('a session is bound once, be it to nobody', async () => {
  const { getSessionIdentity, setSessionEmployeeBindingIfAbsent, setSessionOriginIfAbsent } = it.sessions
  expect(await getSessionIdentity(key, 's1', '1')).toMatchObject({ employeeId: null, recorded: false })
  expect(await setSessionEmployeeBindingIfAbsent(key, 's1', {}, '1')).toBe(true)
  expect(await setSessionEmployeeBindingIfAbsent(key, 's1', { employeeId: 'e' }, '1')).toBe(false)
  expect(await setSessionOriginIfAbsent(key, 's1', { kind: 'delegated-work', workId: 7 }, '1')).toBe(true)
  expect(await setSessionOriginIfAbsent(key, 's1', { kind: 'companion' }, '1')).toBe(false)
  expect(await getSessionIdentity(key, 's1', '1')).toEqual({
    employeeId: null,
    employeeName: null,
    origin: { kind: 'delegated-work', workId: '7' },
    recorded: true,
  })
})

test('a damaged file is set aside, and the next change begins a new one', async () => {
  write(file, '{"s1": {"displayName": "周')
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual({})
  expect(await it.sessions.removeSessionMetadata(key, 's1', '1')).toBe(false)
  await it.sessions.updateSessionMetadata(key, 's2', { model: 'm' }, '1')
  const [copy] = readdirSync(dirname(file)).filter((name) => name.includes('damaged'))
  expect(readFileSync(join(dirname(file), copy!), 'utf8')).toBe('{"s1": {"displayName": "周')
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual({ s2: { model: 'm' } })

  write(file, '[]')
  await expect(it.sessions.updateSessionMetadata(key, 's1', {}, '1')).rejects.toThrow('damaged')
  expect(readFileSync(file, 'utf8')).toBe('[]')
})

test.each(['{"apiKey":"sk-secret"}', 'a database'])('agents get no copy of %j by a link', async (text) => {
  const secrets = join(it.env.root, '.secrets')
  write(secrets, text)
  mkdirSync(dirname(file), { recursive: true })
  symlinkSync(secrets, file)
  const change = it.sessions.updateSessionMetadata(key, 's1', { model: 'm' }, '1')
  await expect(change).rejects.toMatchObject({ code: 'PATH_LEADS_OUTSIDE' })
  expect(readdirSync(dirname(file))).toEqual(['session-meta.json'])
  expect(readFileSync(secrets, 'utf8')).toBe(text)
})

test('entries of an earlier release are taken over whole, and a removed one doesn’t come back', async () => {
  const earlier = join(it.env.root, '.claude', 'projects', key, 'session-meta.json')
  write(earlier, JSON.stringify({ s1: { model: 'old', displayName: 'x' }, s2: { model: 'old' } }))
  write(file, JSON.stringify({ s1: { model: 'new' } }))
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual({
    s1: { model: 'new' },
    s2: { model: 'old' },
  })
  await it.sessions.updateSessionMetadata(key, 's3', { model: 'm' }, '1')
  expect(Object.keys(JSON.parse(readFileSync(file, 'utf8'))).sort()).toEqual(['s1', 's2', 's3'])
  expect(await it.sessions.removeSessionMetadata(key, 's2', '1')).toBe(true)
  expect(await entry('s2')).toBeUndefined()
  expect(await it.sessions.removeSessionMetadata(key, 's2', '1')).toBe(false)
})

test('run summaries are kept up to a number, and remember every undo that was taken back', async () => {
  const { upsertSessionRunChangeSummary: store, getSessionRunChangeSummaries } = it.sessions
  const { markSessionRunChangeSummaryUndone: undo, markSessionRunChangeSummaryUndoReverted: revert } =
    it.sessions
  for (let run = 0; run < 52; run++) await store(key, 's1', { runId: `r${run}` }, '1')
  await store(key, 's1', { runId: ' r10 ', stat: { totalFiles: 1 } }, '1')
  const runs = (await getSessionRunChangeSummaries(key, 's1', '1')).map((summary) => summary.runId)
  expect([runs.length, runs[0], runs.at(-1)]).toEqual([50, 'r2', 'r10'])
  await store(key, 's2', { runId: 'of another' }, '2')
  const ofEverybody = await it.sessions.listRunChangeSummaries(key)
  expect(ofEverybody).toHaveLength(51)
  const ofAnother = {
    userId: '2',
    summary: expect.objectContaining({ sessionId: 's2', runId: 'of another' }),
  }
  expect(ofEverybody).toContainEqual(ofAnother)

  expect(await undo(key, 's1', 'unknown', {}, '1')).toBeNull()
  expect(await revert(key, 's1', 'r10', {}, '1')).toBeNull()
  const undone = await undo(key, 's1', 'r10', { backupRef: 'b', undoPartial: true, extra: 1 }, '1')
  expect(undone).toMatchObject({
    undone: true,
    undoneAt: expect.any(String),
    backupRef: 'b',
    undoPartial: true,
  })
  expect(undone).not.toHaveProperty('extra')
  expect(await revert(key, 's1', 'r10', { revertedByOp: 'op', restored: ['f'] }, '1')).toMatchObject({
    stat: { totalFiles: 1 },
    undone: false,
    undoneAt: null,
    undoHistory: [
      { undoneAt: undone!.undoneAt, backupRef: 'b', undoPartial: true, revertedByOp: 'op', restored: ['f'] },
    ],
  })
  expect(await revert(key, 's1', 'r10', {}, '1')).toBeNull()
  expect(await undo(key, 's1', 'r10', { undone: false }, '1')).toMatchObject({ undone: false })
})

test('guests join sessions that exist, once, and never as their founders', async () => {
  const join = (kind: string, id: string, name = id) =>
    it.sessions.upsertSessionParticipant(key, 's1', { kind, id, name, joinedAt: String(Math.random()) }, '1')
  await expect(join('employee', 'e1')).rejects.toThrow('Session does not exist')
  it.writeTranscript(key, 's1', turnOf('s1', 'words', { cwd: it.folderOf(key) }))
  const first = await join('employee', 'e1')
  expect(first.added).toBe(true)
  expect(await join('employee', 'e1')).toEqual({ ...first, added: false })
  const renamed = await join('employee', 'e1', 'new name')
  expect(renamed).toEqual({ added: false, participant: { ...first.participant, name: 'new name' } })
  expect((await entry())!.participants).toEqual([renamed.participant])

  await it.sessions.setSessionEmployeeBindingIfAbsent(key, 's1', { employeeId: 'boss' }, '1')
  for (const [kind, id] of [
    ['employee', 'boss'],
    ['user', '1'],
  ] as const) {
    await expect(join(kind, id)).rejects.toThrow('Founder participants are derived')
  }
  it.needs.rooms.isSessionRoomEnabled = () => false
  await expect(join('employee', 'e2')).rejects.toThrow('Session room is disabled')
})

test('a workspace whose key is too long for a folder has titles like any other, and can be deleted', async () => {
  const long = it.addWorkspace('长'.repeat(85))
  await it.sessions.updateSessionMetadata(long, 's1', { displayName: '周报' }, '1')
  expect(await it.sessions.loadSessionMetadata(long, '1')).toEqual({ s1: { displayName: '周报' } })
  expect(await it.sessions.clearSessions(long, '1')).toBe(true)
  await it.sessions.forgetWorkspace(long, '1')
  expect(await it.sessions.loadSessionMetadata(long, '1')).toEqual({})
})
