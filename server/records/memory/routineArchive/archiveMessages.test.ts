/*
 * Pins down what the archive messages of a finished run may hold. Small helpers make transcript
 * entries, and build turns them into messages, stats and evidence with defaults that a test can
 * override. The tests cover what is withheld and how calls are described, which calls survive the
 * limits, the plain wording for observation mode, and how an outcome becomes a verdict.
 */
import { expect, test } from 'vitest'
import { markHostTurn } from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { Routine } from '../../../../contracts/routines/routine.ts'
import { experienceHandle, formatExperienceHandle } from '../experiences/experienceHandle.ts'
import { buildRoutineArchiveMessages, type FinishedRun } from './archiveMessages.ts'

const QUERY = 'mcp__oa__query'
const uri = 'viking://user/u/memories/experiences/分页.md'

const task = {
  id: '对账',
  name: '月度对账',
  description: '核对账单',
  action: { type: 'prompt', prompt: '核对本月账单', context: { files: ['秘密计划.md', 'b/名单.XLSX'] } },
} as unknown as Routine

/**
 * Shared by all tests and never reset, so only the distance between entries means anything: each
 * is one second after the last.
 */
let clock = 0
function entry(role: string, content: unknown, more: object = {}) {
  clock += 1000
  return { type: role, timestamp: new Date(clock).toISOString(), message: { role, content }, ...more }
}
/**
 * Each call comes with words of the agent that hold a name, so a leak of its text would show in
 * any trace.
 */
const call = (id: string, name: string, input: unknown) =>
  entry('assistant', [
    { type: 'text', text: '我看到了张三的工资' },
    { type: 'tool_use', id, name, input },
  ])
const answer = (id: string, text: string, isError = false) =>
  entry('user', [
    { type: 'tool_result', tool_use_id: id, is_error: isError, content: [{ type: 'text', text }] },
  ])

/**
 * What is in more replaces the defaults. Without limits the builder's own apply. The map leads
 * from the handle back to uri, which the read of an experience needs to be told by its uri.
 */
const build = (
  entries: object[],
  more: Partial<FinishedRun> = {},
  limits?: Parameters<typeof buildRoutineArchiveMessages>[1],
) =>
  buildRoutineArchiveMessages(
    {
      task,
      caseName: 'routine_1',
      outcome: { execution: 'success', delivery: 'delivered', business: 'unknown' },
      attempts: [{ entries: entries as never, isWhole: true }],
      mode: 'declaration',
      readExperiences: new Map([[experienceHandle(uri), uri]]),
      ...more,
    },
    limits,
  )

// The first query fails and the second works with mode moved into query and limit dropped, which
// makes one correction. Bash fails by its exit code although is_error is false, and the last call
// never gets an answer.
test('only the definition, the words of people and the shape of calls leave the machine', () => {
  const { messages, stats, evidence } = build([
    entry('user', '核对本月账单\n\n## 文件: 秘密计划.md\n\n并购'),
    call('1', QUERY, { mode: 'by-date', bill_no: 'BX-0042', limit: 5 }),
    answer('1', '404: 张三 not found for limit', true),
    call('2', QUERY, { query: { mode: 'by-date' }, bill_no: 'BX-0042' }),
    answer('2', '{"rows":[{"name":"张三"}],"total":1}'),
    entry('user', markHostTurn('请从停下的地方继续')),
    {
      ...entry('user', ''),
      type: 'attachment',
      message: undefined,
      attachment: { type: 'queued_command', prompt: '只看九月的' },
    },
    entry('user', '这是摘要:张三', { isCompactSummary: true }),
    call('3', 'Bash', { command: 'cat 秘密计划.md' }),
    answer('3', '{"exitCode":1}'),
    call('4', 'mcp__employee-memory__read_experience', {
      handle: formatExperienceHandle(experienceHandle(uri)),
    }),
    answer('4', '{"ok":true}'),
    call('5', 'mcp__crm__list', {}),
  ])
  const sent = JSON.stringify(messages)
  for (const secret of ['张三', '秘密计划', '名单', '并购', 'BX-0042', 'by-date', '停下的地方', 'cat ']) {
    expect(sent).not.toContain(secret)
  }
  // Of the two attached files only the number and the lower-cased endings are told.
  expect(sent).toContain('2 个(md、xlsx)')
  expect(sent).toContain('[员工插话] 只看九月的')
  const parts = messages.flatMap((message) => message.parts).filter(({ type }) => type === 'tool')
  // Values shrink to type and length: BX-0042 and by-date both become string(7). The error text
  // has 27 characters and names limit, hence chars=27 and at=[limit]. An answer follows its call
  // by one entry, hence 1000 ms.
  expect(parts).toMatchObject([
    {
      tool_name: QUERY,
      tool_status: 'error',
      tool_input: { attempt: 1, shape: { bill_no: 'string(7)', limit: 'number', mode: 'string(7)' } },
      tool_output: 'status=error; code=not_found; at=[limit]; chars=27',
      duration_ms: 1000,
    },
    {
      tool_status: 'completed',
      tool_output:
        'status=ok; chars=34; fields=[rows,total]; rows.items=1; fixes=1; moved=[mode→query.mode]; removed=[limit]',
    },
    { tool_name: 'Bash', tool_status: 'error' },
    { tool_name: 'openviking_read', tool_input: { uri }, tool_output: 'status=ok' },
    { tool_output: 'status=incomplete' },
  ])
  // Failed are calls 1, 3 and 5, the unanswered one included; Bash isn't external, which leaves
  // two. The trace still counts as complete, since no call was omitted and the attempt is whole.
  expect(stats).toEqual({
    attempts: 1,
    toolCalls: 5,
    failedToolCalls: 3,
    failedExternalToolCalls: 2,
    corrections: 1,
    omittedToolCalls: 0,
    traceComplete: true,
  })
  // The crm tool was called but never answered, so it has no paths. Those of the query come from
  // the second call alone, which is why limit is missing.
  expect(evidence).toEqual({
    called: ['mcp__crm__list', QUERY],
    successKeyPaths: { [QUERY]: ['bill_no', 'query.mode'] },
  })
})

test('a long run keeps its beginning and its end', () => {
  const ids = Array.from({ length: 12 }, (_, index) => String(index + 1))
  const calls = ids.flatMap((id) => [call(id, QUERY, {}), answer(id, 'ok')])
  const idsIn = (maxChars: number) => {
    const { messages, stats } = build(calls, {}, { maxToolCalls: 4, maxChars, userWordsChars: 10 })
    expect(stats.traceComplete).toBe(false)
    return messages
      .flatMap((message) => message.parts)
      .flatMap((part) => (part.type === 'tool' ? part.tool_id : []))
  }
  // Four of twelve are allowed: two from the front and two from the end.
  expect(idsIn(10_000)).toEqual(['1', '2', '11', '12'])
  // Too many characters halve the four to two. There the cutting stops, even if the first and last
  // call are still over 100.
  expect(idsIn(100)).toEqual(['1', '12'])
})

test('a service that takes no declarations is told the same in plain words', () => {
  const { messages } = build([call('1', QUERY, {})], { mode: 'observation' })
  const texts = messages.flatMap(({ role, parts }) =>
    parts.map((part) => (part.type === 'text' ? `${role} ${part.text}` : '')),
  )
  expect(texts[0]).toMatch(/^user \[例行任务定义\]/)
  // The one call has no answer and therefore counts as failed, while the run itself is told as
  // finished.
  expect(texts.at(-1)).toBe(
    'user [运行结果] 执行=完成;交付=已交付;业务=未裁定;尝试 1 次;工具调用 1 次,失败 1 次;轨迹完整=是;结果标签=unknown',
  )
})

// The criteria stand for execution, delivery and business, in this order. In these rows one false
// makes the whole false, and without a false an undecided one leaves it null.
test.each([
  [{ execution: 'success', delivery: 'delivered', business: 'unknown' }, null, [true, true, null]],
  [{ execution: 'timeout', delivery: 'none', business: null }, false, [false, true, null]],
  [{ execution: 'success', delivery: 'blocked', business: 'partial' }, false, [true, false, false]],
  [{ execution: 'success', delivery: null, business: 'not_performed' }, null, [true, null, null]],
])('%j is judged as %s', (outcome, passed, criteria) => {
  const { messages } = build([], { outcome })
  const [part] = messages.at(-1)!.parts
  const text = part?.type === 'text' ? part.text : ''
  const { evaluation } = JSON.parse(/```json\n(.*)\n```/s.exec(text)![1]!)
  expect(evaluation.passed).toBe(passed)
  expect(evaluation.criterion_results.map((each: { passed: unknown }) => each.passed)).toEqual(criteria)
})
