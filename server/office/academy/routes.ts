/*
 * Exposes the classroom over HTTP as a Fastify plugin: lessons, the opening choice, the user's
 * name and client events. Each handler awaits loadClassroom, leaves the work to the classroom and
 * wraps the result in the same success envelope, while failingAs pairs it with the failure of its
 * route. Required texts are checked in a preHandler, ahead of that wrapper, so that their refusals
 * keep their own codes. Choosing and resetting also clear the script decisions of conversations,
 * and report how many.
 */
import type { FastifyPluginAsync } from 'fastify'
import { recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'
import { answerErrors, failingAs, type RouteFailure } from '../../base/http/errorAnswers.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Classroom } from './classroom.ts'

export interface AcademyRoutesNeeds {
  runs: { clearAllTriageScriptDecisions(): number }
  onboarding: {
    setOnboardingCeremonyStatus(
      status: { status: 'pending'; reentry: true },
      user: RequestUser,
    ): Promise<{ ceremony: object | null }>
  }
}

const FIRST_LESSON = 'onboarding-tour'

const failure = (status: number, code: string, message: string): RouteFailure => ({
  status,
  code,
  message,
  hasOneCode: true,
})
const NO_LESSON = ['ACADEMY_LESSON_INVALID', '课程 id 不能为空'] as const
const NO_NAME = ['PREFERRED_NAME_REQUIRED', '称呼不能为空'] as const

/** Before the route begins, whose other failures all have the same code. */
function requireText(given: unknown, field: string, [code, message]: readonly [string, string]): void {
  if (textOf(recordOf(given)[field]) === '') throw new AppError(code, message, { statusCode: 400 })
}

/** The classroom, and how the user wants to begin. No route says that something was learnt. */
export function createAcademyRoutes(
  { log }: Pick<Environment, 'log'>,
  needs: AcademyRoutesNeeds,
  loadClassroom: () => Promise<Classroom>,
): FastifyPluginAsync {
  return async (app) => {
    answerErrors(app, 'firstHour', log)
    const success = <Data>(data: Data) => ({ success: true, data })

    app.get(
      '/api/academy/lessons',
      failingAs(log, failure(500, 'ACADEMY_LESSONS_FAILED', '课程列表获取失败'), async () => {
        const classroom = await loadClassroom()
        const [lessons, hasNew] = await Promise.all([classroom.listLessons(), classroom.hasNewLessons()])
        return success({ lessons, hasNew })
      }),
    )

    app.post(
      '/api/academy/lessons/seen',
      failingAs(log, failure(500, 'ACADEMY_LESSONS_FAILED', '课程列表更新失败'), async () => {
        await (await loadClassroom()).markLessonsSeen()
        // Answered without asking again: this line is reached only after marking has succeeded.
        return success({ hasNew: false })
      }),
    )

    app.post(
      '/api/academy/lessons/:id/skip',
      { preHandler: async ({ params }) => requireText(params, 'id', NO_LESSON) },
      failingAs(log, failure(400, 'ACADEMY_SKIP_FAILED', '跳过课程失败'), async ({ params }) =>
        success(await (await loadClassroom()).skipLesson(textOf(recordOf(params).id))),
      ),
    )

    app.post(
      '/api/academy/triage',
      failingAs(log, failure(400, 'TRIAGE_CHOICE_INVALID', '分流选择记录失败'), async ({ body, user }) => {
        const classroom = await loadClassroom()
        const given = recordOf(body)
        const choice = textOf(given.choice)
        // Has to be read before recordTriage, which replaces the whole triage without taking
        // anything over from the previous one. Only a fresh start after a reset begins the first
        // lesson again; a very first "fresh" finds no resetAt and leaves the lesson alone.
        const { resetAt } = (await classroom.loadState()).triage
        if (choice === 'fresh' && resetAt) await classroom.restartLesson(FIRST_LESSON)
        // The presence of the key decides, not its value: a body without it keeps the stored name,
        // while null or an empty text replaces that name with an empty one.
        if ('preferredName' in given) await classroom.setPreferredName(given.preferredName)
        const chosen = await classroom.recordTriage(choice, { via: textOf(given.via) || 'ceremony' })
        // Comes after the record, so that whatever is decided anew finds the new choice in the
        // state.
        const clearedConversations = needs.runs.clearAllTriageScriptDecisions()
        return success({ ...(await classroom.settleTriageLanding(chosen, user.id)), clearedConversations })
      }),
    )

    app.post(
      '/api/academy/triage/reset',
      failingAs(log, failure(500, 'VOYAGE_RESET_FAILED', '首航重置失败'), async ({ user }) => {
        const triage = await (await loadClassroom()).resetTriage()
        // Running conversations would keep the opening of the former choice.
        const clearedConversations = needs.runs.clearAllTriageScriptDecisions()
        // The triage is already reset at this point. If the ceremony can't be set back, the
        // request still succeeds and answers with a null ceremony.
        const { ceremony } = await needs.onboarding
          .setOnboardingCeremonyStatus({ status: 'pending', reentry: true }, user)
          .catch(() => ({ ceremony: null }))
        return success({ triage, ceremony, clearedConversations })
      }),
    )

    app.post(
      '/api/academy/profile',
      { preHandler: async ({ body }) => requireText(body, 'preferredName', NO_NAME) },
      failingAs(log, failure(400, 'PREFERRED_NAME_INVALID', '称呼保存失败'), async ({ body }) => {
        const classroom = await loadClassroom()
        // The answer below is read back from the state, because the name is sanitized on its way
        // in: "Ada\nL" is stored as "Ada L", and anything beyond 32 characters is cut off.
        await classroom.setPreferredName(recordOf(body).preferredName)
        return success({ preferredName: (await classroom.loadState()).profile.preferredName })
      }),
    )

    app.post(
      '/api/academy/events',
      failingAs(log, failure(400, 'ACADEMY_EVENT_FAILED', '事件记录失败'), async ({ body }) => {
        const recorded = await (await loadClassroom()).recordClientEvent(body)
        // An event that wasn't recorded is no failure for the client; it only gets recorded:
        // false.
        return success({ recorded: recorded !== null })
      }),
    )
  }
}
