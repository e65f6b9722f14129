/*
 * Gives the options of a question a common shape and chooses one of them by strategy. The choice
 * relies on the value and label that the normalizing step fills in, and on the order of the list,
 * since its first entry is the last resort. Neither step changes what it is given.
 */
import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { InteractionPolicy } from '../../request/interactionPolicy.ts'
import { firstPresent } from './answers.ts'

export type AutoStrategy = InteractionPolicy['autoStrategy']

type Fields = Readonly<Record<string, unknown>>

/** An option as its question gave it, with what is shown and what is answered. */
export interface AskOption {
  value: unknown
  label: string
  [field: string]: unknown
}

/** A text holds an option a line, which may be numbered. */
export function normalizeAskUserQuestionOptions(options: unknown): AskOption[] {
  if (typeof options === 'string') {
    // Strips list marks and numbers from the start, so '2. red' gives 'red'. Lines left empty
    // yield no option.
    const lines = options.split(/\r?\n/).map((line) => line.replace(/^[-*\d.\s]+/, '').trim())
    return lines.filter(Boolean).map((line) => ({ value: line, label: line }))
  }
  return Array.isArray(options) ? options.map((option, index) => toOption(option, index + 1)) : []
}

function toOption(option: unknown, position: number): AskOption {
  // An empty text turns into null, which firstPresent skips; as the third option it therefore gets
  // the value option_3 and the label 选项 3.
  const given: Fields = isRecord(option) ? option : { value: option === '' ? null : option }
  const label = firstPresent(given, ['label', 'text', 'title', 'name', 'value', 'id'])
  return {
    ...given,
    value: firstPresent(given, ['value', 'id']) ?? label ?? `option_${position}`,
    label: label === undefined ? `选项 ${position}` : String(label),
  }
}

const RECOMMENDED_MARK = /[(（](推荐|recommended)[)）]/i

/** What a strategy chooses in the user's place; null where it chooses nothing. */
export function selectAskOption(
  question: Fields,
  options: readonly AskOption[],
  strategy: AutoStrategy = 'recommended',
): AskOption | null {
  if (strategy === 'assumeAndContinue') return null
  const wanted =
    strategy === 'recommended'
      ? firstPresent(question, [
          ...['recommended', 'recommendedValue', 'recommended_value'],
          ...['default', 'defaultValue', 'default_value'],
        ])
      : undefined
  // Compared strictly, without conversion: a wanted '1' misses the value 1 but finds it through
  // its label, which is a text.
  const isWanted = ({ value, label }: AskOption) =>
    wanted !== undefined && (value === wanted || label === wanted)
  const isMarked = ({ recommended, label }: AskOption) =>
    strategy === 'recommended' && (recommended === true || RECOMMENDED_MARK.test(label))
  // An option that the question names goes before a marked one, and that before the first. An
  // empty list gives null.
  return options.find(isWanted) ?? options.find(isMarked) ?? options[0] ?? null
}
