import { delimiter, join } from 'node:path'
import { isProgram } from '../../server/base/files/isProgram.ts'

/** The runtimes that came with the application, where they lie now. */
export interface ManagedRuntime {
  runtimeDir: string
  nodeBinDir: string
  pythonBinDir: string
  pythonHomeDir: string
  nodePath: string | null
  npmPath: string | null
  pythonPath: string | null
}

const PYTHON_NAMES = ['python3.13', 'python3.12', 'python3.11', 'python3', 'python']

export function resolveManagedRuntime(runtimeDir: string): ManagedRuntime | null {
  if (!runtimeDir) return null
  const nodeBinDir = join(runtimeDir, 'node', 'bin')
  const pythonHomeDir = join(runtimeDir, 'python')
  const pythonBinDir = join(pythonHomeDir, 'bin')
  return {
    runtimeDir,
    nodeBinDir,
    pythonBinDir,
    pythonHomeDir,
    nodePath: firstExecutable(nodeBinDir, ['node']),
    npmPath: firstExecutable(nodeBinDir, ['npm']),
    pythonPath: firstExecutable(pythonBinDir, PYTHON_NAMES),
  }
}

/**
 * Where the server finds commands: first in the application's own runtimes, then as the shell does, and at
 * last where package managers and users put them, which an application started from the desktop isn't told.
 */
export function buildDesktopProcessPath(
  basePath: string | undefined,
  managedRuntime: ManagedRuntime | null,
  home: string,
): string {
  const folders = [
    ...[managedRuntime?.pythonBinDir, managedRuntime?.nodeBinDir],
    ...(basePath ?? '').split(delimiter),
    ...['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin', '/usr/local/sbin'],
    ...[join(home, '.local', 'bin'), join(home, 'bin')],
  ]
  const named = folders.map((folder) => folder?.trim()).filter((folder) => folder)
  return [...new Set(named)].join(delimiter)
}

function firstExecutable(folder: string, names: string[]): string | null {
  return names.map((name) => join(folder, name)).find(isProgram) ?? null
}
