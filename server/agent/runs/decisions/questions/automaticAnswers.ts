/*
 * Answers questions from their own content when no user is asked. Each question gets a key and a
 * value: a record with one entry per field if it has fields, otherwise one of its options. Raw
 * options are first brought into one shape, then the strategy chooses among them, and a fixed text
 * stands in where it finds nothing.
 */
import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { InteractionPolicy } from '../../request/runRequest.ts'
import { type Answer, firstPresent } from './answers.ts'

type Fields = Readonly<Record<string, unknown>>

/** For whatever can't be chosen. */
const GO_ON = '继续执行'

/** Answers questions in the place of a user who is not to be asked. */
export function buildAutoAskUserQuestionAnswer(input: unknown, strategy?: AutoStrategy): Answer {
  // Input that is no record counts as one empty question and is answered with GO_ON under
  // question_0. A record without a questions list is itself the one question.
  const given: Fields = isRecord(input) ? input : {}
  const questions = Array.isArray(given.questions) ? given.questions.filter(isRecord) : [given]
  if (questions.length === 0) return single({ default: GO_ON }, GO_ON)

  const answers: Record<string, unknown> = {}
  for (const [index, question] of questions.entries()) {
    const name = String(firstPresent(question, HEADERS) ?? firstPresent(question, TEXTS) ?? '')
    // A name that is missing or already taken gives way to the position, counted from 0, so no
    // answer overwrites an earlier one.
    const key = name === '' || Object.hasOwn(answers, name) ? `question_${index}` : name
    answers[key] = answerTo(question, strategy)
  }
  // A lone question repeats its value in the fields that extractAnswerValue looks through. Several
  // questions have no common value, so only the maps are given.
  return questions.length === 1
    ? single(answers, Object.values(answers)[0])
    : { answers, selections: answers, autoSelected: true }
}

const single = (answers: Fields, value: unknown): Answer => ({
  answers,
  answer: value,
  selection: value,
  choice: value,
  autoSelected: true,
})

const HEADERS = ['header', 'heading']
export const TEXTS = ['question', 'prompt', 'text', 'title']

function answerTo(question: Fields, strategy: AutoStrategy | undefined): unknown {
  const fields = firstPresent(question, ['fields', 'inputs'])
  if (Array.isArray(fields)) {
    // Entries that aren't records drop out before the counting, so field_2 is the second record,
    // not necessarily the second entry. Of two fields with the same name the later one stays.
    const answered = fields
      .filter(isRecord)
      .map((field, index) => [
        String(firstPresent(field, ['path', 'name', 'key', 'id']) ?? `field_${index + 1}`),
        answerToField(field, strategy),
      ])
    return Object.fromEntries(answered)
  }
  // The first list that is present counts, even an empty one, which then leads to GO_ON.
  const options = firstPresent(question, ['options', 'choices', 'items', 'selections', 'answers'])
  const value = selectAskOption(question, normalizeAskUserQuestionOptions(options), strategy)?.value ?? GO_ON
  return question.multiSelect === true ? [value] : value
}

function answerToField(field: Fields, strategy: AutoStrategy | undefined): unknown {
  const options = normalizeAskUserQuestionOptions(firstPresent(field, ['options', 'choices', 'enum']))
  // A field without options still gets its default under every strategy, even assumeAndContinue:
  // `{ id: 'y', default: 3 }` gives 3. Defaults of false or 0 survive, because only null and
  // undefined are passed over.
  return (
    selectAskOption(field, options, strategy)?.value ??
    firstPresent(field, ['defaultValue', 'default_value', 'default']) ??
    (field.type === 'boolean' ? true : GO_ON)
  )
}

export type AutoStrategy = InteractionPolicy['autoStrategy']

/** An option as its question gave it, with what is shown and what is answered. */
export interface AskOption {
  value: unknown
  label: string
  [field: string]: unknown
}

/** A text holds an option a line, which may be numbered. */
export function normalizeAskUserQuestionOptions(options: unknown): AskOption[] {
  if (typeof options === 'string') {
    const lines = options.split(/\r?\n/).map((line) => line.replace(/^[-*\d.\s]+/, '').trim())
    return lines.filter(Boolean).map((line) => ({ value: line, label: line }))
  }
  return Array.isArray(options) ? options.map((option, index) => toOption(option, index + 1)) : []
}

function toOption(option: unknown, position: number): AskOption {
  const given: Fields = isRecord(option) ? option : { value: option === '' ? null : option }
  const label = firstPresent(given, ['label', 'text', 'title', 'name', 'value', 'id'])
  // The given fields come first so that the worked-out value and label replace them, while others
  // such as `recommended` stay for selectAskOption to read.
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
  // Only the recommended strategy looks for a wanted option; firstOption leaves this undefined and
  // ends at the first of the list.
  const wanted =
    strategy === 'recommended'
      ? firstPresent(question, [
          ...['recommended', 'recommendedValue', 'recommended_value'],
          ...['default', 'defaultValue', 'default_value'],
        ])
      : undefined
  const isWanted = ({ value, label }: AskOption) =>
    wanted !== undefined && (value === wanted || label === wanted)
  const isMarked = ({ recommended, label }: AskOption) =>
    strategy === 'recommended' && (recommended === true || RECOMMENDED_MARK.test(label))
  return options.find(isWanted) ?? options.find(isMarked) ?? options[0] ?? null
}
