import type { McpServerConfig } from '../../agentSdk.ts'

/**
 * Tool servers read the paths that they are given as seen from the workspace, but the agent program starts them in
 * the folder from which it takes its settings.
 */
export function startServersIn(
  folder: string,
  servers: Record<string, McpServerConfig>,
  platform: NodeJS.Platform = process.platform,
): Record<string, McpServerConfig> {
  const started = Object.entries(servers).map(([name, server]) => {
    if (!('command' in server)) return [name, server]
    const words = [server.command, ...(server.args ?? [])]
    const start =
      platform === 'win32'
        ? {
            command: 'cmd.exe',
            args: ['/d', '/c', 'cd', '/d', toCmdWord(folder), '&&', ...words.map(toCmdWord)],
          }
        : { command: '/bin/sh', args: ['-c', 'cd "$0" && exec "$@"', folder, ...words] }
    return [name, { ...server, ...start, env: { CLAUDE_PROJECT_DIR: folder, ...server.env } }]
  })
  return Object.fromEntries(started)
}

/** What holds a blank gets quotes on its way, within which these signs mean nothing. */
const toCmdWord = (word: string) => (/[\s"]/.test(word) ? word : word.replace(/[&|<>^()%!]/g, '^$&'))
