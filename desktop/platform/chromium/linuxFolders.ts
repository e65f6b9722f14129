/*
 * Finds the user's folders: environment variables come first, then the desktop's own list in
 * user-dirs.dirs, then the usual names below the home folder.
 */
import { readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Variables } from '../../../server/base/processes/processes.ts'
import type { PlatformFolders } from '../platform.ts'

export function linuxFolders(variables: Variables): PlatformFolders {
  const home = variables.HOME || homedir()
  const appData = variables.XDG_CONFIG_HOME || join(home, '.config')
  const named = readUserFolders(join(appData, 'user-dirs.dirs'), home)
  return {
    home,
    appData,
    userData: join(appData, 'KavroTembry'),
    documents: named.DOCUMENTS ?? join(home, 'Documents'),
    desktop: named.DESKTOP ?? join(home, 'Desktop'),
    downloads: named.DOWNLOAD ?? join(home, 'Downloads'),
    temporary: variables.TMPDIR || tmpdir(),
    resources: fileURLToPath(new URL('../../resources', import.meta.url)),
  }
}

/** The names of these folders are in the user's language: `XDG_DOCUMENTS_DIR="$HOME/Dokumente"`. */
function readUserFolders(path: string, home: string): Record<string, string> {
  // Without a readable list the text stays empty, no names are found and the usual names apply.
  let text = ''
  try {
    text = readFileSync(path, 'utf8')
  } catch {}
  // With /home/user as home, `$HOME/Dokumente` becomes /home/user/Dokumente, while an absolute
  // folder such as /data/docs stays as it is.
  const lines = text.matchAll(/^XDG_(\w+)_DIR="(?:\$HOME\/)?(.*)"$/gm)
  return Object.fromEntries([...lines].map(([, name, folder]) => [name!, resolve(home, folder!)]))
}
