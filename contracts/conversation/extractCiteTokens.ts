/** What a reply cites: a fact of the ledger, a business record or a file, pinned to a version or not. */
export type CiteToken =
  | { kind: 'ledger'; id: string }
  | { kind: 'record'; href: string }
  | { kind: 'file'; id: string; version: number | null }

/**
 * A record's address is percent-encoded, but models write it decoded at times. Inside a link it therefore
 * reaches up to the bracket; in running text, where no blank may follow, it ends with the encoded characters.
 */
const TARGET = new RegExp(
  [
    /(?<=\]\()record:(?<linked>[^\s()/]+\/[^\s()]+)/,
    /(?<![\w:./-])record:(?<bare>[\w.~%!*'-]+\/[\w.~%!*'-]*[\w-])/,
    /(?<![\w:./-])ledger:(?<fact>[\w-]+)/,
    /(?<![\w:./-])file:(?<file>[\w-]+)(?:@(?<version>\w+))?/,
  ]
    .map((pattern) => pattern.source)
    .join('|'),
  'gi',
)

/** The cited targets in order of first appearance, each once, wherever they stand: links, code or text. */
export function extractCiteTokens(
  text: string | null | undefined,
  { limit = Number.POSITIVE_INFINITY }: { limit?: number } = {},
): CiteToken[] {
  const tokens = new Map<string, CiteToken>()
  for (const { groups = {} } of (text ?? '').matchAll(TARGET)) {
    if (tokens.size >= limit) break
    const token = tokenOf(groups)
    if (token) tokens.set(JSON.stringify(token), token)
  }
  return [...tokens.values()]
}

function tokenOf(groups: Record<string, string | undefined>): CiteToken | null {
  const { fact, file, version } = groups
  const record = groups.linked ?? groups.bare
  if (record !== undefined) return { kind: 'record', href: `record:${record}` }
  if (fact?.startsWith('fact_')) return { kind: 'ledger', id: fact }
  if (!file?.startsWith('file_')) return null
  const pinned = /^\d+$/.test(version ?? '') ? Number(version) : 0
  return { kind: 'file', id: file, version: pinned >= 1 ? pinned : null }
}
