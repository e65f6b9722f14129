import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import type { Closing } from '../../../server/base/closing.ts'
import { codeOf } from '../../../server/base/errors.ts'

/**
 * True for the first application on this user-data folder; a later one tells the first and gets false. Two
 * would write the same data folder. The socket's name vanishes with its process, however that ends.
 */
export async function claimSingleInstance(
  userData: string,
  closing: Closing,
  onSecondStart: () => void,
): Promise<boolean> {
  const path = `\0kavro-tembry-${createHash('sha256').update(userData).digest('hex').slice(0, 24)}`
  const listener = createServer((socket) => {
    socket.on('error', () => {}).end()
    onSecondStart()
  })
  try {
    await once(listener.listen(path), 'listening')
  } catch (error) {
    if (codeOf(error) !== 'EADDRINUSE') throw error
    const socket = connect(path)
    await once(socket, 'close').catch(() => {})
    return false
  }
  closing.add('the socket for later starts', () => void listener.close())
  return true
}
