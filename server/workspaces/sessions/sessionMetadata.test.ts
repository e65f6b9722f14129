/*
 * Runs the sessions of a temporary installation against real files and a real database, and checks
 * what they remember beside the transcripts: titles, bindings, run summaries and guests. Each case
 * starts with one fresh workspace, and user '1' does nearly all the work in it. The
 * session-meta.json files are what earlier releases kept; their entries are taken into the
 * database on the first access, so a case has to write such a file before the call that should
 * find it. Where a case asks what outlives a restart, it builds a second set of sessions over the
 * same database.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createSessions } from './index.ts'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'

let it: TestSessions
let key: string
let file: string
beforeEach(() => {
  it = createTestSessions()
  key = it.addWorkspace('sales')
  // The user's own file of an earlier release. It doesn't exist until a case writes it.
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
  // None of the three is awaited before the next is asked for. Changes of one session take turns,
  // so 'a' is written first and the others find a title in place.
  const titles = ['a', 'b', ' '].map((title) => setSessionDisplayNameIfAbsent(key, 's1', title, '1'))
  expect(await Promise.all(titles)).toEqual([true, false, false])

  // Allows a new title just where the present one came from 'auto'. Setting 'a' over 'a' changes
  // nothing and answers false; ' b ' is trimmed and stored as 'b'.
  const rule = { source: 'auto', replaceOnlySources: ['auto'] }
  expect(await setSessionDisplayName(key, 's1', 'a', rule, '1')).toBe(false)
  expect(await setSessionDisplayName(key, 's1', ' b ', rule, '1')).toBe(true)
  expect(await entry()).toEqual({ displayName: 'b', displayNameSource: 'auto' })
  // The round without a source has to come first: an update lays its fields over the entry, so a
  // source from a former round would still be there. A title without a source is thus protected
  // like the user's own.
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
  // An empty binding still writes employeeId as null. That the field is present is what makes the
  // next attempt, with a real employee, answer false.
  expect(await setSessionEmployeeBindingIfAbsent(key, 's1', {}, '1')).toBe(true)
  expect(await setSessionEmployeeBindingIfAbsent(key, 's1', { employeeId: 'e' }, '1')).toBe(false)
  // The number 7 comes back as the text '7'.
  expect(await setSessionOriginIfAbsent(key, 's1', { kind: 'delegated-work', workId: 7 }, '1')).toBe(true)
  expect(await setSessionOriginIfAbsent(key, 's1', { kind: 'companion' }, '1')).toBe(false)
  expect(await getSessionIdentity(key, 's1', '1')).toEqual({
    employeeId: null,
    employeeName: null,
    origin: { kind: 'delegated-work', workId: '7' },
    recorded: true,
  })
})

test('a damaged file of an earlier release is said to be, loses nothing, and counts when it is whole again', async () => {
  // JSON that is cut off in the middle of a string, as after a write that was interrupted.
  write(file, '{"s1": {"displayName": "周')
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual({})
  expect(await it.sessions.removeSessionMetadata(key, 's1', '1')).toBe(false)
  await it.sessions.updateSessionMetadata(key, 's2', { model: 'm' }, '1')
  // Loading, removing and updating each came upon the damaged file, yet one line is logged.
  expect(it.env.logged.filter((line) => line.includes('is damaged and was left untouched'))).toHaveLength(1)
  expect(readFileSync(file, 'utf8')).toBe('{"s1": {"displayName": "周')

  write(file, JSON.stringify({ s1: { displayName: '周报' }, s2: { model: 'old' } }))
  // Once it can be parsed, the file adds s1, but its s2 gives way to the entry that was written to
  // the database meanwhile.
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual({
    s2: { model: 'm' },
    s1: { displayName: '周报' },
  })
})

test('nothing is taken over from where an agent has made a link to', async () => {
  const secrets = join(it.env.root, '.secrets')
  // Valid metadata on purpose: if the link were followed, s1 would turn up below. Nothing but the
  // refusal of the link keeps it out.
  write(secrets, '{"s1":{"displayName":"sk-secret"}}')
  mkdirSync(dirname(file), { recursive: true })
  symlinkSync(secrets, file)
  await it.sessions.updateSessionMetadata(key, 's2', { model: 'm' }, '1')
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual({ s2: { model: 'm' } })
})

test('files of earlier releases are taken over once and stay, without what is deleted since', async () => {
  const earlier = join(it.env.root, '.claude', 'projects', key, 'session-meta.json')
  // s1 is in both files and the user's own is nearer, so that one counts as a whole: 'then' isn't
  // mixed into it. The text under s5 is no entry and is skipped.
  write(earlier, JSON.stringify({ s1: { model: 'old', archivedAt: 'then' }, s2: { model: 'old' } }))
  const own = { s1: { model: 'new' }, s4: { archivedAt: 'now' }, s5: 'no entry' }
  write(file, JSON.stringify(own))
  const before = { s1: { model: 'new' }, s2: { model: 'old' }, s4: { archivedAt: 'now' } }
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual(before)
  // The farther s1 does have an archivedAt, but the nearer one without it hides it, which leaves
  // s4.
  expect(await it.sessions.loadSessionMetadata(key, '1', 'archivedAt')).toEqual({ s4: before.s4 })

  await it.sessions.updateSessionMetadata(key, 's1', { displayName: '周报' }, '1')
  expect(await it.sessions.removeSessionMetadata(key, 's2', '1')).toBe(true)
  expect(await it.sessions.removeSessionMetadata(key, 's2', '1')).toBe(false)
  // The update of s1 went to the database alone, and s2 wasn't in this file.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(own)
  // Removing s2 also takes it out of the farther file; otherwise the next adoption would bring it
  // back.
  expect(Object.keys(JSON.parse(readFileSync(earlier, 'utf8')))).toEqual(['s1'])

  // As after a kill between the entries and the note that all of them are there.
  const database = it.env.databases.open(join(it.env.paths.getSorvaneDir(), 'sessions.db'))
  // Without the note the files are read again. Entries that are already in the database win, so s1
  // keeps its new title.
  database.exec('DELETE FROM adopted_files')
  const after = { s1: { model: 'new', displayName: '周报' }, s4: before.s4 }
  expect(await createSessions(it.env, it.needs).loadSessionMetadata(key, '1')).toEqual(after)

  // Somebody has gone back to such a release for a while.
  write(file, JSON.stringify({ ...own, s6: { displayName: '月报' } }))
  // A changed file is looked at once more and adds s6, while s1 keeps what the database has.
  const further = { ...after, s6: { displayName: '月报' } }
  expect(await createSessions(it.env, it.needs).loadSessionMetadata(key, '1')).toEqual(further)
})

test('a damaged database is kept under another name, and costs no conversation', async () => {
  it.writeTranscript(key, 's1', turnOf('s1', 'the words', { cwd: it.folderOf(key) }))
  const database = join(it.env.paths.getSorvaneDir(), 'sessions.db')
  writeFileSync(database, 'no database at all, but as long as one might be')
  // The summary comes from the transcript, so the list needs nothing from the lost database.
  expect((await it.sessions.getSessions(key, 5, 0, '1')).sessions).toMatchObject([{ summary: 'the words' }])
  const [copy] = readdirSync(dirname(database)).filter((name) => name.startsWith('sessions.db.damaged-'))
  expect(readFileSync(join(dirname(database), copy!), 'utf8')).toContain('no database at all')
})

test('run summaries are kept up to a number, and remember every undo that was taken back', async () => {
  const { upsertSessionRunChangeSummary: store, getSessionRunChangeSummaries } = it.sessions
  const { markSessionRunChangeSummaryUndone: undo, markSessionRunChangeSummaryUndoReverted: revert } =
    it.sessions
  for (let run = 0; run < 52; run++) await store(key, 's1', { runId: `r${run}` }, '1')
  // The id is trimmed, so this replaces r10 and moves it to the end. Of r0 to r51 the limit of 50
  // had already dropped r0 and r1, hence r2 is first.
  await store(key, 's1', { runId: ' r10 ', stat: { totalFiles: 1 } }, '1')
  const runs = (await getSessionRunChangeSummaries(key, 's1', '1')).map((summary) => summary.runId)
  expect([runs.length, runs[0], runs.at(-1)]).toEqual([50, 'r2', 'r10'])
  await store(key, 's2', { runId: 'of another' }, '2')
  // The 50 of user '1' and the one of user '2'.
  const ofEverybody = await it.sessions.listRunChangeSummaries(key)
  expect(ofEverybody).toHaveLength(51)
  const ofAnother = {
    userId: '2',
    summary: expect.objectContaining({ sessionId: 's2', runId: 'of another' }),
  }
  expect(ofEverybody).toContainEqual(ofAnother)

  expect(await undo(key, 's1', 'unknown', {}, '1')).toBeNull()
  // A run that wasn't undone has no undo to take back.
  expect(await revert(key, 's1', 'r10', {}, '1')).toBeNull()
  const undone = await undo(key, 's1', 'r10', { backupRef: 'b', undoPartial: true, extra: 1 }, '1')
  expect(undone).toMatchObject({
    undone: true,
    undoneAt: expect.any(String),
    backupRef: 'b',
    undoPartial: true,
  })
  expect(undone).not.toHaveProperty('extra')
  // The details of the undo move into the history together with those of the revert, and the run's
  // stat stays.
  expect(await revert(key, 's1', 'r10', { revertedByOp: 'op', restored: ['f'] }, '1')).toMatchObject({
    stat: { totalFiles: 1 },
    undone: false,
    undoneAt: null,
    undoHistory: [
      { undoneAt: undone!.undoneAt, backupRef: 'b', undoPartial: true, revertedByOp: 'op', restored: ['f'] },
    ],
  })
  expect(await revert(key, 's1', 'r10', {}, '1')).toBeNull()
  // A value that is handed in for undone wins over the true that an undo sets by itself.
  expect(await undo(key, 's1', 'r10', { undone: false }, '1')).toMatchObject({ undone: false })
})

test('guests join sessions that exist, once, and never as their founders', async () => {
  // A random joinedAt makes each call differ, so equal answers below prove that the time of the
  // first joining is kept.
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

  // From here on 'boss' is the session's employee, a founder like user '1', and neither may be
  // entered as a guest.
  await it.sessions.setSessionEmployeeBindingIfAbsent(key, 's1', { employeeId: 'boss' }, '1')
  for (const [kind, id] of [
    ['employee', 'boss'],
    ['user', '1'],
  ] as const) {
    await expect(join(kind, id)).rejects.toThrow('Founder participants are derived')
  }
  // Switched off after the sessions were created: the setting is asked for at each joining.
  it.needs.rooms.isSessionRoomEnabled = () => false
  await expect(join('employee', 'e2')).rejects.toThrow('Session room is disabled')
})

test('a workspace whose key is too long for a folder has titles like any other, and can be deleted', async () => {
  // Each of these characters takes three bytes in UTF-8, 255 together, which is as long as common
  // file systems let a name be.
  const long = it.addWorkspace('长'.repeat(85))
  await it.sessions.updateSessionMetadata(long, 's1', { displayName: '周报' }, '1')
  expect(await it.sessions.loadSessionMetadata(long, '1')).toEqual({ s1: { displayName: '周报' } })
  expect(await it.sessions.clearSessions(long, '1')).toBe(true)
  await it.sessions.forgetWorkspace(long, '1')
  expect(await it.sessions.loadSessionMetadata(long, '1')).toEqual({})
})
