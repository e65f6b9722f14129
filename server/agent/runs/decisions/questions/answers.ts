import { parseJsonInput } from '../../../../base/data/canonicalJson.ts'
import { isJsonObject } from '../../../../base/data/jsonValues.ts'

/** What somebody has answered to a card, in whatever fields their page uses. */
export type Answer = Readonly<Record<string, unknown>>

/** An answer as it comes from a page: a record, the JSON text of one, or a plain text. */
export function toAnswer(content: unknown): Answer {
  const value = parseJsonInput(content)
  return isJsonObject(value) ? value : { answer: content }
}

/** The first of the fields that says anything. */
export function firstPresent(record: Answer, fields: readonly string[]): unknown {
  return fields.map((field) => record[field]).find((value) => value !== undefined && value !== null)
}

/** What was chosen, wherever the answer says it. */
export function extractAnswerValue(answer: Answer): unknown {
  const chosen = firstPresent(answer, ['decision', 'response', 'answer', 'selection', 'choice'])
  if (chosen !== undefined) return chosen
  return isJsonObject(answer.answers) ? Object.values(answer.answers)[0] : undefined
}
