/*
 * Turns the onboarding service into HTTP routes under /api/onboarding. A handler typically parses
 * the body, awaits load to get the service, and wraps the result as success with data; failingAs
 * pairs it with the failure to report if it throws. Installing and enabling can succeed in part,
 * so these two share a helper that reports the failed items along with the finished work. The
 * schemas at the top even out missing and null fields before the service sees them.
 */
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import type { Runs } from '../../agent/runs/index.ts'
import { isJsonObject, recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { answerErrors, failingAs, type RouteFailure } from '../../base/http/errorAnswers.ts'
import { parseInput } from '../../base/http/parseInput.ts'
import type { OnboardingService } from './onboardingService.ts'

export interface OnboardingRoutesNeeds {
  /** Both answer by themselves where members may not change anything. */
  cloud: Record<
    'requireLocalConfigMutable' | 'requireMutableEntry',
    (request: FastifyRequest, reply: FastifyReply) => Promise<FastifyReply | undefined>
  >
  /**
   * Only the prewarming is taken from the runs.
   */
  runs: Pick<Runs, 'prewarmMivoRuntime'>
}

/**
 * Missing and null both become an empty string, which completeOnboarding reads as no path given.
 */
const Folder = z
  .string()
  .nullish()
  .transform((path) => path ?? '')
/**
 * Numbers in the list become strings, so [1, 'a'] gives ['1', 'a']. Null becomes undefined, while
 * an empty list stays an empty list, so the service can tell "nothing chosen" from "not said".
 */
const Ids = z
  .array(z.coerce.string())
  .nullish()
  .transform((ids) => ids ?? undefined)
/**
 * Follows JavaScript truthiness: a missing flag, null and 0 give false, and 1 gives true.
 */
const Flag = z.coerce.boolean().default(false)
const Install = z.object({ targets: Ids, force: Flag, workspacePath: Folder })
const Enabling = z.object({ capabilities: Ids, workspacePath: Folder })
const Text = z.string().optional()
/**
 * Loose, so that fields not listed here survive parsing; saveOnboardingProvider passes them on to
 * the settings. A missing providerType becomes an empty string and is left for the preset lookup
 * to judge.
 */
const Provider = z.looseObject({
  providerType: z.string().trim().default(''),
  apiKey: Text,
  token: Text,
  baseURL: Text,
  baseUrl: Text,
})
const Completion = z.object({
  dismissedByUser: Flag,
  skipCapabilities: Flag,
  deferPersonalization: Flag,
  workspacePath: Folder,
})

/**
 * Describes an error answer that may be tried again. Leaving out the hint gives the general one,
 * while an empty string drops it: the ceremony route passes '' and gets details with retryable
 * alone.
 */
const failure = (
  status: number,
  code: string,
  message: string,
  hint: string | undefined = '请稍后重试',
): RouteFailure => ({ status, code, message, details: { ...(hint && { hint }), retryable: true } })

/**
 * Kept as constants because they serve twice: for an exception through failingAs, and for partly
 * failed items through answerItems.
 */
const INSTALL = failure(400, 'RUNTIME_INSTALL_FAILED', '基础组件安装失败', '请检查本机环境后重试')
const ENABLE = failure(400, 'CAPABILITY_ENABLE_FAILED', '工作空间能力启用失败', '请检查当前工作空间后重试')
const CHECK_KEY = '请检查 API Key 和服务地址'

/** The way in, as the page goes it. */
export function createOnboardingRoutes(
  { log }: Pick<Environment, 'log'>,
  needs: OnboardingRoutesNeeds,
  load: () => Promise<OnboardingService>,
): FastifyPluginAsync {
  // The inner register gives these routes a Fastify scope of their own, so the hook and the error
  // handling set up inside don't reach routes outside it.
  return async (routes) => {
    await routes.register(
      async (app) => {
        answerErrors(app, 'firstHour', log)
        // What the house says for all of its routes, in the form that this page knows.
        app.addHook('preSerialization', async (_request, reply, payload) => {
          // Only an object whose error is a string is rewritten. Answers built in this module
          // carry an error object or none, so they pass through unchanged.
          if (!isJsonObject(payload) || typeof payload.error !== 'string') return payload
          // Status 423 means locked, so the page gets CONFIG_LOCKED; other statuses become
          // REFUSED. The status itself isn't changed.
          const code = reply.statusCode === 423 ? 'CONFIG_LOCKED' : 'REFUSED'
          return { success: false, error: { code, message: payload.error, retryable: false } }
        })
        const success = <Data>(data: Data) => ({ success: true, data })

        /** Some of it may have failed, and the rest is done. */
        const answerItems = (
          reply: FastifyReply,
          data: { failedItems: object[] },
          { code, message, details }: RouteFailure,
        ) => {
          // No failed items means a plain success. Otherwise the answer is a 400 that still
          // carries data, so the page can show what did get done. The failure's hint and retryable
          // are spread into the error first, and then details is set to the failed items.
          const { failedItems } = data
          if (failedItems.length === 0) return success(data)
          const error = { code, message, ...details, details: failedItems }
          return reply.code(400).send({ success: false, data, error })
        }

        app.get(
          '/status',
          failingAs(log, failure(500, 'ONBOARDING_STATUS_FAILED', '初始化状态获取失败'), async ({ user }) =>
            success(await (await load()).getOnboardingStatus(user)),
          ),
        )

        app.post(
          '/workspace',
          failingAs(
            log,
            failure(400, 'WORKSPACE_INVALID', '工作空间保存失败', '请重新选择本地文件夹'),
            async ({ body, user }) =>
              success(await (await load()).setOnboardingWorkspace(textOf(recordOf(body).path), user)),
          ),
        )

        app.post(
          '/complete',
          failingAs(
            log,
            failure(500, 'ONBOARDING_COMPLETE_FAILED', '初始化完成状态保存失败'),
            async ({ body, user }) =>
              success(await (await load()).completeOnboarding(parseInput(Completion, body), user)),
          ),
        )

        app.post(
          '/ceremony',
          failingAs(
            log,
            failure(500, 'CEREMONY_STATUS_FAILED', '首航仪式状态保存失败', ''),
            async ({ body, user }) => {
              const given = recordOf(body)
              // An empty status is taken as 'done'. Other unknown words go on to
              // buildCeremonyPatch, which throws for them.
              const ceremony = { status: textOf(given.status) || 'done', reentry: given.reentry }
              return success(await (await load()).setOnboardingCeremonyStatus(ceremony, user))
            },
          ),
        )

        // Nobody waits for it, and it never opens the first conversation.
        app.post('/prewarm', async ({ user }) => {
          // Started without awaiting, so the answer goes out at once. The empty catch is needed
          // because nobody else handles a rejection, and an unhandled one can end a Node process.
          void needs.runs.prewarmMivoRuntime(user).catch(() => {})
          return success({ accepted: true })
        })

        // Reads nothing and saves nothing: it answers 410, Gone, and tells callers not to try
        // again.
        app.post('/personalization/save', async (_request, reply) => {
          const error = {
            code: 'PERSONALIZATION_DEPRECATED',
            message: '个性化收集已移入 Oza 分流对话，此接口不再可用。',
            hint: '落地后由 Oza 在对话里引导，无需在初始化阶段填写。',
            retryable: false,
          }
          return reply.code(410).send({ success: false, error })
        })

        app.post(
          '/provider/test',
          failingAs(
            log,
            { ...failure(400, 'PROVIDER_TEST_FAILED', '模型连接测试失败', CHECK_KEY), hasOneCode: true },
            async ({ body }, reply) => {
              const data = await (await load()).testOnboardingProvider(parseInput(Provider, body))
              // A connection that was tried and refused is a result, not an exception: the page
              // gets the full data with status 400 and success false.
              return reply.code(data.success ? 200 : 400).send({ success: data.success, data })
            },
          ),
        )
        // The preHandler runs before the body is parsed here. When it answers by itself, Fastify
        // doesn't call the handler, so nothing is saved.
        app.post(
          '/provider/save',
          { preHandler: needs.cloud.requireLocalConfigMutable },
          failingAs(
            log,
            failure(400, 'PROVIDER_SAVE_FAILED', '模型配置保存失败', '请检查输入后重试'),
            async ({ body }) =>
              success(await (await load()).saveOnboardingProvider(parseInput(Provider, body))),
          ),
        )

        app.get(
          '/runtime/check',
          failingAs(log, failure(500, 'RUNTIME_CHECK_FAILED', '运行时检查失败'), async ({ user }) =>
            success(await (await load()).getOnboardingRuntimeCheck(user)),
          ),
        )
        app.get(
          '/runtime/install-status',
          failingAs(
            log,
            failure(500, 'RUNTIME_INSTALL_STATUS_FAILED', '安装状态获取失败'),
            async ({ query }) => {
              const installId = textOf(recordOf(query).installId)
              // The service is awaited first and the manager then asked for the status, with the
              // id from the query string.
              return success((await load()).runtimeInstallManager.getStatus(installId))
            },
          ),
        )
        app.post(
          '/runtime/install',
          failingAs(log, { ...INSTALL, hasOneCode: true }, async ({ body, user }, reply) => {
            // Items that fail come back inside data and go to answerItems; only a thrown error
            // takes the path through failingAs.
            const data = await (await load()).installRuntime(parseInput(Install, body), user)
            return answerItems(reply, data, INSTALL)
          }),
        )
        app.post(
          '/capabilities/enable',
          { preHandler: needs.cloud.requireMutableEntry },
          failingAs(log, ENABLE, async ({ body, user }, reply) => {
            const chosen = parseInput(Enabling, body)
            // The body is parsed before the service is loaded, so malformed input is turned away
            // without touching the workspace.
            return answerItems(reply, await (await load()).enableOnboardingCapabilities(chosen, user), ENABLE)
          }),
        )
      },
      { prefix: '/api/onboarding' },
    )
  }
}
