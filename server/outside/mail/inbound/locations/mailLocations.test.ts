/*
 * Tests the index of mail places together with the real files behind it, in a temporary home with
 * one workspace. Mails enter through the system inbox, and `search` compares what the index says
 * with what the files hold. Opening a second instance over the same files shows what outlives a
 * restart.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../../base/errors.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../../base/testEnvironment.ts'
import type { Workspace } from '../../../../workspaces/catalogue/index.ts'
import type { InboundMail } from '../fetching/inboundMail.ts'
import { storeToSystemEmailDirectory } from '../systemInbox.ts'
import { createMailLocations, type MailLocations } from './mailLocations.ts'

let env: TestEnvironment
let locations: MailLocations

/**
 * Knows `sales` alone; another id throws, which makes a move fail.
 */
const findWorkspace = async (id: unknown) => {
  if (id !== 'sales') throw new AppError('WORKSPACE_NOT_FOUND', 'Workspace not found')
  return { id, fullPath: join(env.paths.getAppHomeDir(), id) } as Workspace
}
/**
 * The index is written after a delay, so a new instance mostly has to find the mails by their
 * folders.
 */
const open = async () => {
  const made = createMailLocations(env, findWorkspace)
  await made.loadIndex()
  return made
}

beforeEach(async () => {
  env = createTestEnvironment()
  mkdirSync(join(env.paths.getAppHomeDir(), 'sales'), { recursive: true })
  locations = await open()
})
afterEach(() => env.end())

async function store(messageId: string, subject: string, date = new Date()) {
  const mail = {
    messageId,
    subject,
    from: 'li@corp.com',
    to: ['desk@corp.com'],
    body: subject,
    attachments: [],
  }
  // The subject serves as arrival id too: the same id and subject again is a repeat, while another
  // subject makes it another mail.
  await storeToSystemEmailDirectory(
    env,
    locations,
    { ...mail, date: date.toISOString(), size: 1 } as unknown as InboundMail,
    { arrivalId: subject, reason: 'no_auth_code', isAuthFailed: false },
  )
}
/**
 * The subject comes from the index and the body from the stored file, so a lost file shows as
 * undefined.
 */
const search = async (it = locations) =>
  (await it.searchEmails({})).items.map(({ subject, content }) => [subject, content?.emails[0]?.body])

test('no id of a mail leads out of the system inbox or replaces another mail', async () => {
  // The last id has 900 bytes in UTF-8, over the limit of 200, so its folder name ends in a hash.
  for (const [index, id] of ['<a>', '<a>', '<../../x>', '<..>', `<${'长'.repeat(300)}>`].entries()) {
    await store(id, `mail ${index}`)
  }
  // Its handling has failed after that, and begins anew.
  await store('<a>', 'mail 0')
  const all = [0, 1, 2, 3, 4].map((index) => [`mail ${index}`, `mail ${index}`])
  expect((await search()).sort()).toEqual(all)
  expect(existsSync(join(env.paths.getSystemDir(), 'x'))).toBe(false)
  // As after a kill, before the index was written.
  expect((await search(await open())).sort()).toEqual(all)
})

test('a mail goes along with whoever assigns it, and is gone when it is deleted', async () => {
  await store('<../a>', 'first')
  await store('<b>', 'second')
  const moved = await locations.bulkMoveEmails(['<../a>', '<none>'], 'sales')
  expect(moved).toMatchObject({ success: 1, failed: 1, errors: [{ threadId: '<none>' }] })
  expect(await locations.bulkMoveEmails(['<b>'], 'elsewhere')).toMatchObject({ success: 0 })
  expect((await search()).sort()).toEqual([
    ['first', 'first'],
    ['second', 'second'],
  ])
  // Setting an existing key of a `Map` keeps its position, so the moved mail is still first.
  expect(locations.list().map(({ status }) => status)).toEqual(['assigned', 'unassigned'])
  await locations.bulkDeleteEmails(['<../a>', '<b>'])
  expect(await search(await open())).toEqual([])
})

test('a mail follows the folder in which it lies, and not its name', async () => {
  const [sales, old] = ['sales', 'old'].map((name) => join(env.paths.getAppHomeDir(), name)) as [
    string,
    string,
  ]
  await store('<a>', 'first')
  await locations.bulkMoveEmails(['<a>'], 'sales')
  renameSync(sales, old)
  mkdirSync(sales)
  await store('<b>', 'second')
  await locations.bulkMoveEmails(['<b>'], 'sales')
  // Both records say `sales` here; just the thread of `<a>` lies in the renamed folder.
  await locations.followWorkspace('sales', old)
  expect(locations.list().map(({ workspaceId }) => workspaceId)).toEqual(['old', 'sales'])
})

test('a mail is cleared after its time here, whatever date its sender has given it', async () => {
  await store('<a>', 'first', new Date(0))
  await locations.cleanupOldIndex()
  expect(await search()).toHaveLength(1)
  // One day more than the 90 of retention. Timers stay real, as only `Date` is faked.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 91 * 86_400_000 })
  await locations.cleanupOldIndex()
  vi.useRealTimers()
  expect(await search(await open())).toEqual([])
})
