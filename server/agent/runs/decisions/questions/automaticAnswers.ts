import { isRecord } from '../../../../../contracts/isRecord.ts'
import { type Answer, firstPresent } from './answers.ts'
import { type AutoStrategy, normalizeAskUserQuestionOptions, selectAskOption } from './questionOptions.ts'

type Fields = Readonly<Record<string, unknown>>

/** For whatever can't be chosen. */
const GO_ON = '继续执行'

/** Answers questions in the place of a user who is not to be asked. */
export function buildAutoAskUserQuestionAnswer(input: unknown, strategy?: AutoStrategy): Answer {
  const given: Fields = isRecord(input) ? input : {}
  const questions = Array.isArray(given.questions) ? given.questions.filter(isRecord) : [given]
  if (questions.length === 0) return single({ default: GO_ON }, GO_ON)

  const answers: Record<string, unknown> = {}
  for (const [index, question] of questions.entries()) {
    const name = String(firstPresent(question, HEADERS) ?? firstPresent(question, TEXTS) ?? '')
    const key = name === '' || Object.hasOwn(answers, name) ? `question_${index}` : name
    answers[key] = answerTo(question, strategy)
  }
  return questions.length === 1
    ? single(answers, Object.values(answers)[0])
    : { answers, selections: answers, autoSelected: true }
}

const single = (answers: Fields, value: unknown): Answer => ({
  ...{ answers, answer: value, selection: value, choice: value, autoSelected: true },
})

const HEADERS = ['header', 'heading']
export const TEXTS = ['question', 'prompt', 'text', 'title']

function answerTo(question: Fields, strategy: AutoStrategy | undefined): unknown {
  const fields = firstPresent(question, ['fields', 'inputs'])
  if (Array.isArray(fields)) {
    const answered = fields
      .filter(isRecord)
      .map((field, index) => [
        String(firstPresent(field, ['path', 'name', 'key', 'id']) ?? `field_${index + 1}`),
        answerToField(field, strategy),
      ])
    return Object.fromEntries(answered)
  }
  const options = firstPresent(question, ['options', 'choices', 'items', 'selections', 'answers'])
  const value = selectAskOption(question, normalizeAskUserQuestionOptions(options), strategy)?.value ?? GO_ON
  return question.multiSelect === true ? [value] : value
}

function answerToField(field: Fields, strategy: AutoStrategy | undefined): unknown {
  const options = normalizeAskUserQuestionOptions(firstPresent(field, ['options', 'choices', 'enum']))
  return (
    selectAskOption(field, options, strategy)?.value ??
    firstPresent(field, ['defaultValue', 'default_value', 'default']) ??
    (field.type === 'boolean' ? true : GO_ON)
  )
}
