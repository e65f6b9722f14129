/*
 * Starts the real main.ts as a process of its own and judges it from outside, by its exit, its
 * files and its port. The first test gives it no display and expects a refusal. The second gives
 * it a test screen, a scripted cloud and a tiny web page that signs in and opens the workspace
 * folder; that folder being opened is the sign that the whole path worked.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { startScriptedCloud } from '../test/kit/scriptedCloud.ts'
import { missingForScreen, startTestScreen } from './platform/chromium/testScreen.ts'

/** Has somebody sign in, and then opens the data folder for them. */
const page = `<!doctype html><title>Page</title><div id="root"></div><script src="/page.js"></script>`
/**
 * Without ?token= in the address the script starts the sign-in. Once the page is loaded with a
 * token, it opens the workspace instead.
 */
const script = `
if (location.search.startsWith('?token=')) {
  desktopBridge.getWorkspaceContext().then((context) => desktopBridge.openPath(context.workspacePath))
} else desktopBridge.startKavroLogin()`

test('without a display and the programs it needs it says so, and leaves nothing behind', () => {
  const main = fileURLToPath(new URL('./main.ts', import.meta.url))
  const home = mkdtempSync(join(tmpdir(), 'no-display-'))
  // With HOME as its whole environment the process has neither DISPLAY nor a PATH on which zenity
  // could be found.
  const { status, stderr } = spawnSync(process.execPath, [main], { env: { HOME: home }, encoding: 'utf8' })
  expect([status, stderr.split('\n')[0]]).toEqual([1, expect.stringContaining('There is no display')])
  expect(stderr).toContain('no zenity')
  // The check has to come before anything that creates folders or logs.
  expect(readdirSync(home)).toEqual([])
})

test.skipIf(missingForScreen.length > 0)(
  'one program lets a member of the organisation in, and ends with everything it has started',
  async () => {
    const screen = await startTestScreen()
    const cloud = await startScriptedCloud()
    const web = join(screen.folder, 'web')
    mkdirSync(web)
    writeFileSync(join(web, 'index.html'), page)
    writeFileSync(join(web, 'page.js'), script)
    const application = spawn(process.execPath, [fileURLToPath(new URL('./main.ts', import.meta.url))], {
      env: { ...screen.variables, ...cloud.variables, WEB_PAGE_DIR: web },
      stdio: 'ignore',
    })
    // Listened for before the kill, because an exit that happens earlier would be missed and the
    // wait would not end.
    const ended = once(application, 'exit')
    const userData = join(screen.variables.HOME!, '.config', 'KavroTembry')
    try {
      const workspace = join(screen.variables.HOME!, 'KavroTembry')
      await expect.poll(() => screen.opened()).toEqual([workspace])
      // Whatever else the user's browser shows has no business here.
      const { lastServerPort } = JSON.parse(readFileSync(join(userData, 'desktop-settings.json'), 'utf8'))
      const address = `http://127.0.0.1:${lastServerPort}/api/health`
      const fromElsewhere = await fetch(address, { headers: { origin: 'https://elsewhere.example' } })
      expect(fromElsewhere.status).toBe(403)
    } finally {
      application.kill()
    }
    // Code 0 and no signal: the application has handled the kill itself and ended in order,
    // instead of being cut off by it.
    expect(await ended).toEqual([0, null])
    const log = readFileSync(join(userData, 'logs', 'desktop-main.log'), 'utf8')
    // The $ makes this the last line of the log, so nothing is logged after the embedded server
    // has gone.
    expect(log).toMatch(/Embedded server exited \| code=0 \| signal=none\n$/)
    await Promise.all([cloud.close(), screen.end()])
  },
)
