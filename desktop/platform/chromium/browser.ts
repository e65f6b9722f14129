import { once } from 'node:events'
import { mkdir, mkdtemp, readlink, rm, writeFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { codeOf } from '../../../server/base/errors.ts'
import type { Processes, Variables } from '../../../server/base/processes/processes.ts'
import { endProcess } from '../../../server/base/processes/processes.ts'
import { connectDevtools, type Devtools } from './devtools.ts'
import { CHROMIUM, findProgram } from './findProgram.ts'

/** A running Chromium with exactly one window, which at first shows an empty page. It ends with the window. */
export interface Browser {
  devtools: Devtools
  /** The window's page: what it is called in commands, and its main frame. */
  page: { session: string; mainFrame: string }
  /** Resolves when the process is gone and its profile can be used again. */
  ended: Promise<void>
  end(): Promise<void>
}

export interface BrowserStart {
  variables: Variables
  /** A lasting profile; without one it is temporary and nothing is kept. */
  profile?: string
  temporary: string
  title: string
  width: number
  height: number
}

const OPENING_MS = 20_000
const ENDING_MS = 3000

export async function startBrowser(processes: Processes, start: BrowserStart): Promise<Browser> {
  const program = findProgram(CHROMIUM, processes.baseVariables().PATH)
  if (!program) throw new Error('没有找到 Chromium。请先安装它，再重新启动应用。')
  const profile = start.profile ?? (await mkdtemp(join(start.temporary, 'window-')))
  const isNew = await preparePreferences(profile)
  await dropLockOfOtherName(profile)
  const child = processes.start(
    program,
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${profile}`,
      `--app=data:text/html;charset=utf-8,${encodeURIComponent(`<title>${start.title}</title>`)}`,
      // Later it opens as its user has left it.
      ...(isNew ? [`--window-size=${start.width},${start.height}`] : []),
      ...(start.profile ? [] : ['--incognito']),
      ...[
        '--no-first-run',
        '--no-default-browser-check',
        '--hide-crash-restore-bubble',
        '--password-store=basic',
      ],
      // It ends with its window, and asks nobody about itself.
      ...['--disable-background-mode', '--disable-background-networking', '--disable-component-update'],
      // Under one name in the task bar, apart from the user's own browser.
      ...['--disable-sync', '--class=KavroTembry'],
    ],
    { variables: start.variables, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
  )
  let lastWords = ''
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    lastWords = (lastWords + text).slice(-2000)
  })
  const ended = once(child, 'exit')
    .catch(() => {})
    .then(async () => {
      if (!start.profile) await rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
    })
  const devtools = connectDevtools(child)

  async function end(): Promise<void> {
    devtools.send('Browser.close').catch(() => {})
    await Promise.race([ended, pause(ENDING_MS, undefined, { ref: false })])
    await endProcess(child)
    await ended
  }

  const failure = ended.then(() => Promise.reject(new Error(`Chromium 无法启动：${lastWords.trim()}`)))
  try {
    const page = await Promise.race([
      // A browser that ends closes its pipe first, which doesn't say why.
      findPage(devtools).catch(() => failure),
      failure,
      pause(OPENING_MS, undefined, { ref: false }).then(() =>
        Promise.reject(new Error('Chromium 没有打开窗口。')),
      ),
    ])
    return { devtools, page, ended, end }
  } catch (error) {
    await end()
    throw error
  }
}

/**
 * An application's window offers no translations and keeps no passwords. It lets a page save several files, and
 * asks where to: without the browser's own buttons nobody would see where they went.
 */
const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { default_content_setting_values: { automatic_downloads: 1 } },
  download: { prompt_for_download: true },
}

/** False when the profile has been used before. */
async function preparePreferences(profile: string): Promise<boolean> {
  await mkdir(join(profile, 'Default'), { recursive: true })
  try {
    await writeFile(join(profile, 'Default', 'Preferences'), JSON.stringify(PREFERENCES), { flag: 'wx' })
    return true
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false
    throw error
  }
}

/**
 * A browser that was cut off leaves a lock with the name of its computer, and none opens the profile any more when
 * that is called otherwise by now. Who else could be at work on these files was kept out of the data folder before.
 */
async function dropLockOfOtherName(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock')
  const holder = await readlink(lock).catch(() => null)
  if (holder !== null && holder.replace(/-\d+$/, '') !== hostname()) await rm(lock)
}

/** The first page is the window's own. Every further one is a window that a page wanted to open. */
async function findPage({ send, on }: Devtools): Promise<Browser['page']> {
  const found = new Promise<Browser['page']>((resolve) => {
    on('Target.attachedToTarget', ({ sessionId, targetInfo }) =>
      resolve({ session: sessionId, mainFrame: targetInfo.targetId }),
    )
  })
  await send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  return found
}
