/*
 * Sets up decisions for tests with real permissions and progress, and with fixed replies for
 * connectors. A test starts a turn, calls one of its bridge functions, waits in showsCards until
 * the card is open, and replies through answer. The turns of one setup share its progress, and
 * both showsCards and answer work on the conversation 'talk' by default.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import {
  buildElicitationBridgeUnboundDecline,
  buildPermissionBridgeUnboundDenial,
} from '../../live/sessions/sessionBridges.ts'
import type { Permissions } from '../../permissions/index.ts'
import { createProgress } from '../../progress/index.ts'
import { createTestNeighbours } from '../../progress/testProgress.ts'
import { classifyToolImpact } from '../../tools/registry/toolImpact.ts'
import type { RunPayload, ToolResultPayload } from '../request/runRequest.ts'
import { createSessionTurnRef } from '../request/sessionTurnRef.ts'
import { createTestPage, createTestRuns } from '../request/testRuns.ts'
import { createRunHandle } from '../turn/runHandle.ts'
import type { RunState } from '../types.ts'
import { createDecisions, type DecisionsNeeds } from './index.ts'

const TURN = { userId: 1, projectName: 'sales', conversationId: 'talk', clientRequestId: 'run-1' }

/** Decisions beside the real permissions and progress. */
export function createTestDecisions() {
  const { env, held, needs, workspace, runs, end } = createTestRuns()
  const progress = createProgress(env, createTestNeighbours().needs)
  // Runs need less of them than there is.
  const permissions = needs.permissions as unknown as Permissions
  const neighbours = asNeighbours<DecisionsNeeds>({
    permissions,
    progress,
    tools: {
      classifySystemMcpToolImpact: (tool, input) => classifyToolImpact(tool, input, () => false),
    },
    connectors: {
      resolveDefaultActivationScope: () => 'workspace',
      describeDatabase: () => '「正式库」',
    },
    live: { buildPermissionBridgeUnboundDenial, buildElicitationBridgeUnboundDecline },
  })
  const decisions = createDecisions(env, neighbours, runs)

  /** One turn, as far as decisions look at it. */
  function startTurn(
    payload: RunPayload = {},
    capabilities = { taskProgress: true, decisionProjection: true },
  ) {
    // The payload wins over TURN, so a test can pass just the policy it needs. The progress
    // session below keeps user 1 and project 'sales' whatever the payload says.
    const request = runs.normalizeRunRequest({ ...TURN, ...payload })
    const conversationId = request.conversationId!
    const runId = request.clientRequestId!
    // With decisionProjection false the session belongs to a page that can't show cards, and
    // requests fail as unavailable.
    const session = progress.openProgressSession({
      conversationId,
      runId,
      userId: 1,
      projectName: 'sales',
      capabilities,
    })
    const page = createTestPage()
    // Only 'deny' makes the turn unattended; 'auto' still counts as interactive.
    const isAttended = request.interactionPolicy.askUserQuestion !== 'deny'
    // Holds just the fields that decisions read. The cast hides gaps from the type checker, so a
    // field that decisions newly read must be added here by hand, or it is undefined at run time.
    const run = {
      request,
      conversationId,
      sessionId: null,
      meta: {},
      approvalPreset: request.approvalPreset,
      sink: page.sink,
      handle: createRunHandle({ conversationId }),
      runtime30: {},
      progressRuntime: progress.createProgressRuntime({ session, workingDir: workspace }),
      // Called whenever a card ends, so it must exist even though it does nothing.
      afterDecision() {},
      built: {
        workingDir: workspace,
        options: {},
        toolSettings: request.toolPolicy,
        interactionSettings: request.interactionPolicy,
        workspaceRuntimePolicyMode: 'warn',
        runtimeToolProjection: { mcpServers: {} },
        resolveModelVisionNow: () => ({ supportsVision: false }),
        ocrCapableMcpServerNames: [],
        turnRef: createSessionTurnRef({
          confirmationContext: { userId: 1, conversationId, runId, interactive: isAttended },
          runPermissionLedger: { denied: 0, deniedTools: [] },
        }),
      },
    } as unknown as RunState
    // The bridge functions are spread into the result, so that a test calls turn.ask or
    // turn.canUseTool directly.
    return { run, page, session, ...decisions.createBridgeImplementations(run) }
  }
  // A decision without a resolution is still waiting; answered, aborted and timed out ones have
  // one.
  const openCards = () =>
    progress.readProgressDecisions('talk').items.filter(({ resolution }) => resolution === null)

  /** The cards that the page shows, once there are so many. */
  async function showsCards(count: number) {
    // Polls every 5 ms for the exact number, so it also waits for surplus cards to close. A count
    // that is never reached keeps it looping until the test runner gives up.
    while (openCards().length !== count) await wait(5)
    // Oldest first, so the first item is the card that has waited longest.
    return openCards().sort((one, other) => one.since - other.since)
  }

  /** What a page sends when its user has answered. */
  const answer = (toolUseId: string, content: unknown, caller: ToolResultPayload = {}) =>
    decisions.submitToolResult({
      userId: 1,
      projectName: 'sales',
      sessionId: 'talk',
      toolUseId,
      content: JSON.stringify(content),
      ...caller,
    })

  return { env, held, workspace, runs, progress, permissions, decisions, startTurn, showsCards, answer, end }
}
