import type { Options } from '../../live/agentSdk.ts'
import type { AgentProcesses } from '../../live/index.ts'
import type { SpawnHookRun } from '../options/parts.ts'
import { type DeliveryRun, resolveTurnDeliveryRun } from './turnDelivery.ts'

export interface SpawnHookNeeds {
  live: Pick<AgentProcesses, 'spawnClaudeCodeSdkProcess'>
  deliveries: {
    /** Lets the scripts of one agent process deliver; null while deliveries have no address yet. */
    issueDeliveryCapability(scope: {
      projectName: string
      workspacePath: string
      resolveRun: () => DeliveryRun | null
    }): { env: Record<string, string>; revoke(): void } | null
  }
}

/**
 * Starts the agent program of a run, whether at once, ahead of the run or for a conversation that nobody has
 * begun: all are started from the run's options.
 */
export function createSpawnHooks(needs: SpawnHookNeeds) {
  return (run: SpawnHookRun): NonNullable<Options['spawnClaudeCodeProcess']> => {
    const { request, workingDir, turnRef, runtimeMcpTimeoutEnv } = run
    return (program) => {
      const { projectName } = turnRef
      const capability = projectName
        ? needs.deliveries.issueDeliveryCapability({
            projectName,
            workspacePath: workingDir,
            resolveRun: () => resolveTurnDeliveryRun(turnRef),
          })
        : null
      const revoke = () => capability?.revoke()
      try {
        const child = needs.live.spawnClaudeCodeSdkProcess({
          ...program,
          env: { ...program.env, ...capability?.env },
          projectName: projectName ?? null,
          workspacePath: workingDir,
          conversationId: turnRef.conversationId ?? request.conversationId,
          runtimeMcpTimeoutEnv,
        })
        child.once('exit', revoke)
        child.once('error', revoke)
        request.__runtime30?.handle?.setProcess(child)
        const { pid } = child
        if (pid !== undefined) request.__runtime30?.telemetry?.mark('process_spawned', { pid })
        return child
      } catch (error) {
        revoke()
        throw error
      }
    }
  }
}
