/*
 * Checks which provider a user ends up with: a member's from the organisation row, anybody else's
 * from the active stored entry, then from the environment variables. Each test that needs settings
 * calls `begin` first, because it fills the shared `t`. Tests then change `t.organisation` or
 * `t.env.variables` in place and resolve again on the same settings object. After each test the
 * hook ends the environment that `t` holds.
 */
import { afterEach, describe, expect, test } from 'vitest'
import type { Variables } from '../../base/processes/processes.ts'
import { buildProviderEnv } from './providerEnvironment.ts'
import { DEEPSEEK_PROVIDER_ID } from './providerPresets.ts'
import { createTestSettings } from './testSettings.ts'

let t: ReturnType<typeof createTestSettings>
const begin = (variables?: Variables) => {
  t = createTestSettings(variables)
  return t.settings
}
afterEach(() => t.env.end())

const member = { auth_mode: 'kavro-cloud', kavro_org_id: 'org-1' }
const HOST = { ANTHROPIC_BASE_URL: 'https://host.example', ANTHROPIC_AUTH_TOKEN: 'host-token' }

describe("an organisation's member", () => {
  test('gets its provider, with a model for every slot that the organisation fills', async () => {
    // The host's own address and token are set as well, so the exact result below also proves that
    // neither reaches a member. The row's address is empty, which leaves the bootstrap variable to
    // supply it.
    const settings = begin({ ...HOST, KAVRO_AI_BASE_URL: 'https://bootstrap.example' })
    // The padded values must come out trimmed: " small " becomes "small". The opus slot holds an
    // object instead of a name, so it gets the organisation's default model like the slots that
    // the table leaves out.
    Object.assign(t.organisation, {
      ai_base_url: '',
      ai_auth_style: ' Bearer ',
      ai_model_policy: JSON.stringify({ slots: { haiku: ' small ', opus: { not: 'a name' } } }),
    })
    // `toEqual` treats an undefined member like a missing one, so the `ANTHROPIC_API_KEY` entry
    // proves only that no key is set there.
    expect(await settings.resolveAiConfig(member)).toEqual({
      source: 'kavro',
      providerId: 'kavro-cloud-managed',
      providerType: 'kavro-cloud',
      orgId: 'org-1',
      baseUrl: 'https://bootstrap.example',
      maskedToken: 'orga***-key',
      quota: 5,
      runtime: { defaultModel: 'org-model' },
      locked: true,
      env: {
        ANTHROPIC_BASE_URL: 'https://bootstrap.example',
        ANTHROPIC_API_KEY: undefined,
        ANTHROPIC_AUTH_TOKEN: 'organisation-key',
        ANTHROPIC_MODEL: 'org-model',
        ANTHROPIC_SMALL_FAST_MODEL: 'small',
        ANTHROPIC_DEFAULT_SONNET_MODEL: 'org-model',
        ANTHROPIC_DEFAULT_OPUS_MODEL: 'org-model',
        ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small',
        ANTHROPIC_DEFAULT_FABLE_MODEL: 'org-model',
      },
    })
    // A table that breaks off in the middle must not cost the member its provider: the small model
    // goes back from "small" to "org-model", and the log names the organisation.
    t.organisation.ai_model_policy = '{"slots": '
    expect((await settings.resolveAiConfig(member)).env.ANTHROPIC_SMALL_FAST_MODEL).toBe('org-model')
    expect(t.env.logged.join()).toContain('[configResolver] The model table of organisation org-1')
  })

  // Each row gives the changes to the organisation, the changes to the user, and the status and
  // code expected for them.
  test.each([
    ['no organisation', {}, { kavro_org_id: null }, 'pending', 'KAVRO_AI_CONFIG_MISSING'],
    ['no address', { ai_base_url: '' }, {}, 'pending', 'KAVRO_AI_CONFIG_MISSING'],
    ['an unreadable key', { ai_api_key: 'other-key' }, {}, 'invalid', 'KAVRO_AI_CONFIG_INVALID'],
  ])("with %s never gets the machine's own provider", async (_, row, user, status, code) => {
    // HOST alone describes a complete provider, so a member who slipped through to the local
    // lookup would resolve here instead of being refused.
    const settings = begin(HOST)
    Object.assign(t.organisation, row)
    const asked = { ...member, ...user }
    // The error's message is only its code; the words for the user stand in `clientMessage`.
    await expect(settings.resolveAiConfig(asked)).rejects.toMatchObject({
      code,
      message: code,
      statusCode: 409,
    })
    expect(settings.getKavroAiStatus(asked)).toMatchObject({ configured: false, status, code })
    // The catch turns the rejection into a value. Had the call completed, `refusal` would be
    // undefined and the match below would fail.
    const refusal = await settings.ensureAgentRuntimeConfigured(asked).catch((error: unknown) => error)
    const words = settings.getKavroAiStatus(asked).message
    // `ensureAgentRuntimeConfigured` wraps the organisation's error and hands on its words, so a
    // refused run and the status must tell the user the same.
    expect(refusal).toMatchObject({ code: 'AI_SERVICE_NOT_CONFIGURED', message: words, clientMessage: words })
  })
})

describe('everybody else', () => {
  test('gets the active entry, else what the environment describes, else a word about the settings', async () => {
    const settings = begin()
    await expect(settings.ensureAgentRuntimeConfigured(null)).rejects.toMatchObject({
      code: 'AI_SERVICE_NOT_CONFIGURED',
      clientMessage: expect.stringContaining('设置'),
    })
    // Many name the address to which messages go in the end; the agent program adds that itself.
    for (const ending of ['', '/v1/', '/v1/messages']) {
      // The resolver reads the variables at each call, so changing them in place is enough and the
      // settings needn't be built anew.
      Object.assign(t.env.variables, HOST, { ANTHROPIC_BASE_URL: HOST.ANTHROPIC_BASE_URL + ending })
      await settings.ensureAgentRuntimeConfigured(null)
      expect(await settings.resolveAiConfig()).toMatchObject({ source: 'env', env: HOST })
    }

    // The host variables from the loop are still set, so the source "settings" shows that a stored
    // entry goes before them. Its empty model makes "general" the runtime default, yet
    // `ANTHROPIC_MODEL` stays undefined, as the environment is built from the entry alone.
    await settings.saveSettingsFromClient({
      agent: { providers: [{ id: DEEPSEEK_PROVIDER_ID, model: '' }], runtime: { defaultModel: 'general' } },
      providerSecrets: { [DEEPSEEK_PROVIDER_ID]: 'sk' },
    })
    // Only `auth_mode` tells a member of an organisation.
    expect(await settings.resolveAiConfig({ authMode: 'kavro-cloud' } as object)).toMatchObject({
      source: 'settings',
      providerId: DEEPSEEK_PROVIDER_ID,
      maskedToken: '********',
      locked: false,
      runtime: { defaultModel: 'general' },
      env: { ANTHROPIC_API_KEY: 'sk', ANTHROPIC_AUTH_TOKEN: undefined, ANTHROPIC_MODEL: undefined },
    })
  })

  test("nothing of the host's own model service stays in the agent's environment beside a provider", async () => {
    const settings = begin({ ANTHROPIC_MODEL: 'host-model', CLAUDE_CODE_USE_BEDROCK: '1' })
    // A model without address and token describes no enabled provider, so the source is "default"
    // and the host's model name stays.
    const without = await settings.buildAgentRuntimeEnv()
    expect(without).toMatchObject({ env: { ANTHROPIC_MODEL: 'host-model' }, hostModelMayServe: true })
    await settings.saveOnboardingProviderConfig({ providerType: 'zhipu-glm', apiKey: 'sk-1' })
    const { env, resolved, hostModelMayServe } = await settings.buildAgentRuntimeEnv()
    // The comparison is exact, so both host variables must be gone: the Bedrock switch because it
    // matches the resolver's pattern, the model because the provider's environment holds it as
    // undefined, which deletes the name.
    expect(env).toEqual({
      PATH: t.env.variables.PATH,
      ANTHROPIC_BASE_URL: resolved.baseUrl,
      ANTHROPIC_AUTH_TOKEN: 'sk-1',
    })
    expect(hostModelMayServe).toBe(false)
  })
})

test('a token goes into the header that its endpoint reads', async () => {
  const settings = begin({ ANTHROPIC_BASE_URL: 'https://api.anthropic.com', ANTHROPIC_API_KEY: 'key' })
  expect((await settings.resolveAiConfig()).env).toMatchObject({ ANTHROPIC_API_KEY: 'key' })
  // The key remains set, but a bearer token beside it changes the header style even at the
  // vendor's endpoint, and the token is then read first.
  t.env.variables.ANTHROPIC_AUTH_TOKEN = 'token'
  expect((await settings.resolveAiConfig()).env).toMatchObject({ ANTHROPIC_AUTH_TOKEN: 'token' })

  // The provider is spread after the default address, so a case can bring its own.
  const usesApiKey = (provider: object) =>
    buildProviderEnv({ baseUrl: 'https://x.example', ...provider }, 'sk').ANTHROPIC_API_KEY === 'sk'
  expect(usesApiKey({ authType: 'api_key' })).toBe(true)
  // An explicit `authType` outweighs the type, which alone would choose the key header, as the
  // next case shows.
  expect(usesApiKey({ authType: 'auth_token', type: 'deepseek' })).toBe(false)
  expect(usesApiKey({ type: 'deepseek' })).toBe(true)
  // Without a type the address decides.
  expect(usesApiKey({ baseUrl: 'https://api.deepseek.com/anthropic' })).toBe(true)
  expect(usesApiKey({ type: 'custom' })).toBe(false)
})
