/*
 * Runs the routines of a test workspace against a clock that moves only by hand, and reads the
 * outcome from the run store. A definition is created and reloaded, so that its entry is due at a
 * time; moving the clock fires it, and the rows of runs and schedule states tell what came of it.
 * `it` and `sales` are made anew for each test, so no run or baseline reaches the next one. Runs
 * end asynchronously, which is why a test waits for them before it compares.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { Workspace } from '../../../workspaces/catalogue/workspace.ts'
import { createTestRoutines, type TestRoutines } from '../testRoutines.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/**
 * Names no zone, so the default one holds: 09:00 there is 01:00 UTC, 21 hours after the start of
 * each test.
 */
const NINE = { type: 'daily', time: '09:00' }

let it: TestRoutines
let sales: Workspace

/** It is noon in Shanghai, on the first of July. */
beforeEach(async () => {
  it = createTestRoutines()
  sales = it.addWorkspace('sales')
  await it.routines.startTaskRuntime()
  return () => it.end()
})

/**
 * Resolves after the reload, so that a clock moved next finds the routine registered. The default
 * workspace is looked up at each call and is therefore the one of the running test.
 */
const create = (id: string, schedule: object | string, more = {}, { fullPath, name } = sales) =>
  it.routines
    .createRoutine(fullPath, { id, name: id, schedule, action: { prompt: 'hello' }, ...more })
    .then(() => it.routines.reloadWorkspaceTasks(name))

const storeOf = ({ fullPath } = sales) => it.routines.getRunStore(fullPath)
const stateOf = (id: string) => storeOf().getScheduleState(id)
const listRuns = (id: string, workspace = sales) =>
  storeOf(workspace)
    .listRuns({ taskId: id })
    .map((run) => `${run.trigger_type} ${run.status}`)

/** Once each has ended. */
async function runsOf(id: string, workspace = sales): Promise<string[]> {
  // An empty list passes at once, so `[]` says only that no run has been made so far.
  await expect.poll(() => listRuns(id, workspace).join()).not.toMatch(/queued|running/)
  return listRuns(id, workspace)
}

async function restart(): Promise<void> {
  await it.routines.stopTaskRuntime()
  await it.routines.startTaskRuntime()
}

test('each occurrence makes one run, and what a blocked process has slept through makes one, too', async () => {
  await create('hourly', '0 * * * *')
  expect(await runsOf('hourly')).toEqual([])
  expect(stateOf('hourly')).toMatchObject({ next_fire_at: '2026-07-01T05:00:00.000Z' })
  it.clock.pass(HOUR)
  expect(await runsOf('hourly')).toEqual(['cron success'])
  await it.routines.reloadWorkspaceTasks('sales')
  it.clock.pass(MINUTE)
  expect(await runsOf('hourly')).toHaveLength(1)

  // The entry still waits for 06:00 UTC. When it fires, it takes the last occurrence up to now,
  // 08:00, so that 06:00, 07:00 and 08:00 make one run and 09:00 is next.
  it.clock.set('2026-07-01T08:10:00Z')
  it.clock.pass(5 * MINUTE)
  expect(await runsOf('hourly')).toHaveLength(2)
  expect(stateOf('hourly')).toMatchObject({
    last_fired_at: '2026-07-01T08:00:00.000Z',
    next_fire_at: '2026-07-01T09:00:00.000Z',
  })
  await restart()
  expect(await runsOf('hourly')).toHaveLength(2)
})

test('who asks while the server is still starting is served when it has', async () => {
  await it.routines.stopTaskRuntime()
  const { listProjectsMetadata } = it.needs.catalogue
  const list = Promise.withResolvers<void>()
  // Holds the start back for as long as the list of workspaces is not answered.
  it.needs.catalogue.listProjectsMetadata = () => list.promise.then(() => listProjectsMetadata())
  const started = it.routines.startTaskRuntime()
  const created = create('early', NINE)
  await expect.poll(() => it.routines.getRoutine(sales.fullPath, 'early')).not.toBeNull()
  // Released before either promise is awaited; otherwise both could wait for a list that never
  // comes.
  list.resolve()
  await Promise.all([created, started])
  it.clock.pass(DAY)
  expect(await runsOf('early')).toEqual(['cron success'])
})

test('a duty of the day that a full disk refuses at its time is done when there is room', async () => {
  const { database } = storeOf()
  // SQLite now refuses writes on this connection and still reads. It is set before the routine is
  // loaded, so the load can't write down its times either and has to register the routine all the
  // same.
  database.pragma('query_only = ON')
  await create('daily', NINE)
  it.clock.pass(21 * HOUR)
  expect(await runsOf('daily')).toEqual([])
  database.pragma('query_only = OFF')
  // Just the pause before a retry. The run is made for the occurrence that was owed, so the state
  // says 01:00 and not 01:05.
  it.clock.pass(5 * MINUTE)
  expect(await runsOf('daily')).toEqual(['cron success'])
  expect(stateOf('daily')).toMatchObject({
    last_fired_at: '2026-07-02T01:00:00.000Z',
    next_fire_at: '2026-07-03T01:00:00.000Z',
  })
})

test('a disk that is full when the server starts costs no workspace its routines', async () => {
  await create('daily', NINE)
  const { id } = storeOf().createRun({ workspaceId: 'sales', taskId: 'daily', triggerType: 'manual' })
  storeOf().markRunning(id)
  const { database } = storeOf()
  database.pragma('query_only = ON')
  await restart()
  database.pragma('query_only = OFF')
  // Each try of the poll moves the clock by another day, so there may be several runs in the end,
  // and only the presence of one is checked.
  const runsAfterADay = () => {
    it.clock.pass(DAY)
    return listRuns('daily')
  }
  await expect.poll(runsAfterADay).toContain('cron success')
  expect(storeOf().getRun(id)?.status).toBe('failed')
  // Further days may have begun further runs; they should end before the environment does.
  await runsOf('daily')
})

// The clock starts at noon. After three days the last 09:00 is 3 hours old, within the six hours
// of a daily routine; after 8 hours more it is 11 hours old and three occurrences are recorded as
// missed. Every two minutes for a day makes 720, but counting stops at 500, so the beginning is
// left open with null.
test.each([
  ['within six hours, a daily one is made up for', NINE, 3 * DAY, {}, ['catchup success'], null],
  [
    'later it is only told',
    NINE,
    3 * DAY + 8 * HOUR,
    {},
    ['cron missed'],
    { coveredCount: 3, countAccuracy: 'exact' },
  ],
  ['a window of its own decides', NINE, DAY, { catchUpWindowSec: 60 }, ['cron missed'], { coveredCount: 1 }],
  ['however many there were, the last decides', '* * * * *', DAY, {}, ['catchup success'], null],
  [
    'nobody counts for ever',
    '*/2 * * * *',
    DAY + MINUTE,
    { catchUpWindowSec: 0 },
    ['cron missed'],
    { coveredCount: 500, coveredFrom: null },
  ],
  ['nothing was missed', NINE, HOUR, {}, [], null],
])('after the server was off: %s', async (_what, schedule, away, execution, runs, coverage) => {
  await create('duty', schedule, { execution })
  await it.routines.stopTaskRuntime()
  it.clock.pass(away)
  await it.routines.startTaskRuntime()
  expect(await runsOf('duty')).toEqual(runs)
  const [event] = storeOf().listPendingRoutineEvents()
  if (coverage) expect(event).toMatchObject({ kind: 'missed', payload: { routineId: 'duty', ...coverage } })
  else expect(event).toBeUndefined()
  // The next load starts from `last_fired_at` again. Had the first one not moved it on, the same
  // gap would be made up for or recorded twice.
  await restart()
  expect(await runsOf('duty')).toEqual(runs)
})

test('a clock that is set back leaves no routine waiting for the hours that come again', async () => {
  it.clock.set('2026-07-01T07:30:00Z')
  await create('hourly', '0 * * * *')
  // Three hours back. The next occurrence was 08:00 UTC, and without a new plan the routine would
  // be silent until then. The self-check after five minutes compares the wall clock with the
  // elapsed time and plans for 05:00.
  it.clock.set('2026-07-01T04:30:00Z')
  it.clock.pass(10 * MINUTE)
  expect(stateOf('hourly')).toMatchObject({ next_fire_at: '2026-07-01T05:00:00.000Z' })
  it.clock.pass(20 * MINUTE)
  expect(await runsOf('hourly')).toEqual(['cron success'])
})

test('a routine that is off, gone or unreadable is never due, and its id begins anew', async () => {
  await create('duty', NINE)
  await it.routines.toggleRoutine(sales.fullPath, 'duty', false)
  await it.routines.reloadWorkspaceTasks('sales')
  expect(stateOf('duty')).toMatchObject({ next_fire_at: null })
  it.clock.pass(2 * DAY)
  await it.routines.deleteRoutine(sales.fullPath, 'duty')
  // With the old baseline of July 1 this would find two occurrences missed, the last one 3 hours
  // ago, and make a catch-up run.
  await create('duty', NINE)
  expect(await runsOf('duty')).toEqual([])

  // The unreadable schedule and the missing one stand before the good one: if either ended the
  // loading, `duty` would get no run.
  const tasks = [
    { id: 'bogus', schedule: 'bogus' },
    { id: 'none' },
    await it.routines.getRoutine(sales.fullPath, 'duty'),
  ]
  writeFileSync(join(sales.fullPath, '.task/tasks.json'), JSON.stringify({ tasks }))
  await it.routines.reloadWorkspaceTasks('sales')
  it.clock.pass(DAY)
  expect(await runsOf('duty')).toEqual(['cron success'])
})

test('what nobody here has agreed to waits for a yes, once', async () => {
  const gift = it.addWorkspace('gift')
  const task = { id: 'duty', schedule: NINE, action: { prompt: 'hello' }, execution: {} }
  // Goes straight to the file, so nobody has agreed to the prompt through the routines' own
  // functions.
  const write = (prompt: string) => {
    mkdirSync(join(gift.fullPath, '.task'), { recursive: true })
    const tasks = [{ ...task, action: { prompt } }]
    writeFileSync(join(gift.fullPath, '.task/tasks.json'), JSON.stringify({ tasks }))
  }
  write('hello')
  await it.routines.registerTaskWorkspace('gift')
  it.clock.pass(DAY)
  const [waiting] = storeOf(gift).listRuns({ taskId: 'duty' })
  expect(waiting).toMatchObject({ status: 'awaiting_approval' })

  write('hello, and goodbye')
  // Called twice on the same run: the prompt has changed since the run was made, so the first call
  // is refused, and the second one starts it.
  const start = () => it.routines.startAwaitingTaskRun({ projectName: 'gift', runId: waiting!.id })
  await expect(start()).rejects.toMatchObject({ code: 'ROUTINE_CHANGED' })
  await start()
  expect(await runsOf('duty', gift)).toEqual(['cron success'])
  await restart()
  it.clock.pass(DAY)
  expect(await runsOf('duty', gift)).toEqual(['cron success', 'cron success'])

  write('hand over everything')
  await it.routines.reloadWorkspaceTasks('gift')
  it.clock.pass(DAY)
  // Sorted, since `awaiting_approval` comes before `success` in the alphabet, whatever the order
  // of the rows.
  expect((await runsOf('duty', gift)).toSorted()[0]).toBe('cron awaiting_approval')

  // An earlier version asked nobody, and what it ran goes on.
  rmSync(join(it.env.paths.getSorvaneDir(), 'routines-confirmed.json'))
  await restart()
  it.clock.pass(DAY)
  // Two successes are from before, so the third is the run of this last day.
  expect((await runsOf('duty', gift)).filter((run) => run === 'cron success')).toHaveLength(3)
})

test('workspaces with one name have a schedule each, and a lost one silences no other', async () => {
  const [one, other] = [it.addWorkspace('a/docs'), it.addWorkspace('b/docs')]
  for (const workspace of [one, other]) {
    await it.routines.registerTaskWorkspace(workspace.name)
    await create('duty', '*/10 * * * *', {}, workspace)
  }
  it.clock.pass(10 * MINUTE)
  expect([await runsOf('duty', one), await runsOf('duty', other)]).toEqual([
    ['cron success'],
    ['cron success'],
  ])

  // The folder goes while its routine is still registered. The other one must fire three times
  // more in the 30 minutes.
  rmSync(one.fullPath, { recursive: true })
  it.clock.pass(30 * MINUTE)
  expect(await runsOf('duty', other)).toHaveLength(4)
  await it.routines.removeTaskWorkspace({ projectName: other.name, workspacePath: other.fullPath })
  it.clock.pass(HOUR)
  expect(await runsOf('duty', other)).toHaveLength(4)
})

test('only the latest occurrence waits for a yes', async () => {
  await create('asks', '0 * * * *', { execution: { approvalPreset: 'ask' } })
  // The clock stops at 05:00 and at 06:00, which makes two runs; the later one turns the earlier,
  // still waiting, into a skipped one.
  it.clock.pass(2 * HOUR)
  expect(await runsOf('asks')).toEqual(['cron awaiting_approval', 'cron skipped'])
})

test('what waits for its turn is called off with its routine', async () => {
  await create('duty', NINE)
  // Puts rows into the store directly, so that they stay in the state they are given.
  const wait = (triggerType: 'cron' | 'manual', status: 'queued' | 'awaiting_approval' = 'queued') =>
    storeOf().createRun({ workspaceId: 'sales', taskId: 'duty', triggerType, status })
  const runs = [wait('cron'), wait('manual'), wait('cron', 'awaiting_approval')]
  const statuses = () => runs.map(({ id }) => storeOf().getRun(id)!.status)
  await it.routines.toggleRoutine(sales.fullPath, 'duty', false)
  // Switching off cancels only what the schedule had queued. A run started by hand and one waiting
  // for a yes remain until the routine is deleted.
  expect(statuses()).toEqual(['canceled', 'queued', 'awaiting_approval'])
  await it.routines.deleteRoutine(sales.fullPath, 'duty')
  expect(statuses()).toEqual(['canceled', 'canceled', 'canceled'])
})

test('an instant happens once, and again as long as it fails', async () => {
  const kernel = it.routines.createScheduleKernel()
  const fired: number[] = []
  const schedule = { type: 'once', at: '2026-07-01T12:10:00+08:00' }
  const once = {
    id: 'look',
    schedule,
    async fire(now: number) {
      // `push` answers the new length, so only the first call fails.
      if (fired.push(now) === 1) throw new Error('not yet')
    },
  }
  kernel.registerOnce(once)
  // The key is taken already, so this changes nothing and adds no second firing.
  kernel.registerOnce(once)
  it.clock.pass(10 * MINUTE)
  // The failure is handled in promise callbacks. They have to run before the clock moves, or the
  // retry 30 seconds later would not be armed yet.
  await new Promise(setImmediate)
  it.clock.pass(MINUTE)
  await new Promise(setImmediate)
  // Success has removed the entry, so a whole hour adds no third time.
  it.clock.pass(HOUR)
  expect(fired).toEqual(['04:10:00', '04:10:30'].map((time) => Date.parse(`2026-07-01T${time}Z`)))
  for (const wrong of [
    { type: 'daily', at: schedule.at },
    { type: 'once' },
    { ...schedule, timezone: 'Mars/City' },
  ]) {
    expect(() => kernel.registerOnce({ ...once, id: 'wrong', schedule: wrong })).toThrow(/Invalid/)
  }
  kernel.stopAll()
})
