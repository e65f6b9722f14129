import { execFileSync } from 'node:child_process'

/** Everything that runs with the home folder of an agent of this installation but their wall, by process id. */
export function agentProcesses(workspaceRoot: string): number[] {
  const list = execFileSync('ps', ['axeww', '-o', 'pid=,command='], { maxBuffer: 2 ** 26 }).toString()
  const home = `HOME=${workspaceRoot}/.system/users/`
  const isAgent = (line: string) => line.includes(home) && !/^ *\d+ (\/bin\/sh -c trap|bwrap) /.test(line)
  return list.split('\n').flatMap((line) => (isAgent(line) ? [Number.parseInt(line, 10)] : []))
}
