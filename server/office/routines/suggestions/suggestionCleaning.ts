/*
 * Decides which suggestions may be shown. A model's parsed answer is taken as unknown data and
 * goes item by item through checks of length, regularity, mail, repetition and reference; what
 * fails is dropped, not repaired. Fixed examples pass through a filter of their own and carry the
 * basis `static`. Both ways end at the same maximum.
 */
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { SuggestionBasis } from './suggestionMaterial.ts'

export interface RoutineSuggestion {
  text: string
  when: string
  deliverable: string
  basis: SuggestionBasis
}

const MAX_SUGGESTIONS = 3
/**
 * Lengths are counted in code points, and the bounds themselves are allowed: 6 and 40 pass, 5 and
 * 41 do not.
 */
const TEXT_MIN_CHARS = 6
const TEXT_MAX_CHARS = 40
const WHEN_MAX_CHARS = 12
const DELIVERABLE_MAX_CHARS = 20

const CADENCE =
  /每(?:个)?(?:天|日|晚|早|周|星期|礼拜|月|季|年|小时|半|隔|逢|工作日|[一二两三四五六七八九十\d]+\s*(?:天|日|周|个?月|小时|分钟))|(?:周|月|季|年)(?:初|末|底)|工作日|daily|weekly|monthly/i
const MAIL = /邮件|邮箱|发信|e-?mail|\bmail\b/i
/** Paths, addresses, markup and quotations have no place in a short sentence. */
const FORBIDDEN = /[\n\r/\\@`<>|{}"'“”‘’「」『』]|\p{Extended_Pictographic}/u

/** What is left of the model's proposals: short, regular, new, and resting on something that is there. */
export function cleanRoutineSuggestions(
  parsed: unknown,
  { refs, mailReady }: { refs: ReadonlyMap<string, SuggestionBasis>; mailReady: boolean },
): RoutineSuggestion[] {
  const given = isJsonObject(parsed) && Array.isArray(parsed.suggestions) ? parsed.suggestions : []
  const kept: RoutineSuggestion[] = []
  const needsMail = (text: string) => !mailReady && MAIL.test(text)
  for (const item of given.filter(isJsonObject)) {
    // Counts what was kept, not what was read, so a good fourth item can take the place of a
    // dropped one.
    if (kept.length === MAX_SUGGESTIONS) break
    const text = cleanShortField(item.text, TEXT_MAX_CHARS)
    if (!text || [...text].length < TEXT_MIN_CHARS || !CADENCE.test(text) || needsMail(text)) continue
    // Compared after cleaning, so two texts that differ just in a final full stop are the same.
    if (kept.some((other) => other.text === text)) continue
    const basis = typeof item.ref === 'string' ? refs.get(item.ref.trim().toUpperCase()) : undefined
    // An unusable deliverable or time is left empty without costing the suggestion, unlike an
    // unusable text.
    const deliverable = cleanShortField(item.deliverable, DELIVERABLE_MAX_CHARS) ?? ''
    if (!basis || needsMail(deliverable)) continue
    kept.push({ text, when: cleanShortField(item.when, WHEN_MAX_CHARS) ?? '', deliverable, basis })
  }
  return kept
}

/**
 * Too long a text is refused, since a cut sentence could mean something else. Closing stops go
 * first and do not count towards the length.
 */
function cleanShortField(value: unknown, most: number): string | null {
  if (typeof value !== 'string') return null
  const text = value
    .trim()
    .replace(/[。.!！]+$/, '')
    .trim()
  return text === '' || FORBIDDEN.test(text) || [...text].length > most ? null : text
}

const STATIC_ROUTINE_SUGGESTIONS: (Omit<RoutineSuggestion, 'basis'> & { requires: string[] })[] = [
  {
    text: '每天下班前把当天的工作进展汇总到邮箱',
    when: '每天 17:00',
    deliverable: '一封进展邮件',
    requires: ['mail'],
  },
  { text: '每周五整理本周完成和未完成的事项', when: '每周五', deliverable: '一份周报', requires: [] },
  { text: '每月初汇总上个月的文件和数据变化', when: '每月 1 号', deliverable: '一份月度汇总', requires: [] },
  {
    text: '每个工作日早上列出今天要跟进的事项',
    when: '工作日 9:00',
    deliverable: '一份待办清单',
    requires: [],
  },
]

/** Examples that fit any workspace. */
export function buildStaticSuggestions({ mailReady }: { mailReady: boolean }): RoutineSuggestion[] {
  const holds = (condition: string) => condition === 'mail' && mailReady
  // An empty `requires` holds in any case. With mail ready all four examples qualify and the cut
  // drops the last; without it the first falls out and the other three remain.
  return STATIC_ROUTINE_SUGGESTIONS.filter(({ requires }) => requires.every(holds))
    .slice(0, MAX_SUGGESTIONS)
    .map(({ requires: _, ...suggestion }) => ({ ...suggestion, basis: { kind: 'static' } }))
}
