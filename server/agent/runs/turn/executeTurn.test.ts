/*
 * Checks the order of steps in executeTurn with stubs that write down when they begin and end. The
 * stubs wait for different numbers of event loop rounds, so the list shows which steps overlap and
 * which wait for one another. A second run is stopped halfway, to show that no process is opened
 * for it.
 */
import { setImmediate as immediate } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { createExecuteTurn } from './executeTurn.ts'
import type { OpenRun } from './openRun.ts'
import { createTestTurn } from './testTurn.ts'

it('secures the workspace while the agent is at rest, and tells it nothing before', async () => {
  const { turn } = createTestTurn()
  const steps: string[] = []
  const begin = (step: string) => void steps.push(step)
  // Notes the start, lets the given number of event loop rounds pass, then notes the end. A step
  // of 5 rounds therefore outlasts one of 1 that starts right after it.
  async function take(step: string, turns: number) {
    begin(step)
    for (let passed = 0; passed < turns; passed++) await immediate()
    begin(`${step}, done`)
  }
  const nothing = () => {}
  const needs = {
    rooms: {
      prependEmployeeRoomCatchup(prompt: string) {
        begin('news of the room')
        return prompt
      },
      prependMivoWorkResultCatchup: (prompt: string) => prompt,
    },
    assistant: {
      prepareOzaStandingTurn: async (prompt: string) => ({ prompt, onPromptDelivered: nothing }),
    },
    artifacts: {
      async guideGatedArtifacts() {
        begin('rooms look up')
        // The stop falls into the wait for the rooms, the last one before the process is opened.
        if (isStopped) present?.handle.markAborted()
        return ''
      },
    },
  }
  let isStopped = false
  let present: OpenRun | undefined
  const parts = {
    isServerEnding: () => false,
    throwIfBarred() {},
    normalizeRunRequest: () => turn.request,
    bindConversationProject: nothing,
    findUnheard: async () => [],
    resetLiveness: nothing,
    activeRuns: {
      beginnerOf: () => null,
      of: () => [],
      add: nothing,
      trackSnapshotRun: () => begin('window'),
    },
    enterQueue: () => ({ hasPlace: nothing, isReached: nothing }),
    joinConversation: nothing,
    followTurnBefore: nothing,
    leaveLostSession: nothing,
    progress: { begin: nothing },
    writeDownAtFirstTool: nothing,
    async prepareTurn(run: OpenRun) {
      // executeTurn makes the run itself, so this is where the test gets hold of it to stop it
      // later.
      present = run
      return { turn: Object.assign(run, { built: turn.built }), words: async () => 'do it' }
    },
    createTurnMessageHandler: nothing,
    createBridgeImplementations: nothing,
    reserveHeldSession: () => take('agent comes to rest', 1),
    captureRunPreSnapshot: () => take('point', 5),
    async chooseProcess() {
      await take('process', 1)
      return async () => {
        begin('open')
        return { send: async () => begin('prompt') }
      }
    },
    recoverFromContextOverflow: nothing,
    awaitLiveBackgroundDrain: nothing,
    finishRun: nothing,
  }
  const executeTurn = createExecuteTurn(needs as never, parts as never)
  const request = {
    command: 'do it',
    runId: 'run-1',
    __runtime30: turn.runtime30,
    channel: 'interactive' as const,
  }
  await executeTurn(request, turn.sink)
  // "process" begins and ends inside "point", which shows that they run side by side; "open" comes
  // only after "point, done". The room's news is fetched after "open", directly before the prompt.
  expect(steps).toEqual([
    ...['agent comes to rest', 'agent comes to rest, done', 'window'],
    ...['point', 'process', 'process, done', 'point, done'],
    ...['rooms look up', 'open', 'news of the room', 'prompt'],
  ])

  // The process has no turn yet that it could be told to stop.
  isStopped = true
  // The steps of both runs share one list, so its last entry is where the second run ended: no
  // "open" follows the rooms.
  await executeTurn(request, turn.sink)
  expect(steps.at(-1)).toBe('rooms look up')
})
