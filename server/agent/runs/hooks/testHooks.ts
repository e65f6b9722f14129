/*
 * Sets up the tool hooks for tests, with real permissions and progress and with other neighbours
 * that answer from memory. A test fills the held object, opens a turn with startTurn, sends events
 * through tell or judge, and then reads the answers and what was collected in held.done. Turns
 * opened from the same set share the held object, while each has its own request, ledgers and call
 * counter. For a check against the real agent program, runAgent runs one prompt and gives its
 * result message.
 */
import { join } from 'node:path'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import {
  type HookEvent,
  type HookInput,
  loadAgentSdk,
  type Options,
  type PreToolUseHookSpecificOutput,
  type SDKResultMessage,
  type SyncHookJSONOutput,
} from '../../live/agentSdk.ts'
import type { Permissions } from '../../permissions/index.ts'
import type { PolicyCircumstances } from '../../permissions/runtimePolicy/readRules.ts'
import { createProgress } from '../../progress/index.ts'
import { createTestNeighbours } from '../../progress/testProgress.ts'
import type { RunPayload, RunRequest } from '../request/runRequest.ts'
import { createSessionTurnRef } from '../request/sessionTurnRef.ts'
import { createTestRuns } from '../request/testRuns.ts'
import { createHooks, type ToolHooksNeeds } from './index.ts'

const TURN = { userId: 1, projectName: 'sales', conversationId: 'talk', clientRequestId: 'run-1' }

/** Hooks beside the real permissions and progress; whatever else they ask answers from memory. */
export function createTestHooks() {
  const { env, held: identity, needs, workspace, runs, end } = createTestRuns()
  const progress = createProgress(env, createTestNeighbours().needs)
  const permissions = needs.permissions as unknown as Permissions
  // The neighbours read these fields at each call, so a test may change them between two events of
  // the same turn.
  const held = {
    identity,
    open: [] as object[],
    keptOut: [] as { root: string; ignored: string }[],
    circumstances: { modelSupportsVision: null } as Partial<PolicyCircumstances>,
    /** What was asked for or kept, in order. */
    done: [] as unknown[],
  }
  const neighbours = asNeighbours<ToolHooksNeeds>({
    permissions,
    work: {
      // Looks for the path anywhere in the serialised input: a work run that reads
      // work-inbox/other/a.md is denied, and the same call without a work capability passes.
      workInboxToolDenial: (work, input) =>
        work && JSON.stringify(input).includes('work-inbox/other') ? 'Not your inbox' : null,
    },
    deliveries: { findKeptOutDeclarations: async () => held.keptOut },
    memory: {
      buildRoutineExperienceErrorHint: ({ toolName }) => ({
        text: `Read about ${toolName}`,
        handles: ['a1'],
      }),
    },
    mcp: {
      normalizeMcpToolOutputForSdk({ tool_response: result }, { forceUpdate }) {
        // Finds the key of a text block, not its type: an image block alone counts as silent, and
        // so does absent content, while a block with the text "Hi" does not.
        const isSilent = !JSON.stringify(result.content ?? '').includes('"text":"')
        // Null stands for an unchanged answer. With forceUpdate the result comes back even though
        // nothing was rewritten.
        if (!isSilent || !result.structuredContent) return forceUpdate ? result : null
        const text = JSON.stringify(result.structuredContent, null, 2)
        return { ...result, content: [{ type: 'text', text }] }
      },
    },
    artifacts: {
      async materializeToolResponseMedia(response, options) {
        const changed = JSON.stringify(response).includes('data:image')
        if (changed) held.done.push(options)
        // Swaps the first data URL for the word "stored": {"url":"data:image/png;base64,AA"}
        // becomes {"url":"stored"}. The match stops at the closing quote, so the text can still be
        // parsed. Without structured content this is undefined, and an unchanged response is
        // returned as it came.
        const stored = JSON.stringify(response.structuredContent)?.replace(/data:image[^"]*/, 'stored')
        return {
          response: changed ? { ...response, structuredContent: JSON.parse(stored) } : response,
          changed,
          files: [],
        }
      },
      listEngagementTrackedSkillNames: ({ deliveryContractSkillNames }) => [...deliveryContractSkillNames],
      detectSkillEngagement: ({ toolName, skillNames }) => (toolName === 'Skill' ? [...skillNames] : []),
      recordSkillEngagement: (ledger, names) => ledger?.engaged.push(...names),
      recordStageEvidence: (ledger, { toolName }) => ledger?.stageReached.push(toolName),
      // One created artifact of whatever type settles every open obligation; with none created,
      // those in held.open are still owed.
      listUnfulfilledArtifactObligations: ({ createdArtifactTypes }) =>
        createdArtifactTypes.length > 0 ? [] : held.open,
      renderObligationStopReminder: (open) => `You owe ${open.length}`,
    },
  })
  const { createToolHooks } = createHooks(env, neighbours, {
    ...runs,
    // The rule is false when no policy matched, so a test can tell that case from a rule's id. The
    // void drops the new length that push returns.
    persistRuntimePolicyHints: async ({ toolName, conversationId, policyResult }) =>
      void held.done.push({ toolName, conversationId, rule: policyResult.matched && policyResult.ruleId }),
    persistRuntimeToolPackHints: async ({ toolResponse, conversationId }) =>
      void held.done.push({ toolResponse, conversationId }),
  })

  /** The hooks of a process, and the turn that they read. */
  function startTurn(payload: RunPayload = {}, grant = (request: RunRequest) => request) {
    // The payload comes last and overrides TURN. What grant returns is the request that the turn
    // holds, so a test can give rights to it or put another in its place. The ids of the session
    // and the turn below stay fixed, whatever the payload names.
    const request = grant(runs.normalizeRunRequest({ ...TURN, ...payload }))
    const session = progress.openProgressSession({
      conversationId: 'talk',
      runId: 'run-1',
      userId: 1,
      projectName: 'sales',
      capabilities: { taskProgress: true, decisionProjection: true },
    })
    const turnRef = createSessionTurnRef({
      request,
      conversationId: 'talk',
      projectName: 'sales',
      artifactRunLedger: { created: [], files: [] },
      runPermissionLedger: { denied: 0, deniedTools: [] },
      skillEngagementLedger: { engaged: [], stageReached: [] },
      backgroundLaunches: new Set(),
      progressRuntime: progress.createProgressRuntime({ session, workingDir: workspace }),
    })
    // With null in each slot nobody answers a question from the agent until a test puts a function
    // there. Both bind and reset give back the same object and clear nothing.
    const sessionBridges = {
      canUseTool: { impl: null },
      interaction: { ask: null },
      elicitation: { impl: null },
      subagentPolicy: { evaluate: null },
      bind: () => sessionBridges,
      reset: () => sessionBridges,
    } as Parameters<typeof createToolHooks>[0]['sessionBridges']
    const hooks = createToolHooks({
      workingDir: workspace,
      turnRef,
      sessionBridges,
      async readPolicyCircumstances() {
        // Leaves a mark at each reading, so a test can see whether and when a call made the hooks
        // ask for the circumstances.
        held.done.push('circumstances')
        return {
          policyMode: 'warn',
          spreadsheetMcpAvailable: true,
          documentMcpAvailable: true,
          modelSupportsVision: null,
          ocrServerNames: [],
          ...held.circumstances,
        }
      },
    })

    let calls = 0
    /** One event, as the engine would tell of it. */
    async function tell(event: HookEvent, fields: object = {}): Promise<SyncHookJSONOutput> {
      calls += 1
      const tool_use_id = `toolu_${calls}`
      // The fields come last, so a test can give a later event the tool_use_id of an earlier call.
      // The callback's second argument still carries the newly counted id, such as toolu_2.
      const input = { hook_event_name: event, tool_use_id, tool_input: {}, ...fields } as HookInput
      const signal = new AbortController().signal
      // Calls the first callback of the first matcher directly, without the engine's own matching.
      // An event for which no hook is registered throws here.
      return (await hooks[event]![0]!.hooks[0]!(input, tool_use_id, { signal })) as SyncHookJSONOutput
    }
    return {
      turnRef,
      session,
      hooks,
      sessionBridges,
      tell,
      /** What is said before a call runs. */
      async judge(tool_name: string, tool_input: object = {}, more: object = {}) {
        const { hookSpecificOutput } = await tell('PreToolUse', { tool_name, tool_input, ...more })
        // An answer without output for the hook becomes an empty object, so a test can read a
        // missing decision as undefined.
        return (hookSpecificOutput ?? {}) as Partial<PreToolUseHookSpecificOutput>
      },
    }
  }

  /** A turn of the real agent program with full access. */
  async function runAgent(modelUrl: string, options: Options): Promise<SDKResultMessage> {
    const { query } = await loadAgentSdk()
    // The given options are spread last and not merged in depth: an env among them replaces the
    // whole env block below, home folder and model address included.
    const turn = query({
      prompt: 'Go',
      options: {
        cwd: workspace,
        settingSources: [],
        permissionMode: 'bypassPermissions',
        allowDangerouslySkipPermissions: true,
        env: {
          PATH: process.env.PATH,
          HOME: join(env.root, 'agent'),
          ANTHROPIC_BASE_URL: modelUrl,
          ANTHROPIC_API_KEY: 'any',
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
          IS_SANDBOX: '1',
        },
        ...options,
      },
    })
    // Returning from the loop also closes the query, so nothing after the first result is read.
    for await (const message of turn) if (message.type === 'result') return message
    throw new Error('The turn ended without a result')
  }

  return { env, held, runs, workspace, permissions, startTurn, runAgent, end }
}
