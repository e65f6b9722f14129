import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { getCompileCacheDir } from 'node:module'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { mapInOrder } from '../async/mapInOrder.ts'
import type { Closing } from '../closing.ts'
import { AppError } from '../errors.ts'
import type { Processes, ProcessResult, RunOptions, Variables } from './processes.ts'

/** What the starter is told about the program of a number: what to run, or how that has to end. */
export type StartOrder = { id: number } & (
  | { program: { command: string; args: readonly string[]; options: Omit<RunOptions, 'signal'> } }
  | { end: 'gently' | 'at once' }
)
/** First that a program is about to run, then how it has ended. */
export type StartAnswer = { id: number } & (
  | { begins: true }
  | { result: ProcessResult }
  | { error: { code?: string | undefined; message: string } }
)

/** A program that the starter has been asked for. */
interface Ordered {
  mark: string
  /** From now on it may have run, and is never begun anew. */
  begins?: true
  settle(answer: StartAnswer | null): void
}

interface Starter {
  child: ChildProcess
  mark: string
  ordered: Map<number, Ordered>
}

/** The variable that tells whose a program is, when nobody is left who has started it. */
const MARK = 'KAVRO_STARTED_FOR'
/** A killed program may have started another one just before. */
const MOST_LOOKS = 50
const BETWEEN_LOOKS_MS = 10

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
  // Node.js has a folder in it for each of its versions.
  const compiledModules = getCompileCacheDir()

  function getStarter(): Starter {
    if (present) return present
    const mark = randomUUID()
    const child = start(process.execPath, [PROGRAM], {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      serialization: 'advanced',
      variables: {
        // Where the server runs on the desktop shell's own program, that is no plain runtime without it.
        ELECTRON_RUN_AS_NODE: variables.ELECTRON_RUN_AS_NODE,
        // It begins in half the time on modules that are compiled.
        NODE_COMPILE_CACHE: compiledModules && dirname(compiledModules),
        [MARK]: mark,
      },
    })
    const starter: Starter = { child, mark, ordered: new Map() }
    child.on('message', (answer: StartAnswer) => {
      const program = starter.ordered.get(answer.id)
      if (program && 'begins' in answer) program.begins = true
      else program?.settle(answer)
    })
    const forget = () => {
      if (present === starter) present = null
      const programs = [...starter.ordered.values()]
      const begun = programs.filter(({ begins }) => begins)
      for (const program of programs) if (!program.begins) program.settle(null)
      if (begun.length === 0) return
      // Until it runs, a program is a copy of its starter and has the mark of that one.
      const marks = [mark, ...begun.map((program) => program.mark)]
      void killLeftBehind(marks).finally(() => {
        for (const { settle } of begun) settle(null)
      })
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
    const { child, mark: house, ordered } = getStarter()
    const mark = `${house}:${id}`
    const { promise, resolve: settle } = Promise.withResolvers<StartAnswer | null>()
    const program: Ordered = { mark, settle }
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
      const all = { ...others, variables: { ...baseVariables(), ...options.variables, [MARK]: mark } }
      send({ id, program: { command, args, options: all } })
      const answer = await promise
      signal?.throwIfAborted()
      if (answer && 'result' in answer) return answer.result
      if (answer && 'error' in answer) {
        throw new AppError(answer.error.code ?? 'PROGRAM_NOT_STARTED', answer.error.message)
      }
      if (program.begins) {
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

/** Nobody reads any more what these programs print, and they may hold a lock. */
async function killLeftBehind(marks: readonly string[]): Promise<void> {
  const entries = new Set(marks.map((mark) => `${MARK}=${mark}`))
  for (let look = 0; look < MOST_LOOKS; look++) {
    const found = await findProcesses((variables) => variables.some((entry) => entries.has(entry)))
    if (found.length === 0) return
    for (const pid of found) killWithGroup(pid)
    await pause(BETWEEN_LOOKS_MS)
  }
}

function killWithGroup(pid: number): void {
  for (const target of [-pid, pid]) {
    try {
      process.kill(target, 'SIGKILL')
    } catch {
      // It leads no group, or has ended by itself.
    }
  }
}

async function findProcesses(isMeant: (variables: string[]) => boolean): Promise<number[]> {
  const pids = (await readdir('/proc').catch(() => [])).filter((name) => /^\d+$/.test(name))
  const found = await mapInOrder(pids, 16, async (pid) => {
    // Those of others can't be read.
    const variables = await readFile(`/proc/${pid}/environ`, 'utf8').catch(() => '')
    return isMeant(variables.split('\0')) ? [Number(pid)] : []
  })
  return found.flat()
}
