import { execFileSync } from 'node:child_process'

/** The process group of the agent that the server has started for a conversation, by what it has logged; null before. */
export function agentGroupOf(conversationId: string, log: string): number | null {
  const started = `Starting the agent program \\{\\s+conversationId: '${conversationId}',\\s+pid: (\\d+)`
  return Number(new RegExp(started).exec(log)?.[1]) || null
}

/**
 * Everything that runs with the home folder of an agent of this installation but their wall, by process id; of one
 * process group if one is named.
 */
export function agentProcesses(workspaceRoot: string, group?: number | null): number[] {
  const list = execFileSync('ps', ['axeww', '-o', 'pid=,pgid=,command='], { maxBuffer: 2 ** 26 }).toString()
  const home = `HOME=${workspaceRoot}/.system/users/`
  return list.split('\n').flatMap((line) => {
    const [pid = 0, itsGroup] = line.trim().split(/ +/, 2).map(Number)
    const isAgent = line.includes(home) && !/^ *\d+ +\d+ (\/bin\/sh -c trap|bwrap) /.test(line)
    return isAgent && (group === undefined || itsGroup === group) ? [pid] : []
  })
}

/** Some are helpers of an agent, which are gone by now. */
export function signalProcesses(pids: readonly number[], signal: NodeJS.Signals): void {
  for (const pid of pids) {
    try {
      process.kill(pid, signal)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
    }
  }
}
