/*
 * Checks how keys to published connectors are handed out, shared, replaced and refused. The first
 * two tests go through the whole access layer against a scripted cloud, asking its broker over
 * HTTP with a capability; the last drives the token store alone, with a clock moved by hand. Cloud
 * and access are built anew for each test, while steps within a test build on the state left by
 * earlier ones.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestCloud, type TestCloud } from '../../cloud/testCloud.ts'
import { createAccessTokens, hashAccessToken } from './accessTokens.ts'
import { createCloudAccess } from './cloudAccess.ts'
import { TembryCloudError } from './cloudConnectors.ts'

let given: TestCloud
let access: ReturnType<typeof createCloudAccess>

beforeEach(async () => {
  given = await createTestCloud()
  access = createCloudAccess(given.env, given)
  // Only the first is expected as a mount. The second appears in the display list alone, and the
  // third, with its file URL, in neither.
  given.scripted.published = [
    { publication_id: 'CRM 系统', connection: { url: 'https://hub.example/crm' }, tools: [{ name: 'find' }] },
    { publicationId: 'old', connection: { url: 'https://hub.example/old', transport: 'sse' } },
    { publicationId: 'broken', connection: { url: 'file:///etc/passwd' } },
  ]
})
afterEach(() => given.env.end())

const post = async (url: string, capability: string, body: object = {}) => {
  const headers = { authorization: `Bearer ${capability}` }
  const answer = await fetch(url, { method: 'POST', headers, body: JSON.stringify(body) })
  return { status: answer.status, body: (await answer.json()) as Record<string, unknown> }
}
const tokenRequests = () => given.scripted.requests.filter(({ what }) => what === 'POST /api/tembry/tokens')

test('a run gets what is published, with a capability for one key each', async () => {
  expect(await access.prepareEnterpriseConnectorMounts()).toEqual([])
  const { id: userId } = await given.signIn()
  const [mount, ...others] = await access.prepareEnterpriseConnectorMounts({ userId })
  expect(others).toEqual([])
  expect(mount).toMatchObject({
    serverName: 'enterprise-CRM_',
    name: 'CRM 系统',
    url: 'https://hub.example/crm',
  })
  expect(await access.prepareEnterpriseConnectorMounts()).toEqual([mount])
  // A colleague who is still signed in would work there as the owner.
  const colleague = { userId: userId + 1 }
  expect(await access.prepareEnterpriseConnectorMounts(colleague)).toEqual([])
  expect(await access.listEnterpriseConnectorsForDisplay(colleague)).toEqual([])

  const { brokerUrl, capability } = mount!
  const ask = (with_ = capability, body = {}) => post(`${brokerUrl}/v1/token`, with_, body)
  // Asked at the same time, all five have to share one renewal instead of starting their own.
  const answers = await Promise.all([ask(), ask(), ask(), ask(), ask()])
  expect(new Set(answers.map(({ body }) => body.access_token)).size).toBe(1)
  expect(tokenRequests().map(({ body }) => body)).toEqual([{ resource: 'https://hub.example/crm' }])
  expect(await ask('forged')).toEqual({ status: 401, body: { error: 'invalid_capability' } })

  // A key that was refused is replaced once; who was refused with an older one gets the present one.
  const rejectedTokenHash = hashAccessToken(String(answers[0]!.body.access_token))
  // The hash matches the stored token, which is dropped and requested anew. On the next call the
  // same hash no longer matches, so the stored token is returned without a third request.
  const renewed = await ask(capability, { rejectedTokenHash })
  expect(await ask(capability, { rejectedTokenHash })).toEqual(renewed)
  expect(tokenRequests()).toHaveLength(2)
  const report = (hash: unknown) =>
    post(`${brokerUrl}/v1/token/rejected`, capability, { rejectedTokenHash: hash })
  // JSON leaves out an undefined field, so this report arrives without a hash.
  expect((await report(undefined)).status).toBe(400)
  // The stale hash must not revoke the newer token; only the hash of the present one does, on the
  // next line.
  expect((await report(rejectedTokenHash)).body).toEqual({ recorded: false })
  expect((await report(hashAccessToken(String(renewed.body.access_token)))).body).toEqual({ recorded: true })
  // No token is left and the refusal is less than 30 seconds old, so the cloud isn't asked again.
  expect(await ask()).toEqual({ status: 403, body: { error: 'revoked' } })
  expect(await access.prepareEnterpriseConnectorMounts()).toEqual([])
  expect(await access.listEnterpriseConnectorsForDisplay()).toMatchObject([
    { key: 'enterprise-CRM_', authState: 'auth_invalid' },
    { key: 'enterprise-old', authState: 'unknown' },
  ])

  access.clearCloudAccessState('logout')
  // 401 instead of the 403 above: the capability itself is no longer accepted.
  expect((await ask()).status).toBe(401)
})

test('nobody waits long for a cloud that hangs', async () => {
  await given.signIn()
  // Set after signing in, so that only the mounting meets the silence.
  given.scripted.isHanging = true
  const startedAt = Date.now()
  expect(await access.prepareEnterpriseConnectorMounts()).toEqual([])
  expect(Date.now() - startedAt).toBeLessThan(15_000)
})

test('a key belongs to a person, outlives a cloud that is away, and no refusal', async () => {
  let now = 0
  const anna = { employeeId: 'anna', companyId: 'c', instanceId: 'i', entitlementsToken: 'of anna' }
  let identity: typeof anna | null = anna
  let failure: TembryCloudError | null = null
  const asked: string[] = []
  const tokens = createAccessTokens({
    now: () => now,
    resolveIdentity: () => identity,
    async requestToken({ entitlementsToken }) {
      asked.push(entitlementsToken)
      if (failure) throw failure
      // The number counts all requests so far, failed ones included, and so shows which request a
      // token came from.
      return { accessToken: `${entitlementsToken} ${asked.length}`, expiresIn: 600 }
    },
  })
  // Token or error code, either comes back as a plain string, so that one list can hold both.
  const get = () =>
    tokens.getToken('r').then(
      ({ accessToken }) => accessToken,
      ({ code }) => code,
    )
  const at = (seconds: number) => {
    now = seconds * 1000
    return get()
  }
  // The first token lasts until 600. At 479 it has 121 seconds left and is kept; at 481 only 119,
  // less than the 120 required, so it is renewed and lasts until 1081.
  expect([await at(0), await at(479), await at(481)]).toEqual(['of anna 1', 'of anna 1', 'of anna 2'])
  failure = new TembryCloudError('unavailable', 502, 'away')
  // At 1080 the renewal fails, but the token still has a second to live and is returned; at 1082
  // it has expired.
  expect([await at(1080), await at(1082)]).toEqual(['of anna 2', 'unavailable'])
  failure = null
  // Requests three and four failed, hence the 5. Being unavailable starts no cool-down, so one
  // second later the cloud is asked again.
  expect(await at(1083)).toBe('of anna 5')
  failure = new TembryCloudError('rejected', 403, 'no')
  const before = asked.length
  // The token would have lasted until 1683, yet a refusal drops it at once. At 1629 the 30 seconds
  // of cool-down aren't over, so both calls cost one request.
  expect([await at(1600), await at(1629)]).toEqual(['revoked', 'revoked'])
  expect(asked).toHaveLength(before + 1)
  failure = new TembryCloudError('unavailable', null, 'away')
  // After 31 seconds the cloud is asked again, and no earlier token is left to fall back on.
  expect(await at(1631)).toBe('unavailable')

  failure = null
  // Another employee changes the fingerprint, which clears tokens, renewals and states before
  // anything is looked up.
  identity = { ...anna, employeeId: 'bo', entitlementsToken: 'of bo' }
  expect(await get()).toMatch(/^of bo/)
  identity = null
  expect(await get()).toBe('no_identity')
  identity = anna
  expect(await get()).toMatch(/^of anna/)
})
