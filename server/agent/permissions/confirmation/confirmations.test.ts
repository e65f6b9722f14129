/*
 * Takes gated calls from preview through plan, approval and token to execution, over a real MCP
 * client and server joined in memory. `call` plays the model and `approve` plays the host, which
 * turns a planned input into one that carries a token. `beforeEach` rebuilds the permissions, the
 * record, the context and the connection, so stored plans and executions don't leak between tests.
 * Tests replace `context` or change `record` midway to put a later turn or a changed target
 * between preview and yes. The later suites create plans and tokens directly, without running a
 * tool.
 */
import { createSdkMcpServer } from '@anthropic-ai/claude-agent-sdk'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { toolAnswer } from '../../tools/builtInTool.ts'
import { createTestPermissions } from '../testPermissions.ts'
import type { ConfirmationContext } from './confirmationContext.ts'
import type { ApprovalSource } from './confirmationPlan.ts'
import { createConfirmationTokens } from './confirmationTokens.ts'
import { confirmationScopeOf, matchesTargetGrant } from './targetGrant.ts'

/**
 * Plans and tokens are bound to this full name, while the client calls the tool by its bare name
 * `save_record`.
 */
const TOOL = 'mcp__records__save_record'

type Input = Record<string, unknown>

let given: ReturnType<typeof createTestPermissions>
let context: ConfirmationContext
let client: Client
/** The record that the tool writes, and how often it did. */
let record: { value: string; writes: number }

/** What a call answers, as the model reads it. */
async function call(name: string, input: Input): Promise<Input> {
  const { content } = (await client.callTool({ name, arguments: input })) as { content: { text: string }[] }
  const { text } = content[0]!
  // An answer that isn't a JSON object, such as a plain error text, is wrapped, so that a test
  // fails on its expectation and not on a parse error.
  return text.startsWith('{') ? JSON.parse(text) : { text }
}

/** The host's part between preview and execution. */
const approve = (input: Input, approvedBy: ApprovalSource = 'user', toolName = TOOL) =>
  given.permissions.approveConfirmationPlan({ input, toolName, context, approvedBy, toolUseId: 'toolu_1' })

beforeEach(async () => {
  given = createTestPermissions()
  record = { value: 'old', writes: 0 }
  context = { userId: 7, conversationId: 'c1', runId: 'r1', workspaceId: 'sales', interactive: true }
  const actor = {
    conversationId: 'c1',
    // A getter, because the context is read at each call: a plain member would keep the object
    // from set-up after a test has assigned a new one.
    get confirmationContext() {
      return context
    },
  }
  const { createConfirmationTool, validateProductConfirmationToken } = given.permissions

  const saveRecord = createConfirmationTool({ server: 'records', actor })(
    'save_record',
    'Saves a record',
    {
      value: z.string(),
      rows: z.array(z.object({ id: z.string() })).optional(),
      planId: z.string().optional(),
    },
    async (input) => {
      const summaryLine = `${record.value} → ${input.value}`
      // Writing the value that is already there needs no yes. With `requiresConfirmation: false`
      // the gate hands this answer through and creates no plan.
      if (input.value === record.value) {
        return toolAnswer({ ok: true, stage: 'preview', requiresConfirmation: false, data: { summaryLine } })
      }
      const token = input.confirmationToken
      // The gate has checked the token with `consume: false`; this check uses it up, just before
      // the write. `dryRun` comes first, so a preview run, including the one that the gate repeats
      // before executing, never touches the token.
      if (
        input.dryRun !== false ||
        !validateProductConfirmationToken({ token, toolName: TOOL, input, conversationId: 'c1' })
      ) {
        // The members probe the plan: `planId` has to be echoed, `headers` has to be hidden in the
        // stored summary, and `message` differs at each run. If the preview hash counted
        // `message`, the repeated preview would never match and no approved call could execute.
        const data = { summaryLine, planId: 'p-1', headers: 'secret', message: Math.random() }
        return toolAnswer({ ok: true, executed: false, stage: 'preview', requiresConfirmation: true, data })
      }
      record = { value: input.value, writes: record.writes + 1 }
      return toolAnswer({ ok: true, data: { saved: input.value } })
    },
    { planFacts: (_input, preview) => ({ echo: { planId: preview.planId } }) },
  )
  const sendEmail = createConfirmationTool({ server: 'mail', actor })(
    'send_email',
    'Sends a mail',
    { to: z.string() },
    async (input) => {
      // The server part is `mail`, from the declaration, although the MCP server below that
      // carries both tools is named `records`. With another name the token's binding wouldn't
      // match.
      const toolName = 'mcp__mail__send_email'
      const token = input.confirmationToken
      // No `dryRun` here: the token alone decides between sending and previewing, and a successful
      // check uses it up.
      const isConfirmed = validateProductConfirmationToken({ token, toolName, input, conversationId: 'c1' })
      return isConfirmed
        ? toolAnswer({ ok: true, data: { sent: true } })
        : toolAnswer({ ok: true, executed: false, stage: 'preview', data: { to: input.to } })
    },
  )
  const { instance } = createSdkMcpServer({
    name: 'records',
    version: '1.0.0',
    tools: [saveRecord, sendEmail],
  })
  client = new Client({ name: 'test', version: '1.0.0' })
  const [here, there] = InMemoryTransport.createLinkedPair()
  // Both ends connect together, since the client's `connect` waits for the server's answer to its
  // handshake; awaited on its own first, it would hang.
  await Promise.all([instance.connect(here), client.connect(there)])
})
afterEach(async () => {
  await client.close()
  await given.end()
})

describe('a gated call', () => {
  it('previews, waits for a yes, and executes once', async () => {
    const preview = await call('save_record', { value: 'new' })
    expect(preview).toMatchObject({ executed: false, stage: 'preview', requiresConfirmation: true })
    expect(preview.message).toContain('也还没有确认卡')
    const { confirmationPlanId } = preview
    expect(preview.data).toMatchObject({ summaryLine: 'old → new', confirmationPlanId })

    // Members that the schema doesn't know are lost on the way to the tool and must not part the two calls.
    const input = { value: 'new', dryRun: false, confirmationPlanId, why: 'asked', planId: 'p-1' }
    const approved = approve(input)
    expect(await call('save_record', approved)).toMatchObject({
      ok: true,
      executed: true,
      data: { saved: 'new' },
      execution: { outcome: 'executed', thisTurn: { executed: 1, automatic: 0, failed: 0 } },
    })
    // The token is used up, so this call is a preview again. The record already holds `new`, so
    // the answer is the one with nothing to confirm and has no `executed` member; hence the
    // negated match.
    expect(await call('save_record', approved)).not.toMatchObject({ executed: true })
    expect(() => approve(input)).toThrow(expect.objectContaining({ code: 'PLAN_STALE' }))
    expect(record.writes).toBe(1)
    const [fact] = given.held.executions
    expect(fact).toMatchObject({ outcome: 'executed', approvedBy: 'user' })
    // Together with the real execution this makes four facts. For run `r1` two are executed
    // (`user` and `preset-policy`), one of them automatic, and one failed; the fact of `r2`
    // belongs to another turn and stays out, which leaves three.
    given.held.executions.push(
      { ...fact!, approvedBy: 'preset-policy' },
      { ...fact!, outcome: 'failed' },
      { ...fact!, runId: 'r2' },
    )
    const summary = given.permissions.executionSummary(context)
    expect(summary).toMatchObject({ executed: 2, automatic: 1, failed: 1, facts: { length: 3 } })
  })

  it('writes nothing on a made-up token, and says when a brought plan was of no use', async () => {
    // The token has the right shape but was never issued, so no entry is found for it. `confirmed:
    // true` counts for nothing by itself.
    const forged = { value: 'new', dryRun: false, confirmed: true, confirmationToken: `pc_${'0'.repeat(36)}` }
    expect(await call('save_record', forged)).toMatchObject({ stage: 'preview', executed: false })
    const returned = await call('save_record', { value: 'new', confirmationPreviewReason: 'plan_stale' })
    expect(returned.message).toMatch(/^你带来的 confirmationPlanId 已失效.*没有弹出确认卡/)
    expect(record.writes).toBe(0)
  })

  it('writes nothing when the target changed while the card was open', async () => {
    const { confirmationPlanId } = await call('save_record', { value: 'new' })
    const approved = approve({ value: 'new', dryRun: false, confirmationPlanId })
    // The plan holds the hash of a preview that said `old → new`. The repeated preview says
    // `changed → new`, so the call is refused before the tool runs for real.
    record.value = 'changed'
    const refusal = await call('save_record', approved)
    expect(refusal).toMatchObject({ ok: false, executed: false, error: { code: 'PLAN_STALE' } })
    expect(JSON.stringify(refusal)).toContain('刚才按现在的内容重新预览过一次:changed → new')
    expect(record.writes).toBe(0)
    // The plan was already `executing` when the comparison failed, so the refusal is settled and
    // recorded as a failed execution.
    expect(given.held.executions).toMatchObject([{ outcome: 'failed' }])
  })

  it('leaves no plan where nothing needs a yes', async () => {
    expect(await call('save_record', { value: 'old' })).not.toHaveProperty('confirmationPlanId')
    expect(given.held.plans.size).toBe(0)
  })

  it('without a preview of its own hands out the plan that the next call brings back', async () => {
    const input = { to: 'a@example.com' }
    const first = await call('send_email', input)
    // The tool's own answer doesn't mention `requiresConfirmation`. Only an explicit `false`
    // avoids a plan, so the gate creates one and sets the member to true.
    expect(first).toMatchObject({ executed: false, requiresConfirmation: true })
    const planned = { ...input, confirmationPlanId: first.confirmationPlanId }
    // Bringing the plan's id isn't an approval: without a token the call previews again.
    expect(await call('send_email', planned)).toMatchObject({ executed: false })
    const approved = approve(planned, 'user', 'mcp__mail__send_email')
    expect(await call('send_email', approved)).toMatchObject({ executed: true, data: { sent: true } })
  })
})

describe('a plan', () => {
  const previewed = async () => {
    const { confirmationPlanId } = await call('save_record', { value: 'new' })
    return { value: 'new', dryRun: false, confirmationPlanId }
  }

  it('is kept without secrets', async () => {
    await previewed()
    const [plan] = given.held.plans.values()
    expect(plan).toMatchObject({ userId: '7', family: 'record', summary: { headers: '[已隐藏]' } })
    expect(plan!.targets).toEqual([{ kind: 'record', id: plan!.fingerprint }])
  })

  // Each row changes one thing, in the context or in the input. A `planId` may be left out or be
  // the echoed `p-1`, but `p-2` contradicts the plan.
  it.each([
    ['another user', { userId: 8 }, {}],
    ['another conversation', { conversationId: 'c2' }, {}],
    ['a later turn', { runId: 'r2' }, {}],
    ['another input', {}, { value: 'newer' }],
    ['another plan of the service behind it', {}, { planId: 'p-2' }],
  ])('is of no use to %s', async (_who, otherContext, otherInput) => {
    const input = await previewed()
    context = { ...context, ...otherContext }
    const planned = { input: { ...input, ...otherInput }, toolName: TOOL, context }
    expect(given.permissions.findConfirmationPlan(planned)).toBeNull()
    expect(() => approve(planned.input)).toThrow('预览已失效')
  })

  it('lives as long as the card that was shown for it', async () => {
    // Only `Date` is faked; the real timers keep running for the client and its transport.
    vi.useFakeTimers({ toFake: ['Date'] })
    try {
      const input = await previewed()
      vi.setSystemTime(Date.now() + 25 * 60_000)
      const planned = { input, toolName: TOOL, context }
      // After 25 minutes the plan can no longer be found for a new card, yet the approval below
      // still succeeds, as for a card that was already open.
      expect(given.permissions.findConfirmationPlan(planned)).toBeNull()
      expect(await call('save_record', approve(input))).toMatchObject({ executed: true })
    } finally {
      vi.useRealTimers()
    }
  })

  it('is approved by a person who is there', async () => {
    const input = await previewed()
    expect(() => approve(input, 'preset-policy')).toThrow('此操作必须人工批准')
    expect(() => approve(input, 'organization-policy')).toThrow('组织策略不能批准此操作')
    // The cast gets past the type, to reach the check at run time.
    expect(() => approve(input, 'cron' as never)).toThrow('未知批准来源')
    context = { ...context, interactive: false }
    expect(() => approve(input)).toThrow('当前会话不能批准资产变更')
    // `interactive` is still false here, so the different error shows that a missing run is
    // noticed before a missing person.
    context = { ...context, runId: '' }
    expect(() => approve(input)).toThrow(expect.objectContaining({ code: 'CONFIRMATION_CONTEXT_REQUIRED' }))
  })
})

describe('a plan for a tool that answers elsewhere', () => {
  // `more` is spread last, so that a test can replace the empty preview.
  const plan = (server: string, name: string, input: Input, more: object) =>
    given.permissions.createConfirmationPlan({
      metadata: given.metadata(server, name),
      input,
      context,
      preview: {},
      ...more,
    })

  it('activates a connector that the organisation prescribes without asking anybody', () => {
    const toolName = 'mcp__connector-activation__activate_connector'
    const { confirmationPlanId } = plan(
      'connector-activation',
      'activate_connector',
      { key: 'prescribed' },
      {
        preview: { policy: 'required' },
      },
    )
    const input = { key: 'prescribed', dryRun: false, confirmationPlanId }
    const confirmation = { plan: given.permissions.findConfirmationPlan({ input, toolName, context }) }
    const decision = given.permissions.classifyToolUse({
      toolName,
      input,
      approvalPreset: 'ask',
      confirmation,
    })
    expect(decision).toMatchObject({ decision: 'allow', approvedBy: 'organization-policy' })
    // Nobody is there to ask, which would refuse a `user` approval; the organisation's policy
    // still approves.
    context = { ...context, interactive: false }
    expect(approve(input, decision.approvedBy, toolName)).toMatchObject({
      confirmed: true,
      key: 'prescribed',
    })
  })

  it('lets a yes for the session cover the same fields of the same draft only', () => {
    context = { ...context, actorType: 'mivo', scopeType: 'system' }
    const draft = (input: Input) =>
      plan('skill-admin', 'update_skill', input, { draftState: { revisionId: 'v1' } })
    const first = draft({ name: 'pdf', description: 'a', tags: [] })
    expect(first).toMatchObject({
      resourceVersions: { pdf: 'v1' },
      targets: [{ id: 'pdf' }],
      requiredApprover: 'preset',
    })
    const grant = { confirmationScope: confirmationScopeOf(first) }
    const covers = (input: Input) => matchesTargetGrant(grant, draft(input), context)
    // The scope compares which fields change, not their values: `b` instead of `a` is covered, and
    // so is leaving out the empty `tags`. A new field or another skill is not.
    expect(covers({ name: 'pdf', description: 'b' })).toBe(true)
    expect(covers({ name: 'pdf', instructions: 'b' })).toBe(false)
    expect(covers({ name: 'docx', description: 'b' })).toBe(false)
    expect(matchesTargetGrant({}, first, context)).toBe(false)
  })

  it('sends a call without a usable plan back to its preview instead of showing a card', () => {
    // `{ plan: null }` means that a plan was looked for and not found: the call is let through,
    // since without a token it can only preview. Without `confirmation` the answer is to ask.
    const judge = (confirmation?: { plan: null }) =>
      given.permissions.classifyToolUse({
        toolName: TOOL,
        input: { dryRun: false },
        ...(confirmation && { confirmation }),
      })
    expect(judge({ plan: null })).toMatchObject({ decision: 'allow', needsConfirmationPreview: true })
    expect(judge()).toMatchObject({ decision: 'ask', confirmationIdRequired: true })
  })
})

it('gives tokens for one call, one conversation, one use and ten minutes', () => {
  let now = 0
  const tokens = createConfirmationTokens(() => now)
  const call = {
    toolName: TOOL,
    input: { value: 'a', nested: { confirmationToken: 'x' } },
    conversationId: 'c1',
  }
  const token = tokens.createProductConfirmationToken(call)
  const fits = (other: object = {}) => tokens.validateProductConfirmationToken({ ...call, token, ...other })
  expect(token).toMatch(/^pc_[0-9a-f]{36}$/)
  expect(fits({ toolName: 'mcp__records__import_records' })).toBe(false)
  expect(fits({ conversationId: 'c2' })).toBe(false)
  // `dryRun` is part of what the token is bound to, so adding it makes another call. These three
  // misfits leave the token usable.
  expect(fits({ input: { ...call.input, dryRun: false } })).toBe(false)
  // Control members don't count, even nested ones: dropping the inner `confirmationToken` and
  // adding `confirmed` gives the same binding.
  expect(fits({ consume: false, input: { value: 'a', nested: {}, confirmed: true } })).toBe(true)
  // The elements are evaluated in order: the first check uses the token up, the second finds none.
  expect([fits(), fits()]).toEqual([true, false])

  const late = tokens.createProductConfirmationToken(call)
  // Issued at 0, the token expires at 600,000, and that very millisecond already counts as
  // expired.
  now += 600_000
  expect(fits({ token: late })).toBe(false)
})
