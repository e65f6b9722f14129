/**
 * A path as somebody wrote it, in the form in which a workspace's files are compared: "reports/q3.docx". Empty
 * when it can't be one; a path with ".." is refused, never simplified.
 */
export function normalizeFilePath(path: unknown): string {
  if (typeof path !== 'string') return ''
  const segments = path
    .trim()
    .replaceAll('\\', '/')
    .split('/')
    .filter((segment) => segment !== '' && segment !== '.')
  return segments.includes('..') ? '' : segments.join('/')
}
