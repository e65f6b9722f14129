import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isJsonObject, recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import { sanitizePreferredName } from './preferredName.ts'

/** "diff" is of earlier releases, and stands for "direct". */
export const TRIAGE_CHOICES = ['fresh', 'diff', 'direct'] as const
export type TriageChoice = (typeof TRIAGE_CHOICES)[number]

/** The task that somebody has picked for the beginning, and who does it where. */
export interface FirstTask {
  playbookId: string
  taskId: string
  /** The workspace's key. */
  workspaceId: string
  employeeId: string
  at: string
  /** What the user has brought along. It stays in this file. */
  ownMaterial?: string
  improvement?: { label: string; content: string; directiveId: string; version: number; at: string }
  retryAt?: string
  closedAt?: string
}

/** How somebody wants to begin, and what has come of it. */
export interface Triage {
  status: 'pending' | 'done'
  choice: TriageChoice | null
  at: string | null
  /** The assistant's opening was given, or there is nothing left for it to open. */
  scriptPlayed: boolean
  /** Whether the page keeps to the first voyage. */
  focus: 'active' | 'exited' | null
  /** The playbook that the opening was about. */
  scriptPlaybookId?: string | null
  firstTask?: FirstTask
  resetAt?: string
  previousChoice?: TriageChoice | null
}

export interface TeacherBinding {
  /** The workspace's key. */
  workspaceId: string
  teacherEmployeeId: string
  teacherName: string
  /** Missing where nobody could tell. */
  courseReady?: boolean
}

export interface LessonProgress {
  status: 'not_started' | 'in_progress' | 'completed' | 'skipped'
  /** The furthest act that was reached. */
  act: string | null
  actLog: { act: string; at: string; evidence: string }[]
  completionChecks: { key: string; passed: boolean; evidence: string }[]
  binding: Partial<TeacherBinding> | null
  startedAt: string | null
  completedAt: string | null
  /** The turns in which the lesson was opened, and in which its last new act was reported. */
  openedRequestId?: string
  lastActRequestId?: string
  /** Earlier attempts. */
  history?: object[]
}

/** One for an installation, which one person uses at a time. */
export interface AcademyState {
  userId: string
  triage: Triage
  profile: { preferredName: string }
  lastSeenLessonsAt: string | null
  lessons: Record<string, Partial<LessonProgress>>
  /** What a newer release keeps here. */
  [other: string]: unknown
}

export const pendingTriage = (): Triage => ({
  status: 'pending',
  choice: null,
  at: null,
  scriptPlayed: false,
  focus: null,
})

const newLesson = (): LessonProgress => ({
  status: 'not_started',
  act: null,
  actLog: [],
  completionChecks: [],
  binding: null,
  startedAt: null,
  completedAt: null,
})

export const progressOf = ({ lessons }: AcademyState, lessonId: string): LessonProgress => ({
  ...newLesson(),
  ...(Object.hasOwn(lessons, lessonId) && lessons[lessonId]),
})

/** Begins a lesson anew. What was reached before is kept beside it. */
export function beginAnew(state: AcademyState, lessonId: string): void {
  const { history = [], ...entry } = progressOf(state, lessonId)
  const isBegun = entry.status !== 'not_started'
  const attempts = isBegun ? [...history, { ...entry, restartedAt: new Date().toISOString() }] : history
  state.lessons[lessonId] = { ...newLesson(), binding: entry.binding, history: attempts }
}

/** How far the person at this installation has come. A file that can't be read is never replaced. */
export interface AcademyStateFile {
  loadState(): Promise<AcademyState>
  /** Whatever changes is one change: others wait, and see what it has left. */
  changeState<T>(change: (state: AcademyState) => T): Promise<T>
  /** For the next person, to whom nothing is said by the name of the last one. */
  startOver(): Promise<void>
  /** Nobody teaches there any more, nor in a new workspace of its name. */
  forgetWorkspace(workspaceId: string): Promise<void>
}

export function createAcademyStateFile({
  paths,
  stateFiles,
}: Pick<Environment, 'paths' | 'stateFiles'>): AcademyStateFile {
  const path = () => join(paths.getMivoAcademyDir(), 'state.json')

  async function changeState<T>(change: (state: AcademyState) => T): Promise<T> {
    let done: { answer: T } | null = null
    let isRead = false
    const apply = (stored: unknown) => {
      const state = toState(stored)
      isRead = true
      const before = structuredClone(state)
      done = { answer: change(state) }
      return isDeepStrictEqual(before, state) ? undefined : state
    }
    try {
      await stateFiles.update(path(), apply, { within: paths.getMivoDir() })
    } catch (error) {
      throw isRead ? error : unreadable(error)
    }
    return done!.answer
  }

  return {
    changeState,

    async loadState() {
      try {
        return toState(await stateFiles.read(path()))
      } catch (error) {
        throw unreadable(error)
      }
    },

    async forgetWorkspace(workspaceId) {
      const forget = ({ triage, lessons }: AcademyState) => {
        if (triage.firstTask?.workspaceId === workspaceId) delete triage.firstTask
        for (const progress of Object.values(lessons)) {
          if (progress.binding?.workspaceId === workspaceId) progress.binding = null
        }
      }
      // What can't be read leads nobody there either, and must not keep the workspace.
      await changeState(forget).catch((error) => {
        if (codeOf(error) !== 'ACADEMY_STATE_UNREADABLE') throw error
      })
    },

    async startOver() {
      const apply = (stored: unknown) => {
        const state = toState(isJsonObject(stored) ? stored : undefined)
        for (const lessonId of Object.keys(state.lessons)) beginAnew(state, lessonId)
        return { ...state, triage: pendingTriage(), profile: { preferredName: '' }, lastSeenLessonsAt: null }
      }
      // Nobody will mend it any more, and the installation must be able to leave its owner.
      await stateFiles.update(path(), apply, { damaged: 'setAside', within: paths.getMivoDir() })
    },
  }
}

function toState(stored: unknown): AcademyState {
  if (stored !== undefined && !isJsonObject(stored)) throw new Error('state.json 里不是一份课程进度')
  const { userId, triage, profile, lastSeenLessonsAt, lessons, ...others } = stored ?? {}
  return {
    ...others,
    userId: typeof userId === 'string' && userId ? userId : 'default',
    triage: { ...pendingTriage(), ...recordOf(triage) },
    profile: {
      ...recordOf(profile),
      preferredName: sanitizePreferredName(recordOf(profile).preferredName),
    },
    lastSeenLessonsAt: typeof lastSeenLessonsAt === 'string' ? lastSeenLessonsAt : null,
    lessons: recordOf(lessons) as AcademyState['lessons'],
  }
}

function unreadable(cause: unknown): AppError {
  const isDamaged = codeOf(cause) === 'STATE_FILE_DAMAGED'
  const reason = isDamaged ? '进度文件已损坏，没有改动它。' : messageOf(cause)
  return new AppError('ACADEMY_STATE_UNREADABLE', `课程进度读取失败，请重试：${reason}`, { cause })
}
