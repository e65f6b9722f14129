/*
 * Drives the routine archive from finished runs to registered candidates, with real run stores and
 * memory sources but a memory service held in this file. Tests steer it through the shared `now`,
 * `service` and `registered`: they make a step fail, move the clock past a backoff and poll the
 * presented state. The archive works on a real interval of a few milliseconds, so states are
 * awaited and not read once.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createRunStores } from '../../../office/routines/store/runStore.ts'
import type { Experiences } from '../experiences/experiences.ts'
import type { NewCandidate } from '../experiences/experienceVersions.ts'
import { createGovernanceDatabase } from '../governance/governanceDatabase.ts'
import { createMemorySources } from '../governance/memoryDiff.ts'
import type { OpenVikingServices } from '../service/memoryServices.ts'
import type { SessionMessage } from '../service/openVikingClient.ts'
import { OpenVikingError } from '../service/openVikingErrors.ts'
import { createRoutineArchive } from './routineArchive.ts'
import type { RoutineArchiveNeeds } from './routineRuns.ts'

const env = createTestEnvironment()
afterAll(env.end)

const MINUTE = 60_000
/**
 * Moved by hand and not set back between tests, so time only runs forward. Adding to it lets a
 * backoff pass without waiting.
 */
let now = Date.parse('2027-03-01T08:00:00Z')
/**
 * `after` hands back a cancel function and never calls what it was given.
 */
const clock = { now: () => now, elapsed: () => now, after: () => () => {} }
const stores = createRunStores(env, { companion: { nudgeTouchpoints() {} } }, clock)

/** The memory service, and what goes wrong with it. */
const service = {
  sessions: new Map<string, SessionMessage[]>(),
  owner: 'anna',
  key: 'k',
  // Asked with the name of a step; whatever it returns other than null is thrown there.
  fails: (_what: string): unknown => null,
  commit: {
    status: 'accepted',
    taskId: 'task',
    archiveUri: 'viking://archive_001',
    reason: null as string | null,
  },
  task: { status: 'completed' } as object,
  diff: { extracted_at: '2027-03-01T01:42:45.604618+00:00', operations: {} as object },
}
const failWith = (what: string) => {
  const error = service.fails(what)
  if (error) throw error
}
/**
 * The two kinds of trouble: a refusal has a 422 status, a loss has a code and is marked as
 * retryable.
 */
const refusal = new OpenVikingError('no', { status: 422 })
const lost = new OpenVikingError('lost', { code: 'OPENVIKING_TIMEOUT', retryable: true })

/**
 * `config` is a getter, so that a new owner or key in `service` shows at the next read.
 */
const client = {
  isConfigured: () => service.key !== '',
  get config() {
    const { owner, key: apiKey } = service
    return {
      owner,
      baseUrl: 'http://m',
      apiKey,
      tenantId: 'a',
      defaultUserId: owner,
      memory: { enabled: true, archiveEnabled: true },
    }
  },
  // Can fail on either side of the write. 'refuse session' leaves no session behind; 'lose
  // session' leaves one that the caller was told had failed.
  async createSession({ session_id: id }: { session_id: string }) {
    failWith('refuse session')
    service.sessions.set(id, [])
    failWith('lose session')
  },
  async getSession(id: string) {
    if (!service.sessions.has(id))
      throw new OpenVikingError('no', { code: 'OPENVIKING_NOT_FOUND', status: 404 })
  },
  // The step is named after the messages already there, so 'message 2' is the third one. It fails
  // before the push, and a failed message isn't kept.
  async addMessage(id: string, message: SessionMessage) {
    failWith(`message ${service.sessions.get(id)!.length}`)
    service.sessions.get(id)!.push(message)
  },
  commitSession: async () => service.commit,
  getTask: async () => service.task,
  readContent: async () => JSON.stringify(service.diff),
}

const registered: NewCandidate[] = []
const experiences = {
  auditPublishedExperiences: () => [],
  listExperienceCandidatesWithoutContentSource: () => [],
  listExperienceReads: () => [],
  publishExperienceCandidates: async () => ({ checked: 0, deferred: 0 }),
  // `push` returns the length of the list, which serves as the number recorded. That is right as
  // long as the list was empty before.
  recordExperienceCandidates: (candidates: readonly NewCandidate[]) => registered.push(...candidates),
  recordRoutineToolObservations() {},
} as unknown as Experiences

const transcript = `${env.root}/transcript.jsonl`
const needs = {
  catalogue: { resolveProjectFullPath: async () => folder },
  routines: {
    ...stores,
    // Any id gives the same routine, so a test can choose ids freely.
    getRoutine: async (_folder: string, id: string) => ({ id, name: '对账', action: { prompt: '核对账单' } }),
    resolveRoutineRunUser: () => null,
  },
  sessions: { getSessionTranscriptFiles: async () => [transcript] },
} as unknown as RoutineArchiveNeeds

/**
 * One line of the transcript, with the role equal to the type of the entry.
 */
const block = (type: string, content: object[]) =>
  JSON.stringify({ type, sessionId: 's', message: { role: type, content } })
// One tool call and its result: enough for one attempt with a tool and no words of a user.
writeFileSync(
  transcript,
  [
    block('assistant', [{ type: 'tool_use', id: '1', name: 'mcp__oa__list', input: {} }]),
    block('user', [{ type: 'tool_result', tool_use_id: '1', content: 'ok' }]),
  ].join('\n'),
)

/**
 * Read when the catalogue is asked, not when `needs` is built, so that each test can have its own
 * folder.
 */
let folder = ''
let places = 0
// A new folder and database keep runs and bindings of one test from the next. Owner, key, task and
// clock aren't reset here and carry over.
beforeEach(() => {
  places += 1
  folder = `${env.root}/w${places}`
  mkdirSync(folder)
  env.variables.KAVRO_MEMORY_GOVERNANCE_DB_PATH = `${env.root}/${places}.db`
  service.sessions.clear()
  service.fails = () => null
  service.diff.operations = {}
  registered.length = 0
})

/**
 * Notes the binding before the work starts, and puts the returned stop function in place of a
 * field of its own. A second `start` in a test acts on the same folder and database.
 */
const start = () => {
  const archive = createRoutineArchive(
    env,
    needs,
    {
      ...experiences,
      ...createMemorySources(env, { recordSourceMapEntries: () => 0 }),
      getOpenVikingServices: () => ({ client, config: client.config }) as unknown as OpenVikingServices,
    },
    createGovernanceDatabase(env, () => ''),
    { now: clock.now, intervalMs: 5 },
  )
  archive.noteArchiveBinding()
  const listWorkspaces = () => [{ projectName: 'home-w', workspacePath: folder }]
  return { ...archive, stop: archive.startRoutineArchive({ listWorkspaces }) }
}
/**
 * Brings a run to its successful end. The clock moves a second first, which sets runs apart in
 * time, and the event ties the run to session 's' of the transcript.
 */
function finishRun(taskId = 'bills'): string {
  const store = stores.getRunStore(folder)
  now += 1000
  const { id } = store.createRun({ workspaceId: 'w', taskId, triggerType: 'manual' })
  store.markRunning(id)
  store.updateAttempts(id, 1)
  store.appendEvent(id, 'session-created', 's')
  store.markSuccess(id, 'ok')
  return id
}
const stateOf = (id: string, archive: ReturnType<typeof start>) => {
  const row = stores.getRunStore(folder).getExperienceArchive(id)!
  return archive.presentRoutineArchive(row) as Record<string, unknown>
}
/**
 * Repeats the look until the expected fields match; others may differ.
 */
const until = (id: string, archive: ReturnType<typeof start>, expected: object) =>
  expect.poll(() => stateOf(id, archive), { interval: 5 }).toMatchObject(expected)
const textsOf = (id: string) =>
  service.sessions
    .get(id)!
    .flatMap(({ parts }) => parts.map((part) => (part.type === 'text' ? part.text : part.tool_name)))

test('a run is told once, whatever is lost on the way', async () => {
  const archive = start()
  // Two losses in all: the creation of the session, then the third message. The counter lets the
  // same step through afterwards, so the next try can finish.
  let losses = 0
  service.fails = (what) => (['lose session', 'message 2'].includes(what) && losses++ < 2 ? lost : null)
  const id = finishRun()
  await until(id, archive, { state: 'retrying', lastError: 'OPENVIKING_TIMEOUT', messagesSent: 0 })
  now += MINUTE
  await until(id, archive, { state: 'retrying', messagesSent: 2 })
  now += 10 * MINUTE
  await until(id, archive, { state: 'archived' })
  // One session and five parts without a repeat show that a retry goes on where the last one
  // stopped.
  const sessionId = `routine-bills-${id}`
  expect([...service.sessions.keys()]).toEqual([sessionId])
  expect(textsOf(sessionId).map((text) => text.split('\n')[0])).toEqual([
    '[Training CaseSpec]',
    '[例行任务定义]',
    '第 1 次尝试',
    'mcp__oa__list',
    '[Training OutcomeEvaluation]',
  ])

  service.task = { status: 'running' }
  now += MINUTE
  await until(id, archive, { extraction: { status: 'pending', checks: 1 } })
  service.task = { status: 'completed' }
  // Three changes, two of them experiences: the trajectory isn't counted. The first address leaves
  // out the user and must come back with 'anna' in it; the update brings no text and is registered
  // as unavailable.
  const adds = [
    { uri: 'viking://user/memories/experiences/a.md', after: '先核对' },
    { uri: 'viking://user/anna/memories/trajectories/t.md', after: '轨迹' },
  ]
  const updates = [{ uri: 'viking://user/anna/memories/experiences/b.md' }]
  service.diff.operations = { adds, updates }
  now += 10 * MINUTE
  await until(id, archive, { extraction: { status: 'done', experienceChanges: 2, candidates: 2 } })
  const scope = {
    workspaceId: 'home-w',
    routineId: 'bills',
    sourceRunId: id,
    accountId: 'a',
    ovUserId: 'anna',
  }
  // The service's `.604618` is cut to `.604` before it is parsed.
  const extractedAt = Date.parse('2027-03-01T01:42:45.604Z')
  const root = 'viking://user/anna/memories/experiences'
  expect(registered).toMatchObject([
    {
      ...scope,
      entryUri: `${root}/a.md`,
      op: 'add',
      content: '先核对',
      contentSource: 'archive',
      extractedAt,
    },
    { ...scope, entryUri: `${root}/b.md`, op: 'update', content: null, contentSource: 'unavailable' },
  ])
  archive.stop()
})

test('what the service refuses costs no run', async () => {
  const archive = start()
  // Only the first message is refused, and once. The run is still archived in the same attempt,
  // and its session begins with the routine's definition in place of the case declaration.
  let refusals = 0
  service.fails = (what) => (what === 'message 0' && refusals++ === 0 ? refusal : null)
  const told = finishRun()
  const sessionId = `routine-bills-${told}`
  await until(told, archive, { state: 'archived', attempts: 1 })
  expect(textsOf(sessionId)[0]).toMatch(/^\[例行任务定义\]/)

  service.fails = (what) => (what === 'refuse session' ? refusal : null)
  // The service may dislike the id alone.
  const chinese = [finishRun('对账'), finishRun('对账')]
  // Two refused runs with a Chinese routine id don't open the breaker; one with a plain id does.
  // The run after it is held back without an attempt.
  for (const id of chinese) await until(id, archive, { state: 'retrying' })
  const [first, second] = [finishRun(), finishRun()]
  await until(first, archive, { state: 'paused', reason: 'breaker:session-refused', attempts: 1 })
  await until(second, archive, { state: 'paused', attempts: 0 })
  // A breaker against sending doesn't stop the extraction of a run that was archived before.
  now += MINUTE
  await until(told, archive, { extraction: { status: 'done' } })
  archive.stop()
})

test('the runs of one person are never told to the memory of the next', async () => {
  const annas = start()
  const told = finishRun()
  await until(told, annas, { state: 'archived' })
  // Without a key the client counts as not configured. The run waits and is sent once the key is
  // back.
  service.key = ''
  const duringPause = finishRun()
  await until(duringPause, annas, { state: 'paused', reason: 'memory-disabled' })
  service.key = 'k'
  await until(duringPause, annas, { state: 'archived' })
  annas.stop()
  // Finished while no archive is at work, and a minute before the memory changes hands. It must be
  // skipped, as must the pending extraction of a run already sent to the first owner.
  const untold = finishRun()
  now += MINUTE
  service.owner = 'ben'
  const bens = start()
  await until(duringPause, bens, { extraction: { status: 'skipped', reason: 'before-this-memory' } })
  await until(untold, bens, { state: 'skipped', reason: 'before-this-memory' })
  await until(finishRun(), bens, { state: 'archived' })
  bens.stop()
  expect(registered).toEqual([])
})

test('what was said in a deleted session is not kept for the memory', async () => {
  // The fourth message fails each time, which keeps the run unfinished and its payload stored.
  service.fails = (what) => (what === 'message 3' ? lost : null)
  const archive = start()
  const id = finishRun()
  await until(id, archive, { messagesSent: 3 })
  const payload = () => stores.getRunStore(folder).getExperienceArchive(id)!.payload
  expect(payload()).toContain('核对账单')
  // The transcript belongs to 's', so the payload has to go although 'other' has nothing to do
  // with this run.
  await archive.forgetConversations({ projectName: 'home-w', sessionIds: ['other', 's'] })
  expect(payload()).toBeNull()
  archive.stop()
})
