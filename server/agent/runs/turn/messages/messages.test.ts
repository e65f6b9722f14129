/*
 * Exercises the helpers for one turn's messages: reading content, choosing what to forward,
 * formatting status lines, trimming the reply, keying streamed blocks and tracking tools. Plain
 * objects stand in for agent messages, while the stateful cases take a fresh turn from
 * createTestTurn and inspect what the helpers leave on it. Within those cases the order of calls
 * matters, since each expectation builds on the state left by the calls before it.
 */
import { expect, it } from 'vitest'
import type { StreamedText } from '../../request/runEvents.ts'
import { createTestTurn, messageOfAgent, resultOf } from '../testTurn.ts'
import { createAssistantBlocks, noteReplyText } from './agentMessages.ts'
import {
  extractPlainTextFromContent,
  formatFilesPersistedOutput,
  formatHookOutput,
  formatResultSummary,
  getToolResultUseIds,
  shouldForwardUserMessage,
} from './messageContent.ts'
import { createToolTracking, getToolSilenceElapsedMs } from './toolActivity.ts'

/**
 * The extra fields land beside the message, not inside it, which is where flags such as
 * isSynthetic are read.
 */
const userMessage = (content: unknown, more: object = {}) => ({ type: 'user', message: { content }, ...more })
const result = (id: string) => ({ type: 'tool_result', tool_use_id: id })

it('reads whatever the agent calls content', () => {
  // One entry for each way of holding text: a bare string, a text block, nested content and a
  // string input. The object input and the null both yield an empty string and must leave no blank
  // line.
  const content = [
    'a',
    { type: 'text', text: 'b' },
    { content: [{ text: 'c' }] },
    { input: 'd' },
    { input: {} },
    null,
  ]
  expect(extractPlainTextFromContent(content)).toBe('a\nb\nc\nd')
})

it('forwards what tools have answered, and no words that nobody has said', () => {
  expect(shouldForwardUserMessage(userMessage([result('t1')]))).toBe(true)
  expect(shouldForwardUserMessage(userMessage([{ type: 'text', text: 'remember' }]))).toBe(false)
  // The synthetic flag outweighs the tool result, which alone would have let the message through.
  expect(shouldForwardUserMessage(userMessage([result('t1')], { isSynthetic: true }))).toBe(false)
  expect(getToolResultUseIds(userMessage([result('t1'), result('t1'), result('t2')]))).toEqual(['t1', 't2'])
})

it('says in lines what hooks, stored files and the result have to tell', () => {
  const hook = { hook_name: 'lint', hook_event: 'Stop', stdout: ' fine \n' }
  expect(formatHookOutput({ subtype: 'hook_started', ...hook })).toBe('Hook started: lint (Stop)\nfine')
  // With no name, event or outcome, each fallback word has to show.
  expect(formatHookOutput({ subtype: 'hook_response' })).toBe('Hook finished: hook · unknown')
  expect(
    formatFilesPersistedOutput({ files: [{ filename: 'a' }], failed: [{ filename: 'b', error: 'full' }] }),
  ).toBe('已持久化文件：a\n持久化失败：b: full')
  expect(formatFilesPersistedOutput({ files: [] })).toBe('')
  // 1540 ms is 1.54 s and is shown with one decimal as 1.5s; the cost is padded to four decimals.
  expect(
    formatResultSummary(
      resultOf({ num_turns: 2, duration_ms: 1540, run_cost_usd: 0.12, stop_reason: 'end_turn' }),
    ),
  ).toBe('本轮已完成 · 轮次：2 · 耗时：1.5s · 成本：$0.1200 · 停止原因：end_turn')
})

it('keeps the end of a long reply, and what its beginning cites', () => {
  const { reply } = createTestTurn().turn
  noteReplyText(reply, 'see [the contract](file:file_a@2).')
  // Whole snippets are dropped from the front as long as 4000 characters remain without them, so
  // of these 100-character parts the last forty, 60 to 99, are kept. The citation comes from the
  // first snippet, long gone by then, and must survive in the set.
  for (let part = 0; part < 100; part++) noteReplyText(reply, `${part} `.padEnd(100, '.'))
  const text = reply.assistantMessageSnippets.join('')
  expect(text).toMatch(/99 \.+$/)
  expect(text.length).toBeLessThan(4200)
  expect([...reply.ledgerCitationIds]).toEqual(['file:file_a@2'])
})

it('names each text anew, also where a relay gives every answer the same id', () => {
  const { turn } = createTestTurn({ capabilities: { streamText: true } })
  const streamed: string[] = []
  const tellPage = (_run: unknown, event: { data: StreamedText }) => void streamed.push(event.data.blockKey)
  const blocks = createAssistantBlocks({ tellPage } as never)
  // Plays one whole answer in the order a page sees it: the start, a piece of text, then the
  // completed message. Both rounds use the same id and block index, so neither can tell the two
  // answers apart.
  const answer = () => {
    const event = (fields: object) => blocks.stream(turn, messageOfAgent({ event: fields }) as never)
    event({ type: 'message_start', message: { id: 'msg' } })
    event({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'a' } })
    return blocks.prepare(turn, { message: { id: 'msg', content: [{ type: 'text' }] } } as never)
      .blockKeys![0]!
  }
  const names = [answer(), answer()]
  expect(new Set(names).size).toBe(2)
  // The key given to the finished block must equal the one its streamed text carried, or the page
  // could not tie them together.
  expect(streamed).toEqual(names)
})

it('knows which tools are at work, and for how long they have been silent', () => {
  const { turn } = createTestTurn()
  const tools = createToolTracking({ emitRuntimeStage: () => ({}) } as never)
  const record = (message: object) => tools.recordSdkMessageActivity(turn, messageOfAgent(message))
  const start = (id: string) =>
    record({
      type: 'stream_event',
      event: { type: 'content_block_start', content_block: { type: 'tool_use', id, name: 'Bash' } },
    })
  start('t1')
  start('t2')
  // Moving the last progress back five seconds simulates silence without waiting.
  turn.activity.lastToolProgressAt = Date.now() - 5000
  expect(getToolSilenceElapsedMs(turn)).toBeGreaterThanOrEqual(5000)
  // Progress of t1 alone ends the silence of the whole turn, though t2 has reported nothing.
  record({ type: 'tool_progress', tool_use_id: 't1', tool_name: 'Bash' })
  expect(getToolSilenceElapsedMs(turn)).toBeLessThan(1000)
  record(userMessage([result('t1')]))
  expect([...turn.activity.inFlightTools.keys()]).toEqual(['t2'])
  // t2 never got a result of its own; the end of the reply must still bring the silence to zero.
  record({ type: 'result' })
  expect(getToolSilenceElapsedMs(turn)).toBe(0)
  // The same call id seen twice counts as one use.
  for (let seen = 0; seen < 2; seen++) tools.countToolUse(turn, 'Bash', 't1')
  expect(turn.activity.toolCounts).toEqual({ Bash: 1 })
})
