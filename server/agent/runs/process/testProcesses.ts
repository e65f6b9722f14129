import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { loadAgentSdk, type SDKMessage } from '../../live/agentSdk.ts'
import { createAgentEnvironment } from '../../live/environment/index.ts'
import { createAgentProcesses } from '../../live/processes/index.ts'
import type { SpawnHookRun } from '../options/parts.ts'
import { createSessionTurnRef } from '../request/sessionTurnRef.ts'
import { createRunHandle } from '../turn/runHandle.ts'
import { createSpawnHooks } from './spawnHook.ts'

/** Starts agents beside the real child environment, and keeps what they may deliver with. */
export function createTestProcesses(env: Environment) {
  /** How each capability stands, by its value. */
  const capabilities: Record<string, 'valid' | 'revoked'> = {}
  const surroundings = createAgentEnvironment(env)
  const processes = createAgentProcesses(env, surroundings)
  const createSpawnHook = createSpawnHooks({
    live: processes,
    deliveries: {
      issueDeliveryCapability() {
        // Revoked entries stay in the record, so the count only grows and no value comes twice:
        // the second is "capability-2" even if the first has been revoked.
        const value = `capability-${Object.keys(capabilities).length + 1}`
        capabilities[value] = 'valid'
        return {
          env: { MIVO_DELIVERY_CAPABILITY: value },
          // May run twice for one child, since both its exit and its error lead here; the second
          // time changes nothing.
          revoke() {
            capabilities[value] = 'revoked'
          },
        }
      },
    },
  })

  /** A run in the workspace "w", as the options of a turn describe it. */
  function createRun(conversationId: string) {
    // The hook puts the child into this handle, which is how a test gets at the process
    // afterwards.
    const handle = createRunHandle({ conversationId })
    const marks: object[] = []
    // Flattens the data into the mark: a spawn with pid 42 is kept as { stage: 'process_spawned',
    // pid: 42 }.
    const telemetry = { mark: (stage: string, data?: object) => marks.push({ stage, ...data }) }
    const request = { conversationId, projectName: 'w', __runtime30: { handle, telemetry } }
    const turnRef = createSessionTurnRef({ request: request as never, conversationId, projectName: 'w' })
    const workingDir = join(env.paths.getAppHomeDir(), 'w')
    // All runs share this folder, so it may exist already; without the recursive option the second
    // run would throw.
    mkdirSync(workingDir, { recursive: true })
    const runtimeMcpTimeoutEnv = { mcpTimeoutMs: '1000', mcpToolTimeoutMs: '2000' }
    // Holds just the four fields that the hook reads, hence the cast.
    const run = { request, turnRef, workingDir, runtimeMcpTimeoutEnv } as unknown as SpawnHookRun
    return { handle, marks, hook: createSpawnHook(run), workingDir }
  }

  /** Lets the real agent program answer; it may use every tool. */
  async function converse(
    { hook, workingDir }: Pick<ReturnType<typeof createRun>, 'hook' | 'workingDir'>,
    modelUrl: string,
    variables: Record<string, string> = {},
  ): Promise<AsyncIterable<SDKMessage>> {
    const { query } = await loadAgentSdk()
    return query({
      prompt: 'Go on',
      options: {
        cwd: workingDir,
        permissionMode: 'default',
        canUseTool: async (_name, input) => ({ behavior: 'allow', updatedInput: input }),
        spawnClaudeCodeProcess: hook,
        env: {
          ...surroundings.filterHostEnvForAgent(),
          ANTHROPIC_BASE_URL: modelUrl,
          ANTHROPIC_API_KEY: 'any',
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
          ...variables,
        },
      },
    })
  }

  // The spread also hands out the plain spawn function, which starts an agent without issuing a
  // capability.
  return { ...processes, capabilities, createRun, converse }
}

export function isAlive(pid: number): boolean {
  try {
    // Signal 0 delivers nothing: the call answers true if the process can be signalled and throws
    // otherwise.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
