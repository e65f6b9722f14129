/*
 * Notes when a turn first used a tool that may leave files, and at its stop asks the deliveries
 * what was declared in ignored folders, handing them that time. A turn that has used quiet tools
 * alone has no time noted, so nothing is looked up for it. A failed look is logged and gives null,
 * which lets the turn end without a reminder.
 */
import { withTimeout } from '../../../base/async/withTimeout.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { StopHookInput } from '../../live/agentSdk.ts'
import { NETWORK_TOOLS, SAFE_READ_TOOLS } from '../../permissions/approval/toolLists.ts'
import type { RunRequest } from '../request/runRequest.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'

export interface KeptOutDeclarationsNeeds {
  deliveries: Pick<Deliveries, 'findKeptOutDeclarations'>
}

/** Tells the agent of deliveries that it has declared where they can't be had, while it can still move them. */
export interface KeptOutDeclarations {
  noteToolCall(turn: SessionTurnRef, toolName: string): void
  /** Null when there is nothing to tell. */
  remind(
    turn: SessionTurnRef,
    workspacePath: string,
    stop: Pick<StopHookInput, 'stop_hook_active'>,
  ): Promise<string | null>
}

/** These leave no files. */
const QUIET_TOOLS = [...SAFE_READ_TOOLS, ...NETWORK_TOOLS, 'TodoWrite']
/** The answer is there, and its user waits. */
const LIMIT_MS = 2000

export function createKeptOutDeclarations(log: Log, needs: KeptOutDeclarationsNeeds): KeptOutDeclarations {
  /** When each turn began to work. */
  const since = new WeakMap<RunRequest, number>()
  return {
    noteToolCall({ request }, toolName) {
      // The first such call wins: a read at 10, a write at 20 and a write at 30 leave 20. The
      // request object is the key, held weakly, so an entry goes with its request and needs no
      // clearing.
      if (request && !since.has(request) && !QUIET_TOOLS.includes(toolName)) since.set(request, Date.now())
    },

    async remind({ request, projectName }, workspacePath, { stop_hook_active: isTold }) {
      const startedAt = request && since.get(request)
      // A missing request leaves startedAt empty and returns before runId is read. An active stop
      // hook means that the agent already works on because a stop was blocked; telling it again
      // could keep the turn from ever ending.
      if (!startedAt || !request.runId || !projectName || isTold) return null
      try {
        const run = { projectName, workspacePath, startedAt, runId: request.runId }
        const found = await withTimeout(needs.deliveries.findKeptOutDeclarations(run), LIMIT_MS)
        return found.length > 0 ? wordsFor(found) : null
      } catch (error) {
        log.warn('[Delivery] nobody has looked for declarations in ignored folders:', messageOf(error))
        return null
      }
    },
  }
}

type Found = Awaited<ReturnType<Deliveries['findKeptOutDeclarations']>>

/**
 * A folder out/report kept out by the rule out/ gives the line "- out/report (ignored: out/)".
 * Called with at least one folder, as remind gives null for an empty list.
 */
const wordsFor = (found: Found) =>
  `These folders declare a delivery with their mivo.deliverable.json, and will NOT be delivered, because the ignore rules of the workspace keep them out, whole or in part:
${found.map(({ root, ignored }) => `- ${root} (ignored: ${ignored})`).join('\n')}
Before you finish, move each to a folder that is not ignored, or take out of it what is ignored and no part of the result. Do not change the user's ignore rules for it. Leave alone what you have not made.`
