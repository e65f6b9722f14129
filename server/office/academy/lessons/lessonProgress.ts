/*
 * Keeps how far the user has come in each lesson and decides whether a report of progress may
 * count. A report is checked against the lesson's definition, applied to the stored entry in one
 * change of the state file, written to the event log, and answered with a view read afresh. The
 * ids of turns are stored with the progress, so that new acts can't be reported one after another
 * without the user having answered in between.
 */
import type { Live } from '../../../agent/live/index.ts'
import { isJsonObject, type JsonRecord, listOf, stringOf, textOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import {
  type AcademyStateFile,
  beginAnew,
  type LessonProgress,
  progressOf,
  type TeacherBinding,
} from '../academyState.ts'
import type { AcademyEvents } from '../events.ts'
import type { Lesson, LessonDefinitions, ValidLesson } from './lessonDefinitions.ts'
import type { Teachers } from './teachers.ts'

export interface LessonProgressNeeds {
  live: Pick<Live, 'getRuntimeEnvironmentSnapshot'>
}

interface Reported {
  lessonId: string
  /** Who teaches, as far as it is known. */
  binding?: Partial<TeacherBinding> | null
  /** Whether the user has said something in this turn. */
  isUsersTurn: boolean
}

/** A lesson with all that is known of how far the user has come. */
export type LessonView = Omit<Lesson, 'id' | 'version' | 'platforms'> &
  ReturnType<typeof describeLessonProgress> & { lessonId: string; binding: TeacherBinding | null }

/** The lessons, and how far the user has come in each. Only who teaches says that something was reached. */
export interface LessonProgresses {
  listLessons(): Promise<object[]>
  /** Without an id all of them, in short. */
  getLessonState(lessonId?: string): Promise<LessonView | { lessons: { lessonId: string; status: string }[] }>
  /** Whether there is a lesson that the user hasn't seen in the classroom yet. */
  hasNewLessons(): Promise<boolean>
  markLessonsSeen(): Promise<void>
  /** In this turn the user has heard of the lessons, and can't have done anything yet. */
  markLessonsOpened(lessonIds: readonly string[], requestId: string | null): Promise<void>
  reportProgress(
    report: Reported & { act: string; evidence?: string | undefined; requestId?: string | null },
  ): Promise<LessonView>
  reportCompletion(
    report: Reported & { checks?: unknown },
  ): Promise<{ completed: boolean; lesson: LessonView }>
  skipLesson(lessonId: string): Promise<LessonView>
  /** What was reached before is kept. */
  restartLesson(lessonId: string): Promise<LessonView>
}

export function createLessonProgress(
  needs: LessonProgressNeeds,
  parts: AcademyStateFile & AcademyEvents & LessonDefinitions & Pick<Teachers, 'resolveTeacherBinding'>,
): LessonProgresses {
  const { loadState, changeState, recordAcademyEvent, listValidLessons, resolveTeacherBinding } = parts

  // The definitions are read again for each call. A lesson whose file is invalid isn't found
  // either, even if progress is stored for it.
  async function requireLesson(lessonId: string): Promise<Lesson> {
    const found = (await listValidLessons()).find(({ id }) => id === lessonId)
    if (!found) throw refusal('LESSON_NOT_FOUND', `课程不存在：${lessonId}`)
    return found.lesson
  }

  // Reads the state itself, so after a change it has to be called once that change is done. The
  // teacher is resolved anew and may differ from the stored binding.
  async function viewOf(lesson: Lesson): Promise<LessonView> {
    const { id: lessonId, title, summary, skillName, acts, completion } = lesson
    return {
      lessonId,
      title,
      summary,
      skillName,
      acts,
      completion,
      ...describeLessonProgress(lesson, progressOf(await loadState(), lessonId)),
      binding: await resolveTeacherBinding(lesson),
    }
  }

  const changeLesson = <T>(lessonId: string, change: (progress: LessonProgress) => T) =>
    changeState((state) => {
      // progressOf copies only the top level; without the clone, a push to actLog would reach the
      // stored entry directly. If the change throws, the assignment below is not reached. The
      // change must be synchronous, as its result is stored at once.
      const progress = structuredClone(progressOf(state, lessonId))
      const answer = change(progress)
      state.lessons[lessonId] = progress
      return answer
    })

  return {
    async listLessons() {
      const { environment } = needs.live.getRuntimeEnvironmentSnapshot()
      // Read once, so that the items of one list show the same moment.
      const state = await loadState()
      const toItem = async ({ lesson, source }: ValidLesson) => ({
        ...lesson,
        source,
        available: lesson.platforms.includes(environment),
        progress: describeLessonProgress(lesson, progressOf(state, lesson.id)),
        binding: await resolveTeacherBinding(lesson),
      })
      return Promise.all((await listValidLessons()).map(toItem))
    },

    async getLessonState(lessonId) {
      if (lessonId) return viewOf(await requireLesson(lessonId))
      const [lessons, state] = [await listValidLessons(), await loadState()]
      return {
        lessons: lessons.map(({ id, lesson: { title, acts } }) => {
          // In this short form the binding is the stored one; no teacher is looked up.
          const { status, act, binding } = progressOf(state, id)
          return { lessonId: id, title, status, act, acts, binding }
        }),
      }
    },

    async hasNewLessons() {
      const [lessons, { lastSeenLessonsAt }] = [await listValidLessons(), await loadState()]
      // Without a readable date this is NaN, and then the first lesson there is counts as new.
      // Otherwise the file's time must be later, so an edited lesson is new again.
      const seenAt = Date.parse(lastSeenLessonsAt ?? '')
      return lessons.some(({ mtimeMs }) => Number.isNaN(seenAt) || mtimeMs > seenAt)
    },

    markLessonsSeen: () =>
      changeState((state) => {
        state.lastSeenLessonsAt = new Date().toISOString()
      }),

    async markLessonsOpened(lessonIds, requestId) {
      const turn = textOf(requestId)
      // Without a turn's id there would be nothing to compare a later report with.
      if (turn === '' || lessonIds.length === 0) return
      await changeState((state) => {
        for (const lessonId of lessonIds) {
          const progress = progressOf(state, lessonId)
          // The first opening counts. If a later mention moved it, the turn in which the user
          // answers could itself become the opening turn, and the first act would be refused.
          if (progress.status !== 'not_started' || progress.openedRequestId) continue
          state.lessons[lessonId] = { ...progress, openedRequestId: turn }
        }
      })
    },

    async reportProgress({ lessonId, act, evidence = '', binding = null, isUsersTurn, requestId = null }) {
      const lesson = await requireLesson(lessonId)
      const keys = lesson.acts.map(({ key }) => key)
      if (!keys.includes(act)) {
        const words = `未知的幕 key：${act}（课程 ${lessonId} 合法幕：${keys.join('、')}）`
        throw refusal('UNKNOWN_ACT', words)
      }
      const turn = textOf(requestId)
      // Check and change happen within one change of the state, so two reports at the same time
      // can't both pass as the first.
      const { isFirst, isNew } = await changeLesson(lessonId, (progress) => {
        const isNew = !progress.actLog.some((logged) => logged.act === act)
        const isFirst = progress.status === 'not_started'
        // The turn that can't carry a new act: before the start the one that opened the lesson,
        // afterwards the one that brought the last new act. A completed or skipped lesson has
        // none.
        const usedUp = isFirst
          ? progress.openedRequestId
          : progress.status === 'in_progress' && progress.lastActRequestId
        // Opened in turn r1, the first act is refused in r1 and accepted in r2; the second is then
        // refused in r2 and has to wait for r3. Without a turn's id only isUsersTurn decides. An
        // act that is already logged may be repeated at any time.
        if (isNew && (!isUsersTurn || (turn !== '' && usedUp === turn))) throw needsUserTurn()

        const at = new Date().toISOString()
        if (isFirst) progress.startedAt = at
        // A skipped lesson is taken up again by this, while a completed one stays completed.
        if (progress.status !== 'completed') progress.status = 'in_progress'
        // Going back doesn't lower the mark: with acts a, b, c and b reached, a report of a leaves
        // b. Where no act is stored the index is -1, so whichever comes first is taken.
        if (keys.indexOf(act) >= keys.indexOf(progress.act ?? '')) progress.act = act
        // A repeated act leaves its first time and evidence as they were.
        if (isNew) {
          progress.actLog.push({ act, at, evidence })
          if (turn !== '') progress.lastActRequestId = turn
        }
        bind(progress, binding)
        return { isFirst, isNew }
      })
      // Events are written after the state was saved, so a refused report leaves none.
      if (isFirst) await recordAcademyEvent({ name: 'lesson_started', lessonId })
      if (isNew) await recordAcademyEvent({ name: 'lesson_act_completed', lessonId, act })
      return viewOf(lesson)
    },

    async reportCompletion({ lessonId, checks, isUsersTurn, binding = null }) {
      if (!isUsersTurn) throw needsUserTurn()
      const lesson = await requireLesson(lessonId)
      const required = lesson.completion.map(({ key }) => key)
      const completed = await changeLesson(lessonId, (progress) => {
        // Starts from the earlier checks, so that they can be passed over several reports; a newer
        // result for the same key replaces the older, even a pass by a failure.
        const known = new Map(progress.completionChecks.map((check) => [check.key, check]))
        for (const check of listOf(checks).filter(isJsonObject)) {
          const key = textOf(check.key)
          if (!required.includes(key)) continue
          // Only a real true is a pass; the text "true" is not.
          known.set(key, { key, passed: check.passed === true, evidence: stringOf(check.evidence) })
        }
        progress.completionChecks = [...known.values()]
        bind(progress, binding)
        // Acts play no part here. A lesson that defines no checks is completed by its first
        // accepted report.
        const hasPassed = required.every((key) => known.get(key)?.passed === true)
        if (hasPassed) {
          Object.assign(progress, { status: 'completed', completedAt: new Date().toISOString() })
        } else if (progress.status === 'not_started') {
          progress.status = 'in_progress'
        }
        return hasPassed
      })
      if (completed) {
        await recordAcademyEvent({ name: 'lesson_completed', lessonId })
        await recordAcademyEvent({ name: 'voyage_act_completed', act: 'academy', lessonId })
      }
      return { completed, lesson: await viewOf(lesson) }
    },

    async skipLesson(lessonId) {
      const lesson = await requireLesson(lessonId)
      await changeLesson(lessonId, (progress) => {
        // What was completed can't become skipped.
        if (progress.status !== 'completed') progress.status = 'skipped'
      })
      await recordAcademyEvent({ name: 'lesson_skipped', lessonId })
      await recordAcademyEvent({ name: 'voyage_act_skipped', act: 'academy', lessonId })
      return viewOf(lesson)
    },

    async restartLesson(lessonId) {
      const lesson = await requireLesson(lessonId)
      // Goes past changeLesson because the whole entry is replaced; the teacher's binding is
      // carried over.
      await changeState((state) => beginAnew(state, lessonId))
      return viewOf(lesson)
    },
  }
}

/** The furthest act that was reached isn't always the one before the next: people go back. */
function describeLessonProgress({ acts }: Lesson, progress: LessonProgress) {
  const { status, act, actLog, completionChecks, startedAt, completedAt } = progress
  // With acts a, b, c and a and c logged, b is left: it is the next act, two count as completed,
  // and the furthest is still c.
  const left = acts.filter(({ key }) => !actLog.some((logged) => logged.act === key))
  // A completed lesson counts all its acts and has no next one, even where some were never logged.
  const isCompleted = status === 'completed'
  return {
    lastCompletedAct: act,
    nextAct: isCompleted ? null : (left[0]?.key ?? null),
    completedActCount: isCompleted ? acts.length : acts.length - left.length,
    totalActs: acts.length,
    status,
    act,
    actLog,
    completionChecks,
    startedAt,
    completedAt,
  }
}

function bind(progress: LessonProgress, binding: Partial<TeacherBinding> | null): void {
  // A name alone binds nobody: a workspace or a teacher has to be given. What is given is laid
  // over the stored binding, so fields that are absent keep their values.
  if (!binding?.workspaceId && !binding?.teacherEmployeeId) return
  progress.binding = { ...progress.binding, ...(binding as JsonRecord) }
}

const refusal = (code: string, message: string) => new AppError(code, message, { statusCode: 400 })

/**
 * Makes the error for the caller to throw. Its text tells whoever teaches to explain the step, end
 * the turn, and report once the user's next message shows that it was done.
 */
const needsUserTurn = () =>
  refusal(
    'STEP_NEEDS_USER_TURN',
    'STEP_NEEDS_USER_TURN：这一步还没等到用户回应。先讲清这一步要用户做什么，结束本轮；等用户下一条消息、核实做到了，再上报这一步。',
  )
