import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** How a Chromium is steered: commands and events on a pipe that no other program can reach. */
export interface Devtools {
  /** With a session the command goes to that page, without one to the browser. */
  send<Method extends keyof Commands>(
    method: Method,
    parameters?: Commands[Method]['paramsType'][0],
    session?: string,
  ): Promise<Commands[Method]['returnType']>
  on<Event extends keyof Events>(
    event: Event,
    listener: (parameters: Events[Event][0], session?: string) => void,
  ): void
}

interface Message {
  id?: number
  method?: string
  params?: unknown
  sessionId?: string
  result?: unknown
  error?: { message: string }
}

/** The browser's descriptors 3 and 4. */
export function connectDevtools(child: ChildProcess): Devtools {
  const commands = child.stdio[3] as Writable
  const answers = child.stdio[4] as Readable
  const events = new EventEmitter()
  const pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>()
  let lastId = 0
  let isClosed = false

  function take({ id, method, params, sessionId, result, error }: Message): void {
    if (id === undefined) {
      events.emit(method!, params, sessionId)
      return
    }
    const waiting = pending.get(id)
    pending.delete(id)
    if (error) waiting?.reject(new Error(error.message))
    else waiting?.resolve(result)
  }

  let rest = ''
  answers.setEncoding('utf8').on('data', (text: string) => {
    const messages = (rest + text).split('\0')
    rest = messages.pop()!
    for (const message of messages) take(JSON.parse(message))
  })
  answers.once('close', () => {
    isClosed = true
    for (const { reject } of pending.values()) reject(closedError())
    pending.clear()
  })
  // A browser that is just ending doesn't read any more; its end is told by the other pipe.
  commands.on('error', () => {})

  return {
    send: (method, params = {} as never, sessionId) =>
      new Promise((resolve, reject) => {
        if (isClosed) return reject(closedError())
        lastId += 1
        pending.set(lastId, { resolve: resolve as (result: unknown) => void, reject })
        commands.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`)
      }),
    on: (event, listener) => void events.on(event, listener),
  }
}

const closedError = () => new Error('The window has been closed')
