import { WORK_BLOCKED, WORK_OUTCOME } from '../../../../contracts/events/localEvents.ts'
import type { HostCardKind, RoomMessageRow, RoomParty, RoomScope, Rooms } from '../../../agent/rooms/index.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { Assistant } from '../../assistant/index.ts'
import type { Clock } from '../../routines/index.ts'
import type { WorkStore } from '../store/index.ts'
import type { Blocker, Outcome, ResultBody, Work } from '../store/records.ts'
import { blockerCardMessageId, buildWorkBlockerCard, WORK_BLOCKER_MESSAGE_KIND } from './blockerCard.ts'
import type { WorkNames } from './cardParts.ts'
import type { NoticeWriter } from './noticeWriter.ts'
import { buildWorkResultCard, WORK_RESULT_MESSAGE_KIND } from './resultCard.ts'
import type { ResolveWorkNames } from './workNames.ts'
import {
  buildPauseNotice,
  MIVO_NOTICE_AUTHOR,
  WORK_NOTICE_MESSAGE_KIND,
  workNoticeMessageId,
} from './workNotice.ts'

export interface WorkReporterNeeds {
  /** For the duty that tells the user of works whose cards don't reach them. The same fact again is ignored. */
  assistant: Pick<Assistant, 'recordLocalFact'>
  catalogue: Pick<Catalogue, 'broadcastProjectsUpdated' | 'listProjectsMetadata'>
  identity: Pick<Identity, 'currentEpoch'>
  rooms: Pick<Rooms, 'mapRoomMessage' | 'sessionRoomStore'>
  runs: Pick<Runs, 'listActiveConversations'>
  sessions: Pick<Sessions, 'getSessionMetadata' | 'updateSessionMetadata'>
}

/** Brings results, and what works wait for, into the conversations to which they report: each once, and never into a turn. */
export interface WorkReporter {
  /** How often each thing was done. While one goes on, the next does nothing. Fails while the works can't be read. */
  tick(): Promise<Record<string, number>>
}

type Action = 'published' | 'waiting' | 'held' | 'skip' | 'retry'

/** Something that the user has to read. */
interface Report {
  /** Tells it from the others. */
  key: string
  /** The work as it is now; null when there is nothing to tell any more. */
  due(): Work | null
  messageId: string
  messageKind: HostCardKind
  card(work: Work, names: WorkNames): object
  author(work: Work, names: WorkNames): RoomParty & { name?: string | null }
  /** For the duty that looks after it; null for what the user has done themselves. */
  fact(): { type: string; data: Record<string, unknown>; dedupeKey: string } | null
  /** Writes down what has become of it. */
  mark(work: Work, to: 'published' | 'waiting' | 'held'): void
  /** Under which name the pages hear of it. */
  push: string
}

export const DELEGATED_WORK_DUTY = 'delegated-work-followup'
const REPORTABLE_STATES = ['pending', 'waiting_origin_idle']
const RETRY_BASE_MS = 5000
const RETRY_MAX_MS = 10 * 60_000

export function createWorkReporter(
  { log }: Pick<Environment, 'log'>,
  needs: WorkReporterNeeds,
  parts: {
    store: WorkStore
    notices: Pick<NoticeWriter, 'tellPages'>
    namesOf: ResolveWorkNames
    clock: Clock
  },
): WorkReporter {
  const { store, clock } = parts
  const retries = new Map<string, { at: number; delay: number }>()
  let isBusy = false

  function resultReport(workId: string, revision: number, resultId: string): Report {
    const readResult = () => store.getOutcome(resultId) as Outcome<'result'>
    return {
      key: resultId,
      messageId: resultId,
      messageKind: WORK_RESULT_MESSAGE_KIND,
      push: 'work-result-published',
      due() {
        const work = store.getWorkForHost(workId)
        const isCurrent = work?.contractRevision === revision
        const { report, resultOutcomeId } = (isCurrent ? work : store.getRevision(workId, revision)) ?? {}
        return resultOutcomeId === resultId && REPORTABLE_STATES.includes(report?.state ?? '') ? work : null
      },
      card: (work, names) => buildWorkResultCard({ work, result: readResult(), names }),
      author: executorOf,
      fact() {
        const { phase, reason = null } = readResult().body as ResultBody
        return { type: WORK_OUTCOME, dedupeKey: resultId, data: { workId, resultId, phase, reason } }
      },
      mark(work, to) {
        const isCurrent = work.contractRevision === revision
        const known = (isCurrent ? work : store.getRevision(workId, revision)!).report.state
        const reportState = { waiting: 'waiting_origin_idle', held: 'held_origin_unavailable' } as const
        const state = to === 'published' ? to : reportState[to]
        if (to === 'waiting' && known === state) return
        store.setReportState(workId, { to: state, revision, messageId: resultId })
      },
    }
  }

  function blockerReport(blocker: Blocker): Report {
    const { workId, blockerId, kind, expiresAt } = blocker
    const isPause = kind === 'paused'
    const messageId = isPause ? workNoticeMessageId.pause(blockerId) : blockerCardMessageId(blocker)
    return {
      key: `blocker:${blockerId}`,
      messageId,
      messageKind: isPause ? WORK_NOTICE_MESSAGE_KIND : WORK_BLOCKER_MESSAGE_KIND,
      push: isPause ? 'work-notice-published' : 'work-blocker-published',
      due() {
        const open = store.getOpenBlocker(workId)
        const isDue = open?.blockerId === blockerId && REPORTABLE_STATES.includes(open.card.state)
        return isDue ? store.getWorkForHost(workId) : null
      },
      card: (work, names) =>
        isPause
          ? buildPauseNotice({ work, names, expiresAt })
          : buildWorkBlockerCard({ work, blocker, names }),
      author: isPause ? () => MIVO_NOTICE_AUTHOR : executorOf,
      fact: () =>
        isPause ? null : { type: WORK_BLOCKED, dedupeKey: blockerId, data: { workId, blockerId, kind } },
      mark(_, to) {
        if (to === 'waiting' && blocker.card.state === 'waiting_origin_idle') return
        const done = isPause ? 'skipped' : 'published'
        const states = { waiting: 'waiting_origin_idle', held: 'held', published: done } as const
        store.setBlockerCardState(blockerId, { to: states[to], messageId })
      },
    }
  }

  /** The duty hears of it before anything is written, so that it can tell the user when writing fails. */
  function recordFact(report: Report, { workId, localEpoch }: Work): void {
    try {
      const fact = report.fact()
      if (!fact) return
      const about = {
        dutyId: DELEGATED_WORK_DUTY,
        subjectKind: 'delegated-work',
        subjectId: workId,
        localEpoch,
      }
      needs.assistant.recordLocalFact({ ...about, ...fact })
    } catch (error) {
      log.warn('[ContinuousWorkReport] fact not recorded:', workId, messageOf(error))
    }
  }

  async function tell(report: Report): Promise<Action> {
    const first = report.due()
    if (!first) return 'skip'
    recordFact(report, first)
    // A card that was written right before a kill has been read by now.
    if (isWritten(report, first)) return publish(report, first)
    const projects = await needs.catalogue.listProjectsMetadata(first.ownerUserId)
    const names = await parts.namesOf(first, { projects })

    // From here to the card nothing waits, so that no turn can begin in between.
    const work = report.due()
    if (!work) return 'retry'
    const scope = roomOf(work)
    const obstacle = findObstacle(report, work, projects)
    if (obstacle) {
      report.mark(work, 'held')
      log.warn('[ContinuousWorkReport] held:', work.workId, obstacle)
      return 'held'
    }
    if (isOriginBusy(work, needs.runs.listActiveConversations())) {
      report.mark(work, 'waiting')
      return 'waiting'
    }
    const written = needs.rooms.sessionRoomStore.appendHostCard({
      scope,
      messageId: report.messageId,
      messageKind: report.messageKind,
      author: report.author(work, names),
      content: JSON.stringify(report.card(work, names)),
      runRef: JSON.stringify({ workId: work.workId }),
    })
    if (written.ok) return publish(report, work, written.replayed ? null : written.message)
    // It stands where the work reported before it was moved.
    if (written.reason === 'invalid-transition') return publish(report, work)
    log.warn('[ContinuousWorkReport] card not written:', work.workId, written.reason)
    return 'retry'
  }

  function isWritten({ messageId }: Report, work: Work): boolean {
    const found = needs.rooms.sessionRoomStore.getMessage({ scope: roomOf(work), messageId })
    return found.ok && found.message !== null
  }

  async function publish(report: Report, work: Work, message: RoomMessageRow | null = null): Promise<Action> {
    report.mark(work, 'published')
    if (!message) return 'published'
    if (report.fact()) await showConversation(work)
    const mapped = needs.rooms.mapRoomMessage(message)
    try {
      parts.notices.tellPages(roomOf(work), report.push, { message: mapped })
    } catch (error) {
      // Pages read it in the history.
      log.warn('[ContinuousWorkReport] pages not told:', work.workId, messageOf(error))
    }
    return 'published'
  }

  /** One that was put away meanwhile is in use again, or nobody would read there what they have asked for. */
  async function showConversation({ workId, reportTo, ownerUserId }: Work): Promise<void> {
    const { workspaceId, conversationId } = reportTo
    try {
      const entry = await needs.sessions.getSessionMetadata(workspaceId, conversationId, ownerUserId)
      if (!entry?.archivedAt) return
      const shown = { archivedAt: null }
      await needs.sessions.updateSessionMetadata(workspaceId, conversationId, shown, ownerUserId)
      await needs.catalogue.broadcastProjectsUpdated('session-unarchived')
    } catch (error) {
      log.warn('[ContinuousWorkReport] conversation stays archived:', workId, messageOf(error))
    }
  }

  /** Why the conversation can't be reached, if that won't pass by itself. */
  function findObstacle(
    { messageKind }: Report,
    work: Work,
    projects: readonly { name: string }[],
  ): string | null {
    const { sessionRoomStore: rooms } = needs.rooms
    if (needs.identity.currentEpoch()?.localEpoch !== work.localEpoch) return 'epoch-changed'
    const takes = {
      work_result: rooms.supportsHostCards,
      work_blocker: rooms.supportsBlockerCards,
      work_notice: rooms.supportsWorkNotices,
    }
    if (!takes[messageKind]) return 'cards-not-supported'
    if (rooms.isSessionDeleted({ scope: roomOf(work) }) === true) return 'conversation-deleted'
    return projects.some(({ name }) => name === work.reportTo.workspaceId) ? null : 'workspace-gone'
  }

  async function attempt(report: Report): Promise<Action | null> {
    const { key } = report
    const last = retries.get(key)
    if (last && last.at > clock.now()) return null
    const action = await tell(report).catch((error): Action => {
      log.warn('[ContinuousWorkReport] report failed:', key, messageOf(error))
      return 'retry'
    })
    if (action === 'retry') {
      const delay = last ? Math.min(RETRY_MAX_MS, 2 * last.delay) : RETRY_BASE_MS
      retries.set(key, { at: clock.now() + delay, delay })
    } else {
      retries.delete(key)
    }
    return action
  }

  function listReports(): Report[] {
    const results = [
      ...store
        .listWorksByReportStateForHost(REPORTABLE_STATES)
        .map(({ workId, contractRevision, resultOutcomeId }) => ({
          workId,
          revision: contractRevision,
          resultOutcomeId,
        })),
      // A work that was taken up again may not have told of its first result yet.
      ...store.listStaleRevisionReportsForHost(REPORTABLE_STATES),
    ]
    return [
      ...results.flatMap(({ workId, revision, resultOutcomeId }) =>
        resultOutcomeId ? [resultReport(workId, revision, resultOutcomeId)] : [],
      ),
      ...store.listBlockersForCardForHost(REPORTABLE_STATES).map(blockerReport),
    ]
  }

  return {
    async tick() {
      const summary: Record<string, number> = {}
      if (isBusy) return summary
      isBusy = true
      try {
        for (const report of listReports()) {
          const action = await attempt(report)
          if (action) summary[action] = (summary[action] ?? 0) + 1
        }
      } finally {
        isBusy = false
      }
      return summary
    },
  }
}

const roomOf = ({ reportTo, ownerUserId }: Work): RoomScope => ({ ...reportTo, userId: ownerUserId })

function executorOf({ target }: Work, { workspaceName = null, employeeName = null }: WorkNames) {
  const { executor, workspaceId } = target
  return executor.kind === 'employee'
    ? { kind: 'employee', id: executor.employeeId, name: employeeName }
    : { kind: 'workspace', id: workspaceId, name: workspaceName }
}

/** Whether somebody has a turn in the conversation, under any name that it ever had. */
export function isOriginBusy(
  { reportTo, origin }: Pick<Work, 'reportTo' | 'origin'>,
  running: ReturnType<Runs['listActiveConversations']>,
): boolean {
  const { workspaceId, conversationId } = reportTo
  const isOrigin = conversationId === origin.conversationId && workspaceId === origin.workspaceId
  const ids = isOrigin ? [conversationId, ...origin.aliases] : [conversationId]
  return running.some(
    ({ projectName, sessionId, aliases }) =>
      projectName === workspaceId && [sessionId, ...aliases].some((id) => id !== null && ids.includes(id)),
  )
}
