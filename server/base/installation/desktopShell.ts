import { join } from 'node:path'
import type { Variables } from '../processes/processes.ts'

/** Whether the desktop shell runs this server: then it is there for the one person at this machine. */
export function isUnderDesktopShell(variables: Variables): boolean {
  return !!variables.KAVRO_DESKTOP_USER_DATA_DIR?.trim()
}

/** Where the shell's window keeps what its page has stored, the session's token among it. */
export const pageProfileIn = (userData: string) => join(userData, 'page')
