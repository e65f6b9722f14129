/*
 * Runs the threads against files in a test environment, whose home folder serves as the workspace.
 * `add` identifies a mail and stores it, while `find` only identifies, so one check leaves nothing
 * behind for the next.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../../base/testEnvironment.ts'
import type { InboundMail } from '../fetching/inboundMail.ts'
import { createMailThreads, type MailThreads, threadFolderOf } from './threads.ts'

let env: TestEnvironment
let threads: MailThreads
let workspace: string

beforeEach(() => {
  env = createTestEnvironment()
  workspace = env.paths.getAppHomeDir()
  threads = createMailThreads(env, workspace)
})
afterEach(() => env.end())

/**
 * `more` is spread last, so a test names just the fields that matter to it.
 */
const letter = (more: Partial<InboundMail>): InboundMail => ({
  messageId: '<1@corp.com>',
  from: 'li@corp.com',
  to: ['desk@corp.com'],
  cc: [],
  bcc: [],
  subject: 'Sales',
  body: 'hello',
  date: new Date().toISOString(),
  inReplyTo: null,
  references: [],
  attachments: [],
  automatic: null,
  size: 1,
  senderAuth: {} as never,
  ...more,
})

/**
 * The result of identifyThread has to be handed on, since it decides whether a thread is created
 * or extended.
 */
async function add(mail: InboundMail) {
  const found = await threads.identifyThread(mail)
  await threads.addEmailToThread(found, mail, { authCode: 'AUTH-1', service: 'desk@corp.com' })
  return found.threadId
}
const find = async (more: Partial<InboundMail>) => {
  const { threadId, matchMethod } = await threads.identifyThread(letter({ messageId: '<new>', ...more }))
  return [threadId, matchMethod]
}

test('a mail finds its thread by mark, by what it answers or by its subject, and never that of another', async () => {
  const sales = await add(letter({}))
  const other = await add(letter({ messageId: '<2@corp.com>', subject: 'Other' }))
  await threads.addSystemReplyToThread('li@corp.com', sales, {
    messageId: '<reply>',
    body: null,
    service: 'desk@corp.com',
  })
  // Two marks compete: the one above the ">" line was written anew and must win over the quoted
  // one.
  const quoted = `#QX-${sales}\n> 对话 ID：#QX-${other}`
  expect(await find({ body: quoted })).toEqual([sales, 'signature'])
  expect(await find({ inReplyTo: '<reply>' })).toEqual([sales, 'messageId'])
  // A confirmation is in no thread.
  const toConfirmation = { inReplyTo: '<received>', references: ['<1@corp.com>', '<received>'] }
  expect(await find({ subject: '答复: Sales', ...toConfirmation })).toEqual([sales, 'messageId'])
  // Both prefixes have to come off before the subject equals "Other".
  expect(await find({ subject: '回复：Re: Other' })).toEqual([other, 'subject'])
  // The same subject without a prefix, answering nothing, begins a new thread.
  expect((await find({ subject: 'Other' }))[1]).toBe('new')
  // Mark, answered id and subject all point to Li's thread, yet the search stays among the threads
  // of Wang, who has none.
  const stranger = { from: 'wang@corp.com', inReplyTo: '<reply>', subject: 'Re: Sales' }
  expect((await find({ body: quoted, ...stranger }))[1]).toBe('new')
  await expect(threads.updateConversationId('wang@corp.com', sales, 'c')).rejects.toThrow()
})

test('a mail that is handled again stands once in its thread, which keeps what it had', async () => {
  const threadId = await add(letter({}))
  await threads.updateConversationId('li@corp.com', threadId, 'conversation')
  // With no mark, answered id or prefix, the repeated mail comes back to its thread because the id
  // is derived from sender and message id.
  expect(await add(letter({}))).toBe(threadId)
  expect(await add(letter({ messageId: '<2@corp.com>', inReplyTo: '<1@corp.com>' }))).toBe(threadId)
  const file = join(threadFolderOf(workspace, 'li@corp.com', threadId), 'thread.json')
  // Three calls of `add` leave two mails: the repeated one added no entry and did not reset the
  // conversation.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    conversationId: 'conversation',
    messageCount: 2,
    emails: [{ direction: 'inbound' }, { direction: 'inbound', resumedConversation: true }],
  })
})
