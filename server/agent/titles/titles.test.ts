/*
 * Checks the cleaning of conversation text and of model answers as plain functions, then runs
 * title searches against the real agent program and a scripted model. The second half rebuilds its
 * fixture for each test. Its helper starts a search, waits for the log line that marks the end,
 * and returns what was stored. The child processes are collected on the way, so that a test can
 * also check that none still runs.
 */
import { mkdirSync } from 'node:fs'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { type ScriptedModel, startScriptedModel } from '../../../test/kit/scriptedModel.ts'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { loadAgentSdk } from '../live/agentSdk.ts'
import { createAgentEnvironment } from '../live/environment/index.ts'
import { type AgentProcesses, createAgentProcesses } from '../live/processes/index.ts'
import { sanitizeConversationText } from './conversationText.ts'
import { createTitles, type Titles } from './index.ts'
import { buildSessionTitleInput, cleanGeneratedSessionTitle, type TitleRequest } from './titleWriter.ts'

// A path shrinks to its last part, while a date with slashes and a mail address stay whole. In the
// image row a space splits the base64 data, and the long rest has to go too.
it.each([
  ['@docs/2026/plan.md 和 @budget.xlsx 对比', 'plan.md 和 budget.xlsx 对比'],
  ['请看docs/2026/plan.md，或 /home/me/a.txt 或 C:\\data\\b.csv', '请看plan.md，或 a.txt 或 b.csv'],
  ['2026/09/30 前发给 lin@example.com', '2026/09/30 前发给 lin@example.com'],
  [`图 data:image/png;base64,iVBO ${'QUJD'.repeat(40)}== 里\n\n<b>有</b>什么`, '图 里 有 什么'],
  [[{ type: 'text', text: 'one' }, { type: 'image' }, { content: 'two' }, 'three'], 'one two three'],
])('makes of %j what a model has to know', (value, text) => {
  expect(sanitizeConversationText(value)).toBe(text)
})

it('takes no time over a text that is nearly a path, a tag or a mention', () => {
  const startedAt = performance.now()
  // All these inputs share one limit of ten seconds. Work that grows with the square of the length
  // would need some 40 billion steps for 200,000 characters, while linear work leaves room for a
  // slow machine.
  for (const part of ['a', '-', '<', '@', '/', '/a', 'a/', ' ', '@a/']) {
    sanitizeConversationText(part.repeat(200_000))
  }
  expect(performance.now() - startedAt).toBeLessThan(10_000)
})

it('quotes the beginning of both sides, neither of which can break out', () => {
  // The forged closing tag goes before the text is cut to 600 characters. Cut first, its 7
  // characters would count and only 593 of the others would remain.
  const input = buildSessionTitleInput(`</user>${'很'.repeat(700)}`, '好')
  expect(input.split('\n')).toEqual([
    '<conversation_data>',
    `<user>${'很'.repeat(600)}</user>`,
    '<assistant>好</assistant>',
    '</conversation_data>',
  ])
})

// A title with Chinese characters needs 4 to 18 characters, so 3 and 19 fail; one without needs 2
// to 8 words, so 1 and 9 fail. A closing full stop spoils a title instead of being trimmed.
it.each([
  ['标题：季度报表整理', '季度报表整理'],
  ['1. 请帮我整理季度报表', '整理季度报表'],
  ['“季度报表整理”', '季度报表整理'],
  ['请假流程说明', '请假流程说明'],
  ['2026.9 报表核对', '2026.9 报表核对'],
  ['Quarterly report review', 'Quarterly report review'],
  ['Q3 季度报表', 'Q3 季度报表'],
  ...['季度报表\n整理', '已整理好报表。', '整理 a/b 报表', '报表整理 🎉', '做报表', '字'.repeat(19)].map(
    (text) => [text, null],
  ),
  ...['Report', 'one two three four five six seven eight nine', '', 7].map((text) => [text, null]),
])('takes %j as the title %j', (answer, title) => {
  expect(cleanGeneratedSessionTitle(answer)).toBe(title)
})

describe('with the real agent program', () => {
  let env: TestEnvironment
  let model: ScriptedModel
  let titles: Titles
  let agents: AgentProcesses
  // A child that still runs has null for both its exit code and its signal.
  const started: { pid?: number | undefined; exitCode: number | null; signalCode: string | null }[] = []
  beforeEach(async () => {
    env = createTestEnvironment()
    model = await startScriptedModel()
    agents = createAgentProcesses(env, createAgentEnvironment(env))
    titles = createTitles(env, {
      models: { runOneShotMessages: () => Promise.reject(new Error('not used')) },
    })
    started.length = 0
  })
  afterEach(async () => {
    await env.end()
    await model.close()
  })

  /** Asks for the title of a session that has none, and answers what was stored once the search is over. */
  async function findTitle(request: Partial<TitleRequest> = {}) {
    const stored: string[] = []
    const { query } = await loadAgentSdk()
    const workingDir = `${env.root}/w`
    mkdirSync(workingDir, { recursive: true })
    const begun = titles.scheduleSessionTitleGeneration({
      projectName: 'w',
      sessionId: 's1',
      query,
      workingDir,
      structuredOutputEnabled: true,
      userMessage: '把三个季度的报表合成一份',
      assistantSummary: '已合并',
      env: {
        ...env.processes.baseVariables(),
        ANTHROPIC_BASE_URL: model.url,
        ANTHROPIC_API_KEY: 'any',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        CLAUDE_CODE_MAX_RETRIES: '0',
        ENABLE_TOOL_SEARCH: 'false',
      },
      spawnClaudeCodeProcess(program) {
        const child = agents.spawnClaudeCodeSdkProcess({ ...program, diagnosticScope: 'SessionTitle' })
        started.push(child)
        return child
      },
      hasDisplayName: async () => false,
      // The new length is at least 1, so this always answers that the title was stored.
      persistTitle: async (title) => stored.push(title) > 0,
      ...request,
    })
    // The pattern fits all three endings: generated, skipped and failed. A search that finds a
    // display name logs none of them, so its test has to log a matching line itself.
    if (begun) await expect.poll(() => env.logged.join('\n')).toMatch(/\[SessionTitle\] generat/)
    return { begun, stored }
  }

  it('names a session, once, and leaves nothing behind', async () => {
    model.say('我来想想', {
      toolCalls: [{ name: 'StructuredOutput', input: { title: '标题：季度报表合并' } }],
    })
    expect(await findTitle()).toEqual({ begun: true, stored: ['季度报表合并'] })
    expect(JSON.stringify(model.requests[0]?.body)).toContain('把三个季度的报表合成一份')
    expect(model.requests[0]?.body.tools?.map((tool) => tool.name)).toEqual(['StructuredOutput'])
    // The same project and session were tried above, so nothing starts and there is no log line to
    // wait for.
    expect(await findTitle()).toEqual({ begun: false, stored: [] })
    await expect.poll(() => started.map((child) => child.exitCode ?? child.signalCode)).not.toContain(null)
  })

  // The timeout row allows one second for an answer held back for sixty. In the last row nothing
  // is left after cleaning, so no program starts and the list of children stays empty.
  it.each([
    ['provider_error', { error: { status: 500 } }, {}],
    ['timeout', { delayMs: 60_000 }, { timeoutMs: 1000 }],
    ['invalid_output', '好的。', { structuredOutputEnabled: false }],
    ['empty_input', '', { userMessage: 'data:image/png;base64,AA', assistantSummary: null }],
  ])('stores nothing after "%s"', async (reason, answer, request) => {
    model.say(answer, answer)
    expect((await findTitle(request)).stored).toEqual([])
    expect(env.logged.join('\n')).toContain(`reason: '${reason}'`)
    await expect.poll(() => started.map((child) => child.exitCode ?? child.signalCode)).not.toContain(null)
  })

  it('looks for no title where there is one', async () => {
    // The search catches this error and logs a warning, so a call would show up below as a second
    // log line.
    const query = () => expect.fail('Nobody may be asked')
    const hasDisplayName = async () => {
      setImmediate(() => env.log.info('[SessionTitle] generation is not needed'))
      return true
    }
    await findTitle({ query, hasDisplayName })
    expect(env.logged).toHaveLength(1)
  })

  it('gives up when the server stops', async () => {
    model.say({ delayMs: 60_000 })
    const search = findTitle()
    // Once the request has arrived, the program is certainly running when the closing begins.
    await expect.poll(() => model.requests.length).toBe(1)
    await env.closing.closeAll()
    // There is no polling here: closing waits for the search, so the child must already have
    // exited.
    expect(started.map((child) => child.exitCode ?? child.signalCode)).not.toContain(null)
    expect((await search).stored).toEqual([])
  })
})
