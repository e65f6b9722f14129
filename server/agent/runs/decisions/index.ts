/*
 * Joins the parts that decide about tool calls and put questions to the user into one object for
 * the rest of the server. createDecisions builds them in order of need: the status emitter goes
 * into the interactive requests, these and the session grants into the permission requests, and
 * askPermission from there into the tool callback. Waiting and answering meet in the pending
 * requests, since submitToolResult gets the collection that belongs to the same object as
 * waitForInteractiveAnswer.
 */
import type { Environment } from '../../../base/environment.ts'
import type { Options } from '../../live/agentSdk.ts'
import type { BridgeImplementations, SessionBridges } from '../../live/index.ts'
import type { TellPage } from '../request/runEvents.ts'
import type { ToolResultPayload, ToolResultRequest } from '../request/runRequest.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'
import type { RunState } from '../types.ts'
import { type BridgeShellNeeds, installSessionBridgeShells } from './bridgeShells.ts'
import { createSessionGrants, type SessionGrants } from './grants/sessionGrants.ts'
import {
  disableNativeAskUserQuestionTools,
  ensureInteractiveHostTools,
  stripInteractionBridgeBlocks,
} from './questions/interactiveTools.ts'
import { createTurnQuestions } from './questions/turnQuestions.ts'
import {
  createInteractiveRequests,
  type InteractiveRequests,
  type RequestsNeeds,
} from './requests/interactiveRequests.ts'
import { createEmitInteractiveStatus } from './requests/interactiveStatus.ts'
import { createSubmitToolResult, type SubmitNeeds } from './requests/submitToolResult.ts'
import { type CallbackNeeds, createPermissionCallback, type RunRights } from './toolUse/permissionCallback.ts'
import {
  createPermissionRequests,
  type PermissionRequests,
  type PermissionRequestsNeeds,
} from './toolUse/permissionRequests.ts'
import { createSubagentPolicy } from './toolUse/subagentPolicy.ts'

/**
 * An intersection, so that one object satisfies the parts below and is passed on whole; a part
 * that needs more extends its own type and the demand shows up here.
 */
export type DecisionsNeeds = BridgeShellNeeds &
  CallbackNeeds &
  PermissionRequestsNeeds &
  RequestsNeeds &
  SubmitNeeds

export interface DecisionsParts extends RunRights {
  tellPage: TellPage
  normalizeToolResultRequest(payload: ToolResultPayload): ToolResultRequest
}

/**
 * These keep nothing between calls and need no setup. The set of call ids that
 * stripInteractionBridgeBlocks fills belongs to its caller. Decisions takes their types from this
 * object, so a function added here appears there too.
 */
const pure = {
  disableNativeAskUserQuestionTools,
  ensureInteractiveHostTools,
  stripInteractionBridgeBlocks,
}

/** What an agent may not decide by itself: which calls run, and what only its user knows. */
export interface Decisions
  extends Pick<InteractiveRequests, 'clearPendingRequestsForConversation'>,
    Pick<PermissionRequests, 'emitPermissionSnapshot'>,
    SessionGrants,
    Readonly<typeof pure> {
  /** Hands the page's answer to the turn that waits for it; fails when none does. */
  submitToolResult(answer: ToolResultPayload): Promise<void>
  installSessionBridgeShells(options: Options, bridges: SessionBridges, turnRef: SessionTurnRef): Options
  /** What a turn binds into the bridges before it begins. */
  createBridgeImplementations(run: RunState): BridgeImplementations
}

/**
 * Each call makes its own grants and pending requests, so an answer has to reach the same instance
 * whose turn waits for it.
 */
export function createDecisions(env: Environment, needs: DecisionsNeeds, parts: DecisionsParts): Decisions {
  const { tellPage } = parts
  const emitInteractiveStatus = createEmitInteractiveStatus(tellPage)
  const requests = createInteractiveRequests(env, needs, emitInteractiveStatus)
  const { pendingInteractiveRequests, waitForInteractiveAnswer, clearPendingRequestsForConversation } =
    requests
  // One store serves both sides: the permission requests work with it, and its methods are spread
  // into the result. What a caller adds, aliases or forgets there therefore holds for later
  // permission requests too. The spread is possible because the methods close over their map and
  // don't use `this`.
  const grants = createSessionGrants()
  const { askPermission, emitPermissionSnapshot } = createPermissionRequests(env, needs, {
    requests,
    grants,
    emitInteractiveStatus,
    tellPage,
  })
  const createCanUseTool = createPermissionCallback(needs, { ...parts, askPermission })
  const createQuestions = createTurnQuestions({ waitForInteractiveAnswer, emitInteractiveStatus, tellPage })

  return {
    ...pure,
    submitToolResult: createSubmitToolResult(env.log, needs, {
      pendingInteractiveRequests,
      normalizeToolResultRequest: parts.normalizeToolResultRequest,
    }),
    clearPendingRequestsForConversation,
    emitPermissionSnapshot,
    ...grants,
    installSessionBridgeShells: (options, bridges, turnRef) =>
      installSessionBridgeShells(needs, options, bridges, turnRef),
    // Made anew for each run, so that the callbacks are tied to that run's state, while grants and
    // pending requests stay common to all runs of this instance.
    createBridgeImplementations: (run) => ({
      canUseTool: createCanUseTool(run),
      evaluate: createSubagentPolicy(run),
      ...createQuestions(run),
    }),
  }
}
