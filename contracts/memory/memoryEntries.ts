/** The one word for each governed type of memory, wherever memories are listed or told of. */
export const MEMORY_TYPE_LABELS = {
  profile: '画像',
  preferences: '偏好',
  entities: '人和项目',
  events: '关键记录',
} as const

/** Governed memories lie below it; the rest of their address is their short id. */
export const MEMORY_URI_PREFIX = 'viking://user/memories/'

export function memoryEntryTitle(entry: { name?: string | null; uri?: string | null }): string {
  const name = entry.name ?? ''
  const title = name.slice(name.lastIndexOf('/') + 1) || name || entry.uri || ''
  return title.replace(/\.md$/, '')
}

/** The first line that says something. A memory whose index is not ready has none; nothing is made up. */
export function memoryEntrySummary(entry: { abstract?: string | null }, maxLength = 80): string | null {
  const lines = (entry.abstract ?? '').split(/\r?\n/).map((line) => line.trim())
  const summary = lines.find((line) => line !== '')
  if (summary === undefined) return null
  const characters = Array.from(summary)
  return characters.length > maxLength ? `${characters.slice(0, maxLength).join('')}…` : summary
}

export function memoryShortId(uri: string | null | undefined): string | null {
  const address = (uri ?? '').trim()
  return address.startsWith(MEMORY_URI_PREFIX) ? address.slice(MEMORY_URI_PREFIX.length) || null : null
}

/** The address for a short id. A full address stays as it is: the caller checks where it points. */
export function memoryUriFromId(id: string | null | undefined): string {
  const text = (id ?? '').trim()
  if (text === '' || text.startsWith('viking://')) return text
  return MEMORY_URI_PREFIX + text.replace(/^\/+/, '')
}
