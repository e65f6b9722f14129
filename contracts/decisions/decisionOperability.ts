import { isRecord } from '../isRecord.ts'

/** A larger request (as JSON, in bytes) is stored apart, and the card fetches it. */
export const DECISION_REQUEST_MAX_BYTES = 32_768

const QUESTION_PROTOCOLS: readonly unknown[] = ['ask_user_question', 'elicitation_form', 'elicitation_url']

/**
 * Whether a card can be drawn from a decision's request, so that the user can answer it: at once, after the
 * stored request was fetched, or not at all.
 */
export function decisionOperability(request: unknown): 'ready' | 'loading' | 'unrenderable' {
  if (!isRecord(request) || request.schemaVersion !== 1) return 'unrenderable'
  if (request.requestRef) return 'loading'
  const input = isRecord(request.input) ? request.input : {}
  const drawable =
    request.protocol === 'permission_request'
      ? input.type === 'permission_request' && !!input.toolName && !!input.action && !!input.target
      : QUESTION_PROTOCOLS.includes(request.protocol) && areQuestions(input.questions)
  return drawable ? 'ready' : 'unrenderable'
}

function areQuestions(questions: unknown): boolean {
  return Array.isArray(questions) && questions.length > 0 && questions.every(canBeAnswered)
}

function canBeAnswered(question: unknown): boolean {
  if (!isRecord(question)) return false
  const text = question.question ?? question.prompt ?? question.text
  if (typeof text !== 'string' || !text.trim()) return false
  const schema = question.requestedSchema ?? question.schema
  return (
    hasMembers(question.options ?? question.choices) ||
    hasMembers(question.fields ?? question.inputs) ||
    (isRecord(schema) && isRecord(schema.properties) && Object.keys(schema.properties).length > 0)
  )
}

function hasMembers(list: unknown): boolean {
  return Array.isArray(list) && list.length > 0
}
