/** A text without the block of fields with which it may begin, and the version that stands there. */
export function splitFrontMatter(text: string): { version: string | null; body: string } {
  const [block = '', fields = ''] = /^---\r?\n([\s\S]*?)\r?\n---(?:\r?\n|$)/.exec(text) ?? []
  const version = /^version:[ \t]*(\S.*)$/m.exec(fields)?.[1]?.trim() ?? null
  return { version, body: text.slice(block.length) }
}
