/*
 * Tests how a notice finds its way to somebody: when the night is, whether they are at their desk,
 * and what the phone, stream and mail channels do with a delivery. Each test builds the real
 * module around small fakes that record what they are handed, and compares those records with the
 * result that comes back. The phone body and the envelope are shared by the wake, stream and mail
 * tests, so a change to either moves expected values in several of them. Clocks are plain
 * variables that a test moves by hand, so nothing waits for real time.
 */
import { expect, test } from 'vitest'
import { createEnvironment } from '../../../base/environment.ts'
import { clampDeclaration, type OwnersBody, UNREGISTERED_BODIES } from '../bodies/kinds.ts'
import { createBodyStreams } from './bodyStreams.ts'
import type { NoticeProjection } from './channel.ts'
import { createDirectChannel } from './directChannel.ts'
import { createMailChannel, type MailChannelNeeds } from './mailChannel.ts'
import { composeMail } from './noticeMail.ts'
import { createPresence } from './presence.ts'
import { createQuietHours } from './quietHours.ts'
import { createWakeRelay } from './wakeRelay.ts'

const { log } = createEnvironment({}, { logSink: () => {} })
const MINUTE = 60_000

/**
 * Without a time zone the module's own default counts; the expected instants below fit UTC+8. An
 * instant goes in, and the window it falls into comes back as active and endsAt.
 */
const quietAt = (at: string, COMPANION_QUIET_HOURS = '', timeZone?: string) =>
  createQuietHours({ variables: { COMPANION_QUIET_HOURS } }, timeZone).quietWindow(Date.parse(at))

// At UTC+8, 14:00Z is 22:00 and 00:00Z is 08:00. The rows sit right at both edges: the start
// already belongs to the night, the end no longer does.
test.each([
  ['2026-11-11T13:59:59Z', null],
  ['2026-11-11T14:00:00Z', '2026-11-12T00:00:00.000Z'],
  ['2026-11-11T23:59:30Z', '2026-11-12T00:00:00.000Z'],
  ['2026-11-12T00:00:00Z', null],
])('at %s the night ends at %s', (at, endsAt) => {
  expect(quietAt(at)).toEqual({ active: endsAt !== null, endsAt })
})

test('quiet hours follow the clocks, also in the night in which they change', () => {
  // 22:00Z is 23:00 in Berlin, still winter time. The clocks go forward before morning, so 08:00
  // there is 06:00Z; reckoned with the offset of the evening it would wrongly be 07:00Z.
  expect(quietAt('2026-03-28T22:00:00Z', '', 'Europe/Berlin').endsAt).toBe('2026-03-29T06:00:00.000Z')
  // 05:00Z is 13:00 at UTC+8, inside the window, which closes at 14:00, that is 06:00Z.
  expect(quietAt('2026-11-11T05:00:00Z', '12:00-14:00').endsAt).toBe('2026-11-11T06:00:00.000Z')
  // Asked at exactly 08:00 local time: a window that ends where it starts is empty, not a whole
  // day.
  expect(quietAt('2026-11-11T00:00:00Z', '08:00-08:00').active).toBe(false)
})

test('where somebody is follows from their pages, and from nothing else', () => {
  // The presence module reads this through a closure, so raising it is all it takes to let time
  // pass.
  let now = Date.parse('2026-11-11T02:00:00Z')
  const moves: string[] = []
  const presence = createPresence({
    now: () => now,
    onTransition: (_, from, to) => moves.push(`${from} ${to}`),
    onGraceElapsed: () => moves.push('grace'),
  })
  const state = () => presence.presenceOf('1').state
  expect(state()).toBe('unsure')
  const page = { connectionId: 'a', connections: 1 }
  presence.reportWorkbench('1', { ...page, event: 'open' })
  // A page whose clock is an hour ahead keeps nobody here for an hour.
  presence.reportWorkbench('1', { ...page, visible: true, lastInputAt: now + 60 * MINUTE })
  expect(state()).toBe('present')
  // A second page that is hidden must not outvote the visible one.
  presence.reportWorkbench('1', { connectionId: 'b', connections: 2, visible: false, lastInputAt: now })
  expect(state()).toBe('present')
  // Nine minutes pass in two steps. Had the input stamped an hour ahead been believed, the state
  // would still be present at the end. Three ticks run in all, yet the expected moves hold a
  // single grace, so the tick that follows it must not repeat it.
  now += 6 * MINUTE
  presence.tick()
  now += 3 * MINUTE
  presence.tick()
  presence.tick()
  expect(state()).toBe('unsure')
  // While a page is still connected, even a weak sign from another body is enough to turn unsure
  // into present.
  presence.reportBody('1', 'robot', { identity: 'weak', state: 'occupied' })
  expect(state()).toBe('present')
  presence.reportBody('1', 'robot', { identity: 'weak', state: 'vacant' })
  // Page a never sends a close of its own; the count of 0 connections is what tells that no page
  // is left.
  presence.reportWorkbench('1', { connectionId: 'b', connections: 0, event: 'close' })
  // One minute after the last page closed the state is still unsure, so that a reload doesn't
  // count as leaving; after three it is away.
  now += MINUTE
  expect(state()).toBe('unsure')
  now += 2 * MINUTE
  // The same weak report that made somebody present above changes nothing now, because no page is
  // connected.
  presence.reportBody('1', 'robot', { identity: 'weak', state: 'occupied' })
  expect(state()).toBe('away')
  expect(moves).toEqual([
    ...['unsure present', 'present unsure', 'grace'],
    ...['unsure present', 'present unsure', 'unsure away'],
  ])
})

/**
 * An Apple phone that can be woken. The declaration is taken from an unregistered body and clamped
 * like a real one; clamping may yield null, hence the assertion.
 */
const phone: OwnersBody = {
  bodyId: 'bdy_1',
  ownerUserId: '1',
  kind: 'ios',
  wakePlatform: 'apns',
  lastSeenAt: null,
  effective: clampDeclaration({ ...UNREGISTERED_BODIES[0]!.effective, kind: 'ios', wake: 'envelope_fetch' })!,
  registered: true,
  channelId: null,
  reachable: false,
}
/**
 * The badge lies above the relay's cap of 999 on purpose, and the body id is the phone's, which is
 * what the relay reports when an address is gone.
 */
const envelope = {
  deliveryId: 'dlv_abcdefghijkl',
  bodyId: 'bdy_1',
  itemId: 'work:1',
  revision: 1,
  attention: 'needed' as const,
  badge: 5000,
  collapseKey: 'work:1',
}

/**
 * A relay on a cloud that is available and replies with whatever answer() returns or throws. It is
 * called inside async methods, so a throw reaches the relay as a rejected promise. A request is
 * recorded before the answer, so failed sends are kept too.
 */
function openRelay(answer: () => unknown) {
  const requests: object[] = []
  const gone: string[] = []
  const cloud = {
    available: async () => true,
    putAddress: async () => answer(),
    deleteAddress: async () => answer(),
    async send(request: object) {
      requests.push(request)
      return answer()
    },
  }
  const onAddressGone = (bodyId: string) => void gone.push(bodyId)
  return { relay: createWakeRelay(log, { cloud, onAddressGone, now: Date.now }), requests, gone }
}

test('the cloud learns which phone to wake, and nothing of why', async () => {
  const { relay, requests } = openRelay(() => ({ accepted: true, ref: 'w-1' }))
  // Kept in a variable, because TypeScript would refuse the extra key in a literal passed
  // directly. The relay copies just the envelope's keys, so the title must be missing from the
  // request.
  const withTitle = { ...envelope, title: '周报' }
  expect(await relay.send(withTitle)).toEqual({ ok: true, ref: 'wake:w-1' })
  // 5000 is cut to 999, and a needed notice lives 6 * 3600 = 21600 seconds.
  expect(requests).toEqual([{ ...envelope, badge: 999, ttlSec: 21_600 }])
  expect(await relay.send({ ...envelope, deliveryId: 'no' })).toMatchObject({
    reason: 'envelope_off_contract',
  })
  // The short delivery id fails the schema before the cloud is called, so no second request
  // exists.
  expect(requests).toHaveLength(1)
})

/**
 * Returns a function, so that the error is thrown when the cloud is asked and not while the table
 * is being built.
 */
const failing = (failure: object) => () => {
  throw Object.assign(new Error('refused'), failure)
}
// The first two rows are answers, the others thrown errors. An answer decides for itself whether
// to retry; for an error the status does: 401 is a matter of credentials, 400 of the request, and
// a status that isn't a number means the cloud wasn't reached, the one error here worth another
// try.
test.each([
  ['no address any more', () => ({ accepted: false, reason: 'no_address' }), 'no_address', false, ['bdy_1']],
  ['a busy platform', () => ({ accepted: false, reason: 'busy', retryable: true }), 'busy', true, []],
  ['wrong credentials', failing({ status: 401 }), 'relay_unauthorized', false, []],
  ['a wrong request', failing({ status: 400 }), 'relay_rejected', false, []],
  ['no cloud', failing({ status: null }), 'relay_unreachable', true, []],
])('a wake that fails for %s', async (_, answer, reason, retryable, addressesGone) => {
  const { relay, gone } = openRelay(answer)
  expect(await relay.send(envelope)).toEqual({ ok: false, retryable, reason })
  expect(gone).toEqual(addressesGone)
})

test('an app that went to the background is woken, although its connection still takes everything', async () => {
  let now = 1000
  const heard: string[] = []
  const streams = createBodyStreams(log, () => now)
  // The time of the report matters as much as its state: it counts only if it is newer than the
  // connection.
  let report = { state: 'background', at: 500 }
  let wakes = 0
  const channel = createDirectChannel({
    streams,
    wake: {
      canWake: ({ wakePlatform }) => wakePlatform !== null,
      send: async () => ({ ok: true, ref: `wake:${++wakes}` }),
    },
    bodyPresenceOf: () => report,
  })
  const deliver = (body = phone) =>
    channel.deliver({ purpose: 'primary', body, seq: 4, hasOwnMail: false, projection: {}, envelope })
  const listen = (name: string) =>
    streams.attach({
      bodyId: 'bdy_1',
      ownerUserId: '1',
      effective: phone.effective,
      send: (event, data) => void heard.push(`${name} ${event} ${JSON.stringify(data)}`),
      end: () => void heard.push(`${name} ends`),
    })
  expect(await deliver()).toEqual({ ok: true, ref: 'wake:1' })
  const first = listen('first')
  // The app was in the background at 500 but connected at 1000, so the older report is outdated
  // and the stream is used.
  expect(await deliver()).toEqual({ ok: true, ref: `stream:${envelope.deliveryId}` })
  now = 2000
  report = { state: 'background', at: 2000 }
  expect(await deliver()).toEqual({ ok: true, ref: 'wake:2' })
  // Still in the background, but this body can't be woken, so the open stream is the best that is
  // left.
  expect(await deliver({ ...phone, wakePlatform: null })).toMatchObject({ ok: true })

  // The new connection comes before the old one lets go, as when an app reconnects. The late
  // detach must take away only the first, not the second.
  listen('second')
  first.detach()
  expect(streams.isStreaming('bdy_1')).toBe(true)
  expect(streams.close('bdy_1')).toBe(true)
  expect(await deliver({ ...phone, wakePlatform: null })).toMatchObject({ reason: 'not_streaming' })
  // Both deliveries over the stream carry only the sequence number, never the projection, and each
  // connection is ended exactly once.
  expect(heard).toEqual(['first changed {"seq":4}', 'first changed {"seq":4}', 'first ends', 'second ends'])
})

test('a notice by mail says what there is to do until when, and links only to a known address', () => {
  const waiting = {
    title: '合同\n要不要签',
    phase: 'waiting',
    waitingFor: 'decision',
    gist: '对方改了付款期。',
    decideBy: { at: '2026-11-14T08:30:00Z', ifNot: '到时候先不签。' },
  } as const
  const { subject, body } = composeMail(waiting)
  // The line break in the title becomes a space, since a subject is one line. In the body, 08:30Z
  // is written as 16:30, the time at UTC+8.
  expect(subject).toBe('【等你点头】合同 要不要签')
  expect(body).toContain('\n\n请在 11月14日 16:30 前处理。到时候先不签。\n\n打开工作台查看详情。')
  // Apart from the last line a reminder has the same body; the address loses its trailing slash.
  expect(composeMail(waiting, { purpose: 'reminder', baseUrl: 'https://desk/' })).toEqual({
    subject: '【提醒】合同 要不要签',
    body: body.replace('打开工作台查看详情。', '回电脑看：https://desk'),
  })
})

/**
 * Taken from the channel's own needs, so that the answers below must stay among those a mailbox
 * can give.
 */
type Sent = Awaited<ReturnType<MailChannelNeeds['mail']['sendMessage']>>

/** The mailbox of the member with the id 1, who has the installation until somebody else comes. */
function openMailbox(answer: Sent = { ok: true, outboxId: '7' }) {
  const mails: Parameters<MailChannelNeeds['mail']['sendMessage']>[0][] = []
  let ownerId = 1
  const needs: MailChannelNeeds = {
    identity: { isOwner: ({ id }) => id === ownerId },
    mail: {
      isMailSendAvailableSync: () => true,
      resolveMailBinding: async () => ({
        bindingId: 'm',
        kind: 'personal',
        address: 'anna@example.com',
        displayName: 'Anna',
        status: 'connected',
        errorCode: null,
        hasSecret: true,
        templateKey: null,
        templateVersion: null,
      }),
      async sendMessage(mail) {
        mails.push(mail)
        return answer
      },
    },
  }
  const invitation = { eligible: () => true, markShown: () => {} }
  const channel = createMailChannel({ log, variables: {} }, needs, invitation)
  const body: OwnersBody = { ...phone, ...UNREGISTERED_BODIES[1]! }
  return {
    channel,
    body,
    mails,
    changeHands() {
      ownerId = 2
    },
    deliver: (projection: NoticeProjection = { phase: 'closed', outcome: 'done' }, hasOwnMail = false) =>
      channel.deliver({ purpose: 'primary', body, seq: 1, hasOwnMail, projection, envelope }),
  }
}

test('whoever has the installation next reads nothing of who had it before', async () => {
  const { channel, body, mails, deliver, changeHands } = openMailbox()
  expect(channel.reachable(body)).toBe(true)
  expect(await deliver()).toEqual({ ok: true, ref: '7' })
  expect(mails).toMatchObject([{ to: ['anna@example.com'], body: expect.stringContaining('手机上就能看到') }])
  const failed = { kind: 'routine', outcome: 'failed' } as const
  // With hasOwnMail set the delivery succeeds without sending anything, as the count below shows:
  // another mail already tells of it.
  expect(await deliver(failed, true)).toMatchObject({ ok: true })
  expect(mails).toHaveLength(1)
  // Of one that was missed nobody else tells.
  expect(await deliver(failed)).toMatchObject({ ok: true })
  expect(mails).toHaveLength(2)
  changeHands()
  expect(channel.reachable(body)).toBe(false)
  // Not retryable: trying again can't give the installation back to its former owner.
  expect(await deliver()).toEqual({ ok: false, retryable: false, reason: 'not_bound' })
  expect(mails).toHaveLength(2)
})

// Of these only the timeout is retryable. Held and blocked mails put their cause after a colon, so
// the reason tells them apart from failures, which pass on the error code alone.
test.each<[Sent, string, boolean]>([
  [{ ok: false, failed: true, errorCode: 'timeout', outboxId: '7' }, 'timeout', true],
  [{ ok: false, failed: true, errorCode: 'auth_failed', outboxId: '7' }, 'auth_failed', false],
  // It may have arrived.
  [{ ok: false, failed: true, errorCode: 'outcome_unknown', outboxId: '7' }, 'outcome_unknown', false],
  [{ ok: false, held: true, holdReason: 'paused', outboxId: '7' }, 'held:paused', false],
  [{ ok: false, blocked: true, hard: ['recipient_blocked'] }, 'blocked:recipient_blocked', false],
])('a mail that answers %j is tried again only where that can help', async (answer, reason, retryable) => {
  expect(await openMailbox(answer).deliver()).toEqual({ ok: false, retryable, reason })
})
