import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'

/** A screen that nobody sees, with a real Chromium and a user who is played by two small scripts. */
export interface TestScreen {
  folder: string
  /** An environment made from nothing, with a home folder of its own. */
  variables: Record<string, string>
  /** What was handed to the user's applications, a line each. */
  opened(): string[]
  /** What the dialog was called with. */
  lastDialog(): string[]
  /** How the next dialogs end, and what they answer or complain about. */
  answerDialogs(exitCode: number, text?: string): void
  end(): Promise<void>
}

/** The programs that are missing for it. */
export const missingForScreen = ['chromium', 'Xvfb'].filter((name) => !findOnPath(name))
if (missingForScreen.length > 0) {
  console.warn(`Skipped the tests with a real window: no ${missingForScreen.join(' and no ')} on the PATH`)
}

export async function startTestScreen(): Promise<TestScreen> {
  const folder = mkdtempSync(join(tmpdir(), 'screen-'))
  const file = (name: string) => join(folder, name)
  const lines = (name: string) => readFileSync(file(name), 'utf8').split('\n').slice(0, -1)
  const script = (name: string, text: string) => {
    writeFileSync(file(`bin/${name}`), `#!/bin/sh\n${text}\n`)
    chmodSync(file(`bin/${name}`), 0o755)
  }
  const answerDialogs = (exitCode: number, text = '') =>
    script(
      'zenity',
      `printf '%s\\n' "$@" >'${file('dialog')}'\nprintf '%s' '${text}' >&${exitCode === 0 ? 1 : 2}\nexit ${exitCode}`,
    )

  for (const name of ['bin', 'home']) mkdirSync(file(name))
  writeFileSync(file('opened'), '')
  script('xdg-open', `printf '%s\\n' "$1" >>'${file('opened')}'`)
  answerDialogs(0)
  // Tests may run as root, where Chromium has no sandbox, and nothing may leave this machine.
  const options = `--no-sandbox --test-type '--host-resolver-rules=MAP * ~NOTFOUND , EXCLUDE 127.0.0.1 , EXCLUDE localhost'`
  script('chromium', `exec '${findOnPath('chromium')}' ${options} "$@"`)

  const screen = spawn(findOnPath('Xvfb')!, ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [display] = await once(screen.stdio[3]!, 'data')
  return {
    folder,
    variables: {
      PATH: file('bin') + delimiter + process.env.PATH,
      HOME: file('home'),
      TMPDIR: folder,
      LANG: 'C.UTF-8',
      DISPLAY: `:${String(display).trim()}`,
    },
    opened: () => lines('opened'),
    lastDialog: () => lines('dialog'),
    answerDialogs,
    async end() {
      screen.kill()
      await once(screen, 'exit')
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

function findOnPath(name: string): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path))
}
