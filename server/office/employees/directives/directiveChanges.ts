/*
 * Applies add, update and remove requests to a list of rules, holds the result against a budget
 * and tells how two lists differ. Nothing here touches the disk: a caller parses a document into
 * entries, applies the changes, renders the outcome and passes entries and text on to the budget
 * check. Whatever isn't allowed is thrown as an error. The work is done on a Map of its own, so
 * the list that was passed in stays as it was when a later change fails.
 */
import { invalidDirective, overBudget } from '../errors.ts'
import { type DirectiveEntry, isDirectiveMarker, isValidDirectiveId, linesOf } from './directiveDocument.ts'
import { WORKSPACE_BLOCK_END, WORKSPACE_BLOCK_START } from './workspaceBlock.ts'

export interface DirectiveChange {
  /** "add", "update" or "remove". */
  op: string
  id: string
  /**
   * Needed for add and update, which refuse a blank one; remove doesn't look at it.
   */
  content?: string | undefined
  origin?: string | undefined
}

export interface AppliedChange {
  op: string
  id: string
  /** The rule's own; a removed one has none. */
  version?: number
}

export interface DirectiveDiff {
  added: { id: string; content: string }[]
  updated: { id: string; before: string; after: string; version: number }[]
  removed: { id: string; content: string }[]
}

export interface DirectiveBudget {
  entryCount: number
  chars: number
}

interface DirectiveLimits {
  label: string
  entries: number
  chars: number
}

export const EMPLOYEE_DIRECTIVE_LIMITS: DirectiveLimits = { label: '员工级', entries: 20, chars: 6000 }
export const WORKSPACE_DIRECTIVE_LIMITS: DirectiveLimits = { label: '场所级', entries: 30, chars: 9000 }

/** Of rules that say nothing else: they were taught today. */
export const defaultOrigin = (): string => `training-${new Date().toISOString().slice(0, 10)}`

/** All of them or none; each sees what those before it have done. */
export function applyDirectiveChanges(
  entries: readonly DirectiveEntry[],
  changes: readonly DirectiveChange[],
  { defaultOrigin = 'manual' }: { defaultOrigin?: string } = {},
): { entries: DirectiveEntry[]; applied: AppliedChange[] } {
  if (!changes?.length) throw invalidDirective('changes 不能为空')
  // Setting a key that is already there keeps its place in a Map. An updated rule therefore stays
  // where it was, while one removed and added again in the same batch moves to the end.
  const changed = new Map(entries.map((entry) => [entry.id, entry]))
  const applied = changes.map((change): AppliedChange => {
    const { op, id } = change
    if (!isValidDirectiveId(id)) {
      throw invalidDirective(`非法 directive id：${id}（仅小写字母/数字/连字符，最长64）`)
    }
    const present = changed.get(id)
    if (op === 'add') {
      if (present) throw invalidDirective(`条目已存在：${id}。如需修改语义请用 update（替换而非新增）`)
    } else if (op !== 'update' && op !== 'remove') {
      throw invalidDirective(`未知操作：${op}（支持 add/update/remove）`)
    } else if (!present) {
      throw invalidDirective(`条目不存在，无法 ${op}：${id}`)
    } else if (op === 'remove') {
      changed.delete(id)
      return { op, id }
    }
    // A new rule starts at 1, and an add followed by an update of the same id in one batch ends at
    // 2. After a remove, an add starts at 1 again.
    const version = (present?.version ?? 0) + 1
    // An update without an origin takes the default too; the origin the rule had before is not
    // kept.
    const origin = toOneWord(change.origin) || toOneWord(defaultOrigin)
    changed.set(id, { id, version, origin, content: normalizeContent(change.content) })
    return { op, id, version }
  })
  return { entries: [...changed.values()], applied }
}

/** Refuses what is too much; nothing is ever cut off silently. */
export function assertDirectiveBudget(
  entries: readonly DirectiveEntry[],
  { label, ...limits }: DirectiveLimits,
  document: string,
): DirectiveBudget {
  // The length is that of the whole text, so the heading and the markers use up the budget along
  // with the content. Exactly 20 entries still pass a limit of 20.
  const [entryCount, chars] = [entries.length, document.length]
  if (entryCount > limits.entries) {
    const advice = '请先合并语义相近的条目（remove 旧条目 + update/add 合并版）再写入'
    throw overBudget(`${label}行为准则超出条目上限（${entryCount}/${limits.entries}）。${advice}`)
  }
  if (chars > limits.chars) {
    throw overBudget(`${label}行为准则超出字符预算（${chars}/${limits.chars}）。请精简或合并条目内容后再写入`)
  }
  return { entryCount, chars }
}

export function diffDirectiveEntries(
  before: readonly DirectiveEntry[],
  after: readonly DirectiveEntry[],
): DirectiveDiff {
  const [old, present] = [before, after].map((entries) => new Map(entries.map((entry) => [entry.id, entry])))
  const toText = ({ id, content }: DirectiveEntry) => ({ id, content })
  return {
    added: after.filter(({ id }) => !old!.has(id)).map(toText),
    updated: after.flatMap(({ id, version, content }) => {
      const known = old!.get(id)
      // A raised version alone counts as an update, even if before and after are equal. A
      // different origin alone does not.
      if (!known || (known.content === content && known.version === version)) return []
      return { id, before: known.content, after: content, version }
    }),
    removed: before.filter(({ id }) => !present!.has(id)).map(toText),
  }
}

/** An origin with a space in it would make the entry's marker unreadable. */
const toOneWord = (origin: string | undefined) => (origin ?? '').trim().replace(/\s+/g, '-')

function normalizeContent(given: string | undefined): string {
  const content = (given ?? '').replaceAll('\r\n', '\n').trim()
  if (!content) throw invalidDirective('directive 内容不能为空')
  const markers = ['<!-- directive:', WORKSPACE_BLOCK_START, WORKSPACE_BLOCK_END]
  // The second test finds markers that the first misses, such as one without a blank after the
  // opening dashes. Left in, such a line would be parsed as an entry of its own.
  if (markers.some((marker) => content.includes(marker)) || linesOf(content).some(isDirectiveMarker)) {
    throw invalidDirective('directive 内容不得包含条目标记或托管区块标记')
  }
  return content
}
