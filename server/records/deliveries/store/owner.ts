import { randomUUID } from 'node:crypto'
import { processLives } from '../../../base/files/directoryLock.ts'

/** Names this process in what it is working on. */
export const newOwner = (): string => `${process.pid}:${randomUUID()}`

/** Whether another server that still runs is working on it, one that is about to end for instance. */
export function isWithOtherServer(owner: string | null, self: string): boolean {
  const processId = Number.parseInt(owner ?? '', 10)
  // In a container a restarted server often gets its predecessor's id.
  return owner !== self && processId !== process.pid && processId > 0 && processLives(processId)
}
