import { extname } from 'node:path'

const LONGEST_NAME_BYTES = 200
const LONGEST_EXTENSION_BYTES = 50

/** As every disk takes it: file systems count bytes, and a name ends between two characters. */
export function safeFileName(name: string): string {
  const safe = name.replace(/[<>:"/\\|?*\0-\x1f]/g, '_')
  // What is longer is none, and has to be cut as well.
  const extension = Buffer.byteLength(extname(safe)) > LONGEST_EXTENSION_BYTES ? '' : extname(safe)
  const stem = [...safe.slice(0, safe.length - extension.length)]
  while (Buffer.byteLength(stem.join('') + extension) > LONGEST_NAME_BYTES) stem.pop()
  return stem.join('') + extension
}
