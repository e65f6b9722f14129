/*
 * Runs the whole test shell against a fake platform to check what happens between a request to
 * quit and the end of the process. `RUNNING` sets what the server answers about running work,
 * `choose` stands for the user's click, and `ended` resolves when the application is over. A fresh
 * shell for each test keeps questions and logs apart.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestShell, type TestShell } from '../testShell.ts'

let t: TestShell

beforeEach(() => {
  t = createTestShell()
})
afterEach(() => t.end())

test('while work runs, closing the window asks first, and staying opens it again', async () => {
  t.variables.RUNNING = '{"count":3}'
  const window = await t.start()
  const answers = [Promise.withResolvers<number>(), Promise.withResolvers<number>()]
  // Each question waits for its own answer, so the test decides how long a prompt stays open.
  t.platform.choose = () => answers[t.platform.questions.length - 1]!.promise

  await window.close()
  t.platform.quit()
  await expect
    .poll(() => t.platform.questions)
    .toMatchObject([{ message: '还有 3 件在做，退出会停下它。', buttons: ['不退出', '退出并停下'] }])
  // A second quit during the open question is held too, but must not ask again.
  t.platform.quit()
  answers[0]?.resolve(0)
  await expect.poll(() => t.shell.window.getMainWindow()?.isOpen()).toBe(true)
  expect(t.platform.questions).toHaveLength(1)
  expect(t.shell.server.getReadyPort()).not.toBeNull()

  t.platform.quit()
  answers[1]?.resolve(1)
  await t.platform.ended
  expect(t.logged().slice(-4)).toEqual([
    'INFO Quit confirmation | running=3 | choice=quit',
    'INFO App before-quit received',
    'INFO Sent SIGTERM to embedded server',
    'INFO Embedded server exited | code=0 | signal=none',
  ])
})

test('an application whose window cannot be opened again ends', async () => {
  t.variables.RUNNING = '{"count":1}'
  const window = await t.start()
  // From here a closed window cannot come back, so staying would leave an application that nobody
  // can reach.
  t.platform.createWindow = () => Promise.reject(new Error('The screen is gone'))
  await window.close()
  await t.platform.ended
  expect(t.logged()).toContain('ERROR Main window could not be opened again: The screen is gone')
})

// The last answer has a valid count but is longer than 4096 characters, and still counts as no
// work.
test.each([
  '{"count":0}',
  '{"count":-1}',
  '{"count":"3"}',
  '{"error":"Not found"}',
  '<html>',
  `{"count":3,"more":"${'x'.repeat(4096)}"}`,
])('nothing is asked for the answer %.30s', async (running) => {
  t.variables.RUNNING = running
  await t.start()
  t.platform.quit()
  await t.platform.ended
  expect(t.platform.questions).toEqual([])
})

test('a question that cannot be shown keeps nobody in', async () => {
  t.variables.RUNNING = '{"count":1}'
  await t.start()
  t.platform.choose = () => {
    throw new Error('No screen')
  }
  t.platform.quit()
  await t.platform.ended
  expect(t.logged()).toContain('WARN Quit confirmation failed: No screen')
})

test('a server that ends by itself is told before the application ends', async () => {
  await t.start()
  // The crash may break off this very request, so its failure is expected.
  await t.askServer('/crash').catch(() => {})
  await t.platform.ended
  expect(t.platform.errorBoxes).toEqual([
    { title: 'KavroTembry 后台服务已停止', text: expect.stringContaining(t.env.logs.serverLogPath) },
  ])
  expect(t.platform.questions).toEqual([])
})
