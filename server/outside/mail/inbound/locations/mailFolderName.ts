import { createHash } from 'node:crypto'

const LONGEST_BYTES = 200

/** The folder of a mail in the system inbox. Senders choose the ids of their mails, and may choose a way out of it. */
export function mailFolderName(id: string): string {
  const name = id.replace(/[<>]/g, '').replace(/[/\\:*?"|\0-\x1f]/g, '_')
  if (/^\.*$/.test(name)) return '_'
  if (Buffer.byteLength(name) <= LONGEST_BYTES) return name
  return `${name.replace(/[^\w@.-]/g, '').slice(0, 100)}_${createHash('sha256').update(id).digest('hex').slice(0, 16)}`
}
