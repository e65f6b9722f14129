import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { connect, createServer, type Server } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import type { Closing } from '../../../server/base/closing.ts'
import { codeOf } from '../../../server/base/errors.ts'

const RETRY_MS = 100

/**
 * True for the only application on this user-data folder: two would write the same data folder. A later start
 * has the window of the first one shown, and gets false. While there is none to show, it waits: the first may
 * still be starting, or it is ending and leaves its place. The socket's name vanishes with its process,
 * however that ends.
 */
export async function claimSingleInstance(
  userData: string,
  closing: Closing,
  showWindow: () => Promise<boolean>,
): Promise<boolean> {
  const path = `\0kavro-tembry-${createHash('sha256').update(userData).digest('hex').slice(0, 24)}`
  const listener = createServer((socket) => {
    socket.on('error', () => {})
    showWindow().then(
      (isShown) => socket.end(isShown ? 'shown' : ''),
      () => socket.end(),
    )
  })
  while (!(await listens(listener, path))) {
    if (await isWindowShown(path)) return false
    await pause(RETRY_MS)
  }
  closing.add('the socket for later starts', () => void listener.close())
  return true
}

async function listens(listener: Server, path: string): Promise<boolean> {
  try {
    await once(listener.listen(path), 'listening')
    return true
  } catch (error) {
    if (codeOf(error) === 'EADDRINUSE') return false
    throw error
  }
}

async function isWindowShown(path: string): Promise<boolean> {
  try {
    return (await text(connect(path))) !== ''
  } catch {
    return false
  }
}
