import type { ChildProcess, ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { createInterface } from 'node:readline'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { SpawnedProcess } from '../agentSdk.ts'
import { escalateChildTermination } from './escalateChildTermination.ts'

/** What has to be over before the files of an agent can go. */
export interface AgentEnds {
  /** Settles when the agent has ended, and with it everything that it had started. */
  untilGone(agent: SpawnedProcess): Promise<void>
  /**
   * Ends the agents of a workspace, or those that began with one conversation there, and waits until they are gone.
   * `spared` are at work on something else by now.
   */
  endAgentsOf(
    projectName: string,
    conversationId?: string,
    spared?: readonly (SpawnedProcess | null)[],
  ): Promise<void>
}

/** Ends what nobody else can: the agents of a killed server, and whatever an agent leaves behind. */
export interface AgentReaper extends AgentEnds {
  /** Begins the mark of every agent of this server. */
  house: string
  watch(agent: ChildProcessWithoutNullStreams, about: WatchedAgent): void
}

interface WatchedAgent {
  /** Whatever the agent starts has to inherit it in its environment, under any name. */
  mark: string
  projectName?: string | null | undefined
  conversationId?: string | null | undefined
}

/**
 * Reads which agents live, each as `pid:mark`, until the server is gone, and answers each that has ended once nothing
 * of it is left. An agent that is asked to end takes its commands along. A killed one can't, and some leave their
 * agent by themselves. They run in sessions of their own: only their environment tells whose they are. macOS doesn't
 * show it, so that there such a command goes on to its own end.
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
    ended) end_leftovers "$agents"; echo "$agents" ;;
  esac
done

for agent in $live; do kill -TERM "-\${agent%%:*}"; done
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
  const agents = new Map<SpawnedProcess, WatchedAgent & { name: string; gone: PromiseWithResolvers<void> }>()
  let reaper: ChildProcess | null = null

  function start(): ChildProcess {
    const child = processes.start('sh', ['-c', SCRIPT, 'sh', house], { stdio: ['pipe', 'pipe', 'ignore'] })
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
    if (child.stdout) createInterface({ input: child.stdout }).on('line', forgetAgent)
    void ended.then(() => {
      forget()
      if (reaper === child) reaper = null
      // Nobody is left to answer.
      for (const [agent, { name }] of agents) if (hasEnded(agent)) forgetAgent(name)
    })
    // When it has been killed, the next agent gets a new one.
    child.stdin?.on('error', () => {})
    return child
  }

  function forgetAgent(gone: string): void {
    for (const [agent, known] of agents) {
      if (known.name !== gone) continue
      agents.delete(agent)
      known.gone.resolve()
    }
  }

  function tell(line: string): void {
    reaper ??= start()
    reaper.stdin?.write(`${line}\n`)
  }

  function tellWhoLives(): void {
    const living = [...agents].filter(([agent]) => !hasEnded(agent))
    tell(`live ${living.map(([, { name }]) => name).join(' ')}`)
  }

  const untilGone = async (agent: SpawnedProcess) => agents.get(agent)?.gone.promise

  return {
    house,

    watch(agent, about) {
      if (agent.pid === undefined) return
      const name = `${agent.pid}:${about.mark}`
      agents.set(agent, { ...about, name, gone: Promise.withResolvers() })
      // On Windows the system ends the children of a dead process by itself.
      const isWatched = process.platform !== 'win32'
      if (isWatched) tellWhoLives()
      agent.once('exit', () => {
        // At a stop of the server the reaper goes first, and takes everybody along.
        if (!isWatched || !reaper) return forgetAgent(name)
        tell(`ended ${name}`)
        tellWhoLives()
      })
    },

    untilGone,
    async endAgentsOf(projectName, conversationId, spared = []) {
      const meant = [...agents].filter(
        ([agent, about]) =>
          about.projectName === projectName &&
          (conversationId === undefined || about.conversationId === conversationId) &&
          !spared.includes(agent),
      )
      for (const [agent] of meant) escalateChildTermination(agent)
      await Promise.all(meant.map(([agent]) => untilGone(agent)))
    },
  }
}

const hasEnded = ({ exitCode, signalCode }: SpawnedProcess) =>
  exitCode !== null || (signalCode ?? null) !== null
