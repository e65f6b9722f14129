import { isJsonObject } from '../../../base/data/jsonValues.ts'

/** The input of a tool call as it came from the model: nothing about it is sure. */
export type ToolInput = Readonly<Record<string, unknown>>

export function toToolInput(value: unknown): ToolInput {
  return isJsonObject(value) ? value : {}
}

/** The first of the members that is a text with something in it, else the empty text. */
export function firstText(input: ToolInput, members: readonly string[]): string {
  for (const member of members) {
    const value = input[member]
    if (typeof value === 'string' && value !== '') return value
  }
  return ''
}

/** The command of a shell tool, under each of the names that models give it. */
export const commandOf = (input: ToolInput) => firstText(input, ['command', 'cmd', 'script']).trim()

/** The text that the bracketed part of a tool rule is matched with. */
export function getToolInputText(toolName: string, value: unknown): string {
  const input = toToolInput(value)
  if (toolName === 'Bash') return firstText(input, ['command', 'cmd', 'script'])
  return firstText(input, ['file_path', 'filePath', 'path', 'pattern', 'query', 'url', 'command'])
}
