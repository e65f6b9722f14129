import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/client'
import type { Live } from '../../agent/live/index.ts'
import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'
import { endProcess, killGroup, type Variables } from '../../base/processes/processes.ts'

interface Program {
  command: string
  args: readonly string[]
  variables: Variables
  cwd?: string
}

/** All that a server may write while somebody looks at it. */
const MOST_BYTES = 32 * 1024 * 1024
/** Of what it says beside its answers, the end is enough to tell why it has ended. */
const KEPT_WORDS = 400
const GRACE_MS = 500

/**
 * A tool server that is a program, started to be looked at. Whatever it does, hang, crash or write without end,
 * it ends with everything that it has started.
 */
export function createProgramTransport(
  live: Pick<Live, 'startToolServer' | 'untilGone'>,
  program: Program,
): Transport & { whyEnded(): string } {
  let child: ChildProcessWithoutNullStreams | undefined
  let reason = ''
  let words = ''
  /** The beginning of a line whose end hasn't come yet. */
  let pieces: Buffer[] = []
  let written = 0

  const transport: Transport & { whyEnded(): string } = {
    async start() {
      const { command, args, ...options } = program
      child = live.startToolServer(command, args, options)
      child.stdout.on('data', read)
      child.stderr.setEncoding('utf8').on('data', (text: string) => {
        words = (words + text).slice(-KEPT_WORDS)
      })
      child.stdin.on('error', () => {})
      await new Promise<void>((resolve, reject) => {
        child!.once('spawn', resolve)
        child!.once('error', reject)
      })
      child.once('exit', (code, signal) => {
        reason ||= `The program has ended (${signal ?? `code ${code}`})`
        killGroup(child!, 'SIGKILL')
      })
      child.once('close', () => transport.onclose?.())
    },

    async send(message) {
      child!.stdin.write(`${JSON.stringify(message)}\n`)
    },

    async close() {
      if (!child) return
      await endProcess(child, GRACE_MS)
      await live.untilGone(child)
    },

    whyEnded: () => [reason, reason && words.trim()].filter(Boolean).join(': '),
  }
  return transport

  function read(chunk: Buffer): void {
    written += chunk.length
    if (written > MOST_BYTES) {
      reason ||= 'The program writes without end'
      child!.stdout.off('data', read).resume()
      void transport.close()
      return
    }
    // Only what a line end completes is put together: a line may come in thousands of pieces.
    const end = chunk.lastIndexOf(10)
    if (end < 0) {
      pieces.push(chunk)
      return
    }
    const whole = Buffer.concat([...pieces, chunk.subarray(0, end)])
    pieces = [Buffer.from(chunk.subarray(end + 1))]
    for (const line of whole.toString('utf8').split('\n')) {
      const message = parseJson(line)
      // Some programs write their log here, too.
      if (isJsonObject(message) && message.jsonrpc === '2.0') transport.onmessage?.(message as JSONRPCMessage)
    }
  }
}
