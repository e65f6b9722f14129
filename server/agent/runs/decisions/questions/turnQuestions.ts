/*
 * Gives a run two callbacks: one for the questions of its agent, one for the forms of a tool
 * server. Both go by the run's policy: 'deny' refuses at once, 'auto' picks an answer without
 * waiting, and otherwise a card opens and the callback waits for an answer or the end of its time.
 * A form that can't become a question is declined before the policy is looked at. Where no card
 * can be shown, the failed wait turns into a declined answer, so the agent isn't stopped by an
 * error.
 */
import { codeOf } from '../../../../base/errors.ts'
import type { BridgeImplementations } from '../../../live/index.ts'
import type { TellPage } from '../../request/runEvents.ts'
import type { RunState } from '../../types.ts'
import { newId } from '../newId.ts'
import type { InteractiveRequests } from '../requests/interactiveRequests.ts'
import type { EmitInteractiveStatus } from '../requests/interactiveStatus.ts'
import { type Answer, firstPresent } from './answers.ts'
import { buildAutoAskUserQuestionAnswer, TEXTS } from './automaticAnswers.ts'
import { buildElicitationQuestion, buildElicitationResult } from './elicitationForms.ts'

const REFUSED_LINE = '非交互策略已拒绝提问，继续按缺省路径处理...'
const CHOSEN_LINE = '交互策略已自动选择答案，继续执行...'

interface Parts extends Pick<InteractiveRequests, 'waitForInteractiveAnswer'> {
  emitInteractiveStatus: EmitInteractiveStatus
  tellPage: TellPage
}

/** How a turn asks its user: in the agent's name, or in that of a tool server. */
export function createTurnQuestions({ waitForInteractiveAnswer, emitInteractiveStatus, tellPage }: Parts) {
  return (run: RunState): Pick<BridgeImplementations, 'ask' | 'elicitation'> => {
    const { askUserQuestion, autoStrategy, decisionTimeouts } = run.built.interactionSettings

    return {
      async ask({ questions: given }) {
        // Input that is no array counts as no questions, so the code below can read the length and
        // the first item.
        const questions: unknown[] = Array.isArray(given) ? given : []
        if (askUserQuestion === 'deny') {
          emitInteractiveStatus(run, REFUSED_LINE)
          const instruction = '交互策略已禁用提问，请基于现有信息做合理假设后继续，不要重复调用本工具。'
          return { answer: { declined: true }, instruction }
        }
        if (askUserQuestion === 'auto') {
          const answer = buildAutoAskUserQuestionAnswer({ questions }, autoStrategy)
          emitInteractiveStatus(run, CHOSEN_LINE)
          return { answer, instruction: '已按交互策略自动选择答案。' }
        }
        // For two questions the line reads '需要你回答 2 个问题'; a single one is shown in its own words.
        // Running out of time is no error here: the wait resolves with timeoutResult.
        const answer = await unlessUnavailable(
          waitForInteractiveAnswer(run, {
            kind: 'question',
            toolUseId: newId('ask'),
            renderRequest: requestOf('ask_user_question', { questions }),
            line: questions.length > 1 ? `需要你回答 ${questions.length} 个问题` : wordingOf(questions[0]),
            timeoutMs: decisionTimeouts.question,
            timeoutResult: { declined: true, reason: 'timeout' },
          }),
        )
        // The reason tells a card that was never shown from one that timed out.
        return { answer: answer ?? { declined: true, reason: 'request_unavailable' } }
      },

      async elicitation(request, { signal }) {
        const form = buildElicitationQuestion(request)
        // This check comes first because the automatic answer and the card are both built from
        // form.input.
        if (!form.supported) {
          const data = `Unsupported MCP elicitation: ${form.reason}`
          const { sessionId: providerConversationRef } = run
          tellPage(run, { type: 'raw.output', providerConversationRef, data })
          return { action: 'decline' }
        }
        if (askUserQuestion === 'deny') {
          emitInteractiveStatus(run, REFUSED_LINE)
          return { action: 'decline' }
        }
        if (askUserQuestion === 'auto') {
          emitInteractiveStatus(run, CHOSEN_LINE)
          return buildElicitationResult(request, buildAutoAskUserQuestionAnswer(form.input, autoStrategy))
        }
        // A request without a mode is treated as a form too.
        const protocol = request.mode === 'url' ? 'elicitation_url' : 'elicitation_form'
        // Unlike a question, this wait also ends when the signal of the asking call aborts. A
        // timeout yields the selection 'cancel', which is translated below just as a user's answer
        // is.
        const answer = await unlessUnavailable(
          waitForInteractiveAnswer(run, {
            kind: 'elicitation',
            toolUseId: elicitationIdOf(run, request.elicitationId),
            renderRequest: requestOf(protocol, form.input),
            line: request.message || '等待连接器确认',
            timeoutMs: decisionTimeouts.elicitation,
            timeoutResult: { selection: 'cancel', reason: 'timeout' },
            signal,
          }),
        )
        return answer ? buildElicitationResult(request, answer) : { action: 'decline' }
      },
    }
  }
}

const requestOf = (protocol: string, input: object) => ({
  protocol,
  schemaVersion: 1,
  toolName: 'AskUserQuestion',
  input,
})

const wordingOf = (question: unknown) =>
  String(firstPresent((question ?? {}) as Answer, TEXTS) || '等待补充信息')

/** A server may ask again with the id of a question that has ended. */
function elicitationIdOf({ progressRuntime }: RunState, given: string | undefined): string {
  // The given id is kept only if progress answers null for its key: 'f1' is looked up as
  // 'elicitation:f1'. Without a progress runtime the comparison is with undefined, so a new id is
  // made.
  const isNew = given && progressRuntime?.decisions.deadlineOf(`elicitation:${given}`) === null
  return isNew ? given : newId('elicitation')
}

/** Null where no card can be shown: the agent goes on without the answer. */
async function unlessUnavailable(waiting: Promise<Answer>): Promise<Answer | null> {
  // The await has to stay inside the try: a promise returned as it is would reject past the catch.
  try {
    return await waiting
  } catch (error) {
    // Other errors, such as that of a stopped run, go on to the caller.
    if (codeOf(error) === 'DECISION_UNAVAILABLE') return null
    throw error
  }
}
