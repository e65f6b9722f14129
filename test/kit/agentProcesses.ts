import { execFileSync } from 'node:child_process'

/** Everything that runs with the home folder of an agent of this installation, by process id. */
export function agentProcesses(workspaceRoot: string): number[] {
  const list = execFileSync('ps', ['axeww', '-o', 'pid=,command='], { maxBuffer: 2 ** 26 }).toString()
  const home = `HOME=${workspaceRoot}/.system/users/`
  return list.split('\n').flatMap((line) => (line.includes(home) ? [Number.parseInt(line, 10)] : []))
}
