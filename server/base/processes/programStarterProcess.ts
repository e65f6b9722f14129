/*
 * Follows the orders that a server sends over the IPC channel: for each number it says first that
 * the program begins, starts it, and then sends its result or error. The map holds what an end
 * order needs while the program runs. Loss of the channel or a SIGTERM closes what is still open
 * before the process exits.
 */
import type { ChildProcess } from 'node:child_process'
import { createClosing } from '../closing.ts'
import { codeOf, messageOf } from '../errors.ts'
import { createLog } from '../log.ts'
import { createProcesses, endProcess, runToEnd } from './processes.ts'
import type { StartAnswer, StartOrder } from './programStarter.ts'

const closing = createClosing(createLog())
/**
 * It passes on no variables of its own, since each order already brings the base ones.
 */
const { start } = createProcesses({}, closing)
const running = new Map<number, { child?: ChildProcess; stop: AbortController }>()

const answer = (said: StartAnswer) => process.send?.(said, () => {})

process.on('message', (order: StartOrder) => void follow(order))
process.once('disconnect', () => void end())
process.once('SIGTERM', () => void end())

async function follow(order: StartOrder): Promise<void> {
  const { id } = order
  if ('end' in order) {
    const program = running.get(id)
    if (order.end === 'gently' && program?.child) await endProcess(program.child)
    else program?.stop.abort()
    return
  }
  const stop = new AbortController()
  // Entered before the first wait, so that an end order coming meanwhile finds it; the check after
  // the wait then throws and nothing is started.
  running.set(id, { stop })
  try {
    const { command, args, options } = order.program
    await tellFirst({ id, begins: true })
    stop.signal.throwIfAborted()
    const child = start(command, args, options)
    running.set(id, { child, stop })
    answer({ id, result: await runToEnd(child, { ...options, signal: stop.signal }) })
  } catch (error) {
    answer({ id, error: { code: codeOf(error), message: messageOf(error) } })
  } finally {
    running.delete(id)
  }
}

/** Before anything happens that nobody could learn of any more from a killed process. */
function tellFirst(said: StartAnswer): Promise<void> {
  return new Promise((resolve, reject) => {
    process.send!(said, (error: Error | null) => (error ? reject(error) : resolve()))
  })
}

async function end(): Promise<void> {
  await closing.closeAll()
  process.exit(0)
}
