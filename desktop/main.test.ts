import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { missingForScreen, startTestScreen } from './platform/chromium/testScreen.ts'

/** Asks the application for its data folder and has that folder opened. */
const page = `<!doctype html><title>Page</title><div id="root"></div><script src="/page.js"></script>`
const script =
  'desktopBridge.getWorkspaceContext().then((context) => desktopBridge.openPath(context.workspacePath))'

test.skipIf(missingForScreen.length > 0)(
  'one program shows the workspace, and ends with everything it has started',
  { timeout: 60_000 },
  async () => {
    const screen = await startTestScreen()
    const web = join(screen.folder, 'web')
    mkdirSync(web)
    writeFileSync(join(web, 'index.html'), page)
    writeFileSync(join(web, 'page.js'), script)
    const application = spawn(process.execPath, [fileURLToPath(new URL('./main.ts', import.meta.url))], {
      env: { ...screen.variables, WEB_PAGE_DIR: web },
      stdio: 'ignore',
    })
    const ended = once(application, 'exit')
    try {
      const workspace = join(screen.variables.HOME!, 'KavroTembry')
      await expect.poll(() => screen.opened(), { timeout: 40_000 }).toEqual([workspace])
    } finally {
      application.kill()
    }
    expect(await ended).toEqual([0, null])
    const log = readFileSync(
      join(screen.variables.HOME!, '.config', 'KavroTembry', 'logs', 'desktop-main.log'),
      'utf8',
    )
    expect(log).toMatch(/Embedded server exited \| code=0 \| signal=none\n$/)
    await screen.end()
  },
)
