import { markHostTurn } from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { Variables } from '../../../base/processes/processes.ts'

/** The context window, in tokens, at which the agent program compacts a conversation. */
export const AUTO_COMPACT_WINDOW_ENV = 'CLAUDE_CODE_AUTO_COMPACT_WINDOW'

/**
 * The program looks at the window between turns only, and one turn of parallel reads can add a quarter of a
 * million tokens: this leaves room for two of them below a limit of a million.
 */
export const THIRD_PARTY_1M_AUTO_COMPACT_WINDOW = 600_000

const MAIN_MODEL_VARIABLES = [
  'ANTHROPIC_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_FABLE_MODEL',
]

/**
 * Models of other vendors with a window of a million tokens: only for their own models does the program know
 * when to compact, and otherwise waits until the provider refuses.
 */
export function applyAutoCompactWindowDefault<Env extends Variables>(env: Env): Env {
  if (env[AUTO_COMPACT_WINDOW_ENV]) return env
  const isConcerned = MAIN_MODEL_VARIABLES.some((name) => isThirdPartyMillionModel(env[name] ?? ''))
  return isConcerned
    ? Object.assign(env, { [AUTO_COMPACT_WINDOW_ENV]: String(THIRD_PARTY_1M_AUTO_COMPACT_WINDOW) })
    : env
}

function isThirdPartyMillionModel(model: string): boolean {
  const name = model.trim().toLowerCase()
  const isNative = name.includes('claude') || /^(opus|sonnet|haiku|fable|best)(\[|$)/.test(name)
  return name.endsWith('[1m]') && !isNative
}

export const COMPACT_COMMAND = '/compact'

/** What an error of the provider says, as far as it matters here. */
interface ProviderError {
  category: string
  statusCode?: number | null | undefined
  rawText: string
}

const OVERFLOW = /context[\s_-]*(?:length|window|limit)|(?:prompt|input)\s+is\s+too\s+long/i

/** Whether compacting the conversation can cure the error: its category also holds limits that it can't. */
export function isContextOverflowError(error: ProviderError | null | undefined): boolean {
  return (
    error?.category === 'context_too_long' &&
    (!error.statusCode || error.statusCode === 400 || error.statusCode === 413) &&
    OVERFLOW.test(error.rawText)
  )
}

/**
 * The prompt after a forced compaction. What was refused at once is sent again; after tools have run that
 * would repeat what they did, so the agent is asked to go on instead.
 */
export function buildOverflowRetryPrompt<Prompt>({
  originalPrompt,
  toolsRan,
}: {
  originalPrompt: Prompt
  toolsRan: boolean
}): Prompt | string {
  return toolsRan
    ? markHostTurn(
        [
          '上一步因会话内容超过模型上下文上限被中断，系统已压缩会话。',
          '请根据压缩摘要继续完成用户最近的请求。先核实已完成到哪一步，已经执行过的操作（尤其是写入、发送、提交）不要重复。',
        ].join('\n'),
      )
    : originalPrompt
}
