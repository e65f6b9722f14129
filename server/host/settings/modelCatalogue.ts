/*
 * Answers which models a provider offers, choosing between a built-in table and the provider's own
 * list. `listProviderModels` looks the type up in the table first: a type without an entry there
 * is left to manual input, and no request is made for it. A wanted remote list is sought by asking
 * candidate addresses one after another until one yields models, whose differing answer shapes are
 * brought into one `Model` form. When none does, the table's models are given instead, so a failed
 * fetch shows only in `source` and `message`.
 */
import { isJsonObject, recordOf, textOf } from '../../base/data/jsonValues.ts'
import {
  askProvider,
  cleanBaseUrl,
  type ProviderDescription,
  type RequestOptions,
} from './providerRequest.ts'

interface Model {
  id: string
  label: string
  tags: string[]
}

/**
 * `source` tells where `models` came from; with "manual" the list is empty and the user types a
 * name. `canSync` is independent of it: an empty table entry gives "manual" together with
 * `canSync: true`.
 */
export interface ModelList {
  success: true
  source: 'remote' | 'preset' | 'manual'
  /** Whether the provider's own list can be fetched. */
  canSync: boolean
  models: Model[]
  /** The address that gave a remote list. */
  endpoint?: string
  message: string
}

/**
 * The id doubles as the label; `named` is for models whose shown name differs.
 */
const model = (id: string, ...tags: string[]): Model => ({ id, label: id, tags })
const named = (id: string, label: string, ...tags: string[]): Model => ({ id, label, tags })

/** The recommended models of the types whose own list can be fetched. */
const PROVIDER_MODEL_CATALOGS: Readonly<Record<string, readonly Model[]>> = {
  'zhipu-glm': [
    named('glm-4.7', 'GLM-4.7', '推荐', '综合'),
    named('glm-5.1', 'GLM-5.1', '高质量'),
    named('glm-4.7-flashx', 'GLM-4.7-FlashX', '更快'),
    named('glm-4.5-air', 'GLM-4.5-Air', '轻量'),
  ],
  volcengine: [
    model('ark-code-latest', '推荐', '智能切换'),
    model('doubao-seed-2.0-code', '代码优先'),
    model('doubao-seed-2.0-pro', '高质量'),
    model('doubao-seed-2.0-lite', '更快'),
    model('doubao-seed-code'),
    model('minimax-m2.7'),
    model('minimax-m2.5'),
    model('glm-5.1'),
    model('glm-4.7'),
    model('deepseek-v3.2'),
    model('kimi-k2.6'),
    model('kimi-k2.5'),
  ],
  minimax: [
    model('MiniMax-M2.7', '推荐', '综合'),
    model('MiniMax-M2.7-highspeed', '更快'),
    model('MiniMax-M2.5', '性价比'),
    model('MiniMax-M2.5-highspeed', '轻量'),
  ],
  deepseek: [model('deepseek-v4-pro', '推荐', '综合'), model('deepseek-v4-flash', '默认映射', '更快')],
  'kavro-cloud': [],
}

/** Whether a name is one of the models that this type of provider is known for. */
export const isKnownModelOf = (type: string, name: string): boolean =>
  Object.hasOwn(PROVIDER_MODEL_CATALOGS, type) &&
  PROVIDER_MODEL_CATALOGS[type]!.some((known) => known.id === name)

/** The provider's own list when it is asked for and can be had, else the recommended one. Never fails. */
export async function listProviderModels(
  provider: ProviderDescription,
  { preferRemote, ...options }: { preferRemote?: unknown } & RequestOptions = {},
): Promise<ModelList> {
  const type = textOf(provider.type)
  // The own-property check keeps a type such as "constructor" from finding something inherited
  // from `Object.prototype`.
  const recommended = Object.hasOwn(PROVIDER_MODEL_CATALOGS, type) ? PROVIDER_MODEL_CATALOGS[type] : undefined
  if (!recommended) {
    const message = '当前服务暂未提供模型列表，请手动填写模型名'
    return { success: true, source: 'manual', canSync: false, models: [], message }
  }
  // Only the boolean `true` asks the provider; a string "true" gets the table's models.
  const remote = preferRemote === true ? await fetchRemoteModels(provider, options) : null
  if (remote) {
    const message = `已同步 ${remote.models.length} 个可用模型`
    return { success: true, source: 'remote', canSync: true, ...remote, message }
  }
  if (recommended.length === 0) {
    const message = '可同步服务商模型列表；不指定模型时使用服务商推荐路由'
    return { success: true, source: 'manual', canSync: true, models: [], message }
  }
  const message = '已加载推荐模型，可按需同步服务商模型列表'
  // The array is copied, so a caller that sorts or extends it leaves the shared table as it was.
  return { success: true, source: 'preset', canSync: true, models: [...recommended], message }
}

/**
 * Gives null, without a request, when there is no token, and likewise when no candidate yields a
 * model.
 */
async function fetchRemoteModels(
  provider: ProviderDescription,
  options: RequestOptions,
): Promise<{ models: Model[]; endpoint: string } | null> {
  const token = textOf(provider.token)
  if (!token) return null
  for (const endpoint of buildCandidateEndpoints(provider.baseUrl)) {
    try {
      const answer = await askProvider(endpoint, token, provider.authType, options)
      const models = answer.ok ? modelsIn(await answer.json()) : []
      // A successful answer without usable models doesn't end the search; the next candidate is
      // asked.
      if (models.length > 0) return { models, endpoint }
      // The body of a refused answer is never read, so it is cancelled to release its connection.
      if (!answer.ok) await answer.body?.cancel()
    } catch {
      // An address that doesn't answer, or not in JSON, isn't the one; the next may be.
    }
  }
  return null
}

/** Where providers keep their model lists, seen from the address that answers Messages requests. */
export function buildCandidateEndpoints(address: unknown): string[] {
  const base = cleanBaseUrl(address)
  if (!base) return []
  const endpoints = base.endsWith('/v1') ? [`${base}/models`] : [`${base}/v1/models`, `${base}/models`]
  // The list may lie beside the Messages path. A base ending in `/api/anthropic` gives, in this
  // order, `/api/anthropic/v1/models`, `/api/anthropic/models`, `/api/v1/models` and
  // `/api/models`.
  if (base.endsWith('/anthropic')) {
    const root = base.slice(0, -'/anthropic'.length)
    endpoints.push(`${root}/v1/models`, `${root}/models`)
  }
  if (base.includes('/api/coding') && !base.includes('/api/coding/v3')) endpoints.push(`${base}/v3/models`)
  return [...new Set(endpoints)]
}

function modelsIn(body: unknown): Model[] {
  const { data, models } = recordOf(body)
  // The first array wins even when it is empty: `data: []` hides a filled `models`. The body
  // itself counts when it is a bare array.
  const list = [data, models, body].find(Array.isArray) ?? []
  const found = new Map<string, Model>()
  for (const item of list) {
    const listed = normalizeModelItem(item)
    // Items without an id are dropped, and of duplicates the first stays, in the order of the
    // answer.
    if (listed.id && !found.has(listed.id)) found.set(listed.id, listed)
  }
  return [...found.values()]
}

function normalizeModelItem(item: unknown): Model {
  if (!isJsonObject(item)) return model(textOf(item))
  // An item with `model: 'a'` and `name: 'B'` but no `id` or `label` becomes id "a" with label
  // "B".
  const id = textOf(item.id) || textOf(item.model) || textOf(item.name)
  const tags = Array.isArray(item.tags) ? item.tags.map(textOf).filter(Boolean) : []
  return { id, label: textOf(item.label) || textOf(item.name) || id, tags }
}
