import { once } from 'node:events'
import { connect } from 'node:net'
import { parentPort, Worker } from 'node:worker_threads'

const CONNECTIONS = 48
const MEASURED_MS = 700

interface Load {
  port: number
  request: string
}

/** How many answers a second a server gives on some dozen connections, each of which asks again at once. */
export interface RequestLoad {
  measure(url: string, path: string, token: string): Promise<number>
  end(): Promise<void>
}

/** In a thread of its own, and with less to do than the server: otherwise the client would measure itself. */
export function createRequestLoad(): RequestLoad {
  const worker = new Worker(new URL(import.meta.url))
  return {
    async measure(url, path, token) {
      const { port, host } = new URL(url)
      const request = `GET ${path} HTTP/1.1\r\nHost: ${host}\r\nAuthorization: Bearer ${token}\r\n\r\n`
      worker.postMessage({ port: Number(port), request } satisfies Load)
      const [rate] = await once(worker, 'message')
      if (typeof rate !== 'number') throw new Error(rate)
      return rate
    },
    async end() {
      await worker.terminate()
    },
  }
}

parentPort?.on('message', (load: Load) => {
  ask(load).then(
    (rate) => parentPort!.postMessage(rate),
    (error) => parentPort!.postMessage(String(error)),
  )
})

async function ask({ port, request }: Load): Promise<number> {
  const open = async () => {
    const socket = connect({ port, host: '127.0.0.1', noDelay: true })
    await once(socket, 'connect')
    return socket
  }
  const sockets = await Promise.all(Array.from({ length: CONNECTIONS }, open))
  sockets[0]!.write(request)
  const [first] = (await once(sockets[0]!, 'data')) as [Buffer]
  // All answers are equally long and begin alike: whoever counts bytes needn't read them.
  const { length } = first
  const start = first.toString('latin1', 0, 12)
  let refused = start === 'HTTP/1.1 200' ? '' : start

  let answers = 0
  const startedAt = performance.now()
  for (const socket of sockets) {
    let missing = length
    socket.on('data', (bytes) => {
      if (missing === length && bytes[9] !== first[9]) refused = bytes.toString('latin1', 0, 12)
      missing -= bytes.length
      if (missing > 0) return
      answers++
      missing += length
      socket.write(request)
    })
    socket.write(request)
  }
  // Without a pause: to wake a client that sleeps would cost the server more than the answer.
  while (performance.now() - startedAt < MEASURED_MS) await new Promise(setImmediate)
  const rate = (answers * 1000) / (performance.now() - startedAt)
  for (const socket of sockets) socket.destroy()
  if (refused) throw new Error(`The server has refused what is measured: ${refused}`)
  return rate
}
