import { type Answer, extractAnswerValue } from '../questions/answers.ts'

/** What a permission card can be answered with. Anything else is a no. */
export type PermissionAnswer = 'allow_once' | 'allow_session' | 'allow_tool' | 'deny'

const ALLOWING: readonly unknown[] = [
  'allow_once',
  'allow_session',
  'allow_tool',
] satisfies PermissionAnswer[]

export function toPermissionAnswer(answer: Answer): PermissionAnswer {
  const value = extractAnswerValue(answer)
  return ALLOWING.includes(value) ? (value as PermissionAnswer) : 'deny'
}
