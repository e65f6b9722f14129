/*
 * Runs whole starts against a fake platform and looks at what the user would meet: a question, an
 * error box, a window or none. Each test makes its own shell and prepares the settings, variables
 * or files before starting it. Some wait for the platform's end as well, because quitting may
 * finish after the start has returned.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { createTestShell, type TestShell } from '../testShell.ts'

let t: TestShell
afterEach(() => t.end())

test('the data folder is put in order before the server starts on it', async () => {
  t = createTestShell()
  const folder = join(t.platform.root, 'data')
  mkdirSync(folder)
  await t.shell.settings.writeDesktopSettings({ workspaceRootPath: folder })
  const steps: unknown[] = []
  // Replacing the method works because the start looks it up on the shell only when it is due. It
  // records its arguments and the port at that moment; null means that the server isn't ready yet.
  t.shell.relocation.repairWorkspaceRootDrift = async (...args) => {
    steps.push(args, t.shell.server.getReadyPort())
    return null
  }
  await t.start()
  expect(steps).toEqual([[folder, 'startup'], null])
  expect(t.platform.questions).toEqual([])

  // A second start of the application only raises the window that the first one has opened.
  expect(await t.platform.startAgain()).toBe(true)
  expect(t.platform.windows.map(({ timesInFront }) => timesInFront)).toEqual([1])
})

test('a missing data folder is begun anew only when the user says so', async () => {
  t = createTestShell()
  await t.shell.settings.writeDesktopSettings({ workspaceRootPath: '/not/mounted' })
  // Answers with the second button, which quits.
  t.platform.choose = () => 1
  await t.start()
  await t.platform.ended
  expect(t.platform.questions).toMatchObject([
    { title: '工作空间目录不存在', message: '设置中的工作空间目录不存在：\n/not/mounted' },
  ])
  expect([t.platform.windows, t.platform.errorBoxes]).toEqual([[], []])
  // The clean-up after each test ends only the shell that the variable holds last, so the first
  // one is ended here.
  await t.end()

  t = createTestShell()
  await t.shell.settings.writeDesktopSettings({ workspaceRootPath: '/not/mounted' })
  await t.start()
  // The server gets the missing folder itself, not the default one.
  expect(await (await t.askServer('/variables')).json()).toMatchObject({ WORKSPACE_PATH: '/not/mounted' })
})

test('a start that fails ends in one box with the reason', async () => {
  t = createTestShell()
  t.variables.CRASH = 'always'
  await t.start()
  await t.platform.ended
  expect(t.platform.errorBoxes).toEqual([
    { title: 'KavroTembry 启动失败', text: expect.stringContaining('The database is locked') },
  ])
  await t.end()

  t = createTestShell()
  mkdirSync(join(t.platform.folders.resources, 'config'))
  // Port 1 lies below 1024 and is refused with a message that opens with the file's name.
  writeFileSync(join(t.platform.folders.resources, 'config', 'desktop-cloud-oauth.json'), '{"desktopPort":1}')
  await t.start()
  expect(t.platform.errorBoxes).toMatchObject([{ text: expect.stringMatching(/^desktop-cloud-oauth.json /) }])
})

test('whoever quits during the start sees no failure', async () => {
  t = createTestShell()
  const started = t.start()
  // The first line in the log shows that the start is under way, so the quitting falls into the
  // middle of it.
  await expect.poll(() => t.logged().length).toBeGreaterThan(0)
  t.platform.quit()
  // The start must resolve, not reject, although it was broken off.
  await Promise.all([started, t.platform.ended])
  expect([t.platform.windows, t.platform.errorBoxes]).toEqual([[], []])
  expect(t.shell.server.getReadyPort()).toBeNull()
})
