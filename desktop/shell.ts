import type { ShellEnvironment } from './environment.ts'
import { createQuitting, type Quitting } from './quitting/index.ts'
import { createRelocation, type Relocation } from './relocation/index.ts'
import { createRuntimes, type Runtimes } from './runtimes/index.ts'
import { createEmbeddedServer, type EmbeddedServer } from './server/index.ts'
import { createDesktopSettings, type DesktopSettings } from './settings/index.ts'
import { createSignIn, type SignIn } from './signIn/index.ts'
import { bootstrap } from './startUp/bootstrap.ts'
import { createUpdates, type Updates } from './updates/index.ts'
import { answerPageBridge } from './window/bridgeHandlers.ts'
import { createMainWindowKeeper, type MainWindow } from './window/index.ts'

/** Every piece of the shell by the name under which the others know it. */
export interface Shell {
  settings: DesktopSettings
  runtimes: Runtimes
  server: EmbeddedServer
  relocation: Relocation
  window: MainWindow
  signIn: SignIn
  quitting: Quitting
  updates: Updates
}

/** Hands each piece the whole shell, of which it sees the part that it declared. Nothing is started yet. */
export function createShell(env: ShellEnvironment): Shell {
  const shell = {} as Shell
  shell.settings = createDesktopSettings(env)
  shell.runtimes = createRuntimes(env)
  shell.server = createEmbeddedServer(env, shell)
  shell.relocation = createRelocation(env, shell)
  shell.window = createMainWindowKeeper(env, shell)
  shell.signIn = createSignIn(env, shell)
  shell.quitting = createQuitting(env, shell)
  shell.updates = createUpdates(env, shell)
  return shell
}

/** Resolves when the window is open, or when it is clear that none will be. */
export async function runShell(env: ShellEnvironment, shell = createShell(env)): Promise<void> {
  const { platform } = env
  const isFirst = await platform.ready(async () => {
    const window = shell.window.getMainWindow()
    await window?.bringToFront()
    return window !== null
  })
  if (!isFirst) return platform.quit()
  shell.quitting.guardQuits()
  platform.onQuit(() => env.closing.closeAll())
  answerPageBridge(env, shell)
  await bootstrap(env, shell)
}
