/*
 * Takes an open run through the checks and lookups that come before the agent gets its prompt. A
 * preflight decides first whether the run may begin; then the memory lookup starts, and the
 * agent's options are built while it is under way. The same run object, now carrying its options,
 * comes back as the turn, along with a function that waits for the memory and gives the final
 * words. A refusal or a stop on the way rejects the promise, so the caller gets no turn.
 */
import { AppError } from '../../../../base/errors.ts'
import type { RunPreflight } from '../../../permissions/preflight/runPreflight.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { BuildClaudeOptions } from '../../types.ts'
import { throwIfRunAborted } from '../errors.ts'
import type { MemoryContext, OpenRun, Turn } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'

/** A look into the memory that is under way; only the memory looks inside. */
export type MemoryRetrieval = object

export interface PrepareNeeds {
  permissions: { runPreflight: RunPreflight }
  memory: {
    /** Begins to look for what is remembered about the user's words. */
    startOpenVikingPromptRetrieval(request: {
      normalized: RunRequest
      workingDir: string
      conversationId: string
    }): MemoryRetrieval
    /** The user's words with what was found in front. Never fails. */
    commitOpenVikingPromptContext(
      retrieval: MemoryRetrieval,
      options: { onWaitStart: () => void },
    ): Promise<MemoryContext>
  }
}

export interface PreparedTurn {
  turn: Turn
  /** What the user said, with what is remembered about it. */
  words(): Promise<string>
}

/** Finds out whether a run may begin and what it works with. */
export type PrepareTurn = (run: OpenRun) => Promise<PreparedTurn>

export function createPrepareTurn(
  needs: PrepareNeeds,
  parts: { buildClaudeOptions: BuildClaudeOptions; reports: RunReports },
): PrepareTurn {
  const { reports } = parts

  async function checkAhead({ request, runtime30 }: OpenRun): Promise<void> {
    const workspacePath = request.cwd || request.projectPath
    const preflight = await needs.permissions.runPreflight({ ...request, workspacePath, engine: 'claude' })
    // Stored before the verdict is looked at, so a refused run carries its preflight too; the
    // project name is read from it later.
    runtime30.preflight = preflight
    if (preflight.ok) return
    const { nextAction, blockedCapabilities, runtimeChecks, systemChecks } = preflight
    const missing = runtimeChecks.filter(({ status }) => status === 'missing').map(({ name }) => name)
    // Checks without a message drop out. If no capability is blocked either, the joined text is
    // empty and the refusal falls back to its general sentence.
    const blocked = [
      ...systemChecks.flatMap(({ message }) => message ?? []),
      ...blockedCapabilities.map(({ capability }) => capability),
    ]
    const message =
      nextAction === 'install-runtime'
        ? `缺少运行环境：${missing.join('、')}。安装后再试。`
        : `这次运行不能开始：${blocked.join('；') || '所需的权限被拒绝。'}`
    throw new AppError('PREFLIGHT_BLOCKED', message, { statusCode: 409, details: { nextAction } })
  }

  return async (run) => {
    const { request, conversationId, runtime30, meta } = run
    reports.emitPrepStatus(run, '正在准备')
    await checkAhead(run)
    reports.emitRuntimeStage(run, 'preflight')
    throwIfRunAborted(run)
    run.projectName ??= runtime30.preflight?.trustedActorContext.matchedProject?.name ?? null
    // An empty cwd counts as none: with '' and a projectPath of '/sales' the lookup gets '/sales'.
    const workingDir = request.cwd || request.projectPath || ''
    const retrieval = needs.memory.startOpenVikingPromptRetrieval({
      ...{ normalized: request, workingDir, conversationId },
    })
    const built = await parts.buildClaudeOptions(request)
    // No copy: run and turn are one object, so the memoryContext that words() sets on run later
    // shows on the turn as well.
    const turn = Object.assign(run, { built })
    // Asked a second time because the run can be stopped while its options are being built.
    throwIfRunAborted(run)

    const { employeeContext: employee, employeeRequest, turnRef } = built
    Object.assign(meta, {
      employeeId: employee?.employeeId ?? null,
      employeeName: employee?.name ?? null,
      employeeInjectedBy: employeeRequest.injectedBy,
      employeeDirectiveVersion: employee?.directiveVersion ?? null,
      requestedEmployeeId: employeeRequest.requested,
    })
    // Fills a gap only: a project that the options already name stays.
    turnRef.projectName ??= run.projectName
    return {
      turn,
      async words() {
        const onWaitStart = () => reports.emitPrepStatus(run, '正在查找相关记忆')
        run.memoryContext = await needs.memory.commitOpenVikingPromptContext(retrieval, { onWaitStart })
        reports.emitRuntimeStage(run, 'memory_ready')
        return run.memoryContext.prompt
      },
    }
  }
}
