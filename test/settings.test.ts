/*
 * Takes model providers through their whole life: saved, tried, imported from the environment,
 * switched and found again after a restart. The first two tests start real servers and speak to
 * them over HTTP, while the last builds the system within this process and calls its services
 * directly. In all of them the scripted model plays the provider, and its recorded requests show
 * which key and which model were really used.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { query } from '@anthropic-ai/claude-agent-sdk'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment } from '../server/base/testEnvironment.ts'
import { createSystem } from '../server/system.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
const servers: RunningServer[] = []
beforeEach(async () => {
  model = await startScriptedModel()
})
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test starts with none. Servers
  // that a test has already stopped are stopped once more here.
  await Promise.all(servers.splice(0).map((server) => server.stop()))
  await model.close()
})

async function signedIn(server: RunningServer): Promise<RunningServer> {
  // Noted before signing in, so that a server is stopped even if the sign-in fails.
  servers.push(server)
  await server.signIn()
  return server
}

/** The files below a folder that hold a text, each with its permissions. */
function filesWith(text: string, folder: string): string[] {
  // An entry reads like `/workspace/a.json 600`: the path below the folder, then the permissions
  // in octal. Contents are compared as bytes, so files that aren't text are searched as well.
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => readFileSync(path).includes(text))
    .map((path) => `${path.slice(folder.length)} ${(statSync(path).mode & 0o777).toString(8)}`)
}

test('a provider is saved, tried and found again after a restart, and its key stands in one file', async () => {
  const key = 'sk-nobody-else-may-read-this'
  const answers: string[] = []
  const ask = async (server: RunningServer, method: string, path: string, body?: object) => {
    const answer = await server.json(method, `/api/settings${path}`, body)
    answers.push(JSON.stringify(answer))
    return answer
  }
  const first = await signedIn(await startServer({ KAVRO_SECRET_STORE: 'file' }))
  const { config } = await ask(first, 'GET', '/global')
  const [chosen] = config.agent.providers.filter((entry: { type: string }) => entry.type === 'deepseek')
  // The address ends in a slash, which must neither break the requests nor be lost when it is
  // saved.
  Object.assign(chosen, { enabled: true, baseUrl: `${model.url}/`, model: 'scripted-small' })

  // The page tries the key before it is stored, then sends all that it was given back.
  const trial = { provider: { ...chosen, token: key } }
  expect(await ask(first, 'POST', '/providers/test', trial)).toMatchObject({ success: true })
  // The changed provider goes back within the whole configuration, the key apart from it, under
  // the provider's id.
  await ask(first, 'PUT', '/global', { config, providerSecrets: { [chosen.id]: key } })
  // Only the id is sent, so the server has to find the key among what it has stored.
  const list = { provider: { id: chosen.id }, preferRemote: true }
  expect(await ask(first, 'POST', '/providers/models', list)).toMatchObject({
    source: 'remote',
    models: [{ id: 'scripted-large' }, { id: 'scripted-small' }],
  })
  // One request comes from the trial and one from the list of models. The first used the key from
  // the page, the second the stored one, and saving asked the model nothing.
  expect(model.requests.map(({ headers }) => headers['x-api-key'])).toEqual([key, key])
  await first.stop()

  const second = await signedIn(await first.restart())
  const found = await ask(second, 'GET', '/global')
  expect(found.config.agent).toMatchObject({ activeProviderId: chosen.id })
  expect(found.meta.effectiveRuntime).toMatchObject({
    source: 'settings',
    baseUrl: `${model.url}/`,
    runtime: { defaultModel: 'scripted-small' },
  })
  await second.stop()

  // Neither an answer to the page nor the output of either server may repeat the key.
  expect([...answers, first.output(), second.output()].join()).not.toContain(key)
  // The search starts one folder above the workspace, so files laid beside it would be found too.
  // The whole list is compared: one file, which its owner alone can read and write.
  expect(filesWith(key, dirname(first.workspaceRoot))).toEqual([
    '/workspace/.sorvane/secrets/ai-providers.json 600',
  ])
})

test("the server's own provider serves until it is imported, and stays when its variables are gone", async () => {
  const variables = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_AUTH_TOKEN: 'sk-of-the-environment' }
  const server = await signedIn(await startServer({ KAVRO_SECRET_STORE: 'file', ...variables }))
  const sourceOf = async (running: RunningServer) =>
    (await running.json('GET', '/api/settings/global')).meta.effectiveRuntime.source
  // Nothing is saved yet, so the variables decide. The import below copies them into the settings,
  // which is what the later server must live on.
  expect(await sourceOf(server)).toBe('env')
  await server.json('POST', '/api/settings/providers/import-env')
  await server.stop()

  const later = await signedIn(await server.restart({ ANTHROPIC_BASE_URL: '', ANTHROPIC_AUTH_TOKEN: '' }))
  expect(await sourceOf(later)).toBe('settings')
  // With nothing left to import, a second try is refused and leads to a plain message for the
  // user.
  const again = await later.request('POST', '/api/settings/providers/import-env')
  expect([again.status, await again.json()]).toEqual([
    400,
    { success: false, error: '未检测到可导入的环境变量 Provider 配置' },
  ])
})

test('whoever is chosen answers the agent and every direct call, from the next one on', async () => {
  const env = createTestEnvironment({
    KAVRO_SECRET_STORE: 'file',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    ANTHROPIC_MODEL: 'of-the-host',
  })
  const { settings, models } = createSystem(env)
  const askModel = () => models.runOneShotMessages({ prompt: 'Hello' })
  // Asks for the environment anew on each call, as a provider chosen in between must count from
  // the next turn.
  async function askAgent() {
    const runtime = await settings.buildAgentRuntimeEnv()
    const turn = query({ prompt: 'Hello', options: { cwd: env.root, env: runtime.env } })
    for await (const message of turn) if (message.type === 'result') return message.subtype
    return undefined
  }
  try {
    // The name of a model in the environment is no provider. Without a key the agent is refused
    // with an error, while the direct call returns a result that says why it failed.
    await expect(settings.ensureAgentRuntimeConfigured()).rejects.toMatchObject({
      code: 'AI_SERVICE_NOT_CONFIGURED',
      clientMessage: expect.stringContaining('设置'),
    })
    expect(await askModel()).toMatchObject({ ok: false, degraded: { reason: 'no-credentials' } })

    // Address and kind of login are the same for both, so only the key and the model tell them
    // apart: `sk-one` with `model-one`, `sk-two` with `model-two`.
    const providers = ['one', 'two'].map((id) => ({
      id,
      enabled: true,
      baseUrl: model.url,
      authType: 'api_key',
      model: `model-${id}`,
    }))
    const providerSecrets = { one: 'sk-one', two: 'sk-two' }
    await settings.saveSettingsFromClient({ agent: { providers }, providerSecrets })
    // Ends with the first one, so there is a real change of provider between the two rounds.
    for (const id of ['two', 'one']) {
      await settings.saveSettingsFromClient({ agent: { activeProviderId: id } })
      // Empties the model's own record in place, so that only requests of this round are judged.
      model.requests.length = 0
      expect([await askAgent(), (await askModel()).ok]).toEqual(['success', true])
      const asked = model.requests.map(({ headers, body }) => `${headers['x-api-key']} ${body.model}`)
      // The agent may ask more than once in a turn, so the requests are compared as a set. A
      // single one with the other key, or with the host's model, would add a second entry and
      // fail.
      expect(new Set(asked)).toEqual(new Set([`sk-${id} model-${id}`]))
    }
  } finally {
    await env.end()
  }
})
