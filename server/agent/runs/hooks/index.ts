/*
 * Builds the set of hooks for one agent process: a single callback, registered for eight events,
 * sorts them by name. Tool calls go to the handlers before and after a tool, which share one
 * obligations object with the stop check, so what they learn during the turn can decide whether it
 * may end. The remaining events go to the progress, and a stop gets there once neither reminder
 * has anything to say.
 */
import type { Environment } from '../../../base/environment.ts'
import type { HookCallback, HookInput, SyncHookJSONOutput } from '../../live/agentSdk.ts'
import type { RuntimeHintStore } from '../mcp/runtimeHintStore.ts'
import type { OptionsParts, ToolHooksRun } from '../options/parts.ts'
import {
  type AfterToolNeeds,
  createAfterTool,
  createRoutineExperienceHintFor,
  type RoutineExperienceNeeds,
} from './afterTool.ts'
import { type ArtifactObligationNeeds, createArtifactObligations } from './artifactObligations.ts'
import { type BeforeToolNeeds, createBeforeTool } from './beforeTool.ts'
import { createKeptOutDeclarations, type KeptOutDeclarationsNeeds } from './keptOutDeclarations.ts'
import { createTellProgress } from './tellProgress.ts'
import type { RunRights } from './toolLimits.ts'

export type ToolHooksNeeds = AfterToolNeeds &
  ArtifactObligationNeeds &
  BeforeToolNeeds &
  KeptOutDeclarationsNeeds &
  RoutineExperienceNeeds

export type ToolHooks = Pick<OptionsParts, 'createToolHooks'>

/**
 * Where the host watches and steers single tool calls. The engine fixes hooks with its process, which may serve
 * many turns, so they read everything else from the turn that runs now.
 */
export function createHooks(
  env: Environment,
  needs: ToolHooksNeeds,
  parts: RunRights & Pick<RuntimeHintStore, 'persistRuntimePolicyHints' | 'persistRuntimeToolPackHints'>,
): ToolHooks {
  const obligations = createArtifactObligations(env.log, needs)
  const declarations = createKeptOutDeclarations(env.log, needs)
  const tellProgress = createTellProgress(env.log)
  const beforeTool = createBeforeTool(env, needs, { ...parts, obligations, tellProgress })
  const { afterTool, afterToolFailure } = createAfterTool(env, needs, {
    ...parts,
    obligations,
    tellProgress,
    routineExperienceHintFor: createRoutineExperienceHintFor(env, needs),
  })

  /** The other events only tell of the turn's progress. */
  function forward({ turnRef }: ToolHooksRun, hook: HookInput, id: string): SyncHookJSONOutput {
    // The result of the progress is dropped and a throw is caught in tellProgress, so the answer
    // is to continue either way.
    tellProgress(turnRef, 'event', (progress) => progress.hook(hook.hook_event_name, hook, id))
    return { continue: true }
  }

  return {
    createToolHooks(run) {
      const answer: HookCallback = async (hook, id = '') => {
        switch (hook.hook_event_name) {
          case 'PreToolUse':
            // Comes before the wait and before the tool runs, so that no file of this call can be
            // older than the noted start. A call that beforeTool then refuses counts as well.
            declarations.noteToolCall(run.turnRef, hook.tool_name)
            // Asked at every PreToolUse, not just the first, so acting once is up to the turn. If
            // it rejects, beforeTool is not reached.
            await run.turnRef.beforeFirstTool?.(hook.session_id)
            return beforeTool(run, hook)
          case 'PostToolUse':
            return afterTool(run, hook)
          case 'PostToolUseFailure':
            return afterToolFailure(run, hook)
          case 'SubagentStart':
            // Its id is made up; the stream has named the call that launched the sub-agent before.
            return run.turnRef.progressRuntime?.binding(id) ? forward(run, hook, id) : { continue: true }
          case 'Stop': {
            // Both are asked even when the first has a reason, so the agent hears of everything in
            // one block, the texts parted by an empty line.
            const reasons = [
              obligations.remind(run.turnRef, hook),
              await declarations.remind(run.turnRef, run.workingDir, hook),
            ]
            const reason = reasons.filter(Boolean).join('\n\n')
            // A blocked stop isn't forwarded: the turn goes on, and its progress must not hear of
            // an end.
            return reason ? { decision: 'block', reason } : forward(run, hook, id)
          }
          case 'PermissionDenied':
            // The event carries the id of the refused call itself; the callback's own id may be
            // absent and would then be the empty string.
            return forward(run, hook, hook.tool_use_id)
          default:
            return forward(run, hook, id)
        }
      }
      // Without a pattern for tool names the callback hears of every tool. An event that is
      // missing from the object below never reaches the switch, not even its default.
      const matchers = [{ hooks: [answer] }]
      return {
        PreToolUse: matchers,
        PostToolUse: matchers,
        PostToolUseFailure: matchers,
        PermissionDenied: matchers,
        SubagentStart: matchers,
        SubagentStop: matchers,
        Stop: matchers,
        StopFailure: matchers,
      }
    },
  }
}
