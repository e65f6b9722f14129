/*
 * Serves the settings page: the global settings, the provider actions and the mailbox settings,
 * mounted by one Fastify plugin. Each handler runs inside `answer`, which turns a thrown error
 * into a `{ success: false }` reply, so the code below throws instead of replying itself. Reading
 * and saving the global settings both end in `buildSettingsPayload`, which asks for the runtime
 * anew, and so give the page the same shape. For testing a provider and listing its models,
 * `resolveProviderForTest` first joins the request with the saved entry and, where the address
 * allows it, the stored token.
 */
import type { FastifyInstance, FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { type JsonRecord, recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { parseInput } from '../../base/http/parseInput.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Cloud } from '../../outside/cloud/index.ts'
import type { ClientSettings, ClientSettingsAccess } from './clientSettings.ts'
import type { createConfigResolver } from './configResolver.ts'
import { listProviderModels } from './modelCatalogue.ts'
import type { createProviderChanges } from './providerChanges.ts'
import { isSameAddress, type ProviderDescription, testProviderConnection } from './providerRequest.ts'
import type { ProviderSecrets } from './providerSecrets.ts'
import type { SettingsDocument } from './settingsDocument.ts'

export interface SettingsRoutesNeeds {
  cloud: Pick<Cloud, 'requireLocalConfigMutable'>
  /** The mailbox settings, which the settings page shows beside the providers. */
  mail: {
    serializeEmailSettingsForClient(): Promise<object>
    saveEmailSettingsFromClient(payload: unknown): Promise<object>
    getEffectiveEmailRuntimeForClient(): Promise<{ source?: string | null } | null>
    getEmailEnvFallbackSnapshot(): { configured?: boolean } | null
    importEmailEnvSettings(): Promise<object>
  }
}

interface Parts {
  document: SettingsDocument
  secrets: ProviderSecrets
  clientSettings: ClientSettingsAccess
  providerChanges: ReturnType<typeof createProviderChanges>
  resolver: ReturnType<typeof createConfigResolver>
}

export function createSettingsRoutes(
  { log }: Pick<Environment, 'log'>,
  needs: SettingsRoutesNeeds,
  parts: Parts,
): FastifyPluginAsync {
  const { clientSettings, providerChanges } = parts

  /** The settings page shows every failure in its own words; most routes have one status for them all. */
  const answer =
    (failureStatus: number | 'own', work: (request: FastifyRequest) => Promise<object>, words = 'error') =>
    async (request: FastifyRequest, reply: FastifyReply) => {
      try {
        return await work(request)
      } catch (error) {
        // An `AppError` is an expected refusal and stays out of the log. Its own status counts
        // just with 'own': at a route with 400, an error that carries 409 is answered with 400 all
        // the same.
        const isOurs = error instanceof AppError
        if (!isOurs) log.error(`${request.method} ${request.url} failed:`, error)
        const ownStatus = isOurs ? error.statusCode : 500
        return reply
          .code(failureStatus === 'own' ? ownStatus : failureStatus)
          .send({ success: false, [words]: messageOf(error) })
      }
    }

  async function buildSettingsPayload(user: RequestUser, { config, envFallback }: ClientSettings) {
    const email = await needs.mail.serializeEmailSettingsForClient()
    const effectiveRuntime = await parts.resolver.getEffectiveAgentConfigSnapshot(user)
    const mailbox = await mailboxMeta()
    return {
      success: true,
      config,
      envFallback,
      email,
      meta: {
        envImportAvailable: envFallback?.enabled === true,
        effectiveRuntime,
        configSource: effectiveRuntime.source === 'env' ? 'env' : 'settings',
        emailEnvImportAvailable: mailbox.envImportAvailable,
        effectiveEmailRuntime: mailbox.effectiveRuntime,
        emailConfigSource: mailbox.configSource,
      },
    }
  }

  async function mailboxMeta() {
    const envImportAvailable = needs.mail.getEmailEnvFallbackSnapshot()?.configured === true
    const effectiveRuntime = await needs.mail.getEffectiveEmailRuntimeForClient()
    // A runtime that is null or names no source is reported as coming from the settings.
    return { envImportAvailable, effectiveRuntime, configSource: effectiveRuntime?.source || 'settings' }
  }

  /**
   * The provider that a request speaks of: a saved entry with what the page has changed in it. The stored
   * token goes along only to the address that it was saved for.
   */
  async function resolveProviderForTest(input: JsonRecord): Promise<ProviderDescription> {
    const id = textOf(input.id)
    const token = textOf(input.token)
    // Without an id there is no saved entry to look up, so the request is taken as it is.
    if (!id) return { ...input, token }
    const { agent } = await parts.document.loadGlobalSettings()
    const saved = agent.providers.find((entry) => entry.id === id)
    // Fields from the request win over saved ones. The address is set apart because an empty one
    // from the request would otherwise overwrite the saved address in the spread.
    const provider = { ...saved, ...input, baseUrl: input.baseUrl || saved?.baseUrl }
    // The comparison sets aside outer blanks, trailing slashes and a version ending: a saved
    // `/api` still matches `/api/v1/` on the same host. For any other address the stored token
    // stays here, so a changed address needs a token typed in with it.
    const goesHome = saved?.baseUrl && isSameAddress(provider.baseUrl, saved.baseUrl)
    const stored = !token && goesHome ? await parts.secrets.getProviderSecret(saved) : null
    // Without a stored token the page's own stays, which may be empty: `testProviderConnection`
    // then refuses with `tokenRequired`.
    return { ...provider, token: stored ?? token }
  }

  function mountProviders(app: FastifyInstance): void {
    // Runs before the handler at the two routes that can change the active provider. Testing and
    // listing models save no settings and go without it.
    const lock = {
      preHandler: (request: FastifyRequest, reply: FastifyReply) =>
        needs.cloud.requireLocalConfigMutable(request, reply),
    }
    app.post(
      '/api/settings/providers/test',
      answer('own', async ({ body }) => {
        const { provider } = recordOf(body)
        // The description may stand under `provider` or be the body itself.
        return testProviderConnection(await resolveProviderForTest(recordOf(provider ?? body)))
      }),
    )
    app.post(
      '/api/settings/providers/models',
      answer(
        400,
        async ({ body }) => {
          const { provider, preferRemote } = recordOf(body)
          return listProviderModels(await resolveProviderForTest(recordOf(provider)), { preferRemote })
        },
        'message',
      ),
    )
    app.post(
      '/api/settings/providers/activate',
      lock,
      answer('own', async ({ body }) => {
        // Parsed inside `answer`, so a missing or blank id is refused in the same form as other
        // failures.
        const { providerId } = parseInput(z.object({ providerId: z.string().trim().min(1) }), body)
        return { success: true, ...(await providerChanges.activateProvider(providerId)) }
      }),
    )
    app.post(
      '/api/settings/providers/import-env',
      lock,
      answer('own', async () => ({ success: true, ...(await providerChanges.importEnvSettings()) })),
    )
  }

  function mountMailbox(app: FastifyInstance): void {
    // What is given in `meta` goes last and so wins over what `mailboxMeta` reads.
    const withMeta = async (mailbox: object, meta: object = {}) => ({
      success: true,
      ...mailbox,
      meta: { ...(await mailboxMeta()), ...meta },
    })

    app.get(
      '/api/settings/email',
      answer(500, async () => withMeta(await needs.mail.serializeEmailSettingsForClient())),
    )
    app.put(
      '/api/settings/email',
      answer(400, async ({ body }) => withMeta(await needs.mail.saveEmailSettingsFromClient(body))),
    )
    app.post(
      '/api/settings/email/import-env',
      answer(400, async () => {
        const imported = await needs.mail.importEmailEnvSettings()
        const message = '已导入历史邮件环境变量配置'
        // After an import the offer is withdrawn, whatever `mailboxMeta` says of the variables. A
        // `message` in `imported` would replace the one above.
        return withMeta({ message, ...imported }, { envImportAvailable: false })
      }),
    )
  }

  return async (app) => {
    answerErrors(app, 'settings', log)
    app.get(
      '/api/settings/global',
      answer(500, async ({ user }) =>
        buildSettingsPayload(user, await clientSettings.serializeSettingsForClient()),
      ),
    )
    app.put(
      '/api/settings/global',
      answer('own', async ({ user, body }) => {
        // Decided by the user of the request and passed beside the body, so a `lockAgentConfig` in
        // the body can't lift it.
        const lockAgentConfig = user.auth_mode === 'kavro-cloud'
        const saved = await clientSettings.saveSettingsFromClient(recordOf(body), { lockAgentConfig })
        return buildSettingsPayload(user, saved)
      }),
    )
    mountProviders(app)
    mountMailbox(app)
  }
}
