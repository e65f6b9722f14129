/** Where a tool's arguments stood in calls that succeeded, by the tool's full name. */
export type SuccessPaths = ReadonlyMap<string, ReadonlySet<string>>

/** A text forbids to pass something with which the tool has worked. */
export interface Contradiction {
  tool: string
  field: string
  path: string
}

/** Without the server's part. */
export const shortToolName = (tool: string) => tool.split('__').at(-1)!

/** By its full name, or by one that is no everyday word. */
export function mentionsTool(text: string, tool: string): boolean {
  if (text.includes(tool)) return true
  const short = shortToolName(tool)
  const isDistinctive = short !== tool && (short.length >= 8 || short.includes('_'))
  return isDistinctive && text.split(/\W+/).includes(short)
}

const SENTENCE_END = /[。！？!?；;\n]|\.(?=\s|$)/
const CLAUSE_END = /[,，、:：]|\b(?:but|instead|rather)\b|而是|改用|改为/i

const FORBIDS = new RegExp(
  [
    String.raw`\b(?:never|do not|don't|must not|should not)\s+(?:\w+\s+)?(?:pass|send|use|include|set|add|provide|supply)\b`,
    String.raw`\b(?:is|are) not (?:supported|allowed|accepted)\b|\bdoes not (?:support|accept)\b`,
    '(?:不要|不能|不得|不可|不应|禁止|请勿|切勿|别)(?:再)?(?:传|使用|用|带|填|加|设置|提供|包含)|不支持|不接受',
  ].join('|'),
  'i',
)

/** Such a sentence forbids it somewhere, sometimes or in some form: what succeeded may have been another case. */
const QUALIFIED = new RegExp(
  [
    String.raw`\b(?:if|when|unless|until|before|after|only|except|without|as|than|at|in|inside|outside|under|both|together|alone|directly|empty|null|blank|twice|again)\b`,
    '如果|若|当|时候|时,|时，|除非|除了|只有|仅|超过|大于|小于|多于|少于|顶层|外层|内层|里面|之前|之后|以前|以后|同时|一起|单独|直接|否则|作为|为空|空值|空的|重复',
  ].join('|'),
  'i',
)
/** Forbids to leave it out. */
const DEMANDS = /\b(?:omit|forget|skip|miss|leave out|drop)\b|漏|忘|省略|缺|遗|少传/i

/**
 * Where an experience forbids what has worked. It reads prose, so that it only takes the plainest prohibitions: one
 * that it misses does no harm, and one that it makes up stops a good experience.
 */
export function findSuccessContradictions(content: string, successPaths: SuccessPaths): Contradiction[] {
  const known = [...successPaths.keys()].sort()
  const namedIn = (text: string) => known.filter((tool) => mentionsTool(text, tool))
  const namedAnywhere = namedIn(content)
  const found = new Map<string, Contradiction>()
  for (const sentence of content.split(SENTENCE_END)) {
    if (!FORBIDS.test(sentence) || QUALIFIED.test(sentence) || DEMANDS.test(sentence)) continue
    const tools = [namedIn(sentence), namedAnywhere, known].find((some) => some.length > 0) ?? []
    for (const field of forbiddenFields(sentence, known)) {
      for (const tool of tools) {
        const path = [...successPaths.get(tool)!].sort().find((each) => holdsField(each, field))
        if (path !== undefined) found.set(`${tool} ${field}`, { tool, field, path })
      }
    }
  }
  return [...found].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, hit]) => hit)
}

/** A text may name what to pass beside what not to pass: only the words of the prohibition count. */
function forbiddenFields(sentence: string, tools: readonly string[]): string[] {
  return sentence.split(CLAUSE_END).flatMap((clause) => {
    const forbidden = FORBIDS.exec(clause)
    if (!forbidden) return []
    const behind = fieldsIn(clause.slice(forbidden.index + forbidden[0].length), tools)
    return behind.length > 0 ? behind : fieldsIn(clause.slice(0, forbidden.index), tools)
  })
}

const fieldsIn = (text: string, tools: readonly string[]): string[] =>
  (text.match(/[A-Za-z_]\w*(?:(?:\[\])?\.[A-Za-z_]\w*)*/g) ?? []).filter(
    (word) =>
      !word.startsWith('mcp__') &&
      !tools.some((tool) => shortToolName(tool) === word) &&
      // As programmers name things, and nobody writes otherwise.
      /[._]|[a-z][A-Z]/.test(word),
  )

/** Whether the field's parts follow one another in the path. */
function holdsField(path: string, field: string): boolean {
  const dotted = (text: string) => `.${text.replaceAll('[]', '')}.`
  return dotted(path).includes(dotted(field))
}
