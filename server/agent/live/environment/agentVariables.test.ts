import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { type AgentVariables, createAgentVariables } from './agentVariables.ts'

let env: TestEnvironment
let agent: AgentVariables
beforeEach(() => {
  env = createTestEnvironment()
  agent = createAgentVariables(env)
})
afterEach(() => env.end())

const plain = {
  PATH: '/bin',
  LC_ALL: 'C',
  no_proxy: 'localhost,10.0.0.0/8',
  PYTHONHOME: '/python',
  KAVRO_PYTHON_PATH: '/python/bin/python3',
  NPM_CONFIG_REGISTRY: 'https://packages.test/',
}
const passed = {
  ...plain,
  CLAUDE_CODE_STREAM_CLOSE_TIMEOUT: '9',
  MAX_THINKING_TOKENS: '8000',
  MCP_TOOL_TIMEOUT: '1',
  ANTHROPIC_API_KEY: 'model-key',
  ANTHROPIC_AUTH_TOKEN: 'model-token',
  CLAUDE_CODE_OAUTH_TOKEN: 'model-login',
}
const serverSecrets = Object.fromEntries(
  [
    ...['JWT_SECRET', 'SESSION_SECRET', 'KAVRO_ENC_KEY', 'KAVRO_OIDC_CLIENT_SECRET', 'EMAIL_APP_PASSWORD'],
    ...['ADMIN_TOKEN', 'API_KEY', 'SKILLS_SSH_PRIVATE_KEY', 'SKILLS_MARKETPLACE_TOKEN', 'GIT_CREDENTIAL_KEY'],
    ...['ARTIFACT_MEDIA_SIGNING_SECRET', 'KAVRO_INSTANCE_TOKEN', 'OPENVIKING_API_KEY', 'REDIS_URL'],
  ].map((name) => [name, 'precious']),
)
const withheld = {
  ...serverSecrets,
  PORT: '3000',
  DATABASE_URL: 'postgres://',
  SORVANE_DB_PATH: '/db',
  KAVRO_CLOUD_URL: 'https://cloud',
  SSH_AUTH_SOCK: '/socket',
  CLAUDE_AGENT_SDK_VERSION: '1',
  // Credentials inside families that may pass.
  'npm_config_//packages.test/:_authToken': 'precious',
  npm_config__auth: 'precious',
  CLAUDE_CODE_OTHER_TOKEN: 'precious',
  MCP_API_KEY: 'precious',
  PIP_PASSWORD: 'precious',
  PYTHON_REPOSITORY_PASSWORD: 'precious',
}

it('lets an agent have what its programs need, and none of the credentials of the server', () => {
  const host = Object.freeze({ ...withheld, ...passed, LANG: undefined })
  expect(agent.filterHostEnvForAgent(host)).toEqual(passed)
  expect(agent.filterHostEnvForAgent()).toEqual({
    PATH: env.variables.PATH,
    HOME: env.variables.HOME,
    LANG: 'C.UTF-8',
  })
})

it('lets tool servers have what every program needs, and nothing that is the agent’s', () => {
  const agents = { ...withheld, ...passed, MIVO_DELIVERY_CAPABILITY: 'c', SSH_AUTH_SOCK: '/socket' }
  expect(agent.plainVariables({ ...agents, KAVRO_AGENT_ENV_PASSTHROUGH: 'SSH_AUTH_SOCK' })).toEqual(plain)
})

it('lets the operator name more, but never a secret of the server', () => {
  const names = ['ssh_auth_sock', 'MCP_API_KEY', 'CLAUDE_AGENT_SDK_VERSION', ...Object.keys(serverSecrets)]
  const host = { ...withheld, KAVRO_AGENT_ENV_PASSTHROUGH: names.join(', ') }
  const asked = { SSH_AUTH_SOCK: '/socket', MCP_API_KEY: 'precious' }
  expect(agent.filterHostEnvForAgent(host)).toEqual(asked)
  expect(agent.stripServerSecretsFromEnv({ ...serverSecrets, ...asked, PIP_PASSWORD: 'x' }, host)).toEqual(
    asked,
  )
})

it('takes the credentials out of addresses, and says so once without telling them', () => {
  const host = {
    HTTPS_PROXY: 'http://me:precious@proxy.test:8080',
    PIP_EXTRA_INDEX_URL: 'https://a:precious@one.test/simple https://precious@two.test/simple?at=@',
    PIP_NOTE: 'http://me:kept@proxy.test',
  }
  for (const _ of [1, 2]) {
    expect(agent.filterHostEnvForAgent(host)).toEqual({
      HTTPS_PROXY: 'http://proxy.test:8080',
      PIP_EXTRA_INDEX_URL: 'https://one.test/simple https://two.test/simple?at=@',
      PIP_NOTE: host.PIP_NOTE,
    })
  }
  expect(env.logged).toHaveLength(2)
  expect(env.logged.join()).not.toContain('precious')
})

it('leaves to an environment what others have added, except secrets', () => {
  const added = {
    ...passed,
    FROM_THE_SDK: '1',
    MIVO_DELIVERY_CAPABILITY: 'c',
    MIVO_DELIVERY_URL: 'http://a:b@c',
  }
  expect(agent.stripServerSecretsFromEnv({ ...added, ...serverSecrets, SOME_TOKEN: 'x' })).toEqual(added)
})

it('tells the tool servers of the host where its folders are', () => {
  const host = { ...passed, WORKSPACE_PATH: '/data', KAVRO_DESKTOP_RUNTIME_DIR: '' }
  const extra = { REMOTE_MCP_CONFIG_B64: 'e30', REMOTE_MCP_TIMEOUT_MS: 5, JWT_SECRET: 'x', LEFT_OUT: null }
  expect(agent.buildHostMcpServerEnv(extra, host)).toEqual({
    ...plain,
    WORKSPACE_PATH: '/data',
    REMOTE_MCP_CONFIG_B64: 'e30',
    REMOTE_MCP_TIMEOUT_MS: '5',
  })
})
