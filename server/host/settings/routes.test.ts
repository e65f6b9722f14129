/*
 * Checks the settings routes through injected requests, and the model catalogue and the connection
 * test also by direct calls. Before each test a loopback provider and a set of settings are made
 * anew. `ask` mounts the routes on a new Fastify app for each request, so what one request saves
 * reaches the next through `t`. Tests steer the outside by changing `provider.answer`, `auth_mode`
 * and the environment's variables, and read from `provider.requests` what was sent, or that
 * nothing was.
 */
import { mkdir } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import Fastify from 'fastify'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { startLoopbackServer } from '../../../test/kit/loopbackServer.ts'
import { buildCandidateEndpoints, listProviderModels } from './modelCatalogue.ts'
import {
  DEEPSEEK_PROVIDER_ID as DEEPSEEK,
  MINIMAX_PROVIDER_ID as MINIMAX,
  ZHIPU_PROVIDER_ID as ZHIPU,
} from './providerPresets.ts'
import { testProviderConnection } from './providerRequest.ts'
import { createTestSettings } from './testSettings.ts'

/** A provider on loopback that keeps what it was asked and answers as the test says. */
async function startProvider() {
  const requests: { url: string; headers: IncomingMessage['headers'] }[] = []
  const provider = {
    requests,
    answer: (_url: string, response: ServerResponse): void => void response.end('{}'),
  }
  const { url: baseUrl, close: end } = await startLoopbackServer(({ url = '', headers }, response) => {
    requests.push({ url, headers })
    provider.answer(url, response)
  })
  // `Object.assign` extends the same object that the request handler holds. With a copy, an
  // `answer` set by a test would not be seen by the handler.
  return Object.assign(provider, { baseUrl, end })
}

let provider: Awaited<ReturnType<typeof startProvider>>
let t: ReturnType<typeof createTestSettings>
let auth_mode: 'local' | 'kavro-cloud'
async function ask(method: 'GET' | 'PUT' | 'POST', path: string, payload?: object) {
  const app = Fastify()
  // The hook stands before the routes are registered, because Fastify hands a plugin the hooks
  // that its parent has by then. It reads `auth_mode` at each request, so a test can change who is
  // asking.
  app.addHook('onRequest', async (request) => {
    request.user = { auth_mode, kavro_org_id: 'org-1' } as typeof request.user
  })
  await app.register(t.settings.routes)
  const request = { method, url: `/api/settings${path}` }
  const answer = await app.inject(payload ? { ...request, payload } : request)
  return { status: answer.statusCode, body: answer.json() }
}

beforeEach(async () => {
  provider = await startProvider()
  t = createTestSettings()
  auth_mode = 'local'
})
afterEach(async () => {
  await provider.end()
  await t.env.end()
})

/** A DeepSeek entry on the test's provider, with its token stored. */
const saveProvider = () =>
  ask('PUT', '/global', {
    config: {
      agent: { providers: [{ id: DEEPSEEK, enabled: true, baseUrl: `${provider.baseUrl}/anthropic` }] },
    },
    providerSecrets: { [DEEPSEEK]: 'sk-stored' },
  })

describe('the settings page', () => {
  test('gets providers, mailbox and what is in effect in one answer', async () => {
    const { status, body } = await saveProvider()
    expect(status).toBe(200)
    // The masked token keeps four characters at either end: `sk-stored` becomes `sk-s***ored`.
    expect(body).toMatchObject({
      success: true,
      config: { agent: { activeProviderId: DEEPSEEK } },
      envFallback: null,
      email: { connectorCount: 1 },
      meta: {
        envImportAvailable: false,
        effectiveRuntime: { source: 'settings', maskedToken: 'sk-s***ored' },
        configSource: 'settings',
        emailEnvImportAvailable: true,
        effectiveEmailRuntime: { source: 'connector' },
        emailConfigSource: 'connector',
      },
    })
    // The resolved `env` carries the token in plain text, so it must not reach the page.
    expect(body.meta.effectiveRuntime).not.toHaveProperty('env')
    expect((await ask('GET', '/global')).body).toEqual(body)
  })

  test('is told in the words of the failure that nothing was saved', async () => {
    await mkdir(t.documentPath)
    const told = { status: 500, body: { success: false, error: expect.stringContaining('EISDIR') } }
    expect(await ask('PUT', '/global', {})).toEqual(told)
    expect(await ask('POST', '/providers/activate', { providerId: DEEPSEEK })).toEqual(told)
  })

  test("changes nothing of the providers for an organisation's member", async () => {
    await saveProvider()
    auth_mode = 'kavro-cloud'
    // Tries several ways round the lock: an empty list, another active id, a cleared key and a
    // `lockAgentConfig` of its own. The route derives the lock from `auth_mode`, so of all this
    // just the theme is saved.
    const { status, body } = await ask('PUT', '/global', {
      config: {
        agent: { providers: [], activeProviderId: 'x', runtime: { debug: true } },
        ui: { theme: 'dark' },
      },
      clearSecrets: [DEEPSEEK],
      lockAgentConfig: false,
    })
    expect(status).toBe(200)
    const { agent, ui } = body.config
    expect(agent).toMatchObject({ activeProviderId: DEEPSEEK, runtime: { debug: false } })
    expect(agent.providers.at(-1)).toMatchObject({ id: DEEPSEEK, secretConfigured: true })
    expect(ui).toEqual({ theme: 'dark' })
    expect(body.meta.effectiveRuntime).toMatchObject({ source: 'kavro', locked: true })

    t.organisation.ai_api_key = ''
    const { effectiveRuntime } = (await ask('GET', '/global')).body.meta
    expect(effectiveRuntime).toMatchObject({ locked: true, code: 'KAVRO_AI_CONFIG_MISSING' })
    // These two routes call `requireLocalConfigMutable` before their handler. Saving has no such
    // guard, since a member may still change the theme.
    expect((await ask('POST', '/providers/activate', { providerId: ZHIPU })).status).toBe(423)
    expect((await ask('POST', '/providers/import-env')).status).toBe(423)
  })

  test('activates an entry, and imports the provider of the environment', async () => {
    await saveProvider()
    // Zhipu gets the enabled flag and a token, as activation asks for both.
    await ask('PUT', '/global', {
      config: { agent: { providers: [{ id: DEEPSEEK }, { id: ZHIPU, enabled: true }] } },
      providerSecrets: { [ZHIPU]: 'sk-2' },
    })
    const activated = await ask('POST', '/providers/activate', { providerId: ZHIPU })
    expect(activated.body).toMatchObject({ success: true, config: { agent: { activeProviderId: ZHIPU } } })

    t.env.variables.ANTHROPIC_MODEL = 'only-a-model'
    expect(await ask('POST', '/providers/import-env')).toEqual({
      status: 400,
      body: { success: false, error: '未检测到可导入的环境变量 Provider 配置' },
    })
    Object.assign(t.env.variables, {
      ANTHROPIC_BASE_URL: 'https://api.deepseek.com/anthropic',
      ANTHROPIC_AUTH_TOKEN: 'sk-environment',
    })
    const { config } = (await ask('POST', '/providers/import-env')).body
    expect(config.agent.activeProviderId).toBe(DEEPSEEK)
    // The token was given as `ANTHROPIC_AUTH_TOKEN` and comes out as `ANTHROPIC_API_KEY`, since
    // DeepSeek's endpoint takes it in `x-api-key`. The model set earlier comes along.
    expect(await t.settings.resolveAiConfig()).toMatchObject({
      env: { ANTHROPIC_API_KEY: 'sk-environment', ANTHROPIC_MODEL: 'only-a-model' },
    })
  })

  test('keeps its provider when the one that is picked could not answer, and is told why', async () => {
    await saveProvider()
    // Zhipu is enabled but has no token, MiniMax gets a token but isn't enabled. Saving such
    // entries is allowed; picking them gives 409.
    const providers = [{ id: ZHIPU, enabled: true }, { id: MINIMAX }, { id: DEEPSEEK }]
    await ask('PUT', '/global', {
      config: { agent: { providers } },
      providerSecrets: { [MINIMAX]: 'sk-2' },
    })
    const picked = async (providerId: string) => {
      const { status, body } = await ask('POST', '/providers/activate', { providerId })
      return [status, body.error]
    }
    expect(await picked(ZHIPU)).toEqual([409, expect.stringContaining('缺少 API Key')])
    expect(await picked(MINIMAX)).toEqual([409, expect.stringContaining('尚未启用')])
    expect(await picked('removed in another tab')).toEqual([404, expect.stringContaining('刷新页面')])
    expect((await ask('GET', '/global')).body.config.agent.activeProviderId).toBe(DEEPSEEK)
  })

  test('reaches the mailbox settings, with their own refusals', async () => {
    const meta = { effectiveRuntime: { source: 'connector' }, configSource: 'connector' }
    expect((await ask('GET', '/email')).body).toEqual({
      success: true,
      connectorCount: 1,
      meta: { envImportAvailable: true, ...meta },
    })
    expect(await ask('PUT', '/email', {})).toEqual({
      status: 400,
      body: { success: false, error: '请先在连接器中添加邮件连接' },
    })
    expect((await ask('POST', '/email/import-env')).body).toEqual({
      success: true,
      message: '已导入历史邮件环境变量配置',
      connectorCount: 2,
      meta: { envImportAvailable: false, ...meta },
    })
  })
})

describe("a provider's models", () => {
  test('come from the saved address with the stored token, which goes nowhere else', async () => {
    await saveProvider()
    // Answers 200 at the root alone, so the search has to get past two 404 answers below
    // `/anthropic`. Of the five items two remain: `a` serves as its own label, the second `b` is a
    // duplicate, and `{}` and null have no id.
    provider.answer = (url, response) => {
      response.statusCode = url === '/v1/models' ? 200 : 404
      response.end(
        JSON.stringify({ data: ['a', { id: 'b', label: 'B' }, { id: 'b', label: 'again' }, {}, null] }),
      )
    }
    const { body } = await ask('POST', '/providers/models', {
      provider: { id: DEEPSEEK },
      preferRemote: true,
    })
    expect(body).toMatchObject({
      source: 'remote',
      endpoint: `${provider.baseUrl}/v1/models`,
      message: '已同步 2 个可用模型',
      models: [
        { id: 'a', label: 'a', tags: [] },
        { id: 'b', label: 'B', tags: [] },
      ],
    })
    expect(provider.requests.map(({ url }) => url)).toEqual([
      ...['/anthropic/v1/models', '/anthropic/models', '/v1/models'],
    ])
    expect(provider.requests[0]!.headers).toMatchObject({ 'x-api-key': 'sk-stored' })
    expect(provider.requests[0]!.headers.authorization).toBeUndefined()

    // Emptied in place, because the request handler pushes into this same array.
    provider.requests.length = 0
    // The saved address ends in `/anthropic`, this one in `/elsewhere`, so the stored token is
    // withheld. The list falls back to the preset, the connection test refuses for want of a
    // token, and neither sends anything.
    const elsewhere = { id: DEEPSEEK, baseUrl: `${provider.baseUrl}/elsewhere` }
    const preset = await ask('POST', '/providers/models', { provider: elsewhere, preferRemote: true })
    expect(preset.body).toMatchObject({ source: 'preset', canSync: true })
    expect((await ask('POST', '/providers/test', { provider: elsewhere })).status).toBe(400)
    expect(provider.requests).toEqual([])
  })

  // `constructor` is a name that plain objects inherit: a lookup by key in such an object would
  // find something there. `preferRemote` comes as the text `true`, not the boolean, and doesn't
  // count as a wish to ask the provider.
  test.each([
    ['kavro-cloud', 'manual', true],
    ['minimax', 'preset', true],
    ['custom', 'manual', false],
    ['constructor', 'manual', false],
  ])('of the type %s are told without asking anybody', async (type, source, canSync) => {
    const list = await listProviderModels(
      { type, baseUrl: provider.baseUrl, token: 'sk' },
      { preferRemote: 'true' },
    )
    expect(list).toMatchObject({ success: true, source, canSync })
    expect(provider.requests).toEqual([])
  })

  // The address is trimmed first, so `/` leaves nothing to ask. One ending in `/v1` gets just
  // `/models`, while `/api/coding` is also tried with `/v3`, which isn't added a second time when
  // it is already there.
  test.each([
    [' https://x/v1/ ', ['https://x/v1/models']],
    [
      'https://x/api/coding',
      ['/v1/models', '/models', '/v3/models'].map((path) => `https://x/api/coding${path}`),
    ],
    ['https://x/api/coding/v3', ['/v1/models', '/models'].map((path) => `https://x/api/coding/v3${path}`)],
    ['/', []],
  ])('are looked for below %s', (baseUrl, endpoints) => {
    expect(buildCandidateEndpoints(baseUrl)).toEqual(endpoints)
  })
})

describe('the connection test', () => {
  test('counts every answer below 500 and follows no redirection', async () => {
    const answers = { '/missing': 404, '/moved': 307, '/broken': 503 }
    // Each answer carries a `location`, also the 307. A followed redirection would ask for
    // `/missing` a second time and report 404 in place of 307.
    provider.answer = (url, response) => {
      response.writeHead(answers[url as keyof typeof answers], { location: '/missing' }).end()
    }
    for (const [path, status] of Object.entries(answers)) {
      // `/missing//` must arrive as `/missing`, and the blanks around the token must be gone.
      // Without an `authType` the token goes into both headers.
      const result = await testProviderConnection({ baseUrl: `${provider.baseUrl}${path}//`, token: ' sk ' })
      expect(result).toMatchObject({
        success: status < 500,
        status,
        message: status < 500 ? '端点可达，基础连通性测试成功' : '端点返回服务端错误',
      })
    }
    expect(provider.requests.map(({ url }) => url)).toEqual(Object.keys(answers))
    expect(provider.requests[0]!.headers).toMatchObject({ authorization: 'Bearer sk', 'x-api-key': 'sk' })
  })

  test('tells a silent endpoint from one that refuses, and never repeats the token', async () => {
    // The request arrives but no answer comes, so the 50 ms limit ends it.
    provider.answer = () => {}
    const { baseUrl } = provider
    expect(await testProviderConnection({ baseUrl, token: 'sk' }, { timeoutMs: 50 })).toMatchObject({
      success: false,
      status: null,
      message: '连接超时',
    })
    // A header can't hold a line break, so `fetch` throws before sending, and its message may
    // quote the value.
    const unsendable = await testProviderConnection({ baseUrl, token: 'sk-in\ntwo lines' })
    expect(unsendable.success).toBe(false)
    expect(unsendable.message).not.toContain('two lines')
    await provider.end()
    const refused = await testProviderConnection({ baseUrl, token: 'sk' })
    expect(refused.message).toContain('ECONNREFUSED')
  })

  test('takes a token without an address to the vendor of its own type', async () => {
    // Replaces `fetch`, so that no vendor is really asked.
    const sent = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response())
    try {
      await testProviderConnection({ type: 'minimax', token: 'sk' })
      await testProviderConnection({ token: 'sk' })
      expect(sent.mock.calls.map(([url]) => new URL(String(url)).host)).toEqual([
        'api.minimaxi.com',
        'open.bigmodel.cn',
      ])
    } finally {
      // Later tests need the real `fetch` to reach the loopback provider, also when this one
      // fails.
      sent.mockRestore()
    }
  })

  // These throw before anything is sent instead of giving a result with `success: false`. The
  // first address is empty once blanks and slashes are gone, `custom` has no preset address, and
  // `minimax` has one but comes with a blank token.
  test.each([
    [{ baseUrl: ' / ', token: 'sk' }, 'Base URL 不能为空'],
    [{ type: 'custom', token: 'sk' }, 'Base URL 不能为空'],
    [{ type: 'minimax', token: ' ' }, 'Token 不能为空'],
  ])('refuses %o', async (description, message) => {
    await expect(testProviderConnection(description)).rejects.toThrow(message)
  })
})
