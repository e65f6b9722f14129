/*
 * Plays a server that was killed and started again: `leave` writes notes of ended runs to disk,
 * and `start` builds a new `createInterruptedRuns` over the same folder. The stubs read the
 * switches in `held` when they are called, so a test can fill the disk or take the workspace away
 * between two steps. What they do lands in `done` in order, and `notes` counts the files that
 * still wait. Both lists, the switches and the environment are renewed before each test.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestEnvironment } from '../../../../base/testEnvironment.ts'
import { asNeighbours } from '../../../../base/testNeighbours.ts'
import { createTestTurn } from '../testTurn.ts'
import { type ClosedRun, createEndedRuns, describeEnd, type EndedRun } from './endedRuns.ts'
import { createInterruptedRuns, type InterruptedRunsNeeds } from './interruptedRuns.ts'

let env: ReturnType<typeof createTestEnvironment>
let done: unknown[]
let cards: object[]
const held = { point: Promise.resolve(), isWhole: true, isFull: false, isAway: false, isListDamaged: false }

beforeEach(() => {
  env = createTestEnvironment()
  done = []
  cards = []
  Object.assign(held, {
    point: Promise.resolve(),
    isWhole: true,
    isFull: false,
    isAway: false,
    isListDamaged: false,
  })
})
afterEach(() => env.end())

const notes = () => readdirSync(join(env.paths.getSystemDataDir(), 'ended-runs')).length

async function leave(runId: string, more: Partial<EndedRun> = {}): Promise<void> {
  const run = describeEnd(createTestTurn({ runId }).turn, false)!
  // `startedAt` is needed, as a run without it is not written down. The instance made here has an
  // id of its own, so the one in `start` takes the note for an earlier process's.
  await createEndedRuns(env).writeDown({ ...run, startedAt: 1, preRef: 'before', ...more })
}

/** The next start on the same files. */
function start() {
  const needs = asNeighbours<InterruptedRunsNeeds>({
    catalogue: {
      async resolveProjectFullPath() {
        if (held.isListDamaged) throw new Error('damaged')
        return held.isAway ? null : '/moved/sales'
      },
    },
    snapshots: {
      async createRunSnapshot(_projectName, { runId }) {
        // Holds the closing point open until the test resolves it, so that waiting for it can be
        // seen.
        await held.point
        if (held.isFull) throw new Error('disk full')
        done.push(`point of ${runId}`)
        // With nothing committed the head becomes the closing point, hence the 'after' in the
        // cards.
        return { committed: false, reason: 'no_changes', headCommit: 'after' }
      },
    },
    sessions: { getSessionRunChangeSummaries: async () => cards as never },
    progress: { markRunDeliveryFinalizing() {} },
    sockets: { broadcastToUser: (userId, message) => void done.push([userId, message]) },
  })
  return createInterruptedRuns(env, needs, {
    ...createEndedRuns(env),
    async emitRunChangeSummary({ runId, postRef, workspacePath }: ClosedRun, tellPage) {
      done.push(`card of ${runId}, ${postRef}, ${workspacePath}`)
      tellPage({ type: 'run-change-summary' })
      return held.isWhole
    },
    tellPage: ({ sink }, event) => void sink.send(event.type),
  })
}

it('finishes each run that was over once, in their order, and lets nobody write before their points', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  held.point = promise
  const now = Date.now()
  // Written in the wrong order on purpose: `endedAt` decides, not the order of the files. The
  // first has its closing point already, so a point is taken for the second alone.
  await leave('second', { endedAt: now + 1 })
  await leave('first', { endedAt: now, postRef: 'known' })
  held.isListDamaged = true
  await start().finishInterruptedRuns()
  expect(notes()).toBe(2)
  held.isListDamaged = false
  const runs = start()
  // Looks into `done` at the moment of release, which shows that the point came first.
  const secured = runs.untilSecured('sales').then(() => done.includes('point of second'))
  await runs.untilSecured('another')
  // Even the first run has no card yet: cards begin when all runs of the workspace are secured.
  expect(done).toEqual([])
  resolve()
  expect(await secured).toBe(true)
  await runs.finishInterruptedRuns()
  expect(done).toEqual([
    'point of second',
    'card of first, known, /moved/sales',
    ['1', 'run-change-summary'],
    'card of second, after, /moved/sales',
    ['1', 'run-change-summary'],
  ])
  expect(notes()).toBe(0)
  await start().finishInterruptedRuns()
  expect(done).toHaveLength(5)
})

it('makes no second card, and gives up what fails at every start', async () => {
  await leave('there', { postRef: 'after' })
  // Same run and same refs, so the card counts as there, and its having been undone doesn't bring
  // it back.
  cards = [{ runId: 'there', preRef: 'before', postRef: 'after', undone: true }]
  await start().finishInterruptedRuns()
  expect([done, notes()]).toEqual([[], 0])

  // Its card lacks something.
  await leave('failing', { hasFailed: true })
  // A matching card is not enough here, because `hasFailed` asks for it to be made anew.
  cards = [{ runId: 'failing', preRef: 'before', postRef: 'after' }]
  held.isWhole = false
  // Tries go 1, 2, 3 over the starts, and the third failure removes the note.
  for (const left of [1, 1, 0]) {
    await start().finishInterruptedRuns()
    expect(notes()).toBe(left)
  }
  // The first start keeps 'after' in the note, so later ones find the run closed and repeat just
  // the card.
  expect(done.filter((line) => line === 'point of failing')).toHaveLength(1)
  expect(done.filter((line) => String(line).startsWith('card of failing'))).toHaveLength(3)
})

it('tries again to close a run before anybody else writes', async () => {
  held.isFull = true
  await leave('run')
  const runs = start()
  await runs.finishInterruptedRuns()
  expect([done, notes()]).toEqual([[], 1])
  held.isFull = false
  // Takes up the waiting run at once, long before the retry timer of a minute would.
  await runs.untilSecured('sales')
  expect(done[0]).toBe('point of run')
  await runs.untilFinished('sales')
  expect([done[1], notes()]).toEqual(['card of run, after, /moved/sales', 0])
})

it('keeps the runs of a workspace that is away until it is back, or deleted', async () => {
  held.isAway = true
  await leave('run')
  const runs = start()
  await runs.finishInterruptedRuns()
  // Being away uses up no try, so further starts don't bring the run closer to being given up.
  await start().finishInterruptedRuns()
  expect([done, notes()]).toEqual([[], 1])
  held.isAway = false
  await runs.untilFinished('sales')
  expect([done[1], notes()]).toEqual(['card of run, after, /moved/sales', 0])

  held.isAway = true
  await leave('another')
  const next = start()
  await next.finishInterruptedRuns()
  await next.forgetEndedRuns('sales')
  held.isAway = false
  await next.untilFinished('sales')
  // The three entries are the point, card and page message of the first run; the forgotten one
  // adds none.
  expect([done.length, notes()]).toEqual([3, 0])
})

it('knows of a run from its first tool on, and by its end how it ended', async () => {
  const own = createEndedRuns(env)
  const { turn } = createTestTurn({ runId: 'killed' })
  own.writeDownAtFirstTool(turn, () => false)
  const use = () => turn.built.turnRef.beforeFirstTool!('the session that the agent names')
  // Two tools at once share one note, since the second call finds `turn.note` set and waits for
  // the same promise.
  await Promise.all([use(), use()])
  // Asks a fresh instance, as `own` would skip the notes that bear its id.
  const left = async () => (await createEndedRuns(env).listLeft()).map(({ run }) => run)
  const known = { runId: 'killed', sessionId: 'the session that the agent names', isCutOff: true }
  expect(await left()).toEqual([expect.objectContaining(known)])
  // The existing note makes `describeEnd` set `startedAt`, so the same file is overwritten as a
  // whole and `isCutOff` goes with the old content.
  await own.writeDown(describeEnd(turn, false)!, await turn.note)
  expect(await left()).toEqual([expect.not.objectContaining({ isCutOff: true })])
})
