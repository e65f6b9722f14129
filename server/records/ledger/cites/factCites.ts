import { extractCiteTokens } from '../../../../contracts/conversation/extractCiteTokens.ts'
import { textOrNull } from '../facts/normalise.ts'
import { LEDGER_CONSTANTS } from '../vocabulary.ts'
import { buildCiteLink, type CiteLink } from './citeLink.ts'

/** Takes a fact or its id. The link names the subject unless it is given another label. */
export function buildFactCite(
  fact: { id: string; subjectKey?: string | null } | string | null | undefined,
  label?: string | null,
): CiteLink {
  const { id: given, subjectKey } = typeof fact === 'object' && fact !== null ? fact : { id: fact }
  const id = textOrNull(given)
  if (!id) return { cite: null, citeHref: null }
  return buildCiteLink(
    textOrNull(label) ?? textOrNull(subjectKey) ?? id,
    `${LEDGER_CONSTANTS.CITE_SCHEME}${id}`,
  )
}

/** The ids of the facts that a text cites, each once. */
export function extractLedgerCitations(text: string | null | undefined): string[] {
  return extractCiteTokens(text).flatMap((token) => (token.kind === 'ledger' ? [token.id] : []))
}
