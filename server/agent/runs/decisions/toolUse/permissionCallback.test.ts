/*
 * Drives the permission callback through whole turns, as the engine would, and checks its answers,
 * the cards shown, the messages to the page and the audit. Calls that need a person stay pending,
 * so the tests start them without awaiting, wait for the cards, answer those and only then await
 * the result. A fresh set of decisions is made before each test and ended after it; only the
 * counter for call ids runs on.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { PermissionUpdate } from '../../../live/agentSdk.ts'
import { permissionAuditPath } from '../../../permissions/audit/permissionAudit.ts'
import { getSystemToolMetadata } from '../../../tools/registry/systemToolRegistry.ts'
import type { RunPayload } from '../../request/runRequest.ts'
import { createTestDecisions } from '../testDecisions.ts'

let it: ReturnType<typeof createTestDecisions>
beforeEach(() => {
  it = createTestDecisions()
})
afterEach(() => it.end())

type Turn = ReturnType<typeof it.startTurn>

let calls = 0
/** A call as the engine brings it to the host. */
function use(turn: Turn, toolName: string, input: object, more: { signal?: AbortSignal } = {}) {
  // Gives every call an id of its own, since cards are answered by that id.
  const toolUseID = `toolu_${++calls}`
  // `more` is spread last, so a test's own signal replaces the one that never aborts.
  const options = { signal: new AbortController().signal, requestId: toolUseID, toolUseID, ...more }
  return turn.canUseTool(toolName, { ...input }, options)
}

const push = { command: 'git push' }
/**
 * Reads one JSON entry per line. It throws if the file isn't there yet, so call it only after
 * something was audited.
 */
const audited = () =>
  readFileSync(permissionAuditPath(it.env), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))

// Each row names a reason for refusal, then the payload of the run, the tool, its input and a
// piece of the message that the model must get to read.
test.each<[string, RunPayload, string, object, string]>([
  [
    'a protected place, whatever the preset',
    { approvalPreset: 'full_access' },
    'Read',
    { file_path: '/etc/passwd' },
    '受保护',
  ],
  ['what a plan must not do', { planMode: true }, 'Write', { file_path: 'a.txt' }, '计划模式'],
  ['what was ruled out', { toolPolicy: { disallowedTools: ['Bash(git *)'] } }, 'Bash', push, 'deny 覆盖规则'],
  [
    'what a mail did not ask for',
    { externalChannel: 'email' },
    'Bash',
    { command: 'ls' },
    'UNTRUSTED_CHANNEL',
  ],
  ['a picture that the model cannot see', {}, 'Read', { file_path: 'a.png' }, '不支持图片'],
  [
    'a change of a database that no card shows whole',
    { approvalPreset: 'ask' },
    'mcp__database__execute_database_mutation',
    { sql: `DELETE FROM t WHERE id <> '${'图'.repeat(12_000)}' OR true` },
    '显示不全',
  ],
  [
    'what nobody is there to allow',
    { interactionPolicy: { askUserQuestion: 'deny' } },
    'Bash',
    push,
    '没有人在场',
  ],
])('a turn is refused %s', async (_name, payload, toolName, input, reason) => {
  const turn = it.startTurn(payload)
  expect(await use(turn, toolName, input)).toMatchObject({
    behavior: 'deny',
    message: expect.stringContaining(reason),
    toolUseID: expect.any(String),
  })
  // Exactly one entry per refusal, whether the host blocked the call or a later check did.
  expect(audited()).toEqual([expect.objectContaining({ toolName, decision: 'deny', conversationId: 'talk' })])
})

test('where nobody is ever asked, only what was allowed ahead of time runs', async () => {
  const turn = it.startTurn({ approvalPreset: 'ask', toolPolicy: { allowedTools: ['Bash(make *)'] } })
  // Set on the built settings after the start, which works because the callback reads them anew at
  // each call.
  turn.run.built.toolSettings.permissionMode = 'dontAsk'
  expect(await use(turn, 'Bash', { command: 'make all' })).toMatchObject({ behavior: 'allow' })
  // No card is awaited here: in this mode the refusal has to come without one.
  expect(await use(turn, 'Bash', push)).toMatchObject({ behavior: 'deny' })
})

test('helpers work on after a stop of the reply, and not after one of everything', async () => {
  const { run, evaluate } = it.startTurn({ approvalPreset: 'full_access' })
  const judge = async () => (await evaluate({ tool_name: 'Bash', tool_input: push } as never))?.behavior
  // No behavior means that the call wasn't refused at this point.
  expect(await judge()).toBeUndefined()
  run.handle.markReplyAborted()
  expect(await judge()).toBeUndefined()
  run.handle.markAborted()
  expect(await judge()).toBe('deny')
})

test('a delegated work says how it went, also where its user is asked about everything', async () => {
  const { runs } = it
  // Registering hands back the function that ends the grant, which the test calls halfway through.
  const revoke = runs.registerWorkRun('run-1', { workId: 'w1' } as never)
  const payload = { approvalPreset: 'ask', clientRequestId: 'run-1' }
  // The granted request is what ties the turn to the registered work; the payload's preset alone
  // would have every such call asked about.
  const turn = it.startTurn(runs.grantWorkRunRequest(payload, 'run-1'))
  const input = { status: 'done' }
  const submit = () => use(turn, 'mcp__delegated-work__submit_work_outcome', input)
  // `toEqual` holds the answer to these two fields, with the input passed on as it came.
  expect(await submit()).toEqual({ behavior: 'allow', updatedInput: input })
  // Once the grant is gone, the very same call goes the ordinary way and needs a card.
  revoke()
  const answer = submit()
  const [card] = await it.showsCards(1)
  await it.answer(card!.toolUseId, { decision: 'deny' })
  expect(await answer).toMatchObject({ behavior: 'deny' })
})

test('the card says what will happen and what can be answered', async () => {
  const turn = it.startTurn({ approvalPreset: 'ask' })
  // The rule that the engine proposes comes back in the card as the description of
  // `allow_session`, here `Bash make *`.
  const suggestions: PermissionUpdate[] = [
    {
      type: 'addRules',
      rules: [{ toolName: 'Bash', ruleContent: 'make *' }],
      behavior: 'allow',
      destination: 'localSettings',
    },
  ]
  const options = {
    signal: new AbortController().signal,
    requestId: 'r',
    toolUseID: 't',
    suggestions,
    decisionReason: 'unknown',
  }
  // Not awaited yet, because the promise settles only once the card is answered below.
  const answer = turn.canUseTool('Bash', { command: 'make all' }, options)
  const [card] = await it.showsCards(1)
  expect(card!.request).toMatchObject({
    protocol: 'permission_request',
    toolName: 'PermissionApproval',
    input: {
      action: { kind: 'execute', summary: '运行 Bash 命令' },
      target: { kind: 'command', label: 'make all', command: 'make all' },
      copy: { what: '要在你的电脑上运行一条命令' },
      sdkEscalation: { decisionReason: 'unknown' },
      choices: [
        { value: 'allow_once' },
        { value: 'allow_session', description: '本会话允许：Bash make *' },
        { value: 'allow_tool', description: '本会话允许所有 Bash 调用' },
        { value: 'deny' },
      ],
    },
  })
  // While the card is open, the last message tells the page that the run waits for its user; after
  // the answer it is the ledger with the new grant.
  expect(turn.page.messages.at(-1)).toMatchObject({ type: 'claude-status', data: { waiting_for_user: true } })
  await it.answer('t', { decision: 'allow_session' })
  await answer
  expect(turn.page.messages.at(-1)).toMatchObject({
    type: 'permission-ledger',
    data: { reason: 'granted', grants: [{ summary: '本会话允许：Bash make *' }] },
  })
  // The question and its answer are two entries in this order, the first credited to the preset
  // and the second to the user.
  expect(audited().map(({ eventType, decision, source }) => [eventType, decision, source])).toEqual([
    ['permission.ask', 'ask', 'preset'],
    ['permission.decided', 'allow', 'user'],
  ])
})

test('a yes for the session answers the other cards that it covers, and no question', async () => {
  const turn = it.startTurn({ approvalPreset: 'ask' })
  const write = (name: string) => use(turn, 'Write', { file_path: join(it.workspace, name), content: '' })
  const [first, second] = [write('a.txt'), write('b.txt')]
  const other = use(turn, 'Bash', push)
  // The question is never answered, so its promise may reject when the conversation is cleared;
  // the empty handler keeps that from failing the test.
  turn.ask({ questions: [{ question: '哪个？', options: ['a'] }] }).catch(() => {})
  // Two writes, one command and one question.
  const cards = await it.showsCards(4)
  await it.answer(cards[0]!.toolUseId, { decision: 'allow_session' })
  expect(await first).toMatchObject({ behavior: 'allow' })
  expect(await second).toMatchObject({ behavior: 'allow' })
  // The yes to the first write also settled the second, but neither the command, which is another
  // tool, nor the question.
  expect((await it.showsCards(2)).map(({ kind }) => kind)).toEqual(['permission', 'question'])
  // A later write in the workspace passes without a card of its own.
  expect(await write('c.txt')).toMatchObject({ behavior: 'allow' })

  // Clearing the conversation settles what is still open as a refusal with `interrupt`, so that
  // the agent doesn't go on to its next step.
  it.decisions.clearPendingRequestsForConversation('talk')
  expect(await other).toMatchObject({ behavior: 'deny', message: 'Conversation aborted', interrupt: true })
})

test('a card outlives the call that it was first shown for when another one needs it', async () => {
  const turn = it.startTurn()
  const stop = new AbortController()
  // Two equal calls share one card, which is why a single one is awaited below.
  const [first, second] = [use(turn, 'Bash', push, { signal: stop.signal }), use(turn, 'Bash', push)]
  await it.showsCards(1)
  stop.abort()
  // Only this call was stopped and the run goes on, so the callback rejects instead of answering
  // with a refusal.
  await expect(first).rejects.toThrow('Tool call stopped')
  const [card] = await it.showsCards(1)
  await it.answer(card!.toolUseId, { decision: 'allow_once' })
  expect(await second).toMatchObject({ behavior: 'allow', updatedInput: push })
})

test('a gated call gets its confirmation from a yes to the plan that its preview left', async () => {
  const turn = it.startTurn()
  const context = turn.run.built.turnRef.confirmationContext!
  Object.assign(context, { actorType: 'mivo', scopeType: 'system' })
  const tool = 'mcp__skill-admin__update_skill'
  // Leaves a plan as a preview would and returns its id, which the executing call must bring
  // along.
  const preview = (input: object) =>
    it.permissions.createConfirmationPlan({
      metadata: getSystemToolMetadata('skill-admin', 'update_skill')!,
      input: { ...input },
      context,
      preview: {},
      draftState: { revisionId: 'r1' },
    }).confirmationPlanId
  // The plan is made from the same fields that the call then carries, so that it fits the call.
  const executing = (fields: object) => {
    const input = { name: 'quotes', ...fields }
    return { ...input, dryRun: false, confirmationPlanId: preview(input) }
  }

  // A plan id that nobody issued turns the call back into a preview: the token is dropped and
  // `dryRun` is set to true again.
  const stale = { name: 'quotes', dryRun: false, confirmationPlanId: 'cp_old', confirmationToken: 'forged' }
  expect(await use(turn, tool, stale)).toMatchObject({
    updatedInput: { name: 'quotes', dryRun: true, confirmed: false, confirmationPreviewReason: 'plan_stale' },
  })

  const answer = use(turn, tool, executing({ description: 'one' }))
  const [card] = await it.showsCards(1)
  expect(card!.request.input).toMatchObject({
    confirmationScope: { targets: [{ id: 'quotes' }], fields: ['description'] },
  })
  await it.answer(card!.toolUseId, { decision: 'allow_session' })
  const confirmed = {
    behavior: 'allow',
    updatedInput: { confirmed: true, confirmationToken: expect.stringMatching(/^pc_/) },
  }
  // The yes for the session isn't handed to the engine as a rule, so later calls still come here
  // to get their confirmation.
  expect(await answer).toMatchObject({ ...confirmed, updatedPermissions: [] })
  // Another value for the same field is covered by the earlier yes, and this call still gets a
  // token.
  expect(await use(turn, tool, executing({ description: 'two' }))).toMatchObject(confirmed)

  // `content` wasn't among the fields agreed to, so a new card appears.
  const further = use(turn, tool, executing({ content: 'three' }))
  const [asked] = await it.showsCards(1)
  await it.answer(asked!.toolUseId, { decision: 'deny' })
  expect(await further).toMatchObject({ behavior: 'deny' })
})
