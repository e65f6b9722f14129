import { damagedDirectives } from '../errors.ts'

/** A rule by which an employee works, or everybody in a workspace. */
export interface DirectiveEntry {
  id: string
  /** Counts the changes of this rule. */
  version: number
  /** One word that says where the rule came from. */
  origin: string
  content: string
}

export const DIRECTIVES_HEADER = '## 行为准则'

const MARKER = /^<!--\s*directive:id=([a-z0-9][a-z0-9-]{0,63})\s+v=(\d+)\s+origin=(\S+)\s*-->\s*$/

export const isDirectiveMarker = (line: string): boolean => MARKER.test(line)

export const isValidDirectiveId = (id: unknown): id is string =>
  typeof id === 'string' && /^[a-z0-9][a-z0-9-]{0,63}$/.test(id)

export const linesOf = (text: string): string[] => text.replaceAll('\r\n', '\n').split('\n')

/** Only the lines that mark an entry count: people edit these documents by hand. */
export function parseDirectiveDocument(text: string): DirectiveEntry[] {
  const entries: (Omit<DirectiveEntry, 'content'> & { lines: string[] })[] = []
  for (const line of linesOf(text)) {
    const [, id, version, origin] = MARKER.exec(line) ?? []
    if (!id || !origin) {
      entries.at(-1)?.lines.push(line)
      continue
    }
    if (entries.some((entry) => entry.id === id)) throw damagedDirectives(id)
    entries.push({ id, version: Number(version), origin, lines: [] })
  }
  return entries.map(({ lines, ...entry }) => ({ ...entry, content: lines.join('\n').trim() }))
}

/** What people have written above the entries: they know nothing of markers, and agents follow it all the same. */
export function readWordsAbove(text: string): string {
  const lines = linesOf(text)
  const end = lines.findIndex(isDirectiveMarker)
  const above = lines.slice(0, end === -1 ? lines.length : end)
  return above
    .filter((line) => line.trim() !== DIRECTIVES_HEADER)
    .join('\n')
    .trim()
}

/** The same entries always give the same text, or the agents' prompts would leave their cache. */
export function renderDirectiveDocument(entries: readonly DirectiveEntry[], above = ''): string {
  const blocks = entries.map(
    ({ id, version, origin, content }) =>
      `\n<!-- directive:id=${id} v=${version} origin=${origin} -->\n${content}\n`,
  )
  return `${DIRECTIVES_HEADER}\n${above && `\n${above}\n`}${blocks.join('')}`
}
