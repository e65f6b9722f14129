/*
 * Exercises the main window, its bridge answers and its two ways of recovery against a whole test
 * shell with a small server. Each test gets a freshly started shell. Tests call the window's own
 * event handlers or send bridge requests as the page would, then look at what the fake platform
 * recorded: loaded and opened addresses, cleared storage, error boxes and windows. Work that goes
 * on after an answer, such as a rebuild, is awaited by polling.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { FakeWindow } from '../platform/fakePlatform.ts'
import { createTestShell, type TestShell } from '../testShell.ts'
import { installBlankRootRecovery } from './blankRootRecovery.ts'
import { probeRendererPageStatus } from './probeRendererPageStatus.ts'

let t: TestShell
let window: FakeWindow
let base: string

beforeEach(async () => {
  t = createTestShell()
  window = await t.start()
  base = t.shell.server.getServerBaseUrl()
})
afterEach(() => t.end())

const failure = { code: 'ConnectionRefused', description: '<refused>', isMainFrame: true }
/**
 * Undoes the encoding of a data address: the page's text begins after the first comma.
 */
const pageText = (url: string) => decodeURIComponent(url.slice(url.indexOf(',')))

test('the window shows the server and nothing else; the rest opens outside', () => {
  const { navigate, newWindow } = window.options.on
  expect(window.loaded).toEqual([`${base}/app`])
  expect(window.options.bridge?.answers(base)).toBe(true)
  // The bridge compares the whole origin, so another port on the same host gets no answer.
  expect(window.options.bridge?.answers('http://127.0.0.1:1')).toBe(false)

  expect(navigate?.(`${base}/other`)).toBe(true)
  expect(navigate?.('https://example.org/')).toBe(false)
  // A new window goes to the browser even for the server's own address, while a `file:` address is
  // dropped.
  newWindow?.(`${base}/file.pdf`)
  newWindow?.('file:///etc/passwd')
  expect(t.platform.opened).toEqual(['https://example.org/', `${base}/file.pdf`])
})

test('a file that the page has made is saved when the page would show it', () => {
  const clicked: object[] = []
  window.page = {
    document: {
      createElement: () => ({
        click() {
          // The copy keeps `href` and `download` as they were at the moment of the click.
          clicked.push({ ...this })
        },
      }),
    },
  }
  window.options.on.newWindow?.(`blob:${base}/1234`)
  // A blob of another origin isn't saved, and its scheme isn't one that is opened outside.
  window.options.on.newWindow?.('blob:https://example.org/1234')
  expect(clicked).toEqual([expect.objectContaining({ href: `blob:${base}/1234`, download: '' })])
})

test('a page that cannot be loaded is explained once, without trusting its description', () => {
  // A frame that fails leaves the page alone; only the main frame counts.
  window.options.on.loadFailed?.({ ...failure, url: `${base}/frame`, isMainFrame: false })
  expect(window.loaded).toHaveLength(1)
  window.options.on.loadFailed?.({ ...failure, url: `${base}/app` })
  window.options.on.crashed?.()
  // The app and one failure page: the crash finds the window already recovered and loads nothing
  // more.
  expect(window.loaded).toHaveLength(2)
  expect(pageText(window.loaded[1]!)).toContain('&lt;refused&gt;')
  expect(pageText(window.loaded[1]!)).toContain(`<a href="${base}/app">重新载入</a>`)
})

describe('after the data folder has changed', () => {
  const removed: string[] = []
  // Records the removed keys, so the test sees whether the sign-in was taken away.
  const signedInPage = { localStorage: { removeItem: (key: string) => removed.push(key) } }

  function relocationAnswers(mode: string): void {
    // Replaces the relocation itself; what is tested is the rebuild that follows a success.
    t.shell.relocation.relocateWorkspace = async () => ({ success: true, mode }) as never
  }
  // Closed windows stay in the list, so the second entry is the replacement.
  const nextWindow = () => expect.poll(() => t.platform.windows.length).toBe(2)

  test('a new window takes the place of the old one, which stays signed in only with moved data', async () => {
    for (const [mode, expected] of [
      ['move', []],
      ['open', ['auth-token']],
    ] as const) {
      // Emptied in place, because `signedInPage` writes to this same array.
      removed.length = 0
      const old = t.platform.windows.at(-1)!
      old.page = signedInPage
      relocationAnswers(mode)
      expect(await old.request('workspace:relocate', { mode, targetPath: '/x' })).toMatchObject({
        success: true,
      })
      // The main window is null during the change, which already differs from `old`; the next poll
      // waits for the real successor.
      await expect.poll(() => t.shell.window.getMainWindow()).not.toBe(old)
      await expect.poll(() => t.shell.window.getMainWindow()).not.toBeNull()
      expect(removed).toEqual(expected)
      expect(old.isOpen()).toBe(false)
    }
    // Two of the three clearings belong to the two relocations, the other to the start. No
    // `localStorage` entry appears, since the script in the page succeeded.
    expect(t.platform.cleared).toEqual(Array(3).fill(`default ${base} serviceWorkers cacheStorage`))
    // Closing the old window doesn't quit, because it was no longer the main one by then.
    expect(t.platform.hasEnded()).toBe(false)
  })

  test('a page whose script fails loses its whole storage instead', async () => {
    // This window has no page set, so the script that removes the token fails and the storage is
    // cleared from outside.
    relocationAnswers('new')
    await window.request('workspace:relocate')
    await nextWindow()
    expect(t.platform.cleared).toContain(`default ${base} localStorage`)
  })

  test('without a new window the user is told, and the application ends', async () => {
    // An unknown mode is refused before anything is closed, so the user gets the error box but
    // keeps the window.
    relocationAnswers('somehow')
    t.platform.createWindow = async () => {
      throw new Error('No screen')
    }
    await window.request('workspace:relocate')
    await expect.poll(() => t.platform.errorBoxes).toMatchObject([{ title: 'KavroTembry 窗口恢复失败' }])
    expect(t.logged().at(-1)).toContain('Unsupported workspace relocation mode: somehow')

    // With a valid mode the old window is closed first. The new one can't be created, so no window
    // is left and the application quits.
    relocationAnswers('move')
    await window.request('workspace:relocate')
    await t.platform.ended
  })
})

test('what the page asks is answered in words, whatever fails', async () => {
  const { platform, shell, variables } = t
  const ask = window.request
  expect(await ask('dialog:select-directory')).toEqual({ success: false, canceled: true, path: '' })
  platform.chosenFolder = '/chosen'
  expect(await ask('dialog:select-directory')).toEqual({ success: true, canceled: false, path: '/chosen' })

  expect(await ask('shell:open-path', '  ')).toEqual({ success: false, error: '路径不能为空' })
  expect(await ask('shell:open-path', ' /a ')).toEqual({ success: true, path: '/a' })
  // From here on the platform returns this text instead of opening, so '/b' doesn't join the
  // opened paths.
  platform.openError = 'No such file'
  expect(await ask('shell:open-path', '/b')).toEqual({ success: false, error: 'No such file' })
  expect(platform.opened).toEqual(['/a'])

  shell.relocation.inspectWorkspaceTarget = async (...args) => ({ ok: true, args }) as never
  // Without a payload, the path is empty and the mode is 'open'.
  expect(await ask('workspace:inspect-target')).toEqual({ ok: true, args: ['', 'open'] })
  shell.relocation.inspectWorkspaceTarget = async () => {
    // An empty message brings out the handler's own words.
    throw new Error('')
  }
  expect(await ask('workspace:inspect-target', null)).toEqual({
    ok: false,
    code: 'inspect-failed',
    message: '检查目录失败',
    warnings: [],
  })

  await shell.settings.writeDesktopSettings({ workspaceRootPath: '/data', recentWorkspacePaths: ['/old'] })
  expect(await ask('workspace:apply')).toEqual({ success: true, workspacePath: '/data', baseUrl: base })
  const context = { success: true, workspacePath: '/data', recentWorkspacePaths: ['/old'] }
  expect(await ask('workspace:context')).toEqual(context)
  // Takes effect when `workspace:apply` restarts the server: the child prints its error and exits,
  // and that text reaches the page.
  variables.CRASH = 'always'
  expect(await ask('workspace:apply')).toMatchObject({
    success: false,
    error: expect.stringContaining('The database is locked'),
  })
})

describe('a page that stays blank', () => {
  // A text gives a page with a filled root element; null gives one without any root.
  function pageWith(text: string | null) {
    const element = (id: string) => ({
      id,
      innerHTML: '',
      textContent: text,
      childElementCount: 1,
      // The fake never parses `innerHTML`, so the panel's button isn't found and no listener is
      // attached.
      addEventListener() {},
    })
    const elements = text === null ? [] : [element('root')]
    return {
      elements,
      document: {
        // Reads the list at each call, so a root that the panel code creates and appends is found
        // afterwards.
        getElementById: (id: string) => elements.find((each) => each.id === id) ?? null,
        createElement: () => element(''),
        body: { append: (each: (typeof elements)[0]) => elements.push(each) },
      },
    }
  }
  const recover = async (text: string | null) => {
    const page = pageWith(text)
    window.page = page
    // Waits 1 ms instead of the usual 20 seconds, with a fixed page status.
    await installBlankRootRecovery(window, t.env.logs, async () => '404', 1)
    return page.elements.map(({ innerHTML }) => innerHTML.includes('界面未能完成加载'))
  }

  test('gets a panel with a way out', async () => {
    // The three cases are visible text, whitespace that trims to nothing, and a root that has to
    // be created.
    expect(await recover('Hello')).toEqual([false])
    expect(await recover(' \n')).toEqual([true])
    expect(await recover(null)).toEqual([true])
    expect(t.logged().at(-1)).toBe('ERROR Renderer root stayed blank for 1ms | pageStatus=404')
  })

  test('and the log tells what the server says about its address', async () => {
    expect(await probeRendererPageStatus(`${base}/app`, base)).toBe('200')
    // A data address has no server origin, so it is skipped without a request.
    expect(await probeRendererPageStatus('data:text/html,x', base)).toBe('skipped(data:)')
    expect(await probeRendererPageStatus('nowhere', base)).toBe('unknown-url')
    // With the server stopped, the same address that gave 200 is refused, and the error's code
    // goes into the result.
    await t.shell.server.stopEmbeddedServerAndWait()
    expect(await probeRendererPageStatus(`${base}/app`, base)).toBe('error(ECONNREFUSED)')
  })
})
