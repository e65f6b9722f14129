import { join } from 'node:path'

/**
 * Where the desktop shell and the server keep their common settings file. Both programs must agree on the
 * two places; the copy lies outside the shell's user-data folder, so that it survives its loss.
 */
export function desktopSettingsPaths(userDataDir: string, home: string): { primary: string; backup: string } {
  const name = 'desktop-settings.json'
  return { primary: join(userDataDir, name), backup: join(home, '.kavro-tembry', name) }
}
