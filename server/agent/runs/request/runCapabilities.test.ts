/*
 * Checks how runs that the host starts get their rights, lose them and are told apart from a
 * client's runs. Most tests follow one path: register a run under an id, grant it to a request
 * with that id, ask for it through the request and revoke it. The rights hang on symbol members of
 * the request, so copies made by spreading keep them and copies made through JSON don't.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { TakeoverRun } from './runCapabilities.ts'
import { sanitizeClientTriggerType } from './runChannel.ts'
import { createTestRuns } from './testRuns.ts'

/**
 * Made anew for each test, since the tests register their runs under the same id, "r1".
 */
let given: ReturnType<typeof createTestRuns>
beforeEach(() => {
  given = createTestRuns()
})
afterEach(() => given.end())

/**
 * A function and not a constant, because revoking writes into the very record that was registered.
 */
const takeover = (): TakeoverRun => ({
  takeoverId: 't1',
  kind: 'do',
  trigger: 'room',
  scope: { conversationId: 'c1', workspaceId: 'sales', userId: '1' },
  inboundMessageId: 'm1',
  inboundText: 'please',
  inboundFileRefs: [],
  localEpoch: 'epoch-1',
})
/**
 * Can be shared, as registering a work run copies it and marks only the copy as revoked.
 */
const work = {
  workId: 'w1',
  workspaceId: 'sales',
  projectName: 'sales',
  contractHash: 'h',
  ownerUserId: 1,
  localEpoch: 'epoch-1',
}
const request = { clientRequestId: 'r1' }
/**
 * Stands for a request that came from outside: JSON.stringify leaves out symbol keys.
 */
const throughJson = <T>(value: T): T => JSON.parse(JSON.stringify(value))
/**
 * A denial carries its code inside a JSON text; null, for an allowed call, stays null.
 */
const codeIn = (denial: { message: string } | null) => denial && JSON.parse(denial.message).code

describe('the rights of a run', () => {
  it('belong to the request that they were granted to, until they are revoked', () => {
    const { runs } = given
    const duty = { localEpoch: 'epoch-1' }
    expect(() => runs.grantProactiveRequest(request, duty)).toThrow('UNREGISTERED_PROACTIVE_RUN')
    const revokeDuty = runs.registerProactiveRun('r1', duty)
    // A copy with equal fields is refused, because the registered record is compared by identity.
    expect(() => runs.grantProactiveRequest(request, { ...duty })).toThrow('UNREGISTERED_PROACTIVE_RUN')
    const dutyRequest = { ...runs.grantProactiveRequest(request, duty) }
    expect(runs.getProactiveRun(dutyRequest)).toBe(duty)
    // The symbol is still there, but nothing is registered under "r2".
    expect(runs.getProactiveRun({ ...dutyRequest, clientRequestId: 'r2' })).toBeNull()

    expect(() => runs.registerWorkRun('r1', { ...work, workId: '' })).toThrow('INVALID_WORK_RUN_CAPABILITY')
    const revokeWork = runs.registerWorkRun('r1', work)
    expect(() => runs.grantWorkRunRequest({ clientRequestId: 'r2' }, 'r1')).toThrow('UNREGISTERED_WORK_RUN')
    const workRequest = runs.grantWorkRunRequest(request, 'r1')
    expect(runs.getWorkRunCapability(workRequest)).toMatchObject({ workId: 'w1', runId: 'r1' })

    // Both runs are still registered at this point, so only the lost symbols can explain the null.
    expect(runs.getProactiveRun(throughJson(dutyRequest))).toBeNull()
    expect(runs.getWorkRunCapability(throughJson(workRequest))).toBeNull()
    revokeDuty()
    revokeWork()
    expect(runs.getProactiveRun(dutyRequest)).toBeNull()
    expect(runs.getWorkRunCapability(workRequest)).toBeNull()
  })

  it('survive the end of an earlier run under the same id', () => {
    const { runs } = given
    const endFirst = runs.registerProactiveRun('r1', { localEpoch: 'epoch-1' })
    const second = { localEpoch: 'epoch-1' }
    runs.registerProactiveRun('r1', second)
    // The first run's revoke finds the second record under "r1" and leaves it there.
    endFirst()
    expect(runs.getProactiveRun(runs.grantProactiveRequest(request, second))).toBe(second)
  })
})

describe('a room takeover', () => {
  it('looks, uses its own tools and nothing else', () => {
    const { runs, held } = given
    const run = takeover()
    const denied = (tool: string) => codeIn(runs.takeoverToolDenial(run, tool))
    // The second tool passes by its server's prefix, the others because the list names them.
    for (const tool of ['Read', 'mcp__mivo-takeover__claim_session_work', 'mcp__mivo-work__supply_work']) {
      expect(denied(tool)).toBeNull()
    }
    // Sharing a server with supply_work doesn't help delegate_work, as that server's tools are
    // listed one by one.
    for (const tool of ['Bash', 'Write', 'Task', 'mcp__mivo-work__delegate_work']) {
      expect(denied(tool)).toBe('TAKEOVER_TOOL_NOT_ALLOWED')
    }
    // The epoch is checked before the tool's name, so even an allowed tool is denied now.
    held.epoch = 'epoch-2'
    expect(denied('Read')).toBe('STALE_LOCAL_EPOCH')
  })

  it('stays one after it was revoked, and may do nothing more', () => {
    const { runs } = given
    const revoke = runs.registerTakeoverRun('r1', takeover())
    const granted = runs.grantTakeoverRequest(request, 'r1')
    revoke()
    // Read from the request's symbol without a look at the registered runs, which is why it
    // outlives the revoke.
    const run = runs.getTakeoverRun(granted)!
    expect(runs.isTakeoverRunActive(run)).toBe(false)
    expect(codeIn(runs.takeoverToolDenial(run, 'Read'))).toBe('TAKEOVER_STOPPED')
    expect(runs.getTakeoverRun(throughJson(granted))).toBeNull()
    expect(() => runs.grantTakeoverRequest(request, 'r1')).toThrow('UNREGISTERED_TAKEOVER_RUN')
  })
})

describe('the channel of a run', () => {
  it('comes from its rights before anything that a request says', () => {
    const { runs } = given
    const channelOf = (payload: object) => runs.resolveRunChannel(runs.normalizeRunRequest(payload))
    const duty = { localEpoch: 'epoch-1' }
    // Both kinds can hold "r1" at once, since each has its own map.
    runs.registerProactiveRun('r1', duty)
    runs.registerTakeoverRun('r1', takeover())
    expect(channelOf(runs.grantProactiveRequest({ ...request, channel: 'interactive' }, duty))).toBe(
      'proactive',
    )
    expect(channelOf(runs.grantTakeoverRequest({ ...request, channel: 'delegated' }, 'r1'))).toBe('takeover')
    // Although a duty is registered under "r1", this request was never granted it, and the trigger
    // type alone counts for nothing.
    expect(channelOf({ ...request, triggerType: 'proactive' })).toBe('interactive')
    // A channel that is already set comes before the untrusted mark, which in turn comes before
    // the trigger type.
    expect(channelOf({ channel: 'takeover', untrustedChannel: true })).toBe('takeover')
    expect(channelOf({ untrustedChannel: true, triggerType: 'routine' })).toBe('email')
    expect(channelOf({ triggerType: 'delegated' })).toBe('delegated')
  })

  it('can be no client’s choice', () => {
    const asked = ['takeover', 'proactive', 'routine', 'delegated', 'interactive', 'other', undefined]
    // Four of the names are the host's and get replaced; the fifth was "interactive" already.
    const interactive = Array(5).fill('interactive')
    expect(asked.map(sanitizeClientTriggerType)).toEqual([...interactive, 'other', undefined])
  })
})
