import type { Variables } from '../../../../base/processes.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { ModelVisionCapability } from '../../types.ts'
import { isModelVisionUnresolved, resolveModelSupportsVision } from '../modelVision.ts'
import type { AgentEnvironment } from './agentEnvironment.ts'

interface VisionTarget {
  baseUrl: string | null
  model: string | null
}

export interface RunVisionNeeds {
  models: {
    /** What an earlier probe of this model at this address has found. */
    getProbedVision(target: VisionTarget): { supportsVision: boolean } | null
    /** Asks the model itself. Never fails. */
    probeModelVision(
      request: VisionTarget & { user?: object | null; envOverride?: Variables },
    ): Promise<unknown>
  }
}

/** Whether the run's model sees pictures, asked anew each time: a probe may have ended meanwhile. */
export interface RunVision {
  resolveModelVisionNow(): ModelVisionCapability
  /** Asks the model first when nobody knows. */
  probeModelVision(): Promise<ModelVisionCapability>
}

export function createRunVision(
  variables: Variables,
  { models }: RunVisionNeeds,
  { userContext }: Pick<RunRequest, 'userContext'>,
  { env, resolved, model: chosen }: AgentEnvironment,
): RunVision {
  const model = chosen ?? env.ANTHROPIC_MODEL ?? null
  const baseUrl = resolved.baseUrl || env.ANTHROPIC_BASE_URL || null
  const resolveModelVisionNow = () =>
    resolveModelSupportsVision({
      model,
      explicitCapability: resolved.capabilities?.supportsVision,
      baseUrl,
      env: variables,
      probed: models.getProbedVision({ baseUrl, model }),
    })
  return {
    resolveModelVisionNow,
    async probeModelVision() {
      const known = resolveModelVisionNow()
      if (!isModelVisionUnresolved(known)) return known
      await models.probeModelVision({ baseUrl, model, user: userContext ?? null, envOverride: env })
      return resolveModelVisionNow()
    },
  }
}
