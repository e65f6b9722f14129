import type { Variables } from '../../../server/base/processes/processes.ts'
import { findChromium } from './findChromium.ts'

/** Why no window can open here, in words for the terminal: there is no other place to say it. */
export function missingForWindows({ DISPLAY, WAYLAND_DISPLAY, PATH }: Variables): string[] {
  const missing: string[] = []
  if (!DISPLAY && !WAYLAND_DISPLAY) {
    missing.push('There is no display: start this on a desktop. `npm start` serves the page to a browser.')
  }
  try {
    findChromium(PATH)
  } catch {
    missing.push('There is no chromium on the PATH: install it first.')
  }
  return missing
}
