import type { Script } from './scriptedModel.ts'

/** Calls the tool that it is told to call, once more after its preview, and repeats what came of it. */
export const toolCaller: Script = ({ said, toolResults: [result], body }) => {
  if (!result) {
    const [, name, input] = /^(mcp__[\w-]+) (.+)$/.exec(said) ?? []
    return name ? { toolCalls: [{ name, input: JSON.parse(input!) }] } : said
  }
  const { confirmationPlanId } = result.failed ? {} : JSON.parse(result.text)
  if (!confirmationPlanId) return result.text
  const blocks = body.messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content))
  const { name, input } = blocks.findLast(({ type }) => type === 'tool_use')!
  return { toolCalls: [{ name, input: { ...input, dryRun: false, confirmationPlanId } }] }
}
