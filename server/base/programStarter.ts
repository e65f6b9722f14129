import type { ChildProcess } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { Closing } from './closing.ts'
import { AppError } from './errors.ts'
import type { Processes, ProcessResult, RunOptions, Variables } from './processes.ts'

/** What the starter is told about the program of a number: what to run, or how that has to end. */
export type StartOrder = { id: number } & (
  | { program: { command: string; args: readonly string[]; options: Omit<RunOptions, 'signal'> } }
  | { end: 'gently' | 'at once' }
)
/** First that a program runs, then how it has ended. */
export type StartAnswer = { id: number } & (
  | { pid: number }
  | { result: ProcessResult }
  | { error: { code?: string | undefined; message: string } }
)

/** A program that the starter has been asked for. */
interface Ordered {
  pid?: number
  settle(answer: StartAnswer | null): void
}

interface Starter {
  child: ChildProcess
  ordered: Map<number, Ordered>
}

const PROGRAM = fileURLToPath(new URL('programStarterProcess.ts', import.meta.url))

/**
 * Runs programs through a small process beside this one. Linux copies a process to start another program from it, and
 * while a large server is copied it serves nobody. The starter ends with the server, however that ends, and takes its
 * programs along.
 */
export function createProgramStarter(
  { start, run, baseVariables }: Pick<Processes, 'start' | 'run' | 'baseVariables'>,
  closing: Closing,
  variables: Variables,
): Processes['run'] {
  let present: Starter | null = null
  let lastId = 0

  function getStarter(): Starter {
    if (present) return present
    const child = start(process.execPath, [PROGRAM], {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      serialization: 'advanced',
      // Where the server runs on the desktop shell's own program, that is no plain runtime without it.
      variables: { ELECTRON_RUN_AS_NODE: variables.ELECTRON_RUN_AS_NODE },
    })
    const starter: Starter = { child, ordered: new Map() }
    child.on('message', (answer: StartAnswer) => {
      const program = starter.ordered.get(answer.id)
      if (program && 'pid' in answer) program.pid = answer.pid
      else program?.settle(answer)
    })
    const forget = () => {
      if (present === starter) present = null
      for (const { pid, settle } of starter.ordered.values()) {
        if (pid !== undefined) killLeftBehind(pid)
        settle(null)
      }
    }
    child.once('error', forget)
    // Later than its exit: the last answers may still be on their way then.
    child.once('disconnect', forget)
    present = starter
    return starter
  }

  return async (command, args, options = {}) => {
    const { signal, ...others } = options
    signal?.throwIfAborted()
    const id = ++lastId
    const { child, ordered } = getStarter()
    const { promise, resolve: settle } = Promise.withResolvers<StartAnswer | null>()
    const program: Ordered = { settle }
    ordered.set(id, program)
    // Whether it arrives shows in the answer, or in the starter's end.
    const send = (order: StartOrder) => void (child.connected && child.send(order, () => {}))
    const kill = () => send({ id, end: 'at once' })
    const forget = closing.add(`the program ${command}`, async () => {
      send({ id, end: 'gently' })
      await promise
    })
    signal?.addEventListener('abort', kill, { once: true })
    try {
      const all = { ...others, variables: { ...baseVariables(), ...options.variables } }
      send({ id, program: { command, args, options: all } })
      const answer = await promise
      signal?.throwIfAborted()
      if (answer && 'result' in answer) return answer.result
      if (answer && 'error' in answer) {
        throw new AppError(answer.error.code ?? 'PROGRAM_NOT_STARTED', answer.error.message)
      }
      if (program.pid !== undefined) {
        throw new AppError('PROGRAM_STARTER_ENDED', `The process that had started ${command} has ended`)
      }
    } finally {
      ordered.delete(id)
      signal?.removeEventListener('abort', kill)
      forget()
    }
    // The starter couldn't begin, or has ended before it came to this.
    return run(command, args, options)
  }
}

/** Nobody reads what it prints any more, and it may hold a lock. */
function killLeftBehind(pid: number): void {
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // It has ended by itself.
  }
}
