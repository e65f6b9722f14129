/*
 * Drives telemetry through its public functions against SQLite files on disk, so that recording,
 * reading back and the schema are tested together. Each test starts with its own environment and
 * telemetry object, held in the shared variables below. Some tests build a second telemetry on the
 * same environment to act as a restart, or change environment variables midway, which works
 * because telemetry consults them when it is used.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createTelemetry, type Telemetry } from './index.ts'

let env: TestEnvironment
let telemetry: Telemetry
/**
 * Where telemetry keeps its database by default; the last test checks, prepares and deletes this
 * file directly.
 */
let file: string

beforeEach(() => {
  env = createTestEnvironment()
  telemetry = createTelemetry(env)
  file = join(env.paths.getSorvaneDir(), 'rundata.db')
})
afterEach(() => env.end())

test("a run costs what the engine's session has cost since the run before", () => {
  const session = { userId: 1, workspaceId: 'sales', sessionId: 's' }
  // The session is spread at each call, so a later change of session.sessionId moves all further
  // reports to another session.
  const report = (runId: string, totalCostUsd: number, isNewSession = false) =>
    telemetry.recordSdkSessionCost({ ...session, runId, totalCostUsd, isNewSession })

  // A new session starts from a base of 0. Run A keeps that base when it reports again, so totals
  // of 1, 1 and 2 give the run's whole cost so far, not the step since its last report.
  expect([report('A', 1, true), report('A', 1, true), report('A', 2, true)]).toEqual([1, 1, 2])
  // Another run takes the last total as its base: 5 - 2 = 3.
  expect(report('B', 5)).toBe(3)
  // A new telemetry object has nothing in memory, so the 4 for run C (9 - 5) has to come from the
  // base on disk.
  telemetry = createTelemetry(env)
  expect(report('C', 9)).toBe(4)
  // A start that failed reports 0, and leaves what the next run is measured by.
  expect([report('D', 0), report('E', 10), report('E', 2), report('F', 11)]).toEqual([null, 1, null, 1])

  session.sessionId = 'older than the records'
  // Without a baseline and without isNewSession, G's base is unknown and stays so for its second
  // report. The total of 8 is stored all the same, which gives H 10 - 8 = 2.
  expect([report('G', 7), report('G', 8), report('H', 10)]).toEqual([null, null, 2])
  expect([report('', 20), report('I', Number.NaN), report('I', -1), report('I', 11)]).toEqual([
    null,
    null,
    null,
    1,
  ])
})

test('a run is recorded as it was, and gets what comes after its end', () => {
  // Camel case and snake case names are mixed on purpose: all four counts must arrive.
  const usage = { inputTokens: 10, output_tokens: 20, cacheReadInputTokens: 30, cache_creation_tokens: 40 }
  // The input is untidy where the result below is not: the id loses its spaces, 'yes' becomes
  // true, and a tool with a count of 0 is dropped from the stats. The emoji takes two UTF-16
  // units, at positions 200 and 201, so the snippet ends before it instead of keeping half a
  // character.
  expect(
    telemetry.recordAgentRun({
      runId: ' r1 ',
      conversationId: 'talk',
      startedAt: 1000,
      completedAt: 3500,
      totalCostUsd: 1,
      usage,
      toolCounts: { Bash: 3, Edit: 2, Read: 0 },
      stageTimings: { first: 5 },
      isError: 'yes',
      resultSnippet: `${'x'.repeat(199)}😀`,
    }),
  ).toBe(true)
  // A run without an id is still recorded, and is listed below as unknown:1.
  telemetry.recordAgentRun({ completedAt: 1 })

  expect(telemetry.addRunBackgroundCost({ runId: 'r1', costUsd: 0.5 })).toBe(true)
  expect(telemetry.addRunBackgroundCost({ runId: 'r1', costUsd: -1 })).toBe(false)
  expect(telemetry.addRunBackgroundCost({ runId: 'unknown:1', costUsd: 1 })).toBe(false)
  // One event more than a run keeps: the first is dropped, so 2 to 21 remain.
  for (let at = 1; at <= 21; at++) telemetry.recordRunDegradedEvent({ runId: 'r1', event: { at } })
  expect(telemetry.recordRunDegradedEvent({ runId: 'not yet', event: {} })).toBe(false)

  // The newest run comes first: r1 ended at 3500, the bare one at 1.
  const [run, bare] = telemetry.listRecentRuns({ includeSnippets: true })
  expect(run).toMatchObject({
    runId: 'r1',
    triggerType: 'interactive',
    durationMs: 2500,
    totalCostUsd: 1.5,
    isError: true,
    inputTokens: 10,
    outputTokens: 20,
    cacheReadTokens: 30,
    cacheCreationTokens: 40,
    toolCallCount: 5,
    toolStats: { Bash: 3, Edit: 2 },
    stageTimings: { first: 5 },
    datasetReads: [],
    resultSnippet: 'x'.repeat(199),
  })
  expect(run!.degradedEvents).toEqual(Array.from({ length: 20 }, (_, index) => ({ at: index + 2 })))
  expect(bare).toMatchObject({ runId: 'unknown:1', inputTokens: null, toolStats: null, toolCallCount: 0 })
  expect(telemetry.listRecentRuns({ limit: 1, offset: 1 })).toMatchObject([{ runId: 'unknown:1' }])

  // A routine's second try keeps the run's id.
  telemetry.recordAgentRun({ runId: 'r1', completedAt: 9000 })
  // The second record replaces the first under the same id, so r1 appears once, without its error
  // and at its new end. This list runs from the oldest to the newest.
  expect(telemetry.listRunTimingsBetween({ from: 1 })).toMatchObject([
    { runId: 'unknown:1' },
    { runId: 'r1', isError: false },
  ])
})

test('statistics tell a failed read from a window without runs', () => {
  // A date and time without a zone is read as local time, and noon lies far from both local
  // midnights, so the grouping by day is not left to chance.
  const day = (text: string) => new Date(`${text}T12:00`).getTime()
  const runs = [
    { completedAt: day('2026-03-01'), totalCostUsd: 1, durationMs: 10, employeeDirectiveVersion: 2 },
    { completedAt: day('2026-03-02'), isError: true, numTurns: 3 },
    { completedAt: day('2026-03-02'), totalCostUsd: 3, durationMs: 21, employeeDirectiveVersion: 1 },
  ]
  for (const [index, run] of runs.entries()) {
    telemetry.recordAgentRun({ runId: `r${index}`, projectName: 'sales', userId: 1, ...run })
  }
  telemetry.recordAgentRun({ runId: 'other', projectName: 'other' })

  // An unknown grouping such as 'week' gives a single group. Averages leave out runs whose value
  // is missing: (10 + 21) / 2 = 15.5 is rounded to 16, and a cost of 4 is shared by the two runs
  // that have one. The user id matches as text although it was recorded as a number.
  expect(telemetry.getRunStats({ projectName: 'sales', userId: '1', groupBy: 'week' })).toEqual([
    {
      group: 'all',
      runCount: 3,
      errorCount: 1,
      errorRate: 0.3333,
      avgDurationMs: 16,
      avgTurns: 3,
      avgCostUsd: 2,
      totalCostUsd: 4,
      costKnownRunCount: 2,
      costUnknownRunCount: 1,
      denialCount: 0,
      toolCallCount: 0,
      sampleSufficient: false,
    },
  ])
  const groups = (groupBy: string) =>
    telemetry.getRunStats({ projectName: 'sales', groupBy }).map(({ group, runCount }) => [group, runCount])
  // Days are listed newest first; versions, below, ascend with the unknown one in front.
  expect(groups('day')).toEqual([
    ['2026-03-02', 2],
    ['2026-03-01', 1],
  ])
  expect(groups('employee_directive_version')).toEqual([
    [null, 1],
    [1, 1],
    [2, 1],
  ])
  const { days, from, to } = telemetry.resolveStatsWindow(7)
  expect([days, to - from]).toEqual([7, 7 * 86_400_000])
  // A window without runs gives an empty list, in contrast to the throw for the damaged file
  // below.
  expect(telemetry.getRunStats({ projectName: 'sales', from: to + 1 })).toEqual([])

  // The telemetry object is already in use here, so the new path must be picked up by the next
  // call. The text doesn't start with an SQLite header, which makes the file unreadable as a
  // database.
  env.variables.KAVRO_RUNDATA_DB_PATH = join(env.root, 'damaged.db')
  writeFileSync(env.variables.KAVRO_RUNDATA_DB_PATH, 'no database'.repeat(100))
  expect(() => telemetry.getRunStats()).toThrow()
  expect(() => telemetry.listRecentRuns()).toThrow()
  // The run itself doesn't notice.
  expect(telemetry.recordAgentRun({ runId: 'r9' })).toBe(false)
  expect(telemetry.getTypicalDuration({ skillId: 'report' })).toBeNull()
  // Only the two calls that swallow their failure write to the log, one line each; the reads that
  // throw leave it to their caller.
  expect(env.logged).toEqual([
    expect.stringContaining('[RunData] agent run skipped: r9'),
    expect.stringContaining('[RunData] typical duration skipped:'),
  ])
})

test('what a conversation reads goes to its next recorded run', () => {
  const read = (datasetId: string, revision: number | string, conversationId = 'talk') =>
    telemetry.recordDatasetRead({ conversationId, datasetId, revision })
  // The lower revision that comes later is accepted but doesn't replace the higher one: stock
  // stays at 3. Numeric text counts as a number.
  expect([read('stock', '3'), read('stock', 2), read('orders', 1)]).toEqual([true, true, true])
  expect([read('orders', 'x'), read(' ', 1), read('orders', 1, '')]).toEqual([false, false, false])
  const reads = [
    { datasetId: 'orders', revision: 1 },
    { datasetId: 'stock', revision: 3 },
  ]
  expect(telemetry.getDatasetReadsByConversation('talk')).toEqual(reads)

  telemetry.recordAgentRun({ conversationId: 'talk', completedAt: 1 })
  // Recording the run has claimed the pending reads, so the next lookup finds them in the stored
  // run.
  expect(telemetry.takeDatasetReads('talk')).toBeNull()
  expect(telemetry.getDatasetReadsByConversation('talk')).toEqual(reads)

  telemetry.recordAgentRun({ conversationId: 'talk', completedAt: 2 })
  // Reads that no run has claimed yet take precedence over those of earlier runs.
  read('prices', 5)
  expect(telemetry.getDatasetReadsByConversation('talk')).toEqual([{ datasetId: 'prices', revision: 5 }])

  // The tools know a conversation by the name that the agent program gave it.
  read('stock', 4, 'session-1')
  // The run claims reads noted under its provider reference too, and afterwards they are found by
  // either name.
  telemetry.recordAgentRun({ conversationId: 'new', providerConversationRef: 'session-1' })
  expect(telemetry.peekDatasetReads('session-1')).toEqual([])
  const ofSession = [{ datasetId: 'stock', revision: 4 }]
  expect(telemetry.getDatasetReadsByConversation('session-1')).toEqual(ofSession)
  expect(telemetry.getDatasetReadsByConversation('new')).toEqual(ofSession)

  // With the unclaimed 'prices' read of 'talk', 501 conversations are waiting. The oldest gives
  // way and 'talk 0' stays.
  for (let index = 0; index < 500; index++) read('stock', 1, `talk ${index}`)
  expect(telemetry.peekDatasetReads('talk')).toEqual([])
  expect(telemetry.peekDatasetReads('talk 0')).toHaveLength(1)
})

test('how long a run usually takes is told from runs of its kind', () => {
  // The id is made of the kind and the duration, so that no record replaces another.
  const record = (durationMs: number, run: object) =>
    telemetry.recordAgentRun({ runId: `${JSON.stringify(run)}${durationMs}`, durationMs, ...run })
  for (const duration of [40, 10, 30, 20]) record(duration, { skillId: 'report', employeeId: 'e1' })
  record(999, { skillId: 'report', isError: true })
  for (const duration of [5, 6, 7]) record(duration, { employeeId: 'e1', triggerType: 'routine' })
  record(1, { employeeId: 'e1' })

  // Sorted, the four durations are 10, 20, 30 and 40; the failed run of 999 doesn't count. The
  // quartiles fall on positions 0.75, 1.5 and 2.25, rounded to 1, 2 and 2, hence 20, 30 and 30.
  expect(telemetry.getTypicalDuration({ skillId: 'report' })).toEqual({
    tier: 'skill',
    samples: 4,
    p25Ms: 20,
    p50Ms: 30,
    p75Ms: 30,
  })
  expect(telemetry.getTypicalDuration({ employeeId: 'e1', triggerType: 'routine' })).toMatchObject({
    tier: 'routine',
    samples: 3,
    p50Ms: 6,
  })
  // Without a trigger, interactive runs are meant. Only the run of 1 ms fits, as the others have a
  // skill or are routines, and one sample is too few.
  expect(telemetry.getTypicalDuration({ employeeId: 'e1' })).toBeNull()
  expect(telemetry.getTypicalDuration({})).toBeNull()
})

test("the assistant's own wakes are counted for each local epoch", () => {
  const empty = { wakes: 0, attempts: 0, decisions: [], failures: [], stalePlanRepreviews: 0 }
  expect(telemetry.getProactiveMetrics()).toEqual(empty)

  const wake = { wakeId: 'w1', workKey: 'a_b/duty' }
  telemetry.recordProactiveMetric({ ...wake, attempts: 1, failurePhase: 'publication' })
  telemetry.recordProactiveMetric({ ...wake, attempts: 2, failurePhase: 'publication' })
  telemetry.recordProactiveMetric({ ...wake, attempts: 3, decision: 'contact' })
  // An underscore stands for any character in an SQL LIKE pattern. This key would be counted under
  // the epoch a_b if the underscore weren't taken literally.
  telemetry.recordProactiveMetric({ wakeId: 'w2', workKey: 'aXb/duty', attempts: 1 })
  const previousPlan = { id: 'p1', targetHash: 't', currentHash: 'c' }
  const replace = (plan: object, localEpoch = 'a_b') =>
    telemetry.recordProactiveRepreview({ previousPlan, plan, localEpoch })
  // A plan with both hashes unchanged isn't a stale one. Of the two changed plans that follow,
  // only one is counted, because both replace p1.
  replace({ targetHash: 't', currentHash: 'c' })
  expect(telemetry.getProactiveMetrics({ localEpoch: 'a_b' }).stalePlanRepreviews).toBe(0)
  replace({ targetHash: 't', currentHash: 'changed' })
  replace({ targetHash: 'changed', currentHash: 'c' })

  // Attempts are a running number for each wake: 1, 2 and 3 give 3, not 6. The phase that failed
  // twice is counted once.
  expect(telemetry.getProactiveMetrics({ localEpoch: 'a_b' })).toEqual({
    wakes: 1,
    attempts: 3,
    stalePlanRepreviews: 1,
    decisions: [{ decision: 'contact', count: 1 }],
    failures: [{ failurePhase: 'publication', count: 1 }],
  })
  expect(telemetry.getProactiveMetrics()).toMatchObject({ wakes: 2, attempts: 4 })
})

test("the companion's week", () => {
  const from = Date.parse('2026-11-09')
  const to = Date.parse('2026-11-16')
  const owner = { ownerUserId: 7 }
  // The window includes its start and excludes its end, so the sample at `to` is left out. Of 5,
  // 10, 20 and 200 the median is the lower middle value, 10, where percentileRange in
  // typicalDurations.ts would choose 20.
  for (const [ms, at] of [
    [20, from],
    [200, to - 1],
    [5, from + 1],
    [10, from + 2],
    [1, to],
  ]) {
    telemetry.recordOzaSayAccept({ ...owner, ms: ms!, at: at! })
  }
  // A promise lapses once, however often it is reported. It counts in this window by its due time,
  // which equals `from`.
  const lapse = { ...owner, promiseId: 'p1', dueAt: '2026-11-09T00:00:00.000Z' }
  expect([telemetry.recordOzaPromiseLapse(lapse), telemetry.recordOzaPromiseLapse(lapse)]).toEqual([
    true,
    false,
  ])
  telemetry.recordOzaWorkbenchReturn({ ...owner, hit: true, at: from })
  telemetry.recordOzaWorkbenchReturn({ ...owner, hit: false, at: from })
  expect(telemetry.getOzaEventStats({ ownerUserId: '7', fromMs: from, toMs: to })).toEqual({
    sayAccepts: 4,
    sayAcceptP50Ms: 10,
    sayAcceptP95Ms: 200,
    lapses: 1,
    workbenchReturns: 2,
    workbenchReturnHits: 1,
  })

  const save = (weekStart: string, owed: number) =>
    telemetry.saveOzaWeeklyMetrics({ ...owner, weekStart, metrics: { owed }, at: from })
  // Saving a week again replaces its metrics, so the older week ends with 3 and the list still has
  // two entries, newest week first.
  expect([save('2026-11-02', 1), save('2026-11-09', 2), save('2026-11-02', 3)]).toEqual([true, true, true])
  expect(telemetry.listOzaWeeklyMetrics(owner)).toEqual([
    { weekStart: '2026-11-09', updatedAt: '2026-11-09T00:00:00.000Z', owed: 2 },
    { weekStart: '2026-11-02', updatedAt: '2026-11-09T00:00:00.000Z', owed: 3 },
  ])
})

test('an older file grows, a deleted one is made anew, and none is made when runs are not measured', () => {
  env.variables.RUN_DATA_ENABLED = 'false'
  expect(telemetry.recordAgentRun({ runId: 'r0' })).toBe(false)
  // With measuring switched off, a read answers with zeros and, like the write above, must not
  // create the file.
  expect(telemetry.getOzaEventStats({ ownerUserId: 1, fromMs: 0, toMs: 1 }).sayAccepts).toBe(0)
  expect(existsSync(file)).toBe(false)
  delete env.variables.RUN_DATA_ENABLED

  mkdirSync(env.paths.getSorvaneDir(), { recursive: true })
  const older = new Sqlite(file)
  // Two columns are all this table has; the write below succeeds only if the others are added
  // first. The old row then reads as no error because is_error is added with a default of 0.
  older.exec('CREATE TABLE agent_runs (run_id TEXT PRIMARY KEY, completed_at INTEGER)')
  older.exec("INSERT INTO agent_runs VALUES ('old', 1)")
  older.close()
  expect(telemetry.recordAgentRun({ runId: 'new', skillId: 'report' })).toBe(true)
  expect(telemetry.listRecentRuns()).toMatchObject([{ runId: 'new' }, { runId: 'old', isError: false }])

  // Telemetry has already used this file. The next write must notice that it is gone and build a
  // new one, in which the earlier runs no longer appear.
  rmSync(file)
  expect(telemetry.recordAgentRun({ runId: 'newest' })).toBe(true)
  expect(telemetry.listRecentRuns()).toMatchObject([{ runId: 'newest' }])
})
