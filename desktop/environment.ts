import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Closing, createClosing } from '../server/base/closing.ts'
import { createStateFiles, type StateFiles } from '../server/base/files/stateFiles.ts'
import { createLog } from '../server/base/log.ts'
import { createProcesses, type Processes, type Variables } from '../server/base/processes/processes.ts'
import { createDesktopLogs, type DesktopLogs, type LogLevel } from './logs/desktopLogs.ts'
import { processTerminal, type Terminal } from './logs/terminal.ts'
import type { Platform } from './platform/platform.ts'

/** What every piece of the shell stands on. */
export interface ShellEnvironment {
  platform: Platform
  /** The shell's own environment variables. */
  variables: Variables
  /** The program's own folder. */
  applicationDir: string
  /** Where the runtimes that came with the application are unpacked. */
  runtimeDir: string
  logs: DesktopLogs
  /** Where the shell was started, if anybody looks. */
  terminal: Terminal
  stateFiles: StateFiles
  processes: Processes
  closing: Closing
}

export function createShellEnvironment(
  platform: Platform,
  variables: Variables,
  terminal: Terminal = processTerminal,
): ShellEnvironment {
  const { userData } = platform.folders
  const logs = createDesktopLogs(join(userData, 'logs'), terminal)
  const log = createLog((level, line) => logs.logMain(level.toUpperCase() as LogLevel, line))
  const closing = createClosing(log)
  return {
    platform,
    variables,
    applicationDir: fileURLToPath(new URL('..', import.meta.url)),
    runtimeDir: join(userData, 'runtime'),
    logs,
    terminal,
    stateFiles: createStateFiles(log),
    processes: createProcesses(variables, closing),
    closing,
  }
}
