import { isResolvableGap, type Submission } from '../../../../contracts/work/submission.ts'
import {
  type Blocker,
  type BlockerContent,
  type DeliveryEntry,
  type DeliveryRef,
  EMPLOYEE_AWAY,
  type ResolutionWay,
  WORKSPACE_AWAY,
} from '../store/records.ts'

/** Why a work waits, in the form in which every wait is stored. */

/** For how long a work waits for its user before it ends with what there is. */
const WAIT_DAYS = 14

export const waitExpiresAt = (start = Date.now()) =>
  new Date(start + WAIT_DAYS * 24 * 3_600_000).toISOString()

/** A version that was published before an attempt was cut off: there to be compared, and counted for nothing. */
export const referenceTo = ({ deliveryId, revision, title }: DeliveryRef): DeliveryEntry => ({
  key: null,
  required: false,
  state: 'reference',
  deliveryId,
  revision,
  title,
})

const NOTHING_DONE = { outcome: null, summary: null, coverage: null, openIssues: [] }

type ReadRevision = (datasetId: string) => number | null

/** What the executor lacks, as far as somebody can supply it. */
export function buildGapBlocker(
  {
    submission,
    deliveries = [],
    checkedSupplements = 0,
  }: {
    submission: Submission
    deliveries?: readonly DeliveryEntry[]
    /** How many the attempt has looked at before it said that something is missing still. */
    checkedSupplements?: number
  },
  readRevision: ReadRevision,
): BlockerContent {
  const gaps = (submission.gaps ?? []).filter(isResolvableGap)
  const ways = new Map<string, ResolutionWay>()
  for (const way of gaps.flatMap(({ resolvableBy }) => resolvableBy)) {
    const key = way.kind === 'dataset' ? `dataset:${way.datasetId}` : way.kind
    if (ways.has(key)) continue
    ways.set(key, way.kind === 'dataset' ? { ...way, baselineRevision: readRevision(way.datasetId) } : way)
  }
  const { outcome, summary, coverage, openIssues } = submission
  return {
    kind: 'missing_input',
    gaps: gaps.map(({ key, need, impact }) => ({ key, need, impact })),
    completedScope: {
      outcome,
      summary,
      coverage,
      openIssues,
      deliveries: deliveries.filter(({ state }) => state === 'published'),
    },
    resolvableBy: [...ways.values()],
    reason: { code: outcome, checkedSupplements },
  }
}

export function buildInterruptedBlocker({
  reason,
  deliveries = [],
  message = null,
}: {
  reason: string
  deliveries?: DeliveryEntry[]
  message?: string | null
}): BlockerContent {
  return {
    kind: 'execution_interrupted',
    gaps: [],
    completedScope: { ...NOTHING_DONE, deliveries },
    resolvableBy: [{ kind: 'continue' }],
    reason: { code: reason, ...(message && { message }) },
  }
}

/** What the work has waited for before stays missing. */
export function buildPausedBlocker({
  source = 'user',
  deliveries = [],
  previous = null,
}: {
  source?: string
  deliveries?: DeliveryEntry[]
  previous?: Blocker | null
} = {}): BlockerContent {
  return {
    kind: 'paused',
    gaps: previous?.gaps ?? [],
    completedScope: previous?.completedScope ?? { ...NOTHING_DONE, deliveries },
    resolvableBy: withContinue(previous),
    reason: { code: 'paused', source },
  }
}

/** A resumed attempt was refused before it began. */
export function buildResourceBlocker({
  code,
  reason,
  message,
  broughtMaterial,
  previous = null,
}: {
  code: string
  reason: string
  message: string
  /** Whether the attempt was to begin with something that the user has brought. */
  broughtMaterial: boolean
  previous?: Blocker | null
}): BlockerContent {
  return {
    kind: 'resource_unavailable',
    gaps: previous?.gaps ?? [],
    completedScope: previous?.completedScope ?? {},
    resolvableBy: withContinue(previous),
    reason: { code, reasonCode: reason, message, broughtMaterial },
  }
}

const BACK = {
  workspace: '工作空间已经归档或移走；放回列表以后，这件工作会从停下的地方继续',
  both: '工作空间已经归档或移走；放回列表、再把员工派回去以后，这件工作会从停下的地方继续',
  employee: '工作空间已经放回来了，员工还没有派回去；派回去以后，这件工作会从停下的地方继续',
}

/** Nothing can be done about the work, by anybody, until its workspace is back, and the employee in it. */
export function buildAwayBlocker({
  lacks,
  previous,
  instead,
}: {
  lacks: keyof typeof BACK
  /** What the work has waited for last. */
  previous: Blocker | null
  /** What it waits for as soon as both are back; null for a work that then goes on by itself. */
  instead: string | null
}): BlockerContent {
  return {
    kind: 'resource_unavailable',
    gaps: previous?.gaps ?? [],
    completedScope: previous?.completedScope ?? {},
    resolvableBy: [],
    reason: {
      code: lacks === 'employee' ? EMPLOYEE_AWAY : WORKSPACE_AWAY,
      message: BACK[lacks],
      ...(instead && { instead }),
    },
  }
}

export const isAway = ({ kind, reason }: Pick<Blocker, 'kind' | 'reason'>) =>
  kind === 'resource_unavailable' && (reason.code === WORKSPACE_AWAY || reason.code === EMPLOYEE_AWAY)

const withContinue = (previous: Blocker | null): ResolutionWay[] => [
  ...(previous?.resolvableBy ?? []).filter(({ kind }) => kind !== 'continue'),
  { kind: 'continue' },
]
