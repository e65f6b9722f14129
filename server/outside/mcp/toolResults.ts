import { isJsonObject } from '../../base/data/jsonValues.ts'

type ToolResult = Record<string, unknown>

/** Some servers say in words only that they have said nothing. */
const NO_OUTPUT = /^\([^()]+ completed with no output\)$/

/** What a tool has answered for programs, wherever its server put it; undefined when there is nothing of the kind. */
export function structuredToolContent(result: unknown): unknown {
  if (!isJsonObject(result)) return undefined
  for (const holder of [result, result.result, result.content]) {
    if (!isJsonObject(holder)) continue
    for (const name of ['structuredContent', 'structured_content']) {
      if (Object.hasOwn(holder, name)) return holder[name]
    }
  }
  return undefined
}

/** What the model reads of a tool's answer, or of a part of it. */
export function visibleToolText(part: unknown): string {
  if (typeof part === 'string') return part
  if (Array.isArray(part)) return part.map(visibleToolText).filter(Boolean).join('\n')
  if (!isJsonObject(part)) return ''
  return typeof part.text === 'string' ? part.text : visibleToolText(part.content)
}

const saysNothing = (text: string) => text.trim() === '' || NO_OUTPUT.test(text.trim())

/** Gives the model the structured content to read where a tool has left it nothing else; else the same result. */
export function normalizeToolResultEnvelope(result: ToolResult): ToolResult {
  const structuredContent = structuredToolContent(result)
  if (structuredContent === undefined || !saysNothing(visibleToolText(result))) return result
  const blocks = Array.isArray(result.content) ? result.content : []
  const isEmptyText = (block: unknown) =>
    isJsonObject(block) && block.type === 'text' && saysNothing(String(block.text ?? ''))
  return {
    ...result,
    content: [
      ...blocks.filter((block) => !isEmptyText(block)),
      { type: 'text', text: JSON.stringify(structuredContent, null, 2) },
    ],
    structuredContent,
  }
}

/** What the engine shall show in place of a tool's response; null when it can stay as it is. */
export function normalizeMcpToolOutputForSdk(
  { tool_response: response }: { tool_response: ToolResult },
  { forceUpdate }: { forceUpdate: boolean },
): ToolResult | null {
  if (structuredToolContent(response) === undefined) return null
  const result = normalizeToolResultEnvelope(response)
  return result !== response || forceUpdate ? result : null
}
