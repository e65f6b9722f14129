import type { Variables } from '../../../server/base/processes/processes.ts'
import { CHROMIUM, findProgram } from './findProgram.ts'

/**
 * Why this can't be a desktop application here, in words for the terminal: there is no other place to say it.
 * Without dialogs, for one, it would end in the middle of somebody's work and not ask.
 */
export function missingForWindows({ DISPLAY, WAYLAND_DISPLAY, PATH }: Variables): string[] {
  const missing: string[] = []
  if (!DISPLAY && !WAYLAND_DISPLAY) {
    missing.push('There is no display: start this on a desktop. `npm start` serves the page to a browser.')
  }
  for (const names of [CHROMIUM, ['zenity'], ['xdg-open']]) {
    if (!findProgram(names, PATH)) missing.push(`There is no ${names[0]} on the PATH: install it first.`)
  }
  return missing
}
