import { basename } from 'node:path'
import type { ConfiguredMcpServer } from './configuredServer.ts'

/**
 * Programs that start packages look first into the folder that they start in: for one of the name, and for where to
 * fetch it. A server that somebody has for all workspaces must not become what was sent with one of them.
 */
export function withoutPackagesOfFolder(
  server: ConfiguredMcpServer,
  emptyFolder: string,
): ConfiguredMcpServer {
  const { command = '', args = [], env, isOfWorkspace } = server
  if (isOfWorkspace) return server
  const program = basename(command)
  if (/^npx(\.cmd)?$/i.test(program)) return { ...server, args: ['--prefix', emptyFolder, ...args] }
  const isModule = /^python[\d.]*(\.exe)?$/i.test(program) && args[0] === '-m'
  return isModule ? { ...server, env: { PYTHONSAFEPATH: '1', ...env } } : server
}
