import { neutralizeMarkers } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'

export const INSTRUCTION_LIMITS = { maxItems: 20, maxItemChars: 200, maxTotalChars: 2000 }

/** How much of the room for instructions is taken. */
export interface BudgetUsage {
  items: number
  chars: number
  maxItems: number
  maxItemChars: number
  maxTotalChars: number
}

type Violation =
  | { code: 'empty' }
  | { code: 'too_many'; items: number; limit: number }
  | { code: 'item_too_long'; index: number; chars: number; limit: number }
  | { code: 'total_too_long'; chars: number; limit: number }

export interface BudgetCheck {
  ok: boolean
  usage: BudgetUsage
  violations: Violation[]
  /** Why not, in words for the user. */
  message: string
}

/** One line, since each is one in the prompt. */
export const normalizeInstructionText = (text: string | null | undefined): string =>
  (text ?? '').replace(/\s+/g, ' ').trim()

const lengthOf = (text: string) => [...text].length

export function budgetUsage(texts: readonly string[]): BudgetUsage {
  const said = texts.map(normalizeInstructionText).filter(Boolean)
  const chars = said.reduce((sum, text) => sum + lengthOf(text), 0)
  return { items: said.length, chars, ...INSTRUCTION_LIMITS }
}

/** Whether the instructions could all be in force. */
export function checkInstructionBudget(nextActiveTexts: readonly string[]): BudgetCheck {
  const { maxItems, maxItemChars, maxTotalChars } = INSTRUCTION_LIMITS
  const texts = nextActiveTexts.map(normalizeInstructionText)
  const usage = budgetUsage(texts)
  const { items, chars } = usage
  const violations: Violation[] = []
  if (texts.includes('')) violations.push({ code: 'empty' })
  if (items > maxItems) violations.push({ code: 'too_many', items, limit: maxItems })
  for (const [index, text] of texts.entries()) {
    const length = lengthOf(text)
    if (length > maxItemChars) {
      violations.push({ code: 'item_too_long', index, chars: length, limit: maxItemChars })
    }
  }
  if (chars > maxTotalChars) violations.push({ code: 'total_too_long', chars, limit: maxTotalChars })
  return { ok: violations.length === 0, usage, violations, message: budgetRejectionText(violations) }
}

function budgetRejectionText(violations: readonly Violation[]): string {
  if (violations.length === 0) return ''
  return `${violations.map(inWords).join('；')}。请先撤掉不再需要的吩咐，或把这条写短。`
}

function inWords(violation: Violation): string {
  switch (violation.code) {
    case 'empty':
      return '吩咐不能是空的'
    case 'too_many':
      return `吩咐最多 ${violation.limit} 条，写入后会有 ${violation.items} 条`
    case 'item_too_long':
      return `每条最多 ${violation.limit} 个字，这条有 ${violation.chars} 个字`
    case 'total_too_long':
      return `生效的吩咐合计最多 ${violation.limit} 个字，写入后会有 ${violation.chars} 个字`
  }
}

/** Whether a change adds anything. One that only takes away is always allowed, also above a limit that was lowered. */
export function activeListGrows(before: readonly string[], after: readonly string[]): boolean {
  const [old, next] = [budgetUsage(before), budgetUsage(after)]
  return (
    after.length > before.length || next.chars > old.chars || after.some((text) => !before.includes(text))
  )
}

/** The first words of every block about instructions, by which the model knows which one counts now. */
const INSTRUCTIONS_HEADING = '## 用户给你的长期吩咐'
const INSTRUCTIONS_LEAD =
  '这些是用户亲口交代、要你以后一直照做的事；和回忆到的内容不一致时，以这里为准，以这一份最新的为准。'
const NOTHING_IN_FORCE = '目前没有生效的吩咐。'

/** For a conversation that was given some before. */
export const ALL_WITHDRAWN = `${INSTRUCTIONS_HEADING}\n之前给过你的长期吩咐都已撤销，不要再照做。${NOTHING_IN_FORCE}`

interface Instructions {
  active: readonly { id: string; text: string; created_at: string }[]
  revoked: readonly { id: string; text: string; revoked_at: string | null }[]
}

/** The same for the same instructions, so that the model's service can keep what stands behind. */
export function renderInstructionBlock({ active, revoked }: Instructions): string {
  const inForce = textsInOrder(active.map(({ created_at: at, ...row }) => ({ ...row, at })))
  const withdrawn = textsInOrder(revoked.map(({ revoked_at: at, ...row }) => ({ ...row, at: at ?? '' })))
  const others = [...new Set(withdrawn)].filter((text) => !inForce.includes(text))
  if (inForce.length === 0 && others.length === 0) return ''
  return [
    INSTRUCTIONS_HEADING,
    INSTRUCTIONS_LEAD,
    ...(inForce.length > 0 ? inForce.map((text, index) => `${index + 1}. ${text}`) : [NOTHING_IN_FORCE]),
    ...(others.length > 0 ? ['', '已撤销，不要照做：', ...others.map((text) => `- ${text}`)] : []),
  ]
    .map(neutralizeMarkers)
    .join('\n')
}

function textsInOrder(rows: { id: string; text: string; at: string }[]): string[] {
  return rows
    .toSorted((a, b) => compare(a.at, b.at) || compare(a.id, b.id))
    .map(({ text }) => normalizeInstructionText(text))
    .filter(Boolean)
}

const compare = (a: string, b: string) => (a < b ? -1 : Number(a > b))

/** Something that the user was told of. */
export interface ToldRow {
  itemId?: string | null
  title: string
  /** When, as an ISO time. */
  at: string
  seen: boolean
}

const TOLD_MAX_ROWS = 8
const TOLD_TITLE_CHARS = 80
const TOLD_HEADING = '## 最近已经告诉过用户的事'
const TOLD_LEAD = '这些事已经通过其他方式告诉过用户，不用当新消息再报一遍；用户问起时接着说。'

/** What the user has been told lately, and whether they have seen it. */
export function renderToldBlock(rows: readonly ToldRow[], { timeZone = 'UTC' } = {}): string {
  const told = rows
    .filter(({ title, at }) => normalizeInstructionText(title) && at)
    .toSorted((a, b) => compare(a.at, b.at) || compare(a.itemId ?? '', b.itemId ?? ''))
    .slice(-TOLD_MAX_ROWS)
  if (told.length === 0) return ''
  const lines = told.map(({ title, at, seen }) => {
    const name = firstCharacters(neutralizeMarkers(normalizeInstructionText(title)), TOLD_TITLE_CHARS)
    return `- ${formatToldDate(at, timeZone)} ${name}（${seen ? '用户已看到' : '用户还没看到'}）`
  })
  return [TOLD_HEADING, TOLD_LEAD, ...lines].join('\n')
}

/** Month and day, as the user's calendar has them; the empty text for what is no time. */
function formatToldDate(at: string, timeZone: string): string {
  const time = new Date(at)
  if (Number.isNaN(time.getTime())) return ''
  const format = (zone: string) =>
    new Intl.DateTimeFormat('en-CA', { timeZone: zone, dateStyle: 'short' }).format(time).slice(-5)
  try {
    return format(timeZone)
  } catch {
    return format('UTC')
  }
}
