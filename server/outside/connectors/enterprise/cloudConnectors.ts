/*
 * Turns the cloud's loosely typed answers about connectors and access tokens into checked values,
 * and its failures into TembryCloudError. Both calls go through ask, which refuses an empty
 * entitlements token before any request is made and sorts a failed request into one of three
 * kinds. The answer is then checked field by field: a wrong envelope is an 'unavailable' error,
 * while a single unusable connector entry is merely dropped. Nothing is remembered from one call
 * to the next.
 */
import { isJsonObject, listOf, parseJson, textOf } from '../../../base/data/jsonValues.ts'
import type { Cloud } from '../../cloud/index.ts'

/** A tool server that the organisation publishes for its members. */
export interface EnterpriseConnector {
  publicationId: string
  name: string
  /** The url is also what an access token is good for. */
  connection: { url: string; transport: string }
  tools: { toolId: string; name: string; access: string }[]
  health: { state: string; checkedAt: number | null }
}

/** Refused: the right was withdrawn. Anything else says nothing about rights. */
export type CloudFailureKind = 'rejected' | 'token_too_large' | 'unavailable'

export class TembryCloudError extends Error {
  override readonly name = 'TembryCloudError'
  readonly kind: CloudFailureKind
  /** Null when no answer came. */
  readonly status: number | null

  constructor(kind: CloudFailureKind, status: number | null, message: string, cause?: unknown) {
    super(message, { cause })
    this.kind = kind
    this.status = status
  }
}

export interface CloudConnectorsNeeds {
  cloud: Pick<Cloud, 'listTembryConnectors' | 'requestTembryAccessToken'>
}

export type CloudConnectors = ReturnType<typeof createCloudConnectors>

/** What the organisation's cloud says about its connectors, and the keys to them. */
export function createCloudConnectors(needs: CloudConnectorsNeeds) {
  async function ask(member: string, work: () => Promise<unknown>): Promise<Record<string, unknown>> {
    // Counts as a rejection with status 401 although nothing was sent, so a caller handles it as
    // it would a refusal by the cloud.
    if (!member) throw new TembryCloudError('rejected', 401, 'Kavro entitlements token is not available')
    const answer = await work().catch((error) => {
      throw classify(error)
    })
    // An answer that is no object becomes an empty one, so the callers' own checks report it as
    // malformed instead of failing on a property of null.
    return isJsonObject(answer) ? answer : {}
  }

  return {
    async listConnectors({
      entitlementsToken,
    }: {
      entitlementsToken: string
    }): Promise<EnterpriseConnector[]> {
      const { connectors } = await ask(entitlementsToken, () =>
        needs.cloud.listTembryConnectors(entitlementsToken),
      )
      // Taken for an empty list, it would take everything away from everybody.
      if (!Array.isArray(connectors)) throw malformed('connector list')
      return connectors.map(normalizeTembryConnector).filter((connector) => connector !== null)
    },

    async requestToken({ resource, entitlementsToken }: { resource: string; entitlementsToken: string }) {
      const url = resource.trim()
      if (!url) throw new TembryCloudError('rejected', 404, 'resource is required')
      const answer = await ask(entitlementsToken, () =>
        needs.cloud.requestTembryAccessToken(entitlementsToken, url),
      )
      const accessToken = textOf(answer.access_token)
      // A numeric string such as '3600' passes as 3600. A missing value becomes NaN and null
      // becomes 0, and the check below turns both away.
      const expiresIn = Number(answer.expires_in)
      const isBearer = textOf(answer.token_type).toLowerCase() === 'bearer'
      if (!accessToken || !isBearer || !Number.isFinite(expiresIn) || expiresIn <= 0)
        throw malformed('token response')
      return { accessToken, expiresIn }
    },
  }
}

const malformed = (what: string) =>
  new TembryCloudError('unavailable', null, `Kavro Cloud ${what} is malformed`)

function classify(error: unknown): TembryCloudError {
  // An error that carries no status ends up with null here, and so as 'unavailable'.
  const { status = null, responseText = '' } = error as { status?: number | null; responseText?: string }
  const message = error instanceof Error ? error.message : String(error)
  if (status === 401 || status === 403 || status === 404) {
    return new TembryCloudError('rejected', status, message, error)
  }
  // The status alone is not enough: a 422 with another code in its body falls through to
  // 'unavailable'.
  if (status === 422 && errorCodeIn(responseText) === 'token_too_large') {
    return new TembryCloudError('token_too_large', status, message, error)
  }
  return new TembryCloudError('unavailable', status, message, error)
}

function errorCodeIn(text: string): string {
  const answer = parseJson(text)
  if (!isJsonObject(answer)) return ''
  const { data } = answer
  // The first place with a text wins. An answer with only {"data":{"error":"token_too_large"}} is
  // still recognised, but a different text in its outer error field would hide that.
  return textOf(answer.error) || textOf(answer.code) || (isJsonObject(data) ? textOf(data.error) : '')
}

/** Null for an entry with which nobody could connect. */
export function normalizeTembryConnector(entry: unknown): EnterpriseConnector | null {
  if (!isJsonObject(entry)) return null
  const connection = isJsonObject(entry.connection) ? entry.connection : {}
  const health = isJsonObject(entry.health) ? entry.health : {}
  const publicationId = textOf(entry.publicationId ?? entry.publication_id)
  const url = textOf(connection.url)
  // URL.parse gives null for what it cannot read, which becomes '' and fails the pattern. The
  // protocol includes its colon, so 'https:' passes and 'ftp:' does not.
  if (!publicationId || !/^https?:$/.test(URL.parse(url)?.protocol ?? '')) return null
  return {
    publicationId,
    name: textOf(entry.name) || publicationId,
    connection: { url, transport: textOf(connection.transport) || 'streamable-http' },
    tools: listOf(entry.tools)
      .filter(isJsonObject)
      .flatMap((tool) => {
        const [toolId, name] = [textOf(tool.toolId ?? tool.tool_id), textOf(tool.name)]
        // Either an id or a name is enough to keep a tool, so a reader of the list must expect one
        // of them to be empty.
        return toolId || name ? [{ toolId, name, access: textOf(tool.access) || 'unknown' }] : []
      }),
    health: {
      state: textOf(health.state) || 'unknown',
      checkedAt: typeof health.checkedAt === 'number' ? health.checkedAt : null,
    },
  }
}
