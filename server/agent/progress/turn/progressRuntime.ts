/*
 * Translates tool calls and hooks of one turn into events on its progress session. pre engages
 * skills, lets the plan check refuse a call, then binds the call and remembers it; post takes it
 * out again, audits earlier file evidence and records a failure, a plan change or work done. Both
 * sides meet in the calls map under the tool use id, so a post without an admitted pre does
 * nothing. The session's state is read back right after dispatching, which relies on events being
 * applied synchronously.
 */
import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { exitCodeOf, hasToolBusinessError } from '../../../base/tools/toolBusinessError.ts'
import { isExternalToolName } from '../../../base/tools/toolNames.ts'
import { describeToolUse, type ToolUse } from '../activity/describeToolUse.ts'
import {
  directScriptInvocation,
  onlyLooks,
  unpackToolResponse,
  userEvidencePath,
} from '../activity/toolResults.ts'
import type { DecisionRuntime } from '../decisions/decisionRuntime.ts'
import type { ProgressSession } from '../sessions/progressSession.ts'
import { type ProgressContract, scriptsIn } from '../skills/progressContract.ts'
import { checkProgressTaskInput, renderProgressInstructions, type TaskVerdict } from '../skills/stageTasks.ts'
import { activePlan } from '../state/plans.ts'
import type { TaskInput } from '../state/progressEvent.ts'
import { entryOf, type ToolBinding } from '../state/progressState.ts'
import type { TypicalDuration } from '../telemetry/index.ts'

/** What the agent program's hooks tell; only the fields that count here. */
export interface HookInput {
  tool_name?: string
  tool_input?: unknown
  tool_response?: unknown
  error?: unknown
  agent_id?: string
  parent_tool_use_id?: string | null
}

type Typical = TypicalDuration | null | undefined

/**
 * Contracts have an effect only together with detectEngagement: without it no skill is ever
 * engaged here.
 */
export interface ProgressRuntimeOptions {
  session: ProgressSession
  workingDir: string
  /** Of the turn's skills, those that say by which stages they work. */
  contracts?: readonly { skillName: string; contract: ProgressContract }[]
  /** Names the skills that a tool call takes up. */
  detectEngagement?: (toolName: string, toolInput: unknown) => readonly string[]
  /** How long such turns usually take; without a skill, for whoever works. */
  estimateTypical?: (skillName: string | null) => Typical | Promise<Typical>
}

/** Turns what the agent does in one turn into its progress. */
export interface ProgressRuntime extends Pick<DecisionRuntime, 'waitBegin' | 'waitEnd' | 'waitAlias'> {
  readonly session: ProgressSession
  readonly decisions: DecisionRuntime
  /** A tool call is about to run. */
  pre(input: HookInput, toolUseId: string): TaskVerdict & { additionalContext?: string }
  /** It has run, or failed. */
  post(input: HookInput, toolUseId: string, failed?: boolean): void
  binding(toolUseId: string): ToolBinding | null
  /** A subtask belongs to the tool call that launched it. */
  observeSubtask(taskId: string, parentId: string): void
  /** Looks at the written files once more, before the turn ends. */
  finalizeEvidence(): void
  hook(name: string, input: HookInput, id: string): void
}

/**
 * Kept from pre to post. The verdict is part of it because a created step gets its skill instance
 * and stage from there.
 */
interface Call {
  toolName: string
  input: Record<string, unknown>
  use: ToolUse
  verdict: TaskVerdict
}

/**
 * Calls of these tools are not counted as work. TaskList and TaskGet are listed for that reason
 * alone; recordPlanCall does nothing for them.
 */
const PLAN_TOOLS = ['TaskCreate', 'TaskUpdate', 'TodoWrite', 'TaskList', 'TaskGet']
const ERROR_CHARS = 500

export function createProgressRuntime(
  options: ProgressRuntimeOptions,
  decisions: DecisionRuntime,
): ProgressRuntime {
  const { session, workingDir, contracts = [], detectEngagement, estimateTypical } = options
  const calls = new Map<string, Call>()
  /** The tool call that launched each sub-agent. */
  const launches = new Map<string, string>()

  // Callers don't wait for this, so a throw or a rejection has to end here instead of becoming an
  // unhandled rejection.
  async function estimate(skillName: string | null): Promise<void> {
    try {
      const typical = await estimateTypical?.(skillName)
      if (typical) session.dispatch('runtime', { typical })
    } catch {
      // Without an estimate the turn is only told less about.
    }
  }

  // Later instances come last in the record, so findLast gives the newest. Instances of other runs
  // are passed over, which makes a new run engage the skill afresh.
  const latestInstance = (skillName: string) =>
    Object.values(session.state.skillInstances).findLast(
      (instance) => instance.skillName === skillName && instance.runId === session.runId,
    )

  /** What the model has to know of the stages of the skills that the call takes up. */
  function engageSkills(toolName: string, toolInput: unknown): string {
    const names = contracts.length > 0 ? (detectEngagement?.(toolName, toolInput) ?? []) : []
    const instructions = names.map((skillName) => {
      const contract = contracts.find((known) => known.skillName === skillName)?.contract
      if (!contract) return ''
      // An explicit Skill call starts a new instance every time. Any other call that takes up the
      // skill, such as reading its file, does so only if this run has none yet.
      if (toolName === 'Skill' || !latestInstance(skillName)) {
        session.dispatch('skill.engaged', { skillName, contract })
        void estimate(skillName)
      }
      // The instance exists by now: either it was found above or the dispatch has just added it.
      return renderProgressInstructions(session.state, latestInstance(skillName)!)
    })
    return instructions.filter(Boolean).join('\n')
  }

  // Between pre and post of a TaskCreate the plan has no step for the stage yet. The pending calls
  // close that gap, so two parallel creations can't both pass. Verdicts without a stage don't
  // count.
  const isBeingCreated = ({ skillInstanceId, stageId }: TaskVerdict) =>
    !!stageId &&
    [...calls.values()].some(
      ({ verdict }) => verdict.skillInstanceId === skillInstanceId && verdict.stageId === stageId,
    )

  // An explicit parent wins over the agent's launch. An agent whose launch isn't known still gets
  // a parent of its own, "unknown-agent:a3" for a3, so its calls aren't taken for the main
  // agent's.
  function parentOf({ parent_tool_use_id, agent_id }: HookInput): string | null {
    if (parent_tool_use_id) return parent_tool_use_id
    return agent_id ? (launches.get(agent_id) ?? `unknown-agent:${agent_id}`) : null
  }

  /** The tool is allowed again, so that its refusal no longer stands in the way. */
  function endRefusals(toolName: string): void {
    for (const { id, toolUseId } of session.state.blocks) {
      const refused = entryOf(session.state.bindings, toolUseId)
      // The prefix spares other blocks, such as "stop-failure", which a working tool says nothing
      // about.
      if (id.startsWith('permission:') && refused?.toolName === toolName)
        session.dispatch('block.end', { id })
    }
  }

  function recordPlanCall({ toolName, input, verdict }: Call, response: Record<string, unknown>): void {
    const task = isRecord(response.task) ? response.task : {}
    // TaskCreate answers with task.id, TaskUpdate with taskId. Below, an update may also fall back
    // on the id it was called with, but a creation without an answered id adds no step.
    const taskId = task.id ?? response.taskId
    if (toolName === 'TaskCreate' && taskId) {
      const { skillInstanceId, stageId } = verdict
      session.dispatch('plan.step.add', { taskId: String(taskId), input }, { skillInstanceId, stageId })
    }
    if (toolName === 'TaskUpdate' && (taskId ?? input.taskId)) {
      session.dispatch('plan.step.update', { taskId: String(taskId ?? input.taskId), input })
    }
    if (toolName === 'TodoWrite' && Array.isArray(input.todos)) {
      session.dispatch('plan.todo', { todos: input.todos as TaskInput[] })
    }
  }

  function recordWork(
    { toolName, input, use }: Call,
    toolUseId: string,
    response: Record<string, unknown>,
  ): void {
    // Each call is noted, but it counts as activity only if it writes.
    session.dispatch('fact.tool', { toolUseId, ref: toolName, activity: use.write })
    for (const file of use.files) {
      const ref = userEvidencePath(file, workingDir)
      const version = ref && fileVersion(workingDir, ref)
      // A file that can't be found has no version and proves nothing, unless the call deleted it:
      // then its absence is the result, and the fact carries a null version.
      if (ref && (version || use.deleted)) {
        const fact = { toolUseId, ref, fileVersion: version, activity: true, deleted: use.deleted }
        session.dispatch('fact.file', fact)
      }
    }
    // An external tool could answer with an object of the same shape, so its artifacts are not
    // accepted.
    const artifact = isExternalToolName(toolName) ? null : artifactIn(response, input)
    if (artifact) session.dispatch('fact.artifact', { toolUseId, ...artifact, activity: true })
    if (toolName !== 'Bash' || !hasSucceeded(response)) return
    const stages = contracts.flatMap(({ contract }) => contract.stages)
    // Two stages may ask for the same script; the set keeps that to one fact per call.
    for (const ref of new Set(stages.flatMap((stage) => scriptsIn(stage.done)))) {
      if (directScriptInvocation(String(input.command ?? ''), ref, workingDir)) {
        session.dispatch('fact.script', { toolUseId, ref, exitCode: 0, activity: true })
      }
    }
  }

  // An estimate without a skill comes first; engaging a skill asks again with its name.
  void estimate(null)

  return {
    session,
    decisions,
    waitBegin: (wait) => decisions.waitBegin(wait),
    waitEnd: (id, result) => decisions.waitEnd(id, result),
    waitAlias: (id, toolUseId, remove) => decisions.waitAlias(id, toolUseId, remove),
    binding: (toolUseId) => entryOf(session.state.bindings, toolUseId) ?? null,

    pre(hook, toolUseId) {
      if (session.disabled) return { allowed: true }
      const { tool_name: toolName = '', tool_input: toolInput } = hook
      // This comes before the check, which reads the session's state and so can already see the
      // stages of a skill engaged by this very call.
      const additionalContext = engageSkills(toolName, toolInput)
      const verdict = checkProgressTaskInput(session.state, toolName, toolInput)
      if (!verdict.allowed) return verdict
      if (isBeingCreated(verdict))
        return { allowed: false, reason: '该阶段正在创建，请等待 TaskCreate 返回。' }
      const use = describeToolUse(toolName, toolInput)
      const { line, category, objectKind, object } = use
      const parentToolUseId = parentOf(hook)
      const activity = { toolName, line, category, objectKind, object }
      session.dispatch('tool.bind', { toolUseId, parentToolUseId, ...activity })
      // Refused calls have returned above and are not remembered, so post ignores them.
      calls.set(toolUseId, { toolName, input: isRecord(toolInput) ? toolInput : {}, use, verdict })
      return additionalContext ? { allowed: true, additionalContext } : { allowed: true }
    },

    post(hook, toolUseId, failed = false) {
      const call = calls.get(toolUseId)
      if (!call) return
      // Removed before anything is recorded, so a second post for the same id finds nothing.
      calls.delete(toolUseId)
      // The audit precedes the recording: an invalidation names just the file, so it must not come
      // after the new proof for the same file. It also precedes the failure check, as a failed
      // call may have changed files too.
      auditFileEvidence(session, workingDir)
      const response = unpackToolResponse(hook.tool_response)
      if (failed || hasToolBusinessError(hook.tool_response)) {
        // A command that merely looks leaves no issue on the step when it fails, and no evidence
        // either.
        if (call.toolName === 'Bash' && onlyLooks(String(call.input.command ?? ''), workingDir)) return
        const error = errorText(hook.error ?? response.error ?? hook.tool_response)
        session.dispatch('fact.fail', { toolUseId, line: `${call.use.line}失败`, error })
        return
      }
      // Reached by successful calls only; a failed one doesn't show that the tool is allowed.
      endRefusals(call.toolName)
      if (PLAN_TOOLS.includes(call.toolName)) recordPlanCall(call, response)
      else recordWork(call, toolUseId, response)
    },

    // Shares the map with SubagentStart, so parentOf needn't know which of the two reported the
    // launch.
    observeSubtask: (taskId, parentId) => void launches.set(taskId, parentId),
    finalizeEvidence: () => auditFileEvidence(session, workingDir),

    hook(name, { agent_id: agentId }, id) {
      if (session.disabled) return
      if (name === 'PermissionDenied') {
        // The step comes from the binding made in pre; without one the block belongs to no step.
        const stepId = entryOf(session.state.bindings, id)?.stepId ?? null
        const block = { id: `permission:${id}`, toolUseId: id, stepId, line: '操作未获授权' }
        session.dispatch('block.begin', block)
      }
      if (name === 'SubagentStart' && agentId) launches.set(agentId, id)
      if (name === 'SubagentStop' && agentId) launches.delete(agentId)
      if (name === 'Stop') session.dispatch('stop.checkpoint', {})
      if (name === 'StopFailure') {
        session.dispatch('block.begin', { id: 'stop-failure', line: '运行未能正常结束' })
      }
    },
  }
}

/** What one of our own tools has put in front of the user. */
function artifactIn({ ok, artifact }: Record<string, unknown>, input: Record<string, unknown>) {
  if (ok === false || !isRecord(artifact) || typeof artifact.id !== 'string') return null
  // The most specific name wins: with artifactType "audit.report" and type "report" the result is
  // "audit.report". Empty strings and other values are skipped, and null is left if nothing fits.
  const types = [artifact.artifactType, input.artifactType, artifact.type]
  const artifactType = types.find((type) => typeof type === 'string' && type !== '') as string | undefined
  return { ref: artifact.id, artifactType: artifactType ?? null }
}

/** A shell that ended by itself and not in the background has succeeded unless it says otherwise. */
function hasSucceeded(result: Record<string, unknown>): boolean {
  // An exit code decides alone. Without one, both outputs must be strings, interrupted must be
  // exactly false and no task id may be present; a missing field counts as not succeeded.
  const code = exitCodeOf(result)
  if (code !== null) return code === 0
  const isOver = typeof result.stdout === 'string' && typeof result.stderr === 'string'
  return (
    isOver && result.interrupted === false && !result.backgroundTaskId && !result.task_id && !result.taskId
  )
}

function errorText(error: unknown): string {
  const text = typeof error === 'string' ? error : JSON.stringify(error ?? '')
  return text.slice(0, ERROR_CHARS)
}

/** Tells one state of a file from another without reading it; null when there is no such file. */
function fileVersion(workingDir: string, file: string): string | null {
  // An absolute file replaces workingDir in resolve, and "../x" climbs out of it, so the check
  // below looks at the resolved path.
  const path = resolve(workingDir, file)
  if (!isPathInside(workingDir, path)) return null
  try {
    const stats = statSync(path)
    // Size and modification time together: 3 bytes modified at 1000 ms give "3:1000". A directory
    // has no version.
    return stats.isFile() ? `${stats.size}:${stats.mtimeMs}` : null
  } catch {
    return null
  }
}

/** A file that has changed since it was written no longer proves its step. */
function auditFileEvidence(session: ProgressSession, workingDir: string): void {
  // Without an active plan there is nothing to audit. Evidence already stale is skipped, as is
  // evidence without a version, such as a deleted file's.
  const evidence = activePlan(session.state)?.steps.flatMap((step) => step.completion.evidence) ?? []
  const changed = evidence.filter(
    (item) =>
      item.kind === 'file' &&
      !item.stale &&
      item.fileVersion &&
      item.fileVersion !== fileVersion(workingDir, item.ref),
  )
  // One event per file is enough, however many steps it proved.
  for (const ref of new Set(changed.map((item) => item.ref))) {
    session.dispatch('fact.invalidate', { kind: 'file', ref })
  }
}
