import type { FileObject } from '../store/fileRecords.ts'

const MAX_MENTIONS = 50
/** Shorter names at the top of a workspace are ordinary words, too. */
const SHORTEST_NAME = 6

/** Those of the given files that a text speaks of by their paths. */
export function findRegisteredPathMentions<File extends Pick<FileObject, 'path'>>(
  text: string,
  files: readonly File[],
): File[] {
  const readable = text.replaceAll('\\', '/')
  return files
    .filter(({ path }) => path.includes('/') || path.length >= SHORTEST_NAME)
    .filter(({ path }) => mentionsPath(readable, path))
    .slice(0, MAX_MENTIONS)
}

/** Whether the path stands there as a whole, and not as a part of a longer one. */
function mentionsPath(text: string, path: string): boolean {
  for (let at = text.indexOf(path); at >= 0; at = text.indexOf(path, at + 1)) {
    const before = text.charAt(at - 1)
    const after = text.slice(at + path.length, at + path.length + 2)
    // The full stop of a sentence may follow, an extension may not.
    if (!/[\w./-]/.test(before) && !/^(?:[\w-]|\.[\w-])/.test(after)) return true
  }
  return false
}
