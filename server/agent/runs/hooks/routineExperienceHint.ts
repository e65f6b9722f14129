import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isRoutineRun } from '../request/channels/runChannel.ts'
import type { RoutineContext, RunRequest } from '../request/runRequest.ts'

export interface RoutineExperienceNeeds {
  memory: {
    /** What earlier runs of the routine have learnt about an external tool and this one hasn't read yet. */
    buildRoutineExperienceErrorHint(call: {
      toolName: string
      routineContext: RoutineContext
    }): { text: string; handles: readonly string[] } | null
  }
}

export type RoutineExperienceHintFor = (request: RunRequest | null, toolName: string) => string | null

/** Reminds a routine, when a tool has failed, that it could read how earlier runs got along with it. */
export function createRoutineExperienceHintFor(
  { log }: Pick<Environment, 'log'>,
  needs: RoutineExperienceNeeds,
): RoutineExperienceHintFor {
  return (request, toolName) => {
    const routineContext = request && isRoutineRun(request) ? request.routineContext : null
    // Without any at its start the run has no tool to read them with.
    if (!routineContext || routineContext.experienceCount <= 0) return null
    try {
      const hint = needs.memory.buildRoutineExperienceErrorHint({ toolName, routineContext })
      if (!hint) return null
      const { runId } = routineContext
      log.info('[OpenViking] 外部工具报错,已提示相关履职经验:', { runId, toolName, handles: hint.handles })
      return hint.text
    } catch (error) {
      log.warn('[OpenViking] 履职经验提示失败(不影响运行):', messageOf(error))
      return null
    }
  }
}
