import { isRecord } from '../../../../contracts/isRecord.ts'

type ToolResult = Record<string, unknown>

/** What a tool server has answered, and how a changed answer goes back to the engine. */
export interface ToolResponse {
  result: ToolResult
  toOutput(changed: ToolResult): unknown
}

/**
 * The engine gives hooks the blocks that the model reads. Where the server has answered structured content, its
 * JSON stands there in place of all texts.
 */
export function readToolResponse(response: unknown): ToolResponse {
  if (typeof response === 'string') {
    const structuredContent = parseRecord(response)
    if (!structuredContent) return { result: { content: [textBlock(response)] }, toOutput: contentOf }
    return {
      result: { content: [textBlock(response)], structuredContent },
      toOutput: (changed) => JSON.stringify(changed.structuredContent),
    }
  }
  if (Array.isArray(response)) {
    const place = response.findLastIndex((block) => parseRecord(block?.text) !== null)
    if (place < 0) return { result: { content: response }, toOutput: contentOf }
    return {
      result: { content: response, structuredContent: parseRecord(response[place].text) },
      toOutput: (changed) => response.with(place, textBlock(JSON.stringify(changed.structuredContent))),
    }
  }
  return { result: isRecord(response) ? response : {}, toOutput: (changed) => changed }
}

const textBlock = (text: string) => ({ type: 'text', text })

const contentOf = ({ content }: ToolResult) => content

function parseRecord(text: unknown): ToolResult | null {
  if (typeof text !== 'string' || !text.trimStart().startsWith('{')) return null
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}
