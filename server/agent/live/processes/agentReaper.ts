import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'

/** Ends what nobody else can: the agents of a killed server, and the commands that a killed agent leaves. */
export interface AgentReaper {
  /** Begins the mark of every agent of this server. */
  house: string
  /** Whatever the agent starts has to inherit the mark in its environment, under any name. */
  watch(agent: ChildProcess, mark: string): void
}

/**
 * Reads which agents live, each as `pid:mark`, until the server is gone. An agent that is asked to end takes
 * its commands along. A killed one can't, and they run in sessions of their own: only their environment tells
 * whose they are. macOS doesn't show it, so that there such a command goes on to its own end. A command that has
 * left its agent by itself, such as a web server to look at, may stay until the server is gone.
 */
const SCRIPT = `
end_marked() {
  for attempt in 1 2 3 4 5; do
    left=$(grep -lsF "$1" /proc/[0-9]*/environ | cut -d / -f 3)
    [ -n "$left" ] || return
    kill -KILL $left
    sleep 0.1
  done
}

end_leftovers() {
  kill -KILL "-\${1%%:*}"
  end_marked "\${1#*:}"
}

while read -r word agents; do
  case $word in
    live) live=$agents ;;
    killed) end_leftovers "$agents" ;;
  esac
done

for agent in $live; do kill -TERM "\${agent%%:*}"; done
patience=10
for agent in $live; do
  while kill -0 "\${agent%%:*}"; do
    if [ $patience = 0 ]; then end_leftovers "$agent"; break; fi
    patience=$((patience - 1))
    sleep 0.2
  done
done
end_marked "$1"`

export function createAgentReaper({
  closing,
  log,
  processes,
}: Pick<Environment, 'closing' | 'log' | 'processes'>): AgentReaper {
  const house = randomUUID()
  const marks = new Map<ChildProcess, string>()
  let reaper: ChildProcess | null = null

  function start(): ChildProcess {
    const child = processes.start('sh', ['-c', SCRIPT, 'sh', house], { stdio: ['pipe', 'ignore', 'ignore'] })
    const ended = new Promise<void>((resolve) => {
      child.once('exit', () => resolve())
      child.once('error', (error) => {
        log.warn('[AgentDiag] Nobody will end the agents of a killed server:', messageOf(error))
        resolve()
      })
    })
    // The end of its input is its sign; it may still have work to do.
    const forget = closing.add('the reaper of agents', () => {
      child.stdin?.end()
      return ended
    })
    void ended.then(() => {
      forget()
      if (reaper === child) reaper = null
    })
    // When it has been killed, the next agent gets a new one.
    child.stdin?.on('error', () => {})
    return child
  }

  function tell(line: string): void {
    reaper ??= start()
    reaper.stdin?.write(`${line}\n`)
  }

  const nameOf = (agent: ChildProcess, mark: string) => `${agent.pid}:${mark}`
  const tellWhoLives = () => tell(`live ${[...marks].map(([agent, mark]) => nameOf(agent, mark)).join(' ')}`)

  return {
    house,
    watch(agent, mark) {
      // On Windows the system ends the children of a dead process by itself.
      if (process.platform === 'win32' || agent.pid === undefined) return
      marks.set(agent, mark)
      tellWhoLives()
      agent.once('exit', (_code, signal) => {
        marks.delete(agent)
        if (signal) tell(`killed ${nameOf(agent, mark)}`)
        if (reaper) tellWhoLives()
      })
    },
  }
}
