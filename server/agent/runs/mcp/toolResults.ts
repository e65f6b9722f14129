import { isRecord } from '../../../../contracts/isRecord.ts'

/** What a tool has answered for programs, wherever its server put it; undefined when there is nothing of the kind. */
export function extractStructuredToolContent(payload: unknown): unknown {
  if (!isRecord(payload)) return undefined
  for (const place of [payload, payload.result, payload.content]) {
    if (!isRecord(place)) continue
    if (place.structuredContent !== undefined) return place.structuredContent
    if (place.structured_content !== undefined) return place.structured_content
  }
  return undefined
}

/** What the model reads of a tool's answer, as one text. */
export function extractVisibleToolContent(payload: unknown): string {
  if (typeof payload === 'string') return payload
  if (Array.isArray(payload)) return payload.map(textOfItem).filter(Boolean).join('\n')
  if (!isRecord(payload)) return ''
  return (
    textOfItem(payload) || (Array.isArray(payload.content) ? extractVisibleToolContent(payload.content) : '')
  )
}

function textOfItem(item: unknown): string {
  if (typeof item === 'string') return item
  if (!isRecord(item)) return ''
  return (
    ([item.text, item.content].find((text) => typeof text === 'string' && text !== '') as
      | string
      | undefined) ?? ''
  )
}
