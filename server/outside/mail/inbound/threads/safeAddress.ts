import { createHash } from 'node:crypto'

/** The folder of a sender: readable, and nobody else's. */
export function emailToSafeDirName(address: string): string {
  const name = address.trim().toLowerCase()
  const readable = name.replace(/[^a-z\d@._-]/g, '').slice(0, 40)
  return `${readable || 'user'}_${createHash('sha256').update(name).digest('hex').slice(0, 12)}`
}
