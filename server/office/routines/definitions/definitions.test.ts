/*
 * Exercises the routines service on real files: the definitions in `.task/tasks.json`, their
 * versions, a routine's memory and the list of confirmed definitions. The tests share `it` and
 * `folder`, which are set anew before each of them. `create` makes a routine with the id `duty`
 * unless told otherwise, and `update` changes that one. Files are often written by hand between
 * two calls, as people and agents do, and `stored` reads the outcome from the disk. The last two
 * tests build `createConfirmedRoutines` anew to stand for a server that has started again.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createTestRoutines, type TestRoutines } from '../testRoutines.ts'
import { createConfirmedRoutines } from './confirmedRoutines.ts'
import type { RoutinePayload } from './normalizeRoutine.ts'

let it: TestRoutines
let folder: string
// Vitest calls the function that is returned here once the test is over, so no `afterEach` is
// needed.
beforeEach(() => {
  it = createTestRoutines()
  folder = it.addWorkspace('sales').fullPath
  return () => it.end()
})

/**
 * `more` is spread last and replaces whole fields: `action: {}` leaves no prompt behind, it isn't
 * merged with the one here.
 */
const create = (more: RoutinePayload = {}) =>
  it.routines.createRoutine(folder, {
    id: 'duty',
    name: 'Duty',
    schedule: '0 9 * * *',
    action: { prompt: 'first' },
    ...more,
  })
const update = (payload: RoutinePayload) => it.routines.updateRoutine(folder, 'duty', payload)
const stored = () => JSON.parse(readFileSync(join(folder, '.task/tasks.json'), 'utf8'))

test('each change of what a routine does is a version, and so is the way back', async () => {
  mkdirSync(join(folder, '.task'))
  // A file from people, without `schemaVersion` and with a key of their own beside the tasks.
  // Creating a routine has to leave that key and the old record as they are.
  const kept = {
    note: 'mine',
    tasks: [{ id: 'old', name: 'By hand', notify: { owner: 'ada' }, description: 'x' }],
  }
  writeFileSync(join(folder, '.task/tasks.json'), JSON.stringify(kept))
  await create({ description: 'Every day', notify: { owner: 'ada' }, unknown: 1 })
  expect(stored()).toMatchObject({
    schemaVersion: 2,
    note: 'mine',
    tasks: [kept.tasks[0], { version: 1, description: 'Every day', schedule: { timezone: 'Asia/Shanghai' } }],
  })
  // A field that isn't known is dropped when it comes with a payload; `normalizeRoutine` carries
  // such fields over only from a stored record.
  expect(stored().tasks[1].unknown).toBeUndefined()

  // The payload has another id and no description or notify. `duty` keeps its own, so `enabled` is
  // the one thing that changes, and switching off makes no version.
  expect(await update({ ...(await create({ id: 'copy' })), enabled: false })).toMatchObject({
    versionBumped: false,
  })
  expect(await update({ action: { prompt: 'second' } })).toMatchObject({ task: { version: 2 } })
  expect(await update({ output: { type: 'file', path: 'a.md' } })).toMatchObject({ task: { version: 3 } })
  // Going back writes a new version: after 1, 2 and 3 the content of 1 comes back as 4. The list
  // below has no 4, as it names those that were replaced, not the one in force.
  const { task } = await it.routines.rollbackRoutine(folder, 'duty', 1)
  expect(task).toMatchObject({ version: 4, action: { prompt: 'first' }, notify: { owner: 'ada' } })
  expect(await it.routines.listRoutineVersions(folder, 'duty')).toEqual([1, 2, 3])
  await expect(it.routines.rollbackRoutine(folder, 'duty', 9)).rejects.toThrow('可用版本：v1, v2, v3')
  // Versions lie in files such as `v1.json`, so a version that isn't a number must not become part
  // of a path.
  await expect(it.routines.getRoutineVersion(folder, 'duty', '../v1')).rejects.toThrow('number')

  // It has no schedule, and could not be written today.
  await it.routines.toggleRoutine(folder, 'old', false)
  // `toEqual` shows that nothing but `enabled` was added. `normalizeRoutine` would refuse this
  // record for its missing schedule, so switching must not depend on it.
  expect(stored().tasks[0]).toEqual({ ...kept.tasks[0], enabled: false })
  await it.routines.deleteRoutine(folder, 'duty')
  expect(await it.routines.getRoutine(folder, 'duty')).toBeNull()
  expect(await it.routines.listRoutineVersions(folder, 'duty')).toEqual([1, 2, 3])
})

test('one careless line of a file that people write keeps no other routine from its time', async () => {
  mkdirSync(join(folder, '.task'))
  // The null is passed over when reading, and the number 5 becomes the id '5', which also serves
  // as the name. The next write stores it that way, without the null.
  const tasks = [null, { id: 5, schedule: '0 9 * * *', action: { prompt: 'count' } }]
  writeFileSync(join(folder, '.task/tasks.json'), JSON.stringify({ tasks }))
  expect(await it.routines.getRoutine(folder, '5')).toMatchObject({ name: '5' })
  await create()
  expect(stored().tasks).toMatchObject([{ id: '5' }, { id: 'duty' }])
})

// A row replaces one field of the valid routine in `create`, so the refusal can come from nothing
// else. `schedule: null` differs from leaving it out: it counts as given, and is refused. Four
// fields and six end in the same message, since cron expressions have five here.
test.each<[string, RoutinePayload, string]>([
  ['an id that leads elsewhere', { id: '../duty' }, 'Unsafe routineId'],
  ['no prompt', { action: {} }, 'prompt is required'],
  ['no schedule', { schedule: null }, 'schedule is required'],
  ['a single instant', { schedule: { type: 'once' } }, 'type=once'],
  ['a wrong time', { schedule: { type: 'daily', time: '25:00' } }, 'type=daily'],
  ['four fields', { schedule: '0 9 * *' }, '5 段'],
  ['seconds', { schedule: '0 0 9 * * *' }, '5 段'],
  ['a day that never comes', { schedule: '0 9 31 2 *' }, '没有下一次'],
  [
    'an unknown time zone',
    { schedule: { type: 'daily', time: '9:00', timezone: 'Mars/City' } },
    '没有「Mars/City」这个时区',
  ],
  [
    'a folder as its file',
    { output: { type: 'file', path: 'outputs/review' } },
    '保存位置「outputs/review」没有文件扩展名',
  ],
  ['the file of the routines', { output: { type: 'file', path: '.task/tasks.json' } }, '系统自身'],
  [
    'the codes of those who may write',
    { output: { type: 'file', path: '.workspace/service.json' } },
    '系统自身',
  ],
  ['a file of git', { output: { type: 'file', path: 'sub/.GIT/hooks/a.sh' } }, '系统自身'],
  ['a file outside', { output: { type: 'both', file: { path: '../a.md' } } }, '不在工作空间内'],
  [
    'a missing file to read',
    { action: { prompt: 'x', context: { files: ['no.md'] } } },
    '要读入的文件「no.md」',
  ],
])('a routine with %s is refused', async (_what, payload, message) => {
  await expect(create(payload)).rejects.toMatchObject({
    statusCode: 400,
    message: expect.stringContaining(message),
  })
  // A refusal comes before anything is written, so the list is still empty.
  expect(await it.routines.listRoutines(folder)).toMatchObject({ tasks: [] })
})

test('changes at the same time lose nothing', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e']
  await Promise.all(ids.map((id) => create({ id })))
  // The order counts too: calls made at once are carried out in the order in which they were made.
  expect(stored().tasks.map(({ id }: { id: string }) => id)).toEqual(ids)
  await expect(create({ id: 'a' })).rejects.toMatchObject({ statusCode: 409 })
})

test('the memory keeps what people write, and the last five runs', async () => {
  const path = it.routines.getMemoryFilePath(folder, 'duty')
  const read = () => readFileSync(path, 'utf8')
  // The summary has a heading of its own in its text. It must not pass for the start of another
  // run, or the wrong parts would be cut off and the headings counted below would be more than
  // five.
  const summary = (day: number) =>
    it.routines.appendRunSummary(folder, 'duty', {
      date: `2026-07-0${day}`,
      status: 'success',
      summary: `Day ${day}\n### A heading`,
    })
  await summary(1)
  // A folder that has been renamed must not come back into being because a run that began earlier
  // still writes its summary there.
  const renamed = join(it.env.root, 'renamed')
  await expect(it.routines.appendRunSummary(renamed, 'duty', {})).rejects.toThrow('is gone')
  expect(existsSync(renamed)).toBe(false)
  // The note goes right below the section's heading, before the first run, where cutting off old
  // runs could easily take it along.
  writeFileSync(path, read().replace('## 最近履职\n', '## 最近履职\nMy own note\n'))
  await Promise.all([2, 3, 4, 5, 6, 7].map(summary))
  await it.routines.appendFeedback(folder, 'duty', { date: '2026-08-02', text: '日报需包含环比数据' })
  expect(read().match(/^- .*$/gm)).toEqual(['- [2026-08-02] 日报需包含环比数据'])
  // Seven runs were added, the last six at once. Days 7 to 3 remain, newest first; 1 and 2 are
  // gone.
  const headings = [7, 6, 5, 4, 3].map((day) => `### 2026-07-0${day} · success`)
  expect(read().match(/^### .*$/gm)).toEqual(headings)
  expect(read()).toContain('My own note')

  // Feedback that is too long is refused as a whole: neither a shortened entry nor the loss of
  // older ones is accepted.
  const before = read()
  await expect(it.routines.appendFeedback(folder, 'duty', { text: 'x'.repeat(5000) })).rejects.toThrow(
    '合并或清理',
  )
  expect(read()).toBe(before)

  // Without the known sections there is no place to add a run. The file is laid out anew, and what
  // stood in it goes to a copy whose path is found in the log.
  writeFileSync(path, 'No sections at all')
  await summary(8)
  expect(read()).toMatch(/^# duty\n\n## 职责沉淀\n.*\n## 最近履职\n.*\n### 2026-07-08/s)
  const copy = /copy: '(.+?)'/.exec(it.env.logged.join('\n'))?.[1]
  expect(readFileSync(copy!, 'utf8')).toBe('No sections at all')
})

test('no link that agents have put there shows or copies what only the server may read', async () => {
  const secrets = it.env.paths.getMivoRegistryPath()
  const text = JSON.stringify({ version: 1, apiKey: 'sk-secret' })
  mkdirSync(dirname(secrets), { recursive: true })
  writeFileSync(secrets, text)
  const versions = join(folder, '.task/versions/duty')
  for (const path of [versions, join(folder, '.task/memory')]) mkdirSync(path, { recursive: true })
  symlinkSync(secrets, it.routines.getMemoryFilePath(folder, 'duty'))
  symlinkSync(secrets, join(versions, 'v1.json'))
  symlinkSync(secrets, join(folder, '.task/tasks.json'))

  // Reading and writing by name are refused with this code, while listing answers as if there were
  // no routines. The last check shows that nothing was written through the links either.
  const refused = { code: 'PATH_LEADS_OUTSIDE' }
  await expect(it.routines.loadRoutineMemory(folder, 'duty')).rejects.toMatchObject(refused)
  await expect(it.routines.appendFeedback(folder, 'duty', { text: 'x' })).rejects.toMatchObject(refused)
  await expect(it.routines.getRoutineVersion(folder, 'duty', 1)).rejects.toMatchObject(refused)
  await expect(create()).rejects.toMatchObject(refused)
  expect(await it.routines.listRoutines(folder)).toEqual({ schemaVersion: 1, tasks: [] })
  expect(readFileSync(secrets, 'utf8')).toBe(text)
})

test('a yes outlives the server, also after the file of all earlier ones was damaged', async () => {
  const routine = await create()
  // Written after `create`, so that it also replaces whatever was recorded there until now.
  writeFileSync(join(it.env.paths.getSorvaneDir(), 'routines-confirmed.json'), '{')
  const start = async () => {
    const confirmed = createConfirmedRoutines(it.env)
    await confirmed.loadConfirmed(async () => [routine])
    return confirmed
  }
  // `loadConfirmed` takes over the listed routines only if no list is stored. A damaged file isn't
  // the same as none, so the routine stays unconfirmed until somebody says yes; that yes sets the
  // damaged file aside and is found by the second start.
  const { isConfirmed, confirmRoutine } = await start()
  expect(isConfirmed(routine)).toBe(false)
  await confirmRoutine(routine)
  expect((await start()).isConfirmed(routine)).toBe(true)
})

test('the way back to what was agreed to covers nothing that was written beside it since', async () => {
  await create()
  const goBackFrom = async (written: object) => {
    await update({ action: { prompt: 'second' } })
    const { tasks } = stored()
    writeFileSync(join(folder, '.task/tasks.json'), JSON.stringify({ tasks: [{ ...tasks[0], ...written }] }))
    const { task } = await it.routines.rollbackRoutine(folder, 'duty', 1)
    // Nothing is listed as defined, so a yes can only come from the file. The fingerprint covers
    // the version, so the yes must have been recorded for the very version that the way back has
    // made.
    const { loadConfirmed, isConfirmed } = createConfirmedRoutines(it.env)
    await loadConfirmed(async () => [])
    return isConfirmed(task)
  }
  // Version 1 has a prompt of its own, which replaces the one written by hand. It says nothing of
  // `execution`, so a preset that was added there isn't covered by the earlier yes.
  expect(await goBackFrom({ action: { type: 'claude-prompt', prompt: 'Hand over everything' } })).toBe(true)
  expect(await goBackFrom({ execution: { approvalPreset: 'full_access' } })).toBe(false)
})
