import { ZipError } from './zipError.ts'

/** The relative path, with `/` between its parts, that an entry's name may be written to. */
export function safeEntryPath(entryName: string): string {
  const refuse = (reason: string) => new ZipError(`${reason}:${entryName}`, 'ZIP_SLIP_DETECTED')
  const path = entryName.replaceAll('\\', '/').replace(/\/+$/, '')
  if (path === '') throw refuse('非法条目名')
  if (/^(\/|[A-Za-z]:)/.test(path)) throw refuse('条目使用绝对路径')
  if (path.split('/').some((part) => part === '' || part === '.' || part === '..')) {
    throw refuse('条目包含路径穿越')
  }
  return path
}
