import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { MessageSink } from '../../agent/runs/request/runEvents.ts'
import type { RunPayload } from '../../agent/runs/request/runRequest.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import type { Workspace } from '../../workspaces/catalogue/workspace.ts'
import type { Clock } from './clock.ts'
import { createRoutines, type RoutinesNeeds } from './index.ts'

/** A clock that stands until somebody moves it. */
export interface TestClock extends Clock {
  /** Lets time pass, with every timer at its moment. */
  pass(milliseconds: number): void
  /** Somebody sets the wall clock; no timer hears of it. */
  set(time: string): void
}

/**
 * Timers go by `elapsed` alone. So `set` can move the wall clock forwards or back without making a
 * timer due.
 */
export function createTestClock(start: string): TestClock {
  let wall = Date.parse(start)
  let elapsed = 0
  const timers = new Set<{ at: number; call: () => void }>()
  return {
    now: () => wall,
    elapsed: () => elapsed,
    after(milliseconds, call) {
      const timer = { at: elapsed + milliseconds, call }
      timers.add(timer)
      return () => timers.delete(timer)
    },
    pass(milliseconds) {
      const end = elapsed + milliseconds
      // The timers are looked through afresh in each round, so one that is set by another's call
      // still fires if it falls within the span. A timer that keeps setting itself with no delay
      // would hold the loop for ever.
      for (;;) {
        // Timers due at the same moment fire in the order they were set, since the set keeps that
        // order and the sort is stable.
        const [next] = [...timers].filter(({ at }) => at <= end).sort((one, other) => one.at - other.at)
        // With timers at 30 and 80, `pass(100)` stops at 30, 80 and 100, and each call sees its
        // own moment. The maximum keeps a timer with a negative delay from turning time back.
        const until = next ? Math.max(elapsed, next.at) : end
        wall += until - elapsed
        elapsed = until
        if (!next) return
        // Removed before the call; otherwise the next round would find it again.
        timers.delete(next)
        next.call()
      }
    },
    set(time) {
      wall = Date.parse(time)
    },
  }
}

/** What one turn of the agent does. */
export type TestTurn = (request: RunPayload, tell: (event: object) => void) => unknown

/** Says something and ends well. */
export const says =
  (text: string, sessionId = 'session-1'): TestTurn =>
  (_request, tell) => {
    tell({ type: 'session-created', sessionId })
    tell({ type: 'claude-response', data: { message: { content: [{ type: 'text', text }] } } })
    tell({ type: 'claude-complete', exitCode: 0 })
  }

/** Routines on real files and databases, with an agent that does what the test says. */
export function createTestRoutines(variables: Variables = {}, start = '2026-07-01T04:00:00Z') {
  // The test's variables come last and so can override the flag.
  const env = createTestEnvironment({ KAVRO_LOCAL_ROUTINES: '1', ...variables })
  const clock = createTestClock(start)
  // The catalogue below reads this very array, so a workspace pushed later is seen at the next
  // lookup.
  const listed: Workspace[] = []
  const turns: TestTurn[] = []
  const requests: RunPayload[] = []
  const aborted: string[] = []
  const mails: Record<string, unknown>[] = []
  const alerts: string[] = []

  const needs: RoutinesNeeds = {
    catalogue: {
      listProjectsMetadata: async () => listed,
      findProjectByName: async (key) => listed.find(({ name }) => name === key) ?? null,
    },
    cloud: { isMemberRefused: async () => false },
    companion: { nudgeTouchpoints() {} },
    datasets: { readDatasetLabels: () => null, listCandidatesByConversation: () => [] },
    employees: { listEmployees: async () => [{ id: 'emp-42' }] as never },
    files: {
      async changeProtected(_request, change) {
        await change(() => true, {})
        return {}
      },
    },
    identity: {
      boundUserFor: () => null,
      buildRuntimeUserContext: (() => null) as never,
      isOwner: ({ id }) => id === 1,
      resolveBoundIdentity: () => null,
      buildRoutineProvenance: async () => null,
    },
    live: { detectRuntimeEnvironment: () => 'desktop_local' },
    mail: {
      async deliverRoutineMail({ resultContent, outputConfig }) {
        mails.push({ resultContent, to: outputConfig.to })
        return { sent: 1 }
      },
      async sendRoutineFailureAlert({ errorMessage }) {
        alerts.push(errorMessage)
        return { sent: true }
      },
      loadMailReadyForSuggestions: async () => false,
      findRunMail: () => null,
      forgetTrials() {},
    },
    work: { isOthersRun: () => false },
    memory: {
      listRoutineExperiences: () => [],
      renderRoutineExperienceIndex: () => '',
      noteRoutineExperienceIndex() {},
      startRoutineArchive: () => () => {},
      presentRoutineArchive: () => ({}),
      presentRunExperience: () => ({}),
    },
    models: { defineOneShotGenerator: (() => null) as never },
    progress: {
      telemetry: { getDatasetReadsByConversation: () => [] },
      awaitRunDeliveryFinalization: async () => 'none',
    },
    runs: {
      async runCommand(request: RunPayload, sink: MessageSink) {
        // Noted before the turn runs, so a request is on record even when its turn throws.
        requests.push(request)
        // Turns are used up in the order they were queued. When none is left, the agent says
        // `Done` in `session-1`.
        const turn = turns.shift() ?? says('Done')
        // Events go out as JSON text. The turn is awaited, so one that returns an open promise
        // keeps the run going.
        await turn(request, (event) => sink.send(JSON.stringify(event)))
        return null as never
      },
      // Just notes the id. A turn under way hears nothing of it and ends when the test lets it.
      async abortConversation(id) {
        aborted.push(id)
        return true
      },
      projectOwnsSession: async () => true,
    },
    sessions: {
      setSessionDisplayNameIfAbsent: async () => true,
      getSessions: async () => ({ sessions: [] }) as never,
    },
    settings: { ensureAgentRuntimeConfigured: async () => {} },
    skills: { listInstalledSkills: async () => [] },
  }
  const routines = createRoutines(env, needs, { clock })

  return {
    env,
    clock,
    needs,
    routines,
    listed,
    turns,
    requests,
    aborted,
    mails,
    alerts,
    /** A workspace by its folder below the root; only a listed one runs by itself. */
    addWorkspace(path: string): Workspace {
      const fullPath = join(env.root, path)
      mkdirSync(fullPath, { recursive: true })
      // For `a/b` the id is `b` and the name `a-b`. So `x/team` and `y/team` share an id but not a
      // name, which lets tests tell the two apart.
      const [id, name] = [path.split('/').at(-1)!, path.replaceAll('/', '-')]
      const workspace = { id, name, fullPath, displayName: id } as Workspace
      listed.push(workspace)
      return workspace
    },
    // The routines stop first, so that they are no longer at work when the environment below them
    // ends.
    async end() {
      await routines.stopTaskRuntime()
      await env.end()
    },
  }
}

export type TestRoutines = ReturnType<typeof createTestRoutines>
