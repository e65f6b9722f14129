import { withTimeout } from '../../../../base/async/withTimeout.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { hasOwnFilters } from '../../../../base/git/looks.ts'
import type { AgentRuntimeEnv, Settings } from '../../../../host/settings/index.ts'
import type { Live } from '../../../live/index.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { EmployeeContext } from '../../types.ts'
import { applyAutoCompactWindowDefault } from '../compaction.ts'
import { applySessionStateEventEnv, applyTaskProgressToolEnv } from '../startupContract.ts'
import { disarmHome } from './disarmHome.ts'
import type { RunPlace } from './runPlace.ts'

/** The first preparation of a keychain may take this long; later runs find it ready. */
const KEYCHAIN_WAIT_MS = 5000
/** The first reply waits no longer for tool servers that are slow or hang; whatever connects later joins in then. */
const TOOL_SERVERS_WAIT_MS = '5000'
/** So many start at the same time. By itself the program starts three, and the reply waits for batch after batch. */
const TOOL_SERVERS_AT_ONCE = '8'
/**
 * The program gives longer answers of tools to nobody, and most of them are long for a picture that is stored anyway.
 * What is still too long for the model after that, it keeps in a file.
 */
const LONGEST_TOOL_ANSWER = '10000000'
/** On Windows programs look for a person's files under another name. */
const HOME_VARIABLES = process.platform === 'win32' ? ['HOME', 'USERPROFILE'] : ['HOME']

type AgentEnv = Record<string, string>

export interface AgentEnvironmentNeeds {
  settings: Pick<Settings, 'buildAgentRuntimeEnv'>
  live: Pick<
    Live,
    'applyRunScratchDirEnv' | 'ensureExecutionDomainKeychain' | 'ensureRunScratchDir' | 'plainVariables'
  >
}

export interface AgentEnvironment extends AgentRuntimeEnv {
  /** Null when neither the request nor the provider names one: the agent program's environment decides. */
  model: string | null
  /** Takes the place of an employee's own model where the provider doesn't have it. */
  fallbackModel: string | null
  /** The run's own temporary folder. */
  scratchDir: string | null
  /** What tool servers find around them. */
  toolEnv: AgentEnv
}

/** The environment in which the agent and everything that it starts runs. */
export async function buildAgentEnvironment(
  host: Pick<Environment, 'log' | 'paths' | 'processes' | 'stateFiles' | 'variables'>,
  needs: AgentEnvironmentNeeds,
  request: RunRequest,
  { userId, workingDir }: RunPlace,
): Promise<AgentEnvironment> {
  // Without git there is nothing to fear.
  const hasFilters = hasOwnFilters(host.processes, workingDir).catch(() => false)
  host.paths.ensureUserClaudeHomeStructure(userId)
  const home = host.paths.getUserClaudeHomeDir(userId)
  const [{ env, resolved, hostModelMayServe }] = await Promise.all([
    needs.settings.buildAgentRuntimeEnv(request.userContext),
    disarmHome(host, home),
  ])
  for (const name of HOME_VARIABLES) env[name] = home
  await withTimeout(needs.live.ensureExecutionDomainKeychain(home), KEYCHAIN_WAIT_MS).catch((error) =>
    host.log.warn('[AgentDiag] The keychain of the agent home is not ready:', messageOf(error)),
  )

  applySessionStateEventEnv(applyTaskProgressToolEnv(applyAutoCompactWindowDefault(env)))
  // What is to be remembered goes to the memory service, where the user can see and withdraw it.
  env.CLAUDE_CODE_DISABLE_AUTO_MEMORY = '1'
  // It would read every file that a prompt names with an "@", quoted mails and answers included, and ask nobody.
  env.CLAUDE_CODE_DISABLE_FILE_MENTIONS = '1'
  // Its own timetable would end with its process, long before anything on it is due. Routines are the host's.
  env.CLAUDE_CODE_DISABLE_CRON = '1'
  // The host names conversations; the program would have the model find a title of its own for every one it opens.
  env.CLAUDE_CODE_DISABLE_TERMINAL_TITLE = '1'
  // It would write into the transcript what it sends to the model, over and over again, which nothing ever reads.
  env.CLAUDE_CODE_ELEGANT_MEADOW = '0'
  // Its vendor hears nothing of what people do here, unless whoever runs the server wants it.
  env.CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC ??= '1'
  env.CLAUDE_CODE_MCP_STARTUP_WAIT_MS ??= TOOL_SERVERS_WAIT_MS
  env.MCP_SERVER_CONNECTION_BATCH_SIZE ??= TOOL_SERVERS_AT_ONCE
  // Otherwise each server would get all that stands here.
  env.CLAUDE_CODE_MCP_ALLOWLIST_ENV = '1'
  env.MAX_MCP_OUTPUT_TOKENS = LONGEST_TOOL_ANSWER
  addGitSettings(env)
  // The program begins with a look at the repository, which would start its filters before anybody is asked.
  if (await hasFilters) env.CLAUDE_CODE_DISABLE_GIT_INSTRUCTIONS = '1'
  const { IS_SANDBOX } = host.variables
  if (IS_SANDBOX) env.IS_SANDBOX = IS_SANDBOX
  const scratchDir = needs.live.ensureRunScratchDir({ userId, workingDir })
  needs.live.applyRunScratchDirEnv(env, scratchDir)
  // The agent program itself tells them where programs lie.
  const { PATH: _, ...toolEnv } = needs.live.plainVariables(env)
  addGitSettings(toolEnv)

  const hostModel = hostModelMayServe ? env.ANTHROPIC_MODEL : undefined
  const model = request.model?.trim() || resolved.runtime.defaultModel || hostModel || null
  return { env, resolved, hostModelMayServe, model, fallbackModel: null, scratchDir, toolEnv }
}

/** An employee brings its own model, unless the user has chosen one for the conversation. */
export function withModelOf(
  employee: EmployeeContext | null,
  request: RunRequest,
  agent: AgentEnvironment,
): AgentEnvironment {
  if (!employee?.model || employee.model === agent.model || request.model?.trim()) return agent
  return { ...agent, model: employee.model, fallbackModel: agent.model ?? 'default' }
}

/** They go before those of the repository in which the agent uses git, and join the operator's own. */
function addGitSettings(env: AgentEnv): void {
  const settings = {
    // A mere `git status` would start the program that a repository names here.
    'core.fsmonitor': 'false',
    // In a container the agent is the administrator, and the folders belong to a user outside.
    ...(process.getuid?.() === 0 && { 'safe.directory': '*' }),
  }
  let count = Number(env.GIT_CONFIG_COUNT) || 0
  for (const [key, value] of Object.entries(settings)) {
    env[`GIT_CONFIG_KEY_${count}`] = key
    env[`GIT_CONFIG_VALUE_${count}`] = value
    count++
  }
  env.GIT_CONFIG_COUNT = String(count)
}

/**
 * As root, which is how containers run the server, the agent program refuses to start with full access unless
 * it is told that it stands in a sandbox.
 */
export function mayStartWithFullAccess(env: AgentEnv): boolean {
  return process.getuid?.() !== 0 || env.IS_SANDBOX === '1'
}
