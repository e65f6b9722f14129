/*
 * Derives what a user is shown about a work: its status and label, the buttons offered, and where
 * its report goes. Nothing here writes; the open blocker and the withdrawn results are looked up
 * again on each call. The display, the actions and the brief all ask the same blocker lookup, so
 * they agree on why a work waits. The set of assistant workspaces has to be fetched first, because
 * building a brief is synchronous and takes that set as an argument. The executor view stands
 * apart and needs just the work and, if there is one, a capability card.
 */
import {
  DISPLAY_STATUS_LABELS,
  type DisplayStatus,
  deriveDisplayStatus,
} from '../../../../contracts/work/displayStatus.ts'
import { isTerminalWorkPhase, type WorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { BlockerKind, OriginKind } from '../../../../contracts/work/workVocabulary.ts'
import type { Permissions } from '../../../agent/permissions/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { CapabilityCard } from '../directory/capabilityCard.ts'
import { isAway } from '../execution/blockers.ts'
import { WITHDRAWN_LABEL } from '../reports/resultCard.ts'
import type { WithdrawnResults } from '../reports/withdrawnResults.ts'
import type { Blocker, Work, WorkStore } from '../store/index.ts'

/** How far a work is, as its user reads it. */
export interface Display {
  phase: WorkPhase
  displayStatus: DisplayStatus
  displayLabel: string
}

export type ExecutorView =
  { kind: 'workspace' } | { kind: 'employee'; employeeId: string; name: string | null; role: string | null }

export interface WorkBrief extends Display {
  workId: string
  title: string
  originKind: OriginKind
  revision: number
  finishedAt: string | null
  /**
   * Goes up by one with each `change` in the store, so a decision taken on this brief can name it
   * later as `expectedSeq`.
   */
  stateSeq: number
  targetWorkspaceId: string
  reportHere: boolean
  reportToMivo: boolean
  /** Where the result goes, as seen from the conversation that asks; "oza" is one with the assistant itself. */
  reportPlace: 'here' | 'oza' | 'other' | 'unknown'
  blockerKind: BlockerKind | null
}

/** What the user can do about a work, in the order of the buttons. */
export type WorkAction = 'cancel' | 'retry_report' | 'pause' | 'continue'

export interface WorkViewsNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  permissions: Pick<Permissions, 'isMivoProject'>
}

/** The same facts about a work for everybody who shows it. */
export interface WorkViews {
  /** Why it waits, while it does. */
  blockerOf(work: Work): Blocker | null
  displayOf(work: Work): Display
  allowedActionsOf(work: Work): WorkAction[]
  briefOf(work: Work, conversationId: string | null, assistantWorkspaces: ReadonlySet<string>): WorkBrief
  /** The keys of the workspaces in which people talk to the assistant. */
  listAssistantWorkspaces(userId: string): Promise<ReadonlySet<string>>
}

/** What only the user's word ends; what waits for material ends with the material. */
const CONTINUABLE: readonly BlockerKind[] = ['paused', 'execution_interrupted', 'resource_unavailable']
/**
 * The kind alone doesn't settle it: a blocker of a listed kind for which `isAway` holds is still
 * refused, since the user's word can't bring back what is missing.
 */
export const isContinuable = (blocker: Pick<Blocker, 'kind' | 'reason'>) =>
  CONTINUABLE.includes(blocker.kind) && !isAway(blocker)

/** What has to come back before the work goes on. */
export const awayNote = ({ reason }: Pick<Blocker, 'reason'>) => `${reason.message}。`

/** What the next attempt is told of why it begins. */
export const continueTrigger = (blocker: Pick<Blocker, 'kind'> | null) =>
  blocker?.kind === 'paused' ? 'continue_after_pause' : 'continue_after_interrupt'

export function createWorkViews(
  needs: WorkViewsNeeds,
  store: WorkStore,
  withdrawn: Pick<WithdrawnResults, 'isResultUndone'>,
): WorkViews {
  // The store is asked only in `waiting_input`; in other phases the answer is null without a
  // query, even if an open row were still there.
  const blockerOf = ({ workId, phase }: Work) =>
    phase === 'waiting_input' ? store.getOpenBlocker(workId) : null

  const displayOf: WorkViews['displayOf'] = (work) => {
    const { phase, stopReason, report } = work
    const blockerKind = blockerOf(work)?.kind ?? null
    const displayStatus = deriveDisplayStatus({ phase, stopReason, blockerKind, reportState: report.state })
    // Only the label gives way to a withdrawal. `displayStatus` stays as derived, so code that
    // branches on the status sees a withdrawn result as an ordinary ended one and has to read the
    // label to tell them apart.
    const isUndone = isTerminalWorkPhase(phase) && withdrawn.isResultUndone(work)
    const displayLabel = isUndone ? WITHDRAWN_LABEL : DISPLAY_STATUS_LABELS[displayStatus]
    return { phase, displayStatus, displayLabel }
  }

  return {
    blockerOf,
    displayOf,

    allowedActionsOf(work) {
      const { phase, report } = work
      const blocker = blockerOf(work)
      // Two things can be held: the report of a result, and the card that asks the user something.
      // Either one offers `retry_report`, so the action can also appear while the work is still
      // waiting for input.
      const isHeld = report.state === 'held_origin_unavailable' || blocker?.card.state === 'held'
      // The order of the pairs is the order of the answer, because filtering keeps it. A `running`
      // work with nothing held yields `cancel` and `pause`; one that waits on a continuable
      // `paused` blocker, with nothing held, yields `cancel` and `continue`.
      const actions: [WorkAction, boolean][] = [
        ['cancel', !isTerminalWorkPhase(phase) && phase !== 'cancel_requested'],
        ['retry_report', isHeld],
        ['pause', phase === 'running'],
        ['continue', blocker !== null && isContinuable(blocker)],
      ]
      return actions.filter(([, isAllowed]) => isAllowed).map(([action]) => action)
    },

    briefOf(work, conversationId, assistantWorkspaces) {
      const { workId, title, originKind, finishedAt, stateSeq, origin, reportTo } = work
      const reportHere = reportTo.conversationId === conversationId
      // `reportHere` wins over this: a report to the asking conversation is `here` even if that
      // lies in an assistant workspace. With a set of one workspace A, a report to B is `other`;
      // with an empty set it is `unknown`, since nothing could be compared.
      const goesToAssistant = assistantWorkspaces.has(reportTo.workspaceId)
      return {
        workId,
        title,
        ...displayOf(work),
        originKind,
        revision: work.contractRevision,
        finishedAt,
        stateSeq,
        targetWorkspaceId: work.target.workspaceId,
        reportHere,
        reportToMivo:
          !reportHere && reportTo.conversationId === origin.conversationId && originKind === 'mivo',
        reportPlace: reportHere
          ? 'here'
          : goesToAssistant
            ? 'oza'
            : assistantWorkspaces.size > 0
              ? 'other'
              : 'unknown',
        blockerKind: blockerOf(work)?.kind ?? null,
      }
    },

    async listAssistantWorkspaces(userId) {
      // A failing catalogue counts as an empty list, so the caller gets an empty set instead of a
      // rejection, and briefs fall back to `unknown` for reports that go elsewhere.
      const projects = await needs.catalogue.listProjectsMetadata(userId).catch(() => [])
      const own = projects.filter((project) => needs.permissions.isMivoProject(project))
      // Project names go into the set because `briefOf` looks up `reportTo.workspaceId` in it; the
      // two have to be the same kind of key.
      return new Set(own.map(({ name }) => name))
    },
  }
}

/**
 * Name and role come from the card's staff list, matched by employee id. Without a card, or when
 * the employee isn't on it, both are null and the id still tells who was meant.
 */
export function executorView({ target }: Work, card?: CapabilityCard | null): ExecutorView {
  const { executor } = target
  if (executor.kind === 'workspace') return { kind: 'workspace' }
  const { employeeId } = executor
  const member = card?.staff.find((one) => one.employeeId === employeeId)
  return { kind: 'employee', employeeId, name: member?.name ?? null, role: member?.role ?? null }
}
