/*
 * Runs one conversation against a scripted model and follows its transcript through the session
 * service: summary, messages, metadata and branches. The workspace, the model and the sessions are
 * set up once and shared. The single test builds up its state step by step, so the order matters:
 * the totals and the order of the list further down depend on the branches made before them.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { query, type SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type ScriptedModel, startScriptedModel } from '../../../test/kit/scriptedModel.ts'
import { createTestSessions, type TestSessions } from './testSessions.ts'

// The real agent program writes the transcripts: what is assumed about their form is true or fails here.
let model: ScriptedModel
let it: TestSessions
let key: string

beforeAll(async () => {
  model = await startScriptedModel()
  it = createTestSessions()
  // Chinese characters, a space, an underscore and a dot: agentFolderName makes a hyphen of each,
  // so this text would become `------v1-2`.
  key = it.addWorkspace('季度 报表_v1.2')
})
afterAll(async () => {
  await it.end()
  await model.close()
})

/**
 * Resolves with the session's id at the first result message; returning from the loop also ends
 * the iteration over the turn. HOME is the home folder of user '1', the same user that the test
 * names in its calls to the sessions.
 */
async function runTurn(prompt: string | AsyncIterable<SDKUserMessage>): Promise<string> {
  const turn = query({
    prompt,
    options: {
      cwd: it.folderOf(key),
      allowedTools: ['Bash'],
      env: {
        PATH: process.env.PATH,
        HOME: it.env.paths.getUserClaudeHomeDir('1'),
        ANTHROPIC_BASE_URL: model.url,
        ANTHROPIC_API_KEY: 'any',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
    },
  })
  for await (const message of turn) if (message.type === 'result') return message.session_id
  throw new Error('The turn ended without a result')
}

/**
 * One line for each text, with its role in front. Parts without text, such as a tool call or its
 * result, fall away in the inner flatMap, so the five messages of the first conversation give
 * three lines.
 */
const spoken = async (sessionId: string) =>
  (await it.sessions.getSessionMessages(key, sessionId, '1')).flatMap(({ message }) => {
    const { role, content } = message as { role: string; content: string | { text?: string }[] }
    const texts = typeof content === 'string' ? [content] : content.flatMap((part) => part.text ?? [])
    return texts.map((text) => `${role}: ${text}`)
  })

test('a conversation in a folder of any name is listed, opened and branched', async () => {
  // Keeps in step with the shell command through two files: `begun` shows that the command is
  // running, and `said` lets it finish. The second message is thus handed over in the middle of a
  // tool call. The body runs when the prompt is first read, by which time `inWorkspace` further
  // down has its value.
  async function* saidMeanwhile(): AsyncGenerator<SDKUserMessage> {
    const say = (content: string): SDKUserMessage => ({
      type: 'user',
      message: { role: 'user', content },
      parent_tool_use_id: null,
    })
    yield say('本季度的销售额是多少？')
    await expect.poll(() => existsSync(inWorkspace('begun'))).toBe(true)
    yield { ...say('只看华东'), priority: 'next' }
    // The words are on their way to the program, which doesn't tell when it has them.
    await wait(300)
    writeFileSync(inWorkspace('said'), '')
    // Until this is over the generator has not ended, so the prompt stays open while the answer
    // comes. Without a ref, the timer does not keep the process alive.
    await wait(5000, undefined, { ref: false })
  }
  const inWorkspace = (name: string) => join(it.folderOf(key), name)
  // The relative names lie in the turn's working folder, where `inWorkspace` looks for them as
  // well. Without `said` this loop would go on.
  const command = 'touch begun; until [ -e said ]; do sleep 0.05; done; echo 42'
  model.say({ toolCalls: [{ name: 'Bash', input: { command } }] }, '华东是 42 万')
  const sessionId = await runTurn(saidMeanwhile())

  const { sessions, total } = await it.sessions.getSessionsSummary(key, 20, 0, '1')
  expect(total).toBe(1)
  expect(sessions[0]).toMatchObject({
    id: sessionId,
    summary: '本季度的销售额是多少？',
    // The question, the call, its result, what was said meanwhile, and the answer.
    messageCount: 5,
    cwd: it.folderOf(key),
  })
  expect(await spoken(sessionId)).toEqual([
    'user: 本季度的销售额是多少？',
    'user: 只看华东',
    'assistant: 华东是 42 万',
  ])
  expect((await it.sessions.getRecentSessionMessages(key, sessionId, '1')).entries).toHaveLength(5)

  await it.sessions.setSessionEmployeeBindingIfAbsent(key, sessionId, { employeeId: 'e1' }, '1')
  await it.sessions.setSessionOriginIfAbsent(key, sessionId, { kind: 'companion' }, '1')
  const messages = await it.sessions.getSessionMessages(key, sessionId, '1')
  // The comparison needs content that is a plain string; a message made of parts would not be
  // found.
  const said = messages.findLast(({ message }) => (message as { content: unknown }).content === '只看华东')
  // The branch point is the message said meanwhile, so the answer after it must be missing from
  // the branch.
  const branch = { upToMessageId: said!.uuid as string, title: '华东' }
  const { sessionId: branchId } = await it.sessions.forkProjectSession(key, sessionId, branch, '1')
  expect(await spoken(branchId)).toEqual(['user: 本季度的销售额是多少？', 'user: 只看华东'])
  // The binding has come along, with null for the name that was never given. The origin set above
  // has not: toEqual would fail on such an extra field.
  expect((await it.sessions.loadSessionMetadata(key, '1'))[branchId]).toEqual({
    displayName: '华东',
    displayNameSource: 'fork',
    forkedFrom: { sessionId, messageUuid: branch.upToMessageId },
    employeeId: 'e1',
    employeeName: null,
  })
  const listed = await it.sessions.getSessions(key, 5, 0, '1')
  expect(listed.sessions.map((session) => session.id)).toEqual([branchId, sessionId])

  // The user has stopped a turn before the agent had its words, and branches there.
  const at = new Date().toISOString()
  const stopped = { runId: 'r1', userMessage: '换成柱状图', isStopped: true, startedAt: at, completedAt: at }
  await it.sessions.upsertSessionFailedTurn(key, sessionId, stopped, '1')
  // The stopped message is addressed by its run: the run's id followed by `:user`.
  const there = { upToMessageId: 'r1:user', title: '柱状图' }
  const { sessionId: chartId } = await it.sessions.forkProjectSession(key, sessionId, there, '1')
  // The first two lines are the user's, as before. The stopped words must follow the answer,
  // though they were recorded apart from the transcript.
  expect((await spoken(chartId)).slice(2)).toEqual(['assistant: 华东是 42 万', 'user: 换成柱状图'])
  expect(await it.sessions.findUnheardTurns(key, chartId, '1')).toMatchObject([{ runId: 'r1' }])

  // Fails just the next call, so the fork after this one is refused for its own reason.
  vi.spyOn(it.needs.artifacts, 'branchSessionArtifacts').mockRejectedValueOnce(new Error('no room'))
  await expect(it.sessions.forkProjectSession(key, sessionId, branch, '1')).rejects.toThrow('no room')
  // The first conversation and its two branches: the failed attempt has left no fourth session in
  // the list.
  expect((await it.sessions.getSessions(key, 5, 0, '1')).total).toBe(3)

  const elsewhere = { upToMessageId: crypto.randomUUID(), title: 'x' }
  await expect(it.sessions.forkProjectSession(key, sessionId, elsewhere, '1')).rejects.toMatchObject({
    code: 'SESSION_FORK_POINT_NOT_FOUND',
  })
  // After all these forks the variable must still be unset in the shared environment.
  expect(it.env.variables.CLAUDE_CONFIG_DIR).toBeUndefined()
})
