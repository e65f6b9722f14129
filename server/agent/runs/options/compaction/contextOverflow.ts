import { markHostTurn } from '../../../../../contracts/conversation/injectedPromptContext.ts'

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
