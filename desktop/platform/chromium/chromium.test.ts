/*
 * Tests the platform made of Chromium windows, mostly against real browsers. Three tests need no
 * screen and come first; the others share one screen, one platform and one local server, which are
 * started once. What the server was asked for and what the windows reported is collected in lists
 * that start empty for each test. Windows are closed after each test, since a window left open on
 * the lasting session would keep the next test from opening its own.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { type Closing, createClosing } from '../../../server/base/closing.ts'
import { createLog } from '../../../server/base/log.ts'
import type { PageChannels, Platform, PlatformWindow, Question, WindowOptions } from '../platform.ts'
import { createChromiumPlatform } from './index.ts'
import { linuxFolders } from './linuxFolders.ts'
import { claimSingleInstance } from './singleInstance.ts'
import { missingForScreen, startTestScreen, type TestScreen } from './testScreen.ts'

/**
 * Makes the object that pages find as desktop. What ask sends arrives at the echo handler below
 * without the channel's name, and listen returns the function that ends the subscription.
 */
const createBridge = ({ request, subscribe }: PageChannels) => ({
  ask: (...args: unknown[]) => request('echo', ...args),
  listen: (callback: (message: unknown) => void) => subscribe('news', callback),
})

/**
 * The parts of a page's global object that the tests use. Functions given to run refer to nothing
 * of this module, only to their parameters and to what every page has; values from the test are
 * passed as arguments. The field heard isn't the browser's, a test puts it there.
 */
interface PageScope {
  location: { href: string }
  document: { title: string; createElement(name: string): { href: string; target: string; click(): void } }
  localStorage: { getItem(key: string): string | null; setItem(key: string, value: string): void }
  desktop?: ReturnType<typeof createBridge>
  innerWidth: number
  innerHeight: number
  resizeTo(width: number, height: number): void
  open(url: string): void
  close(): void
  heard: unknown[]
}

// Covers three forms of entry: $HOME/ alone becomes the home folder without a slash at its end,
// $HOME in front of a name is filled in, and an absolute path stays as it is.
test('the folders of the desktop have the names of its language', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  mkdirSync(join(home, '.config'))
  const names =
    'XDG_DESKTOP_DIR="$HOME/"\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\nXDG_DOWNLOAD_DIR="/data/new"\n'
  writeFileSync(join(home, '.config', 'user-dirs.dirs'), names)
  expect(linuxFolders({ HOME: home })).toMatchObject({
    userData: join(home, '.config', 'KavroTembry'),
    desktop: home,
    documents: join(home, 'Dokumente'),
    downloads: '/data/new',
  })
  rmSync(home, { recursive: true })
})

test('a start while the application is ending waits for its place', async () => {
  const [first, second] = [createClosing(createLog()), createClosing(createLog())]
  const claim = (closing: Closing) => claimSingleInstance('/of a test', closing, async () => false)
  expect(await claim(first)).toBe(true)
  // Not awaited yet: the first claim still holds the place, and this one resolves only after
  // closeAll has released it.
  const later = claim(second)
  await first.closeAll()
  expect(await later).toBe(true)
  await second.closeAll()
})

test('a browser that ends at once is told with its own words', async () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  // As in a real one, its pipes are closed before it is gone.
  const script = '#!/bin/sh\nexec 3>&- 4>&-\nsleep 0.1\necho "Not for root" >&2\n'
  // Being first on the PATH and executable, this script is started in place of a real browser. Its
  // closed pipes reject the pending command at once, yet the error has to wait for the exit,
  // because the explanation is written to stderr 0.1 seconds later.
  writeFileSync(join(home, 'chromium'), script, { mode: 0o755 })
  const platform = createChromiumPlatform({ HOME: home, TMPDIR: home, PATH: `${home}:${process.env.PATH}` })
  await expect(platform.defaultSession.clearStorage('http://127.0.0.1', [])).rejects.toThrow('Not for root')
  rmSync(home, { recursive: true })
})

describe.skipIf(missingForScreen.length > 0)(
  'a desktop made of Chromium windows',
  { timeout: 120_000 },
  () => {
    let screen: TestScreen
    let platform: Platform
    let server: Server
    let base: string
    let requests: string[]
    let events: unknown[][]
    let windows: PlatformWindow[]
    // Resolved by the platform when it has ended, which lets the cleanup wait for that.
    const end = Promise.withResolvers<void>()

    beforeAll(async () => {
      screen = await startTestScreen()
      platform = createChromiumPlatform(screen.variables, end.resolve)
      platform.answer('echo', (args) => {
        if (args[0] === 'fail') throw new Error('as told')
        return args
      })
      // Each request is noted before it is answered, so a test can prove that an address was not
      // fetched. The redirect leads to an address with token=, which the windows opened here
      // refuse.
      server = createServer(({ url = '' }, answer) => {
        requests.push(url)
        if (url === '/redirect') return answer.writeHead(302, { location: '/?token=abc' }).end()
        answer.setHeader('content-type', 'text/html')
        answer.end(`<title>${url}</title>${url === '/frames' ? '<iframe src="/frame"></iframe>' : ''}`)
      }).listen(0, '127.0.0.1')
      // Port 0 lets the system choose a free one, which is known only once the server listens.
      await new Promise((resolve) => server.once('listening', resolve))
      base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    })
    // The screen goes last, after the platform has reported its end, because the browsers are
    // shown on it.
    afterAll(async () => {
      platform.quit()
      await end.promise
      server.close()
      await screen.end()
    })
    beforeEach(() => {
      requests = []
      events = []
      windows = []
    })
    // Some tests have closed their windows already, so closing one a second time must do no harm.
    afterEach(async () => {
      for (const window of windows) await window.close()
    })

    // Opens a window that notes its events by name, and remembers it for the cleanup. The given
    // options replace whole entries: a different on would drop all the handlers here.
    async function open(options: Partial<WindowOptions> = {}): Promise<PlatformWindow> {
      const note =
        (name: string) =>
        (...args: unknown[]) =>
          void events.push([name, ...args])
      const window = await platform.createWindow({
        title: '工作空间',
        width: 800,
        height: 600,
        minWidth: 400,
        minHeight: 300,
        session: platform.defaultSession,
        bridge: { name: 'desktop', create: createBridge, answers: (origin) => origin === base },
        on: {
          // False cancels the navigation, also when a redirect leads to the address.
          navigate: (url) => !url.includes('token='),
          newWindow: note('newWindow'),
          loadFailed: note('loadFailed'),
          crashed: note('crashed'),
          closed: note('closed'),
        },
        ...options,
      })
      windows.push(window)
      return window
    }

    test('the page of the right origin reaches the application, and is reached', async () => {
      const window = await open()
      await window.load(`${base}/frames`)
      // Quotes and the line separator U+2028 would break a text that is pasted carelessly into a
      // script, so they have to come back unchanged. An error thrown by the handler rejects the
      // page's promise with the same message.
      const answers = await window.run(async ({ desktop }: PageScope, text: string) => {
        const failure = await desktop?.ask('fail').catch(String)
        return [await desktop?.ask(text, 1), failure]
      }, 'a "quoted" 图\u2028')
      expect(answers).toEqual([['a "quoted" 图\u2028', 1], 'Error: as told'])

      // The second listener ends the first one while a message is being delivered. Message 1
      // therefore reaches both, message 2 only the second, and heard becomes 1, 1, 2. Nobody
      // listens to other, so its 0 doesn't appear.
      await window.run((page: PageScope) => {
        page.heard = []
        const stop = page.desktop?.listen((message) => page.heard.push(message))
        page.desktop?.listen((message) => {
          page.heard.push(message)
          stop?.()
        })
      })
      window.push('other', 0)
      window.push('news', 1)
      window.push('news', 2)
      await expect.poll(() => window.run(({ heard }: PageScope) => heard)).toEqual([1, 1, 2])

      // The same server under another name is another origin, which the bridge's answers function
      // refuses.
      await window.load(`${base.replace('127.0.0.1', 'localhost')}/other`)
      // The request stays open, so the timer wins after 200 ms. A page without the bridge would
      // give undefined at once, so silence also shows that the object is there.
      const isAnswered = window.run(({ desktop }: PageScope) =>
        Promise.race([
          desktop?.ask('anything'),
          new Promise((resolve) => setTimeout(resolve, 200, 'silence')),
        ]),
      )
      expect(await isAnswered).toBe('silence')
      await window.close()
      expect(events).toEqual([['closed']])
    })

    test('cancelled addresses and new windows are never requested', async () => {
      const window = await open()
      await window.load(`${base}/start`)
      await expect.poll(() => window.run(({ document }: PageScope) => document.title)).toBe('/start')
      // The server answers with a redirect to /?token=abc, and the navigation must end there with
      // the old page still shown.
      await window.run(({ location }: PageScope) => {
        location.href = '/redirect'
      })
      await expect.poll(() => requests).toContain('/redirect')
      // Two ways to a new window, by script and by link. Both are reported with their full address
      // instead of being opened.
      await window.run(({ open, document }: PageScope, url: string) => {
        open('/window')
        const link = document.createElement('a')
        Object.assign(link, { href: url, target: '_blank' }).click()
      }, `${base}/link`)
      await expect.poll(() => events.length).toBe(2)
      expect(events).toEqual([
        ['newWindow', `${base}/window`],
        ['newWindow', `${base}/link`],
      ])
      expect(window.url()).toBe(`${base}/start`)
      expect(await window.run(({ document }: PageScope) => document.title)).toBe('/start')
      // The browser asks for the icon on its own, so that request doesn't count. A followed
      // redirect, /window or /link would show up here.
      expect(requests.filter((url) => url !== '/favicon.ico')).toEqual(['/start', '/redirect'])
    })

    test('a page that fails or crashes is told, and the window goes on', async () => {
      const window = await open()
      // Names under .invalid are reserved and never resolve, so this fails without depending on
      // any real host.
      const url = 'http://nowhere.invalid/'
      await window.load(url)
      const code = 'NameNotResolved'
      await expect
        .poll(() => events)
        .toEqual([['loadFailed', { code, description: code, url, isMainFrame: true }]])

      // Not awaited, since a page that crashes may not finish loading; a rejection is swallowed so
      // that it doesn't fail the run.
      void window.load('chrome://crash').catch(() => {})
      await expect.poll(() => events[1]).toEqual(['crashed'])
      await window.load(`${base}/again`)
      await expect.poll(() => window.run(({ document }: PageScope) => document.title)).toBe('/again')
    })

    test('lasting storage outlives its window until it is cleared, other storage does not', async () => {
      const read = ({ localStorage }: PageScope) => localStorage.getItem('auth-token')
      const write = ({ localStorage }: PageScope) => localStorage.setItem('auth-token', 'abc')
      // Each row is a session, whether it is cleared between the two windows, and what the second
      // window then reads. The last row uses the same session object twice and still finds
      // nothing, because temporary storage goes with its window.
      for (const [session, clear, expected] of [
        [platform.defaultSession, false, 'abc'],
        [platform.defaultSession, true, null],
        [platform.createTemporarySession('sign-in'), false, null],
      ] as const) {
        const first = await open({ session })
        await first.load(base)
        await first.run(write)
        // The first window has to be gone before the second opens, as the lasting session takes
        // one at a time.
        await first.close()
        if (clear) await session.clearStorage(base, ['localStorage'])
        const second = await open({ session })
        await second.load(base)
        expect(await second.run(read)).toBe(expected)
        await second.close()
      }
    })

    test('a window comes back as its user has left it, also once the computer has another name', async () => {
      const size = ({ innerWidth, innerHeight }: PageScope) => [innerWidth, innerHeight]
      const first = await open()
      await first.load(base)
      await first.run(({ resizeTo }: PageScope) => resizeTo(640, 480))
      await expect.poll(() => first.run(size)).toEqual([640, 480])
      await first.close()
      const profile = join(screen.variables.HOME!, '.config', 'KavroTembry', 'page')
      // The lock names its holder as computer and process number. Without the -1 this is
      // former-name, which differs from the present host name, so the next start removes it.
      // Creating the link would fail if the closed browser had left its own lock behind.
      symlinkSync('former-name-1', join(profile, 'SingletonLock'))
      const second = await open()
      await second.load(base)
      // The options ask for 800 by 600 again, but a size is passed to the browser only for a new
      // profile.
      await expect.poll(() => second.run(size)).toEqual([640, 480])
    })

    test('a window closes with its parent, and when its page says so', async () => {
      const parent = await open()
      // The child needs a session of its own, because the parent occupies the default one, as the
      // next line shows.
      const child = await open({ parent, session: platform.createTemporarySession('child') })
      await expect(open()).rejects.toThrow('has its window already')
      // The window may vanish before the call is answered, so its rejection is expected.
      await parent.run(({ close }: PageScope) => close()).catch(() => {})
      await expect.poll(() => [parent.isOpen(), child.isOpen()]).toEqual([false, false])
    })

    test('dialogs answer with the first button when they are dismissed', async () => {
      const question: Question = { kind: 'question', message: '<b>?', buttons: ['留下', '离开'] }
      // The first button is the cancel button of the dialog. Exit code 1 therefore means index 0,
      // which here is to stay, and exit code 0 means index 1.
      screen.answerDialogs(1)
      expect(await platform.ask(question)).toBe(0)
      expect(screen.lastDialog()).toEqual(
        expect.arrayContaining(['--no-markup', '--text=<b>?', '--ok-label=离开', '--cancel-label=留下']),
      )
      screen.answerDialogs(0)
      expect(await platform.ask(question)).toBe(1)
      // Code 1 is also what a dialog ends with that could not open. The complaint tells it apart
      // from a dismissal, which must not be mistaken for an answer.
      for (const [exitCode, complaint] of [
        [255, ''],
        [1, 'Gtk-WARNING **: 10:13:12.009: cannot open display: :0'],
      ] as const) {
        screen.answerDialogs(exitCode, complaint)
        await expect(platform.ask(question)).rejects.toThrow(`No dialog could be shown: ${complaint}`)
      }

      const chooser = { buttonLabel: '选择文件夹', parent: null }
      screen.answerDialogs(0, '/data/my folder\n')
      // The line break at the end of the output is cut off, while the space within the path stays.
      expect(await platform.chooseFolder(chooser)).toBe('/data/my folder')
      screen.answerDialogs(1)
      expect(await platform.chooseFolder(chooser)).toBeNull()
    })

    test('files and links go to the applications of the user', async () => {
      expect(await platform.openPath('/a folder')).toBe('')
      await platform.openLink('https://example.org/')
      expect(screen.opened()).toEqual(['/a folder', 'https://example.org/'])
    })

    test('a second start on the same settings reaches the first', async () => {
      const started: string[] = []
      // The new length of the list is above 0, so this is true and reports that a window was
      // shown.
      const showWindow = async () => started.push('again') > 0
      expect(await platform.ready(showWindow)).toBe(true)
      const second = createChromiumPlatform(screen.variables, () => started.push('ended'))
      expect(await second.ready(showWindow)).toBe(false)
      second.quit()
      // A single again shows that just one of the two callbacks was called. Sorting makes the
      // order in which the entries arrived irrelevant.
      await expect.poll(() => started.sort()).toEqual(['again', 'ended'])
    })
  },
)
