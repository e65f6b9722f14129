import { type CiteToken, extractCiteTokens } from '../../../../../contracts/conversation/extractCiteTokens.ts'
import {
  type CiteStatusOptions,
  citeTokenKey,
  type DescribeCiteTokens,
  MAX_CITE_STATUS,
  NOT_FOUND_SENTENCE,
} from './citeStatus.ts'

/** One line for each thing that a text cites, numbered as its reader counts them; empty when it cites nothing. */
export type BuildCiteStatusBlock = (
  text: string | null | undefined,
  options?: CiteStatusOptions,
) => Promise<string>

interface Citation {
  token: CiteToken
  /** Which of the citations of the text these are, from 1. */
  ordinals: number[]
  /** The words that the text links. */
  anchor: string | null
}

const TARGET_START = /(?<![\w:./-])(?:ledger|record|file):/gi
const LINK_TEXT = /\[((?:\\.|[^[\]\\])*)\]\($/
const LONGEST_LINK_TEXT = 64

export const createBuildCiteStatusBlock =
  (describeCiteTokens: DescribeCiteTokens): BuildCiteStatusBlock =>
  async (text, options) => {
    const citations = listCitations(text ?? '')
    if (citations.length === 0) return ''
    const checked = citations.slice(0, MAX_CITE_STATUS)
    const sentences = await describeCiteTokens(
      checked.map(({ token }) => token),
      options,
    )
    const lines = checked.map(({ token, ordinals, anchor }) => {
      const label = `- 第 ${ordinals.join('、')} 个引用${ordinals.length > 1 ? '(同一条)' : ''}`
      const sentence = sentences.get(citeTokenKey(token))
      return sentence
        ? `${label}:${sentence}`
        : `${label}${anchor ? `「${anchor}」` : ''}:${NOT_FOUND_SENTENCE}`
    })
    const unchecked = citations.length - checked.length
    if (unchecked > 0) {
      lines.push(`- 另有 ${unchecked} 个引用没有核对(一次最多核对 ${MAX_CITE_STATUS} 个),不要说它们的状态`)
    }
    return lines.join('\n')
  }

/** In the order of their first appearance. */
function listCitations(text: string): Citation[] {
  const citations = new Map<string, Citation>()
  const starts = [...text.matchAll(TARGET_START)].map(({ index }) => index)
  let ordinal = 0
  for (const [position, start] of starts.entries()) {
    // Each is read alone, since a text's tokens come without repetitions. The two characters before it tell a link.
    const [token] = extractCiteTokens(text.slice(Math.max(start - 2, 0), starts[position + 1]), { limit: 1 })
    if (!token) continue
    ordinal++
    const [, linked = ''] = LINK_TEXT.exec(text.slice(Math.max(start - LONGEST_LINK_TEXT, 0), start)) ?? []
    const anchor = linked.replace(/\\([[\]])/g, '$1').trim() || null
    const key = citeTokenKey(token)
    const known = citations.get(key)
    if (known) {
      known.ordinals.push(ordinal)
      known.anchor ??= anchor
    } else {
      citations.set(key, { token, ordinals: [ordinal], anchor })
    }
  }
  return [...citations.values()]
}
