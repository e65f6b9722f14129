import { z } from 'zod'
import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { cloudId, type KavroEntitlements, normalizeEntitlements } from './entitlements.ts'
import { CloudRequestError } from './errors.ts'
import type { InstanceCredentials } from './installation.ts'

const TIMEOUT_MS = 15_000

const handoffAnswer = z.object({
  user: z.object({ sub: cloudId, org_id: cloudId, email: z.string().nullish(), name: z.string().nullish() }),
  entitlements_token: z.string().min(1),
  /** Enrols this installation; later it renews the token. */
  instance: z.object({ id: cloudId, token: z.string().min(1), runtime_type: z.string().nullish() }).nullish(),
})

export type Handoff = z.infer<typeof handoffAnswer>
export type CloudUser = Handoff['user']

/** Where a person's device can be woken. */
export interface WakeAddress {
  platform: string
  address: string
  environment: string
  bundle?: string | null
}

interface CloudRequest {
  body?: object
  /** The member who asks, by their entitlements token. */
  member?: string
  /** The installation that asks. */
  instance?: InstanceCredentials | null
  signal?: AbortSignal | undefined
}

interface Cancelable {
  signal?: AbortSignal
}

export type CloudClient = ReturnType<typeof createCloudClient>

/** Every request that this system makes to the organisation's cloud. */
export function createCloudClient({ variables, log }: Pick<Environment, 'log' | 'variables'>) {
  /** Without a slash at its end; empty while there is no cloud. */
  const getKavroCloudUrl = () => withoutSlash(variables.KAVRO_CLOUD_URL)

  /** Redirects are refused: credentials go nowhere but to the address that was configured. */
  async function ask(method: string, path: string, request: CloudRequest = {}): Promise<unknown> {
    if (!getKavroCloudUrl()) throw new CloudRequestError('KAVRO_CLOUD_URL is not configured')
    const { body, member, instance, signal } = request
    const limit = AbortSignal.timeout(TIMEOUT_MS)
    const what = `${method} ${path}`
    let status: number
    let responseText: string
    try {
      const response = await fetch(
        (withoutSlash(variables.KAVRO_API_BASE_URL) || getKavroCloudUrl()) + path,
        {
          method,
          redirect: 'error',
          signal: signal ? AbortSignal.any([signal, limit]) : limit,
          headers: {
            accept: 'application/json',
            ...(member && { authorization: `Bearer ${member}` }),
            ...(instance && {
              'x-kavro-instance-id': instance.instanceId,
              'x-kavro-instance-token': instance.instanceToken,
            }),
            ...(body && { 'content-type': 'application/json' }),
          },
          ...(body && { body: JSON.stringify(body) }),
        },
      )
      status = response.status
      responseText = await response.text()
    } catch (cause) {
      throw new CloudRequestError(`Kavro Cloud unreachable: ${what}`, { cause })
    }
    if (status < 200 || status > 299) {
      throw new CloudRequestError(`Kavro Cloud answered ${status} to ${what}`, { status, responseText })
    }
    if (responseText === '') return null
    const answer = parseJson(responseText)
    if (answer === undefined) {
      throw new CloudRequestError(`Kavro Cloud returned invalid JSON: ${what}`, { status })
    }
    return isJsonObject(answer) && isJsonObject(answer.data) ? answer.data : answer
  }

  async function askForEntitlements(
    method: string,
    path: string,
    request: CloudRequest,
  ): Promise<KavroEntitlements> {
    const answer = await ask(method, path, request)
    const raw = isJsonObject(answer) ? (answer.entitlements ?? answer) : answer
    return understand(`${method} ${path}`, () => normalizeEntitlements(raw, reportLeftOut))
  }

  let reported = ''

  /** Once, not at every look at a configuration that stays as it is. */
  function reportLeftOut(names: string[]): void {
    const list = names.join(', ')
    if (list === reported) return
    reported = list
    log.warn('[KavroCloud] The configuration is used without its malformed entries:', list)
  }

  const wakeAddressPath = (bodyId: string) =>
    `/api/instances/self/wake-addresses/${encodeURIComponent(bodyId)}`

  return {
    getKavroCloudUrl,

    /** The page on which a person signs in. */
    signInAddress(query: Record<string, string | undefined>): string {
      const address = new URL(`${getKavroCloudUrl()}/login`)
      for (const [name, value] of Object.entries(query)) if (value) address.searchParams.set(name, value)
      return address.href
    },

    /** Exchanges the code with which the cloud sent a person back; it is good for one exchange. */
    async exchangeHandoff(
      request: { code: string; return_to?: string; verifier?: string },
      instance: InstanceCredentials | null,
    ): Promise<Handoff> {
      const answer = await ask('POST', '/api/auth/handoff', { body: request, instance })
      return understand('POST /api/auth/handoff', () => handoffAnswer.parse(answer))
    },

    /** The configuration of the member whose token this is. */
    loadEntitlements: (member: string) => askForEntitlements('GET', entitlementsPath(variables), { member }),

    /** The present configuration of the member to whom the installation belongs. */
    refreshEntitlements: (instance: InstanceCredentials, signal?: AbortSignal) =>
      askForEntitlements('POST', '/api/entitlements/refresh', { instance, signal }),

    /** The tool servers that the organisation publishes for a member, as the cloud answers them. */
    listTembryConnectors: (member: string): Promise<unknown> =>
      ask('GET', '/api/tembry/connectors', { member }),

    /** A short-lived key of a member to one of them, which its address names. */
    requestTembryAccessToken: (member: string, resource: string): Promise<unknown> =>
      ask('POST', '/api/tembry/tokens', { member, body: { resource } }),

    putOzaWakeAddress: (
      bodyId: string,
      { platform, address, environment, bundle }: WakeAddress,
      instance: InstanceCredentials,
      { signal }: Cancelable = {},
    ): Promise<unknown> => {
      const body = { platform, address, environment, ...(bundle && { bundle }) }
      return ask('PUT', wakeAddressPath(bodyId), { body, instance, signal })
    },

    deleteOzaWakeAddress: (
      bodyId: string,
      instance: InstanceCredentials,
      { signal }: Cancelable = {},
    ): Promise<unknown> => ask('DELETE', wakeAddressPath(bodyId), { instance, signal }),

    /** How far the member has come with a mailbox that was delivered; the latest state counts. */
    putMailBinding: (
      templateKey: string,
      receipt: object,
      instance: InstanceCredentials,
    ): Promise<unknown> => {
      const path = `/api/instances/self/mail-bindings/${encodeURIComponent(templateKey)}`
      return ask('PUT', path, { body: receipt, instance })
    },

    /** What has become of a playbook here; the latest state counts. */
    putPlaybookApplication: (
      catalogId: string,
      receipt: object,
      instance: InstanceCredentials,
    ): Promise<unknown> => {
      const path = `/api/instances/self/playbook-applications/${encodeURIComponent(catalogId)}`
      return ask('PUT', path, { body: receipt, instance })
    },

    /** What the organisation tells this installation, from a place in its feed on. */
    readEvents: (
      after: string | null,
      instance: InstanceCredentials,
      signal: AbortSignal,
    ): Promise<unknown> =>
      ask('GET', `/api/instances/self/events${after ? `?after=${encodeURIComponent(after)}` : ''}`, {
        instance,
        signal,
      }),

    /** Everything up to this place has been dealt with. */
    acknowledgeEvents: (
      cursor: string,
      instance: InstanceCredentials,
      signal: AbortSignal,
    ): Promise<unknown> =>
      ask('POST', '/api/instances/self/events/acknowledge', { body: { cursor }, instance, signal }),

    /** The cloud answers whether it has taken the request on, and why not. */
    sendOzaWake: (
      body: object,
      instance: InstanceCredentials,
      { signal }: Cancelable = {},
    ): Promise<unknown> => ask('POST', '/api/instances/self/wakes', { body, instance, signal }),
  }
}

/** What is wrong with an answer is told by the names of its members, never by their values. */
function understand<T>(what: string, parse: () => T): T {
  try {
    return parse()
  } catch (cause) {
    throw new CloudRequestError(`Kavro Cloud returned an answer of an unknown form: ${what}`, { cause })
  }
}

const entitlementsPath = ({ KAVRO_ENTITLEMENTS_PATH: path }: Environment['variables']) =>
  `/${path?.trim().replace(/^\/+/, '') || 'api/entitlements'}`

const withoutSlash = (address = '') => address.trim().replace(/\/+$/, '')
