/*
 * Keeps Claude processes warm ahead of a conversation and hands one to a run that matches it.
 * Preparing runs the permission check, builds options from a request without words and prewarms a
 * process, which the pool keeps under an owner and a fingerprint. Claiming computes the same two
 * keys from the real turn, takes the matching entry, opens a session on it and brings its tool
 * servers in line with the turn. A claim that fails isn't an error for the run: the caller gets
 * null and starts a process itself.
 */
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Settings } from '../../../../host/settings/index.ts'
import type { SpareProcess } from '../../../live/agentSdk.ts'
import { loadAgentSdk } from '../../../live/agentSdk.ts'
import type { PreparedSpare, SpareOwner, SpareProcessPool, SpareResult } from '../../../live/index.ts'
import type { Permissions } from '../../../permissions/index.ts'
import type { RunCapabilities } from '../../request/runCapabilities.ts'
import type { RunPayload, RunRequest } from '../../request/runRequest.ts'
import type { BuildClaudeOptions, ClaudeRunOptions } from '../../types.ts'
import type { Turn } from '../openRun.ts'
import { createRunHandle, type RunHandle } from '../runHandle.ts'
import {
  buildSpareClaimOptions,
  buildSpareFixedFingerprint,
  classifySpareClaimRejection,
  resolveSpareEligibility,
} from './fingerprints.ts'
import type { LiveTurns, Runtime } from './liveTurns.ts'

/** A process that waits for a conversation, with what its hooks and tool servers were made with. */
export interface PreparedSession extends PreparedSpare {
  spare: SpareProcess
  /**
   * Made before the process, for the options it is built with. Its process is read again at claim
   * time, so it has to stay with the spare.
   */
  handle: RunHandle
  built: ClaudeRunOptions
}

export interface SpareSessionsNeeds {
  settings: Pick<Settings, 'getRuntime30FlagSnapshot'>
  permissions: Pick<Permissions, 'runPreflight'>
  live: { spareProcessPool: SpareProcessPool<PreparedSession> }
}

export interface SpareSessions {
  /** Starts a process for a conversation that has not begun yet. */
  prepareSpareSession(request: RunPayload): Promise<SpareResult>
  /** The session of a waiting process that is now this run's; null when the run has to start one. */
  claimSpare(turn: Turn): Promise<Runtime | null>
}

interface Parts
  extends Pick<RunCapabilities, 'getProactiveRun' | 'getTakeoverRun'>,
    Pick<LiveTurns, 'openSession' | 'registerTurnRef'> {
  buildClaudeOptions: BuildClaudeOptions
  normalizeRunRequest(payload: RunPayload): RunRequest
}

/** A process that has not found its place by then is no shortcut any more. */
const CLAIM_LIMIT_MS = 5000

export function createSpareSessions(log: Log, needs: SpareSessionsNeeds, parts: Parts): SpareSessions {
  // Becomes the maker that the pool calls. An empty object means that the preflight refused, so no
  // options are built and no process is started.
  async function prepare(given: RunRequest): Promise<Partial<PreparedSession>> {
    const { projectName = null, userId, cwd, projectPath } = given
    const workspaceId = given.workspaceId || projectName
    const channel = 'interactive' as const
    // There are no words yet, so the message is blanked. Both values come after the spread and win
    // over what the payload carried.
    const request = { ...given, runtime30Prewarm: true, userMessage: '' }
    const preflight = await needs.permissions.runPreflight({
      ...request,
      workspacePath: cwd || projectPath,
      engine: 'claude',
    })
    if (!preflight.ok) return {}
    const flags = needs.settings.getRuntime30FlagSnapshot({ workspaceId, projectName, userId, channel })
    const handle = createRunHandle()
    const built = await parts.buildClaudeOptions({
      ...request,
      __runtime30: { flags, preflight, handle, channel },
    })
    // What a claim sets is left to the claim; the process waits in a folder of its own.
    const { cwd: _, resume: __, agents: ___, additionalDirectories: ____, ...options } = built.options
    const { prewarm } = await loadAgentSdk()
    // The system prompt stands after the spread, so the plain preset replaces whatever the built
    // options hold.
    const spare = await prewarm({
      options: { ...options, systemPrompt: { type: 'preset', preset: 'claude_code' } },
    })
    // The fingerprint is taken from the full build, not from the trimmed options above, because
    // the claim computes it from the turn's full build with the same function.
    return { spare, handle, built, fingerprint: buildSpareFixedFingerprint(built) }
  }

  // Works with two builds: the spare's own, for the bridges, turnRef and servers it already has,
  // and the turn's, for what the claim and the reconcile should bring it to.
  async function open(turn: Turn, { spare, handle, built: prepared }: PreparedSession): Promise<Runtime> {
    const { built } = turn
    const mcpServers = prepared.options.mcpServers ?? {}
    // From here the turn's handle holds the spare's process. A refused claim has to undo this,
    // which claimSpare does.
    if (handle.process) turn.handle.setProcess(handle.process)
    const runtime = parts.openSession(turn, {
      // The words come when the tools are in place.
      converse: (prompt) =>
        spare.claim({ prompt, options: buildSpareClaimOptions(built.options, built.workingDir) }),
      bridges: prepared.sessionBridges,
      turnRef: prepared.turnRef,
      mcpServers,
      childProcess: () => handle.process,
    })
    try {
      // The session is already open at this point, so a claim that fails or takes longer than 5000
      // ms must go through the catch, which closes it.
      await withTimeout(spare.claimed, CLAIM_LIMIT_MS, { message: 'claim_timeout' })
      const plan = runtime.planReconcile({ mcpServers: { ...built.options.mcpServers } })
      // That it answers is known by now.
      if (plan.ok && plan.actions.length === 0) return runtime
      const { ok, reason, addedInProcess } = await runtime.applyReconcile(plan)
      if (!ok) throw new Error(`reconcile_failed: ${reason}`)
      // Servers added inside this process belong to the turn's build, so its turnRef must be
      // registered besides the one the session was opened with.
      if (addedInProcess.length > 0) parts.registerTurnRef(runtime, built.turnRef)
      return runtime
    } catch (error) {
      runtime.close('spare_refused')
      throw error
    }
  }

  return {
    async prepareSpareSession(payload) {
      // A spare has no conversation behind it, so the request is forced to be a new session
      // whatever the payload says.
      const request = parts.normalizeRunRequest({ ...payload, forceNewSession: true })
      // The pool's entry holds the live process and stays in here; callers get only the rest of
      // the result.
      const { entry: _, ...result } = await needs.live.spareProcessPool.prepare(ownerOf(request), () =>
        prepare(request),
      )
      return result
    },

    async claimSpare(turn) {
      const { request, live, built, handle } = turn
      const { ok, reason } = resolveSpareEligibility(request, { liveSessionEnabled: true }, parts)
      live.spare = { eligible: ok, reason, outcome: null }
      if (!ok) return null
      const { spareProcessPool: pool } = needs.live
      const taken = pool.take(ownerOf(request), buildSpareFixedFingerprint(built))
      // Written before the session is opened. If the claim takes 6 seconds, the outcome is first
      // "claimed", the limit strikes at 5, and the catch turns it into "refused:" with the prefix
      // of the error.
      live.spare.outcome = taken.reason ?? 'claimed'
      if (!taken.entry) return null
      try {
        const runtime = await open(turn, taken.entry)
        pool.recordSuccess()
        return runtime
      } catch (error) {
        const { kind, prefix } = classifySpareClaimRejection(error)
        live.spare.outcome = `refused:${prefix}`
        log.warn('[SparePool] A waiting process was no use:', { kind, error: messageOf(error) })
        // The pool keeps the two apart: a claim classed as not executed is noted as a rejection,
        // any other kind is recorded as a failure with its error.
        if (kind === 'not_executed') pool.noteRejected()
        else pool.recordFailure(kind, error)
        // The handle must not go on pointing to the spare, because the run now starts a process of
        // its own with the same handle.
        handle.process = null
        taken.entry.spare.close()
        return null
      }
    },
  }
}

/** Whom the request names, because nobody knows yet who will be responsible. */
const ownerOf = ({ userId, projectName, employeeId }: RunRequest): SpareOwner => ({
  userId: userId ?? null,
  workspaceId: projectName ?? null,
  employeeKey: employeeId ?? null,
})
