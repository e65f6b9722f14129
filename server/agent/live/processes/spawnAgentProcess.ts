import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { delimiter, isAbsolute } from 'node:path'
import type { Readable } from 'node:stream'
import type { Environment } from '../../../base/environment.ts'
import { resolveUnpackedResourcePath } from '../../../base/files/resolveUnpackedResourcePath.ts'
import { AGENT_MARK } from '../../../base/processes/agentMark.ts'
import type { SpawnOptions } from '../agentSdk.ts'
import type { AgentVariables } from '../environment/agentVariables.ts'
import type { AgentReaper } from './agentReaper.ts'
import type { AgentRuntime } from './agentRuntime.ts'
import { createHandOverKeys } from './handOverKeys.ts'
import { isAbortLikeError } from './isAbortLikeError.ts'
import { signalWholeGroup, type Wall } from './wall.ts'

/** How long the agent waits for its tool servers, as the program reads it from its environment. */
export interface RunMcpTimeouts {
  /** Until a server has connected. */
  mcpTimeoutMs: string
  /** Until a tool has answered. */
  mcpToolTimeoutMs: string
}

/** How the agent SDK wants its program started, and whose it is. */
export interface AgentSpawnRequest extends Omit<SpawnOptions, 'signal'> {
  conversationId?: string | null
  /** The key of the workspace in which it works. */
  projectName?: string | null
  /** Its folder, when the agent begins in another one. */
  workspacePath?: string
  runtimeMcpTimeoutEnv?: RunMcpTimeouts | null
  /** The tag of its log lines. */
  diagnosticScope?: string
}

export type SpawnAgentProcess = (request: AgentSpawnRequest) => ChildProcessWithoutNullStreams

interface Parts {
  runtime: AgentRuntime
  reaper: AgentReaper
  wall: Wall
  surroundings: Pick<AgentVariables, 'stripServerSecretsFromEnv'>
}

const COMPLAINT_CHARS = 2000
const LISTENERS = 30
/** 143 is what the program answers to the request to end. */
const ORDERLY_EXITS: readonly (number | null)[] = [0, 143, null]

export function createSpawnAgentProcess(
  env: Pick<Environment, 'log' | 'paths' | 'processes' | 'variables'>,
  { runtime, reaper, wall, surroundings }: Parts,
): SpawnAgentProcess {
  const { log, processes } = env
  const handOverKeys = createHandOverKeys(env)

  return (request) => {
    const { conversationId, projectName, cwd } = request
    const scope = `[${request.diagnosticScope ?? 'AgentDiag'}]`
    const { command, args, script } = resolveProgram(runtime, request)
    const mark = `${reaper.house}.${randomUUID()}`
    const { variables, tell } = handOverKeys(args, {
      ...timeoutVariables(request.runtimeMcpTimeoutEnv),
      ...surroundings.stripServerSecretsFromEnv(request.env),
      ...runtime.runtimeSwitchOf(command),
      [AGENT_MARK]: mark,
      // Behind a wall all ends with the agent. Tool servers inherit nothing that the mark could stand in but this.
      ...(request.env.PATH && !wall.stands() && { PATH: `${request.env.PATH}${delimiter}/${mark}` }),
    })
    const workspacePath = request.workspacePath ?? cwd
    const agent = { variables, workspacePath, projectName }
    const bare = { command, args }
    // One that isn't there gets the same error with a wall and without.
    const program = isAbsolute(command) && !existsSync(command) ? bare : wall.around(bare, agent)
    const child = processes.start(program.command, program.args, {
      variables,
      ...(cwd === undefined ? {} : { cwd }),
    }) as ChildProcessWithoutNullStreams
    tell(child.stdin)
    if (wall.stands()) signalWholeGroup(child)
    log.info(`${scope} Starting the agent program`, {
      conversationId,
      pid: child.pid,
      requested: request.command,
      command,
      script,
      argumentCount: args.length,
      mcpTimeout: variables.MCP_TIMEOUT,
      mcpToolTimeout: variables.MCP_TOOL_TIMEOUT,
      streamCloseTimeout: variables.CLAUDE_CODE_STREAM_CLOSE_TIMEOUT,
      cwd,
    })
    // More of the house than Node.js expects wait for its end.
    child.setMaxListeners(LISTENERS)
    reaper.watch(child, { mark, projectName, conversationId })

    child.on('error', (error) => {
      if (isAbortLikeError(error)) {
        log.warn(`${scope} The agent program was stopped`, { conversationId, message: error.message })
      } else log.error(`${scope} The agent program failed`, { conversationId }, error)
    })
    const complaint = keepTail(child.stderr)
    child.once('close', (code) => {
      // The SDK only learns the exit code; the reason stands here.
      if (!ORDERLY_EXITS.includes(code)) {
        log.error(`${scope} The agent program gave up`, { conversationId, code, stderr: complaint() })
      }
    })

    child.once('exit', (code, signal) => {
      log.info(`${scope} The agent program has ended`, { conversationId, pid: child.pid, code, signal })
    })
    return child
  }
}

/** The program is native; a configured one may be a script, which needs a runtime. */
function resolveProgram(runtime: AgentRuntime, { command: requested, args }: AgentSpawnRequest) {
  const [first, ...rest] = args
  if (first === undefined || !/\.[cm]?[jt]sx?$/.test(first)) {
    return { command: resolveUnpackedResourcePath(requested), args, script: null }
  }
  const command = runtime.resolveAgentRuntimeCommand(requested)
  const script = runtime.resolveExecutableScriptPath(first, command)
  return { command, args: [script, ...rest], script }
}

function timeoutVariables(timeouts: RunMcpTimeouts | null | undefined): Record<string, string> {
  return timeouts ? { MCP_TIMEOUT: timeouts.mcpTimeoutMs, MCP_TOOL_TIMEOUT: timeouts.mcpToolTimeoutMs } : {}
}

/** Reads along, because a program whose complaints nobody reads stops when the pipe is full. */
function keepTail(stream: Readable): () => string {
  let tail = ''
  stream.setEncoding('utf8')
  stream.on('data', (text: string) => {
    tail = (tail + text).slice(-COMPLAINT_CHARS)
  })
  stream.on('error', () => {})
  return () => tail.trim()
}
