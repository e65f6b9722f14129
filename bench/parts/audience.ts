/*
 * Plays two roles: for whoever imports it, openAudience starts worker threads on this same file,
 * and in those parentPort is set and the lower half serves. The first message makes a worker open
 * its sockets, each later number raises the bytes it waits for. A worker answers each message
 * once, and ask resolves when all have answered. Calls to hear must not overlap, as one answer
 * would resolve both.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { parentPort, Worker } from 'node:worker_threads'

const WORKERS = 4
/** An empty pong, as whoever listens has to send it now and then. */
const PONG = Buffer.from([0x8a, 0x80, 0, 0, 0, 0])
const PONG_INTERVAL_MS = 10_000

interface Seats {
  address: string
  count: number
}

/** Open sockets that listen without reading: whoever measures a server must have less to do than it has. */
export interface Audience {
  /** Resolves when every socket has got so many more bytes. */
  hear(bytes: number): Promise<void>
  end(): Promise<void>
}

export async function openAudience(address: string, count: number): Promise<Audience> {
  const workers = Array.from({ length: WORKERS }, () => new Worker(new URL(import.meta.url)))
  const ask = async (message: Seats | number) => {
    const answers = workers.map((worker) => once(worker, 'message'))
    for (const worker of workers) worker.postMessage(message)
    await Promise.all(answers)
  }
  // The count has to divide by four: 10 would give 2.5, and each worker's loop would open 3
  // sockets, 12 in all.
  await ask({ address, count: count / WORKERS })
  return {
    hear: ask,
    async end() {
      await Promise.all(workers.map((worker) => worker.terminate()))
    },
  }
}

if (parentPort) {
  const port = parentPort
  /** Bytes so far, by seat. */
  const heard: number[] = []
  let wanted = 0
  let missing = 0

  const take = async (message: Seats | number) => {
    if (typeof message === 'number') {
      // The target adds up over calls: after hear(100) and hear(50) a seat needs 150 bytes since
      // it opened, and what came early counts.
      wanted += message
      missing = heard.filter((bytes) => bytes < wanted).length
      if (missing === 0) port.postMessage('heard')
      return
    }
    for (let seat = 0; seat < message.count; seat++) {
      const socket = await openSocket(message.address)
      heard[seat] = 0
      socket.on('data', ({ length }) => {
        // Looked at before adding, so that a seat is counted off once: with 150 wanted, going from
        // 120 to 180 crosses the mark, a further chunk does not.
        const isMissing = heard[seat]! < wanted
        heard[seat]! += length
        if (isMissing && heard[seat]! >= wanted && --missing === 0) port.postMessage('heard')
      })
    }
    port.postMessage('open')
  }
  port.on('message', (message: Seats | number) => void take(message))
}

async function openSocket(address: string) {
  const { hostname, port, host, pathname, search } = new URL(address)
  const socket = connect({ host: hostname, port: Number(port) })
  const lines = [
    `GET ${pathname}${search} HTTP/1.1`,
    `Host: ${host}`,
    'Connection: Upgrade',
    'Upgrade: websocket',
    'Sec-WebSocket-Version: 13',
    `Sec-WebSocket-Key: ${Buffer.alloc(16).toString('base64')}`,
  ]
  socket.write(`${lines.join('\r\n')}\r\n\r\n`)
  const [answer] = await once(socket, 'data')
  if (!String(answer).startsWith('HTTP/1.1 101')) throw new Error(`No socket: ${answer}`)
  setInterval(() => socket.write(PONG), PONG_INTERVAL_MS)
  return socket
}
