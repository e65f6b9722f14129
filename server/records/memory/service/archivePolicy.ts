import { memoryMessage } from './writeMemory.ts'

/** What people say in plain words about how they like things. */
const PREFERENCES: readonly { key: string; value: string; pattern: RegExp }[] = [
  { key: 'response_language', value: 'zh-CN', pattern: /用中文/ },
  { key: 'response_language', value: 'en-US', pattern: /用英文/ },
  { key: 'response_style', value: 'summary_first', pattern: /先给结论(?:再|然后)?展开/ },
  { key: 'verbosity', value: 'concise', pattern: /简短一点|简洁一点|尽量简洁/ },
  { key: 'verbosity', value: 'detailed', pattern: /详细一点|展开一点|尽量详细/ },
]

export const preferenceMessages = (words: string) =>
  PREFERENCES.filter(({ pattern }) => pattern.test(words)).map(({ key, value }) =>
    memoryMessage({
      title: `用户偏好 · ${key}`,
      summary: `用户偏好：${value}`,
      content: `${key}=${value}`,
      memoryType: 'user_preference',
      tags: ['user-preference', key],
      confidence: 0.95,
    }),
  )

const MOST_CHARS_OF_QUESTION = 80
const ASKS = /什么|为什么|为啥|怎么|怎样|如何|哪|是否|多少|几点|几号|几时|何时|谁|[吗呢么?？]$/

/** One short question and nothing else. */
function isPureRetrievalQuestion(message: string): boolean {
  const text = message.trim()
  if (text === '' || text.length > MOST_CHARS_OF_QUESTION) return false
  const sentences = text.split(/[。;；!！?？\r\n]/).filter((part) => part.trim() !== '')
  return sentences.length === 1 && ASKS.test(text)
}

/**
 * A question that was answered out of the memory would only be remembered twice. In doubt a turn is kept: one echo
 * costs less than a lost fact.
 */
export const shouldSkipArchiveForPureRetrieval = (turn: {
  userMessage: string
  memoryInjected: boolean
}): boolean => turn.memoryInjected === true && isPureRetrievalQuestion(turn.userMessage)
