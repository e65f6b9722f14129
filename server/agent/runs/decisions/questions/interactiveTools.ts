import { isRecord } from '../../../../../contracts/isRecord.ts'
import { mcpToolName } from '../../../tools/registry/mcpToolName.ts'
import type { InteractionSettings } from '../../types.ts'

export const INTERACTION_SERVER = 'interaction'
export const ASK_TOOL = 'ask_user_question'

const INTERACTIVE_HOST_TOOLS = [mcpToolName(INTERACTION_SERVER, ASK_TOOL)]
const NATIVE_ASK_USER_QUESTION_TOOLS = ['AskUserQuestion']

/** The engine would put its own questions to a terminal that nobody sees. */
export const disableNativeAskUserQuestionTools = (disallowedTools: readonly string[]) =>
  withMissing(disallowedTools, NATIVE_ASK_USER_QUESTION_TOOLS)

export function ensureInteractiveHostTools(
  allowedTools: readonly string[],
  { askUserQuestion }: Pick<InteractionSettings, 'askUserQuestion'>,
): string[] {
  return askUserQuestion === 'deny' ? [...allowedTools] : withMissing(allowedTools, INTERACTIVE_HOST_TOOLS)
}

/** A rule for some calls of a tool counts as one for the tool. */
function withMissing(rules: readonly string[], tools: readonly string[]): string[] {
  const named = rules.map((rule) => rule.replace(/\(.*$/s, ''))
  return [...rules, ...tools.filter((tool) => !named.includes(tool))]
}

/** What is told of each block of a message, at the block's place. */
const BLOCK_LISTS = ['blockKeys', 'blockBindings', 'blockRoles'] as const

type ForwardedMessage = object & { message?: unknown } & {
  [List in (typeof BLOCK_LISTS)[number]]?: readonly unknown[]
}

/**
 * Takes the question tool's calls and results out of a message for the page, which shows the card instead; null
 * when nothing is left. The set holds the ids of the calls of the whole run.
 */
export function stripInteractionBridgeBlocks<Message extends ForwardedMessage>(
  forwarded: Message,
  bridgeToolUseIds: Set<string>,
): Message | null {
  const inner = isRecord(forwarded.message) ? forwarded.message : {}
  const { content } = inner
  if (!Array.isArray(content)) return forwarded
  const isKept = content.map((block) => !isBridgeBlock(block, bridgeToolUseIds))
  if (isKept.every(Boolean)) return forwarded
  if (!isKept.some(Boolean)) return null
  const keep = (list: readonly unknown[]) => list.filter((_, index) => isKept[index])
  const lists = BLOCK_LISTS.flatMap((name) => {
    const list = forwarded[name]
    return list ? [[name, keep(list)]] : []
  })
  return { ...forwarded, ...Object.fromEntries(lists), message: { ...inner, content: keep(content) } }
}

function isBridgeBlock(block: unknown, bridgeToolUseIds: Set<string>): boolean {
  if (!isRecord(block)) return false
  if (block.type === 'tool_result') {
    return bridgeToolUseIds.has(String(block.tool_use_id ?? block.toolUseId))
  }
  const isCall = block.type === 'tool_use' && INTERACTIVE_HOST_TOOLS.includes(String(block.name))
  if (isCall) bridgeToolUseIds.add(String(block.id ?? block.tool_use_id))
  return isCall
}
