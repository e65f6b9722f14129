/** Under which name a browser stores an answer. Old clients read the plain name, all others the second one. */
export function contentDispositionFor(fileName: string, disposition = 'attachment'): string {
  const plain = fileName.replace(/[^\x20-\x7e]|["\\]/g, '_')
  const encoded = encodeURIComponent(fileName.toWellFormed())
  return `${disposition}; filename="${plain}"; filename*=UTF-8''${encoded}`
}
