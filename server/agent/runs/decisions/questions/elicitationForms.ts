/*
 * Translates between what a tool server asks and the card that a page shows. On the way out a
 * request becomes questions, one for each schema field; on the way back the answer is read against
 * the same request and becomes accept, decline or cancel. Both directions tell apart a URL to
 * visit, a form without fields and a form with fields. They share optionsOf, so a field accepts
 * only a choice that it offered.
 */
import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { ElicitationRequest, ElicitationResult } from '../../../live/agentSdk.ts'
import { type Answer, extractAnswerValue } from './answers.ts'

/** The part of a form's schema that a card can show: a choice, or yes and no. */
interface SchemaField {
  type?: unknown
  title?: unknown
  description?: unknown
  enum?: unknown
}

interface FormQuestion {
  header: string
  question: string
  options: { value: unknown; label: string; description?: string }[]
  allowOther: false
  multiSelect: false
}

type FormQuestions =
  { supported: true; input: { questions: FormQuestion[] } } | { supported: false; reason: string }

/** What a tool server wants to know of the user, as the questions of a card. */
export function buildElicitationQuestion(request: ElicitationRequest): FormQuestions {
  const header = request.serverName || 'MCP'
  if (request.mode === 'url') {
    const text = request.message || '请完成授权'
    const question = request.url ? `${text}\n授权地址：${request.url}` : text
    const options = [
      { value: 'accept', label: '我已完成，继续', description: '继续当前流程' },
      { value: 'cancel', label: '取消', description: '取消本次授权请求' },
    ]
    return asking([{ header, question, options }])
  }
  const fields = Object.entries(fieldsOf(request))
  if (fields.length === 0) {
    const options = [
      { value: 'accept', label: '继续' },
      { value: 'decline', label: '拒绝' },
    ]
    return asking([{ header, question: request.message || '请确认继续', options }])
  }
  // One field without choices, such as a free text, rules out the whole form instead of being left
  // off the card. The reason names the first such field.
  const unsupported = fields.find(([, field]) => optionsOf(field).length === 0)
  if (unsupported) return { supported: false, reason: `Unsupported elicitation field: ${unsupported[0]}` }
  // The header carries the property name unchanged, because buildElicitationResult looks the
  // answers up by it. A title changes only the wording of the question.
  return asking(
    fields.map(([name, field]) => ({
      header: name,
      question: String(field.title || field.description || name),
      options: optionsOf(field),
    })),
  )
}

const asking = (questions: Pick<FormQuestion, 'header' | 'question' | 'options'>[]): FormQuestions => ({
  supported: true,
  input: { questions: questions.map((question) => ({ ...question, allowOther: false, multiSelect: false })) },
})

function fieldsOf({ requestedSchema }: ElicitationRequest): Readonly<Record<string, SchemaField>> {
  const properties = requestedSchema?.properties
  return isRecord(properties) ? (properties as Record<string, SchemaField>) : {}
}

/**
 * A filled enum goes before the type, so a boolean with an enum shows the enum's values. An empty
 * result means that the field can't be shown.
 */
function optionsOf(field: SchemaField): FormQuestion['options'] {
  if (Array.isArray(field.enum) && field.enum.length > 0) {
    return field.enum.map((value) => ({ value, label: String(value) }))
  }
  if (field.type !== 'boolean') return []
  return [
    { value: true, label: '是' },
    { value: false, label: '否' },
  ]
}

/** The answer in the terms of the protocol. Only what somebody has chosen counts as accepted. */
export function buildElicitationResult(request: ElicitationRequest, answer: Answer): ElicitationResult {
  const value = extractAnswerValue(answer)
  if (request.mode === 'url') {
    // Any value but a refusal counts as done. No value at all gives cancel, and so does decline.
    const isDone = value !== undefined && value !== 'cancel' && value !== 'decline'
    return { action: isDone ? 'accept' : 'cancel' }
  }
  const fields = Object.entries(fieldsOf(request))
  if (fields.length === 0) {
    // Both the value and the label of the yes are understood. Whatever is neither yes nor cancel,
    // a missing value included, is a decline.
    if (value === 'accept' || value === '继续') return { action: 'accept', content: {} }
    return { action: value === 'cancel' ? 'cancel' : 'decline' }
  }
  // Only a bare refusal ends the form here. Inside `answers` the same words are looked up as field
  // values, since an enum may contain them.
  if (!isRecord(answer.answers) && (value === 'cancel' || value === 'decline')) return { action: value }
  // A bare value can be assigned only when there is one field: a selection of 1 becomes `{ level:
  // 1 }`. With several fields it is dropped.
  const onlyField = fields.length === 1 ? { [fields[0]![0]]: value } : {}
  const given = isRecord(answer.answers) ? answer.answers : onlyField
  // The option's own value is passed on, not what the page sent, so the label 是 arrives as true.
  // Answers that match no option fall out.
  const chosen = fields.flatMap(([name, field]) => {
    const option = Object.hasOwn(given, name) && chosenOption(field, given[name])
    return option ? [[name, option.value]] : []
  })
  const content = Object.fromEntries(chosen)
  const required = request.requestedSchema?.required
  const isComplete = !Array.isArray(required) || required.every((name) => Object.hasOwn(content, name))
  // If `level` and `urgent` are required and only `level` was matched, the form is declined. It is
  // also declined when nothing was chosen, even if nothing is required.
  return chosen.length > 0 && isComplete ? { action: 'accept', content } : { action: 'decline' }
}

function chosenOption(field: SchemaField, given: unknown) {
  const value = coerceSchemaValue(field, given)
  // The label helps where the type is not given: for an untyped enum [1, 2] the text '2' stays a
  // text, matches the label and yields the number 2.
  return optionsOf(field).find((option) => option.value === value || option.label === value)
}

/** A page may send texts for values of every type. */
export function coerceSchemaValue({ type }: SchemaField, value: unknown): unknown {
  if (typeof value !== 'string') return value
  if (type === 'boolean') return value === 'true' ? true : value === 'false' ? false : value
  if (type !== 'number' && type !== 'integer') return value
  const number = type === 'number' ? Number(value) : Number.parseInt(value, 10)
  // What can't be read as a number stays a text and may still match a label.
  return Number.isNaN(number) ? value : number
}
