import type { Environment } from '../../../base/environment.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import {
  AGENT_ENV_PASSTHROUGH_KEY,
  HOST_MCP_LOCATION_KEYS,
  isAllowedKey,
  isPlainKey,
  looksLikeSecretKey,
  SDK_SELF_WRITTEN_HOST_ENV_KEYS,
  SERVER_SECRET_ENV_KEYS,
  URL_VALUE_KEY_PATTERN,
} from './variableNames.ts'

type Values = Readonly<Record<string, string | number | boolean | null | undefined>>

/**
 * What of the server's environment may reach an agent and everything that an agent starts: one `env` command
 * reads it all. None of these changes what it is given.
 */
export interface AgentVariables {
  filterHostEnvForAgent(hostEnv?: Variables): Record<string, string>
  /**
   * For tool servers and whatever installs them: whoever has written one gets neither the key of the model nor what an
   * agent is entitled to. What else one needs stands in its configuration.
   */
  plainVariables(env?: Variables): Record<string, string>
  /** For tool servers that the host itself defines: they also have to find the host's folders. */
  buildHostMcpServerEnv(extra: Values, hostEnv?: Variables): Record<string, string>
  /** The last look at an environment that others have added to; what they added stays. */
  stripServerSecretsFromEnv(env: Values, hostEnv?: Variables): Record<string, string>
}

const urlCredentials = /(:\/\/)[^\s/?#]*@/g

export function createAgentVariables({
  variables,
  log,
}: Pick<Environment, 'variables' | 'log'>): AgentVariables {
  const reported = new Set<string>()

  function filterHostEnvForAgent(hostEnv = variables) {
    const asked = keysAskedFor(hostEnv)
    const mayPass = (key: string) =>
      !SERVER_SECRET_ENV_KEYS.has(key) &&
      !SDK_SELF_WRITTEN_HOST_ENV_KEYS.has(key) &&
      (asked.has(key) || (isAllowedKey(key) && !looksLikeSecretKey(key)))
    return pick(hostEnv, mayPass, stripUrlCredentials)
  }

  const plainVariables = (env = variables) =>
    pick(env, (key) => isPlainKey(key) && !looksLikeSecretKey(key), stripUrlCredentials)

  function stripServerSecretsFromEnv(env: Values, hostEnv = variables) {
    const asked = keysAskedFor(hostEnv)
    return pick(
      env,
      (key) => !SERVER_SECRET_ENV_KEYS.has(key) && (asked.has(key) || !looksLikeSecretKey(key)),
    )
  }

  function stripUrlCredentials(value: string, key: string): string {
    if (!URL_VALUE_KEY_PATTERN.test(key)) return value
    const stripped = value.replace(urlCredentials, '$1')
    if (stripped !== value && !reported.has(key)) {
      reported.add(key)
      log.warn(
        `[agentChildEnv] ${key}: its embedded credentials were removed before the value went to the agent (reported once for each variable)`,
      )
    }
    return stripped
  }

  return {
    filterHostEnvForAgent,
    plainVariables,
    stripServerSecretsFromEnv,
    buildHostMcpServerEnv(extra, hostEnv = variables) {
      const locations = pick(hostEnv, (key) => HOST_MCP_LOCATION_KEYS.has(key) && !!hostEnv[key])
      const env = { ...plainVariables(hostEnv), ...locations, ...pick(extra, () => true) }
      return stripServerSecretsFromEnv(env, hostEnv)
    },
  }
}

/** The operator's own list, separated by commas or blanks. */
function keysAskedFor(hostEnv: Variables): ReadonlySet<string> {
  return new Set(hostEnv[AGENT_ENV_PASSTHROUGH_KEY]?.toUpperCase().split(/[\s,;]+/))
}

/** Keys are judged in upper case and keep their own spelling. */
function pick(
  env: Values,
  mayPass: (key: string) => boolean,
  toValue: (value: string, key: string) => string = (value) => value,
): Record<string, string> {
  const picked: Record<string, string> = {}
  for (const [name, value] of Object.entries(env)) {
    const key = name.toUpperCase()
    if (value !== undefined && value !== null && mayPass(key)) picked[name] = toValue(String(value), key)
  }
  return picked
}
