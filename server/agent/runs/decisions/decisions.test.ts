/*
 * Runs the real agent program against a scripted model and answers its permission cards, questions
 * and forms as a user would. A test starts a turn, gives `runAgent` the tool calls that the model
 * will make, and keeps the promise while it answers, because the agent can't finish while a card
 * is open. What came of the calls is then read from the tool results that the agent sent back to
 * the model, from the disk and from the stored decision records. The model and the decisions are
 * made anew for each test.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type ScriptedModel, startScriptedModel } from '../../../../test/kit/scriptedModel.ts'
import { loadAgentSdk, type McpServerConfig } from '../../live/agentSdk.ts'
import { createSessionBridges } from '../../live/sessions/sessionBridges.ts'
import { createAskTool } from './questions/askTool.ts'
import { INTERACTION_SERVER } from './questions/interactiveTools.ts'
import { createTestDecisions } from './testDecisions.ts'

let model: ScriptedModel
/**
 * This is the set of decisions under test, not the vitest function of the same name; cases are
 * declared with `test`.
 */
let it: ReturnType<typeof createTestDecisions>
beforeEach(async () => {
  model = await startScriptedModel()
  it = createTestDecisions()
})
afterEach(async () => {
  await model.close()
  await it.end()
})

type Turn = ReturnType<typeof it.startTurn>

/**
 * The id is left out unless given; a test gives one when it has to tell which result belongs to
 * which call.
 */
const call = (name: string, input: object, id?: string) => ({ name, input: { ...input }, ...(id && { id }) })

/** A turn of the real agent program, in which each reply of the model makes the calls of one list. */
async function runAgent(
  turn: Turn,
  replies: ReturnType<typeof call>[][],
  servers: Record<string, McpServerConfig> = {},
) {
  // Queued before the query starts. Calls in one inner list arrive together in one reply, while
  // separate lists are separate rounds: `[[a, b]]` is one reply with two calls, `[[a], [b]]` two
  // replies with one each.
  model.say(...replies.map((toolCalls) => ({ toolCalls })))
  const bridges = createSessionBridges().bind(turn)
  const { createSdkMcpServer, query } = await loadAgentSdk()
  const { installSessionBridgeShells } = it.decisions
  const options = {
    cwd: it.workspace,
    permissionMode: 'default' as const,
    abortController: turn.run.handle.abortController,
    mcpServers: {
      ...servers,
      interaction: createSdkMcpServer({
        name: INTERACTION_SERVER,
        tools: [createAskTool(bridges.interaction)],
      }),
    },
    env: {
      PATH: process.env.PATH,
      HOME: join(it.env.root, 'home'),
      ANTHROPIC_BASE_URL: model.url,
      ANTHROPIC_API_KEY: 'any',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    },
  }
  // The callbacks count denials in the ledger of this ref, which is why a test can read them from
  // the turn afterwards.
  const { turnRef } = turn.run.built
  const stream = query({ prompt: 'go', options: installSessionBridgeShells(options, bridges, turnRef) })
  // Handed over before the first message is read, so that the handle already has the query when a
  // test aborts the run.
  turn.run.handle.setQuery(stream)
  for await (const message of stream) if (message.type === 'result') return message
  throw new Error('The turn ended without a result')
}

/** What the agent was told of each call, in order. */
const results = () => model.requests.flatMap(({ toolResults }) => toolResults)

describe('with the real agent program', () => {
  test('calls run as the user allows them: once, never, or for the rest of the session', async () => {
    const turn = it.startTurn({ approvalPreset: 'ask' })
    const outside = join(it.env.root, 'outside')
    mkdirSync(outside)
    const write = (folder: string, name: string) =>
      call('Write', { file_path: join(folder, name), content: 'x' })
    const git = (command: string) => call('Bash', { command })
    // Not awaited here: the run stops at its first card, and the answers come from the loop below.
    const ended = runAgent(turn, [
      [write(it.workspace, 'once')],
      [write(it.workspace, 'never')],
      [write(it.workspace, 'session')],
      [write(it.workspace, 'unasked')],
      [write(outside, 'elsewhere')],
      [git('git tag one')],
      [git('git tag two')],
      [git('git tag three && git push')],
    ])
    const asked: unknown[] = []
    // Six answers serve eight calls. The third, for the session, also covers `unasked`, and the
    // fifth covers `git tag two`; neither of these shows a card. An answer too many would wait for
    // a card that never comes.
    for (const answer of [
      { type: 'permission_decision', decision: 'allow_once' },
      { decision: 'deny', message: '先别写' },
      { decision: 'allow_session' },
      { decision: 'deny' },
      { decision: 'allow_session' },
      { decision: 'deny' },
    ]) {
      // Each call sits in a reply of its own, so there is one open card at a time, and the answers
      // meet the calls in order.
      const [card] = await it.showsCards(1)
      asked.push((card!.request.input as { target: { label: string } }).target.label)
      await it.answer(card!.toolUseId, answer)
    }
    await ended

    // `elsewhere` is asked about in spite of the yes to Write, since a rule without content
    // doesn't reach outside the workspace. The chain is asked about because a yes to one git
    // command doesn't cover several commands at once.
    expect(asked).toEqual([
      ...['once', 'never', 'session'].map((name) => join(it.workspace, name)),
      join(outside, 'elsewhere'),
      ...['git tag one', 'git tag three && git push'],
    ])
    const written = ['once', 'never', 'session', 'unasked'].filter((name) =>
      existsSync(join(it.workspace, name)),
    )
    expect(written).toEqual(['once', 'session', 'unasked'])
    expect(results()[1]!.text).toContain('先别写')
    // The three denials are `never`, `elsewhere` and the chain. Write was denied twice but is
    // listed once.
    expect(turn.run.built.turnRef.runPermissionLedger).toEqual({ denied: 3, deniedTools: ['Write', 'Bash'] })
    // Where the engine would have kept its own rules.
    expect(existsSync(join(it.workspace, '.claude'))).toBe(false)
  })

  test('several questions wait side by side, and each gets its own answer', async () => {
    const ask = (question: string, id: string) =>
      call(
        'mcp__interaction__ask_user_question',
        { questions: [{ question, options: [{ label: '好' }] }] },
        id,
      )
    const ended = runAgent(it.startTurn(), [[ask('先？', 'toolu_1'), ask('后？', 'toolu_2')]])
    // Both cards have to be open before either is answered; this is what shows that the questions
    // don't queue.
    const cards = await it.showsCards(2)
    // Each answer repeats the text of its own card, so answers that were mixed up would show in
    // the results.
    for (const { toolUseId, line } of cards) await it.answer(toolUseId, { answer: `${line}好` })
    await ended
    // Keyed by call id, so the order in which the two results come back doesn't matter.
    const told = Object.fromEntries(results().map(({ id, text }) => [id, JSON.parse(text)]))
    expect(told).toEqual({ toolu_1: { answer: '先？好' }, toolu_2: { answer: '后？好' } })
  })

  test('identical calls share one card', async () => {
    const path = join(it.env.root, 'notes.txt')
    writeFileSync(path, 'buy milk')
    const read = () => call('Read', { file_path: path })
    const ended = runAgent(it.startTurn(), [[read(), read()]])
    const [card] = await it.showsCards(1)
    // Waits until the second call is noted as an alias on the card of the first. If the answer
    // came sooner, the second call might find the card closed and open another, which nobody here
    // would answer.
    while (it.progress.readProgressDecisionRecord('talk', card!.id)!.aliases.length === 0) await wait(5)
    await it.answer(card!.toolUseId, { decision: 'allow_once' })
    await ended
    expect(results().map(({ failed }) => failed)).toEqual([false, false])
    // The call that comes second may only hear that nothing has changed since.
    expect(results().some(({ text }) => text.includes('buy milk'))).toBe(true)
  })

  test('a form of a tool server is filled with what the user chose, or declined', async () => {
    // The form server is a script of its own, started below with the same Node program that runs
    // the tests.
    const args = [fileURLToPath(new URL('./questions/testFormServer.ts', import.meta.url))]
    const form = (properties: object, ...required: string[]) => [
      call('mcp__forms__ask', { properties, required }),
    ]
    const colour = { type: 'string', enum: ['red', 'blue'] }
    const turn = it.startTurn()
    // Four forms but three answers: the last one has a field that can't be shown, so it is
    // declined without a card.
    const ended = runAgent(
      turn,
      [
        form({ colour, urgent: { type: 'boolean' } }, 'colour'),
        form({ colour }, 'colour'),
        form({}),
        form({ day: { type: 'string' } }),
      ],
      { forms: { type: 'stdio', command: process.execPath, args } },
    )
    // The page sends `urgent` as the text 'true', and the tool server gets a boolean. The second
    // answer lacks the required `colour`, which makes it a decline. The third form has no fields,
    // so a bare accept is enough.
    for (const answer of [
      { answers: { colour: 'blue', urgent: 'true' } },
      { answers: {} },
      { selection: 'accept' },
    ]) {
      const [card] = await it.showsCards(1)
      await it.answer(card!.toolUseId, answer)
    }
    await ended
    expect(results().map(({ text }) => JSON.parse(text))).toEqual([
      { action: 'accept', content: { colour: 'blue', urgent: true } },
      { action: 'decline' },
      { action: 'accept', content: {} },
      { action: 'decline' },
    ])
    const data = 'Unsupported MCP elicitation: Unsupported elicitation field: day'
    // The user is told why the form was declined, as no card ever appeared for it.
    expect(turn.page.messages).toContainEqual(expect.objectContaining({ type: 'claude-output', data }))
  })

  test('a card ends with its time, and with its run', async () => {
    const push = [call('Bash', { command: 'git push' })]
    const interactionPolicy = { decisionTimeouts: { permission: 300 } }
    // Nobody answers this card, so the run can be awaited at once: it goes on when the time for
    // permissions is over.
    await runAgent(it.startTurn({ interactionPolicy }), [push])
    expect(results()[0]!.text).toContain('等待授权超时')

    const turn = it.startTurn({ clientRequestId: 'run-2' })
    const ended = runAgent(turn, [push])
    const [card] = await it.showsCards(1)
    // Aborted while the card is still open, so the waiting decision has to end together with the
    // run.
    await turn.run.handle.abort()
    expect(await ended).toMatchObject({ subtype: 'error_during_execution' })
    // The record outlives the run, and an aborted card counts as a denial.
    expect(it.progress.readProgressDecisionRecord('talk', card!.id)).toMatchObject({
      resolution: 'aborted',
      decision: 'deny',
    })
    // A yes that arrives after the end is refused with an error that the page can recover from; it
    // doesn't revive the call.
    const late = it.answer(card!.toolUseId, { decision: 'allow_once' })
    await expect(late).rejects.toMatchObject({ code: 'INTERACTIVE_REQUEST_EXPIRED', recoverable: true })
  })
})
