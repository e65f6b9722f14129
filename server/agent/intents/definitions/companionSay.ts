import { messageOf } from '../../../base/errors.ts'
import { createIntentJudge, type IntentJudge, type JudgeHost } from '../judge/intentJudge.ts'
import type { JudgeQuestion } from '../judge/judgeEvidence.ts'

export const COMPANION_SAY_ROUTES = Object.freeze(['task', 'answer', 'note'] as const)
export type CompanionSayRoute = (typeof COMPANION_SAY_ROUTES)[number]

export interface CompanionSayRouting {
  route: CompanionSayRoute
  /** False when there was no verdict. */
  ok: boolean
  reason?: string
}

/** Decides what becomes of a sentence that the owner says to the assistant from a companion device. Never fails. */
export type JudgeCompanionSay = (
  said: { text?: string | null | undefined },
  options?: {
    judge?: Pick<IntentJudge, 'judge'>
    timeoutMs?: number | undefined
    user?: object | null | undefined
  },
) => Promise<CompanionSayRouting>

const DELEGATE = 'companion-delegate'
const NOTE = 'companion-note'

export const COMPANION_SAY_QUESTIONS: readonly JudgeQuestion[] = Object.freeze([
  Object.freeze({
    key: DELEGATE,
    criterion:
      '用户是在要求安排人（数字员工、专业空间）去完成一件需要动手的工作，例如做报表、整理资料、写文档、处理一批数据、发起一个流程；只是提问、要一个解释或建议、闲聊，都不算。',
    names: ['交代工作'],
  }),
  Object.freeze({
    key: NOTE,
    criterion:
      '用户是在让对方先把一件事记下来，等他回到电脑前再处理或再提醒他，而不是现在就回答或现在就去做。',
    names: ['记下来'],
  }),
])

export function createCompanionSayJudge(host: JudgeHost): JudgeCompanionSay {
  let shared: IntentJudge | undefined
  function sharedJudge(): IntentJudge {
    shared ??= createIntentJudge(host)
    return shared
  }

  return async ({ text }, options = {}) => {
    const userMessage = text?.trim()
    if (!userMessage) return { route: 'answer', ok: true }
    try {
      const { judge = sharedJudge(), timeoutMs, user } = options
      const { ok, decisions, degraded } = await judge.judge({
        // The sentence alone: what others said before must not count as the owner's words.
        state: { userMessage },
        questions: COMPANION_SAY_QUESTIONS,
        context: { scope: 'companion-say', user, timeoutMs },
      })
      if (!ok) return { route: 'answer', ok: false, reason: degraded?.reason || 'unknown' }
      const isMatched = (key: string) => decisions.find((decision) => decision.key === key)?.matched === true
      // Work that was only noted down would be taken for work that somebody is doing.
      return { route: isMatched(DELEGATE) ? 'task' : isMatched(NOTE) ? 'note' : 'answer', ok: true }
    } catch (error) {
      return { route: 'answer', ok: false, reason: messageOf(error) || 'error' }
    }
  }
}
