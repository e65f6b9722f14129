/*
 * Drives relocation through a whole test shell that starts on the folder old, with one workspace
 * and a config that names its path, and mostly switches to the folder new beside it. Success is
 * judged from outside: by the folder the running server reports, by the files on disk and by the
 * saved settings. To bring about a failure at a chosen moment, tests set variables or replace
 * functions of the shell before they ask for the switch.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestShell, type TestShell } from '../testShell.ts'
import { formatBytesForHuman } from './folderSize.ts'

let t: TestShell
let source: string
let target: string

beforeEach(async () => {
  t = createTestShell()
  source = join(t.platform.root, 'old')
  target = join(t.platform.root, 'new')
  mkdirSync(join(source, '.sorvane'), { recursive: true })
  mkdirSync(join(source, 'Sales'))
  writeFileSync(join(source, 'Sales', 'own.txt'), 'own')
  const config = { [keyOf(source)]: { originalPath: join(source, 'Sales') } }
  writeFileSync(join(source, '.sorvane', 'project-config.json'), JSON.stringify(config))
  await t.shell.settings.writeDesktopSettings({
    workspaceRootPath: source,
    recentWorkspacePaths: ['/c', source],
  })
  await t.start()
})
afterEach(() => t.end())

/**
 * The root is part of the key as well as of originalPath: /tmp/old gives tmp-old-Sales. A move
 * therefore has to rewrite both.
 */
const keyOf = (root: string) => join(root, 'Sales').slice(1).replaceAll('/', '-')
const relocate = (mode: string, targetPath = target) =>
  t.shell.relocation.relocateWorkspace({ mode, targetPath })
async function servedFolder(): Promise<unknown> {
  const variables = (await (await t.askServer('/variables')).json()) as Record<string, unknown>
  return variables.WORKSPACE_PATH
}
const configIn = (root: string) =>
  JSON.parse(readFileSync(join(root, '.sorvane', 'project-config.json'), 'utf8'))
/** Beside the data folders nothing may be left of the work. */
const leftovers = () => readdirSync(t.platform.root).filter((name) => name.startsWith('.'))

test('moved data is served from the new folder, and the old one keeps its own', async () => {
  // A folder that holds just a .DS_Store passes as empty, and the move has to set it aside before
  // the copy takes its place.
  mkdirSync(target)
  writeFileSync(join(target, '.DS_Store'), '')
  expect(await relocate('move')).toEqual({
    success: true,
    mode: 'move',
    workspacePath: target,
    previousPath: source,
    keepSession: true,
    baseUrl: t.shell.server.getServerBaseUrl(),
  })
  expect(await servedFolder()).toBe(target)
  expect(readFileSync(join(target, 'Sales', 'own.txt'), 'utf8')).toBe('own')
  expect(configIn(target)).toEqual({ [keyOf(target)]: { originalPath: join(target, 'Sales') } })
  // The paths are rewritten in the staging copy, so the config of the old folder still names the
  // old root.
  expect(configIn(source)).toEqual({ [keyOf(source)]: { originalPath: join(source, 'Sales') } })
  // The new folder comes first and the old one second, ahead of /c, which stood before it in the
  // settings.
  expect(await t.shell.settings.getRecentWorkspacePaths()).toEqual([target, source, '/c'])
  expect(leftovers()).toEqual([])
  expect(t.logged()).toContain(
    `INFO Workspace root identity aligned | phase=relocate-move | workspace=${target} | reason=no-drift`,
  )
})

test('data that is opened at a new place is realigned before the server sees it', async () => {
  expect(await relocate('new')).toMatchObject({ success: true, keepSession: false })
  expect(await servedFolder()).toBe(target)
  mkdirSync(join(target, '.sorvane'))
  mkdirSync(join(target, 'Sales'))
  writeFileSync(
    join(target, '.sorvane', 'project-config.json'),
    JSON.stringify({ 'gone-Sales': { originalPath: '/gone/Sales' } }),
  )
  // The target is the folder being served, and opening the current folder is refused. Going to the
  // source and back is what gets the changed config read as that of a newly opened folder.
  expect(await relocate('open', source)).toMatchObject({ success: true, workspacePath: source })
  expect(await relocate('open', target)).toMatchObject({ success: true })
  expect(configIn(target)).toEqual({ [keyOf(target)]: { originalPath: join(target, 'Sales') } })
})

test('where the new folder is of no use, the server goes back to the old one', async () => {
  // The copy itself succeeds; the failure comes when the server starts on the new folder.
  t.variables.CRASH = target
  const failed = await relocate('move')
  expect(failed).toMatchObject({ success: false, rolledBack: true, workspacePath: source })
  expect(failed).toMatchObject({ error: expect.stringContaining('The database is locked') })
  expect(await servedFolder()).toBe(source)
  // Going back doesn't delete the finished copy.
  expect(existsSync(join(target, 'Sales', 'own.txt'))).toBe(true)

  // CRASH still names the target, so this switch fails too. The setting must come back just as it
  // was, not filled in with the folder in use.
  await t.shell.settings.writeDesktopSettings({ workspaceRootPath: '' })
  await relocate('open')
  expect(await t.shell.settings.getConfiguredWorkspacePath()).toBe('')
})

test('a copy that fails leaves nothing behind', async () => {
  // The person puts something there while the server ends.
  const { stopEmbeddedServerAndWait } = t.shell.server
  // The target doesn't exist yet when the request is checked, so the refusal comes from the move's
  // own look into the folder before it copies.
  t.shell.server.stopEmbeddedServerAndWait = async () => {
    await stopEmbeddedServerAndWait()
    mkdirSync(target, { recursive: true })
    writeFileSync(join(target, 'mine.txt'), 'mine')
  }
  expect(await relocate('move')).toEqual({
    success: false,
    error: '搬家目标目录不为空',
    rolledBack: true,
    workspacePath: source,
  })
  expect(await servedFolder()).toBe(source)
  expect(readdirSync(target)).toEqual(['mine.txt'])
  expect(leftovers()).toEqual([])
})

test.for([
  ['during a copy', false],
  ['just before it', true],
] as const)('whoever quits %s finds the old folder again, and no half copy', async ([, isBefore]) => {
  const { run } = t.env.processes
  const copying = Promise.withResolvers<void>()
  // Just cp is swapped, for a sleep that gets the same options and with them the abort signal. It
  // would last a minute, so the test depends on quitting to end it.
  t.env.processes.run = async (tool, args, options) => {
    if (tool !== 'cp') return run(tool, args, options)
    copying.resolve()
    // The promise is already resolved, so the quit comes within these 200 ms, before the process
    // exists. A signal that was aborted earlier must stop it as well.
    if (isBefore) await pause(200)
    return run('sleep', ['60'], options)
  }
  const moving = relocate('move')
  await copying.promise
  // The staging folder is made before cp is called. The backup of the target would come after the
  // copy, so there is one name and not two.
  expect(leftovers()).toHaveLength(1)
  t.platform.quit()
  // Quitting has to wait for the clean-up, or the half copy would still be there on the next line.
  await t.platform.ended
  expect(leftovers()).toEqual([])
  // The ended process leaves no error output, so the message is the general one.
  expect(await moving).toMatchObject({ success: false, error: '复制失败', workspacePath: source })
  // After a quit the way back must not start a server again.
  expect(t.shell.server.getReadyPort()).toBeNull()
})

test('what speaks against a folder is said before anything is touched', async () => {
  const { home, documents, userData } = t.platform.folders
  const inspect = (path: string, mode: string) => t.shell.relocation.inspectWorkspaceTarget(path, mode)
  mkdirSync(join(target, 'full'), { recursive: true })
  // This serves as the path that is not a folder, and together with full it makes the target not
  // empty.
  writeFileSync(join(target, 'file'), '')
  for (const [path, mode, code] of [
    ['', 'open', 'no-target'],
    [home, 'open', 'forbidden-root'],
    [join(home, '..'), 'open', 'forbidden-root'],
    [documents, 'new', 'forbidden-root'],
    [join(userData, 'data'), 'new', 'forbidden-root'],
    ['/usr', 'open', 'forbidden-root'],
    [source, 'open', 'current-folder'],
    [join(source, 'copy'), 'move', 'inside-current-folder'],
    [join(target, 'file'), 'open', 'not-a-folder'],
    [join(target, 'none'), 'open', 'missing-folder'],
    [join(target, 'a"b'), 'new', 'unsuitable-name'],
    [target, 'move', 'target-not-empty'],
    [target, 'sideways', 'unknown-mode'],
  ] as const) {
    // The path is compared along with the result so that a failing case shows which one it was.
    expect([path, await inspect(path, mode)]).toMatchObject([path, { ok: false, code }])
  }
  // Relocating makes the same check itself, so a caller that didn't inspect first gets the same
  // refusal and its code.
  expect(await relocate('move', join(source, 'copy'))).toEqual({
    success: false,
    error: '新位置不能在当前的数据文件夹里面。',
    code: 'inside-current-folder',
  })
  // The ~ stands for the home folder, so this is not the filled target from above.
  expect(await inspect(`~/${basename(target)}`, 'move')).toMatchObject({
    ok: true,
    path: join(home, basename(target)),
    warnings: [expect.stringMatching(/^将复制 \d+ KB 数据/), `原来的数据会留在 ${source}。`],
  })

  // As long as this restart isn't released, a switch is turned away. After the release the next
  // call gets as far as its unknown mode.
  const release = t.shell.server.beginRestart()!
  expect(await relocate('open')).toEqual({ success: false, error: '内置服务正在重启，请稍后再试。' })
  release()
  expect(await relocate('sideways')).toEqual({ success: false, error: '未知的切换方式。' })
  expect(await servedFolder()).toBe(source)
})

test('whoever leaves the data behind or stops works is told so', async () => {
  const warnings = async (mode: string) =>
    (await t.shell.relocation.inspectWorkspaceTarget(target, mode)).warnings
  expect(await warnings('new')).toEqual([])
  // The memory count is null and must not appear in the text; of the 2 routines the 1 enabled is
  // told in brackets.
  t.variables.INVENTORY = JSON.stringify({
    workspaceCount: 3,
    sessionCount: 20,
    routineCount: 2,
    enabledRoutineCount: 1,
    suppressedMemoryCount: null,
    activeProviderLabel: '公司网关',
    hasAccountDb: true,
  })
  t.variables.RUNNING = '{"count":2}'
  await t.shell.server.stopEmbeddedServerAndWait()
  // Without a running server there is no port to ask, so the inventory set above stays untold.
  expect(await warnings('new')).toEqual([])
  await t.shell.server.startEmbeddedServer()
  const kept = '3 个工作空间、20 个会话、2 个例行任务（1 个已启用）、AI 连接“公司网关”、登录账号'
  const told = `这些内容会留在当前的数据文件夹里，不会带过去：${kept}。`
  const running = '还有 2 件在做，切换会停下它。'
  expect(await warnings('new')).toEqual([told, running])
  mkdirSync(target)
  expect(await warnings('open')).toEqual(['这个文件夹里还没有数据，将从头开始。', told, running])
  // The first two warnings of a move are the size of the copy and where the old data stays.
  // Nothing is left behind without a copy, so the inventory is not told.
  expect((await warnings('move')).slice(2)).toEqual([running])
})

// 1536 / 1024 gives 1.5, while a whole 10 is written without decimals. TB is the last unit, so
// 2048 of them stay TB.
test.each([
  [Number.NaN, '未知'],
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [10 * 1024, '10 KB'],
  [2048 * 1024 ** 4, '2048 TB'],
])('%s bytes are %s', (bytes, text) => expect(formatBytesForHuman(bytes)).toBe(text))
