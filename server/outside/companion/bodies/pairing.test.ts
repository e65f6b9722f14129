/*
 * Runs pairing, registry and tokens against one test store and a clock moved by hand, so that
 * expiry, grace and revocation need no waiting. A door joins the three, and its `pair` goes
 * through the hand-off and leaves the redeeming to the test. The clock and the cloud's answer
 * about the owner are shared variables, set anew before each test and read at call time.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { PHONE } from '../../../../contracts/body/testPhone.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createCompanionStore } from '../store/index.ts'
import { createPairing } from './pairing.ts'
import { createBodyRegistry } from './registry.ts'
import { createBodyTokens } from './tokens.ts'

const DAY_MS = 24 * 3_600_000
/**
 * 43 characters is the shortest verifier that `issue` accepts.
 */
const VERIFIER = 'v'.repeat(43)

let env: TestEnvironment
let nowMs: number
/** Whom the cloud knows as the owner; a function that throws is a database that doesn't answer. */
let subOf: () => string | null | undefined

beforeEach(() => {
  env = createTestEnvironment()
  nowMs = Date.parse('2026-11-12T04:00:00Z')
  subOf = () => 'm-1'
})
afterEach(() => env.end())

function createDoor() {
  const now = () => nowMs
  const store = createCompanionStore(env)
  const registry = createBodyRegistry(store, now)
  // Wrapped in a function because tests replace `subOf` after the door exists; passing the
  // variable itself would freeze the first answer.
  const common = { store, registry, log: env.log, now, subOf: () => subOf() }
  const revoked: string[] = []
  const tokens = createBodyTokens({
    ...common,
    jwtSecret: 'a secret',
    onRevoked: ({ bodyId }) => revoked.push(bodyId),
  })
  const pairing = createPairing({
    ...common,
    tokens,
    exchangeHandoff: async () => ({ sub: 'm-1' }),
    ownerBySub: () => ({ userId: 1 }),
    onPaired() {},
  })
  async function pair(declaration: object = PHONE) {
    const challenge = createHash('sha256').update(VERIFIER).digest('base64url')
    const handoff = { code: 'c', challenge, redirect: 'oza://paired', origin: 'http://here' }
    const answer = await pairing.completeHandoff(handoff)
    const grant = 'location' in answer ? new URL(answer.location).searchParams.get('grant')! : ''
    // Redeeming is a separate synchronous call, so time can pass before it and `toThrow` can catch
    // its refusal.
    return { redeem: () => pairing.issue({ grant, verifier: VERIFIER, declaration, label: null }) }
  }
  return { registry, tokens, revoked, pair }
}

test('who never got the answer to a refresh gets one that works, and their notices, too', async () => {
  const { tokens, pair } = createDoor()
  const first = (await pair()).redeem()
  // The next refresh brings another token for notices.
  nowMs += 61 * DAY_MS
  // At 61 days the wake-read token has 29 of its 90 days left, less than the 30 that call for
  // renewal.
  const lost = tokens.refresh(first.refreshToken)
  // 59 s is inside the 60 s grace of a rotated token. The wake-read token of the lost answer is no
  // older than that rotation, so it counts as possibly lost and another is issued beside it.
  nowMs += 59_000
  const second = tokens.refresh(first.refreshToken)
  nowMs += 61_000
  expect(tokens.verifyWakeRead(second.wakeReadToken!).bodyId).toBe(first.bodyId)
  expect(() => tokens.refresh(first.refreshToken)).toThrow(expect.objectContaining({ code: 'body_revoked' }))
  // Rotates every active refresh token of the body, the lost one included, whose own 60 s of grace
  // start here.
  const third = tokens.refresh(second.refreshToken)
  expect(third.wakeReadToken).toBeUndefined()
  // What got lost ends with the use of what arrived.
  nowMs += 61_000
  expect(() => tokens.refresh(lost.refreshToken)).toThrow(expect.objectContaining({ code: 'body_revoked' }))
  expect(tokens.refresh(third.refreshToken)).toMatchObject({ accessExpiresIn: 900 })
})

test('only a definite answer takes a body its place', async () => {
  const { tokens, registry, revoked, pair } = createDoor()
  const { refreshToken, bodyId, accessToken } = (await pair()).redeem()
  // Set after redeeming, because `issue` asks `subOf` as well.
  subOf = () => {
    throw new Error('The database is locked')
  }
  expect(() => tokens.refresh(refreshToken)).toThrow('locked')
  expect(registry.get(bodyId)?.state).toBe('active')
  subOf = () => 'm-2'
  expect(() => tokens.refresh(refreshToken)).toThrow(expect.objectContaining({ code: 'body_revoked' }))
  expect(revoked).toEqual([bodyId])
  // The token's signature and time still hold; it fails because `verifyAccess` looks up the state
  // of the body.
  expect(() => tokens.verifyAccess(accessToken)).toThrow(expect.objectContaining({ code: 'body_revoked' }))
})

test.each([
  ['a workbench', { kind: 'workbench', homeBase: true }, 'capability_denied'],
  ['an account of a messenger', { kind: 'wecom' }, 'capability_denied'],
  ['a kind that nobody knows', { kind: 'toaster' }, 'capability_denied'],
  ['an old protocol', { protocol: 0 }, 'protocol_unsupported'],
])('%s is not paired', async (_, change, code) => {
  const { pair } = createDoor()
  const { redeem } = await pair({ ...PHONE, ...change })
  expect(redeem).toThrow(expect.objectContaining({ code }))
})

test('grants and access tokens end with their time', async () => {
  const { tokens, pair } = createDoor()
  const { accessToken } = (await pair()).redeem()
  const { redeem } = await pair()
  // Exactly the lifetime of a grant: one that expires at this very instant is already refused,
  // while the 15-minute access token has five minutes left.
  nowMs += 10 * 60_000
  expect(redeem).toThrow(expect.objectContaining({ code: 'token_expired' }))
  expect(tokens.verifyAccess(accessToken).expiresAt - nowMs).toBe(5 * 60_000)
  nowMs += 5 * 60_000
  expect(() => tokens.verifyAccess(accessToken)).toThrow(expect.objectContaining({ code: 'token_expired' }))
})
