/*
 * Checks when a run gets mail tools, when it only hears why it has none, and when the question
 * goes to the judge. The mailbox switch and the scripted verdict are shared by all tests; most of
 * them project a run and compare servers, fields and guidance.
 */
import { afterAll, expect, test } from 'vitest'
import type { RunRequest } from '../runRequest.ts'
import { verdict } from '../testIntents.ts'
import { agent, createTestDefinitions, mivo } from './testDefinitions.ts'

/**
 * Read at each availability check. The test without a mailbox sets it back before its assertions,
 * so a failure there does not spread.
 */
let isConnected = true
const { intents, project, end } = createTestDefinitions({
  needs: { mail: { isMailSendAvailableSync: () => isConnected } },
  answer: verdict({ key: 'email', matched: true, quote: '发给张总' }),
})
afterAll(end)

const SEND = { ...agent, userMessage: '把周报用邮件发给李四' }
/**
 * Collects what would be asked without asking it.
 */
const questions = (run: RunRequest) => intents.collectJudgeQuestions(intents.resolveIntents(run))

test('mail that is asked for brings the tools and says how they are used', () => {
  // The server and the pack are projected as email, whereas the tools stay under mail, the name of
  // the pack itself.
  const { mcpServers, enabledToolPacks, runtimeExposureTools, guidance } = project(SEND)
  expect(mcpServers.email).toBe(true)
  expect(enabledToolPacks).toContain('email')
  expect(runtimeExposureTools.mail).toContain('mcp__mail__send_email')
  expect(guidance).toContain('confirmationPlanId')
  expect(guidance).not.toContain('本人邮箱')
})

test('without a mailbox the agent says where to connect one', () => {
  isConnected = false
  const { mcpServers, runtimeExposureTools, unavailable, fields, reason, guidance } = project(SEND)
  const unrelated = project({ ...agent, userMessage: '随便聊聊' })
  isConnected = true
  expect([mcpServers.email, runtimeExposureTools.mail]).toEqual([false, []])
  expect(unavailable).toEqual({ email: 'mailbox_not_connected' })
  // The intent still matches and gives the run its reason; only the tools are withheld.
  expect([fields.email, reason]).toMatchObject([{ matchedBy: 'message_keyword' }, 'email_message_keyword'])
  expect(guidance).toContain('连接器 → 本人邮箱')
  expect(guidance).not.toContain('send_email')
  // A run that never mentioned mail is told nothing about the missing mailbox.
  expect([unrelated.unavailable, unrelated.guidance]).toEqual([{}, expect.not.stringContaining('邮箱')])

  // Any other reason gets the general text, since connecting a mailbox would not help there.
  const other = intents.renderIntentGuidanceLines({ unavailable: { email: 'organisation_policy' } })
  expect(other).toEqual([expect.stringContaining('NOT available')])
  expect(other[0]).not.toContain('邮箱')
})

test.each([
  ['把附件用邮件发给我', 'email'],
  ['把附件发给张总', undefined],
])('a mail that came in turns no mail tools on: %s', (userMessage, taskIntent) => {
  const run: RunRequest = { ...agent, externalChannel: 'email', userMessage, taskIntent }
  const { mcpServers, fields, reason, guidance } = project(run)
  // The channel is consulted before the keywords, so even a message containing 邮件 is reported as
  // email_channel and leaves no candidate for the judge.
  expect(fields).toMatchObject({ email: { matchedBy: 'email_channel' }, emailIntentCandidate: null })
  expect(mcpServers.email).toBe(false)
  expect(reason).toBe(taskIntent ?? 'general_development')
  expect(guidance).not.toMatch(/mail/i)
  expect(questions(run)).toEqual([])
})

// 发给张总 names somebody else and is asked about. 发给我 means the user, and 发布 is about publishing, so
// neither makes the run wait.
test.each([
  ['把这份总结发给张总', true],
  ['给客户发一份报价', true],
  ['send the summary to Bob', true],
  ['整理好发给我看看', false],
  ['给这个函数写注释并发布', false],
])('%s: whether mail is meant is left to the judge', (userMessage, isAsked) => {
  const run = { ...agent, userMessage }
  expect(project(run).mcpServers.email).toBe(false)
  expect(questions(run).map(({ key, blocking }) => [key, blocking])).toEqual(isAsked ? [['email', true]] : [])
  // The assistant cannot have the tools, so nothing is asked on its behalf.
  expect(questions({ ...mivo, userMessage })).toEqual([])
})

test('what the judge confirms mounts the tools', async () => {
  const run = { ...agent, userMessage: '把这份总结发给张总' }
  // Projects the same run with whatever hints are given: none at first, then those that follow
  // from the verdict.
  const build = (runtimeHints: Record<string, unknown>) => project({ ...run, runtimeHints })
  const judgement = intents.startIntentJudgement({ questions: questions(run), userMessage: run.userMessage })
  const { projection } = await intents.applyBlockingJudgement({
    projection: { ...build({}), intents: [] },
    judgement,
    rebuild: (hints) => ({ ...build(hints), intents: [] }),
  })
  expect(projection.mcpServers.email).toBe(true)
  expect(projection.fields.email).toMatchObject({ matchedBy: 'intent_arbiter' })
})

test('the assistant hears of mail and gets no tools for it', () => {
  const { fields, mcpServers, unavailable } = project({ ...SEND, ...mivo })
  expect(fields.email).toMatchObject({ matchedBy: 'message_keyword' })
  // Nothing is reported as unavailable, because the actor is excluded and no mailbox is missing.
  expect([mcpServers.email, unavailable]).toEqual([false, {}])
})
