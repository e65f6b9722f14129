/*
 * Projects the voyage onto a strip of four steps for display. With a first task the steps follow
 * picking, delivery, teaching and retrying; without one they follow the acts and the teacher's
 * lesson. Both ways go through one step builder, so pages get the same shape, and nothing is read
 * or stored here.
 */
import type { FirstTask } from '../academyState.ts'
import type { Act, Acts } from './acts.ts'
import type { FirstTaskFacts } from './firstDeliverable.ts'
import type { FirstTeacher } from './snapshot.ts'

/** The voyage as four steps, in the form in which pages show every progress. */
export function projectJourneyProgress(
  acts: Acts,
  teacher: FirstTeacher | null,
  task: { firstTask: FirstTask; facts: FirstTaskFacts } | null,
) {
  const scope = { kind: 'journey', journeyId: 'first-voyage' }
  return task
    ? { version: 'task-progress.v1', scope: { ...scope, variant: 'tasks' }, steps: taskSteps(task) }
    : { version: 'task-progress.v1', scope, steps: lessonSteps(acts, teacher) }
}

/**
 * Skipped and unknown both become `pending` and are told apart by their flags. `more` is spread
 * last and would win over a field of the same name.
 */
function toStep(id: string, title: string, { status, detail }: Act, more: object = {}) {
  const isDone = status === 'done'
  return {
    id,
    title,
    source: 'journey',
    state: isDone ? 'completed' : status === 'in_progress' ? 'in_progress' : 'pending',
    unavailable: status === 'unknown',
    skipped: status === 'skipped',
    detail,
    completion: { claimed: isDone, verified: isDone ? 'contract' : 'none', evidence: [] },
    ...more,
  }
}

function lessonSteps({ meet, build, academy }: Acts, teacher: FirstTeacher | null) {
  // Once the team is built and a teacher exists, meeting them is the current step while the lesson
  // has not begun. With the lesson in progress, this step is done and the lesson is current.
  const isDue = academy.status === 'not_started' && build.status === 'done' && teacher !== null
  const name = teacher?.teacherName ? `「${teacher.teacherName}」` : ''
  const met: Act = isDue
    ? { status: 'in_progress', detail: `导师${name}已就位，去上第一课。` }
    : // Whoever is in a lesson has met the teacher.
      { ...academy, ...(academy.status === 'in_progress' && { status: 'done' }) }
  // A finished or skipped lesson leaves no button that leads to the teacher.
  const isOver = academy.status === 'done' || academy.status === 'skipped'
  return [
    toStep('meet', '认识 Oza', meet),
    toStep('build', '组建团队', build),
    toStep('teacher', '见导师', met, teacher && !isOver ? { action: meetTeacher(teacher, academy) } : {}),
    toStep('lesson', '上完第一课', academy),
  ]
}

function meetTeacher(
  { workspaceId, teacherEmployeeId, teacherName, courseReady, lesson }: FirstTeacher,
  academy: Act,
) {
  const isBegun = academy.status === 'in_progress'
  const { title, progress, acts } = lesson
  return {
    kind: 'meet_teacher',
    stage: isBegun ? 'resume' : 'meet',
    label: isBegun ? '继续上课' : '去见导师',
    binding: { workspaceId, teacherEmployeeId, teacherName },
    lesson: { title, progress, acts },
    ...(courseReady === false && { courseReady }),
  }
}

function taskSteps({ firstTask, facts }: { firstTask: FirstTask; facts: FirstTaskFacts }) {
  const hasResult = facts.deliverableAt !== null
  const [isTaught, isSeen] = [firstTask.improvement !== undefined, facts.witnessAt !== null]
  // Done goes before next. With a result and nothing taught, delivery is done, teaching is in
  // progress and witnessing has not started.
  const status = (isDone: boolean, isNext: boolean): Act['status'] =>
    isDone ? 'done' : isNext ? 'in_progress' : 'not_started'
  return [
    toStep('pick', '挑一件事', { status: 'done', detail: '你挑了第一件事。' }, { taskId: firstTask.taskId }),
    toStep('deliver', '拿到成品', {
      status: status(hasResult, true),
      detail: hasResult ? '第一份成品已经拿到。' : '同事正在做，一般一分钟内出结果。',
    }),
    toStep('teach', '教它一次', {
      status: status(isTaught, hasResult),
      detail: isTaught ? '记下了你教的那一条。' : '在成品下方挑一条改进，它会记住。',
    }),
    toStep('witness', '看它记住', {
      status: status(isSeen, isTaught),
      detail: isSeen ? '新对话里它照做了。' : '换个新对话再试一次，看看变化。',
    }),
  ]
}
