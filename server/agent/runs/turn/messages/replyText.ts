import { type CiteToken, extractCiteTokens } from '../../../../../contracts/conversation/extractCiteTokens.ts'
import type { RunReply } from '../../types.ts'

const MAX_CITATIONS = 100
/** About so much of the end of a reply is kept, for its title and its progress sentence. */
const KEPT_CHARS = 4000

export function noteReplyText(
  { assistantMessageSnippets: snippets, ledgerCitationIds }: RunReply,
  text: string,
) {
  // Before the text is cut, so that what the beginning of a long reply cites counts, too.
  collectLedgerCitationIds(ledgerCitationIds, text)
  snippets.push(text)
  const lengthOf = () => snippets.reduce((sum, snippet) => sum + snippet.length, 0)
  while (snippets.length > 1 && lengthOf() - snippets[0]!.length >= KEPT_CHARS) snippets.shift()
  if (snippets.length === 1) snippets[0] = snippets[0]!.slice(-2 * KEPT_CHARS)
}

export function collectLedgerCitationIds(target: unknown, text: string, max = MAX_CITATIONS): void {
  if (!(target instanceof Set) || target.size >= max || !text) return
  for (const token of extractCiteTokens(text, { limit: max })) {
    target.add(idOf(token))
    if (target.size >= max) return
  }
}

function idOf(token: CiteToken): string {
  switch (token.kind) {
    case 'ledger':
      return token.id
    case 'file':
      return `file:${token.id}${token.version === null ? '' : `@${token.version}`}`
    case 'record':
      return token.href
  }
}
