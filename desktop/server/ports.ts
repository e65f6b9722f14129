import { once } from 'node:events'
import { createServer } from 'node:net'

/** A port of this machine that nobody listens on. */
export async function findFreePort(): Promise<number> {
  return listenOnce(0)
}

export function isPortFree(port: number): Promise<boolean> {
  return listenOnce(port).then(
    () => true,
    () => false,
  )
}

async function listenOnce(port: number): Promise<number> {
  const listener = createServer().listen(port, '127.0.0.1')
  // Rejects if the listener reports an error first, such as a port in use, which isPortFree turns
  // into false.
  await once(listener, 'listening')
  const address = listener.address()
  listener.close()
  await once(listener, 'close')
  if (!address || typeof address === 'string') throw new Error('Failed to allocate a local port.')
  return address.port
}
