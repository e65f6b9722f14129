import type { OwnersBody } from '../bodies/kinds.ts'
import type { PresenceState } from './presence.ts'
import type { QuietWindow } from './quietHours.ts'

/** An item as far as the question goes whether its owner is to be told. */
export interface NoticeItem {
  revision: number
  seenRevision: number | null
  attention: string
  must: boolean
  decideBy: { at: string } | null
  phase: string
  outcome: string | null
  /** The one notice that its owner was promised, or has asked for. */
  owed: Owed | null
}

export interface Owed {
  /** The body that asked; null for whichever comes first. */
  originBodyId: string | null
  isSettled: boolean
}

export interface NoticeSetting {
  presence: PresenceState
  bodies: readonly OwnersBody[]
  quiet: QuietWindow
  nowMs: number
  /** How long an owner who may be at the screen is left to see it there. */
  graceMs: number
}

/** What comes of an item: nothing, a line among many at the workbench, or a notice. */
export interface Decision {
  reason: string
  /** The notice, and the first moment at which it may go; null for now. */
  deliver?: { body: OwnersBody; notBefore: string | null }
  /** What becomes of the notice that is owed. */
  owed?: 'seen' | 'released'
}

/** An owed notice comes at the end of something for which its owner waits, so it waits less long. */
const FINISH_GRACE_MS = 60_000
const DEADLINE_MARGIN_MS = 3_600_000

/** The bodies on which an owner can be told something, in the order in which they are tried. */
export function rankBodies(bodies: readonly OwnersBody[]): OwnersBody[] {
  return bodies
    .filter(
      ({ reachable, effective }) =>
        reachable && !effective.homeBase && effective.venue !== 'public' && effective.density !== 'state',
    )
    .sort(
      (one, other) =>
        one.effective.priority - other.effective.priority || (one.bodyId < other.bodyId ? -1 : 1),
    )
}

export const nextInChain = (
  bodies: readonly OwnersBody[],
  tried: ReadonlySet<string | null>,
): OwnersBody | null => rankBodies(bodies).find(({ bodyId }) => !tried.has(bodyId)) ?? null

export const isSeen = ({ seenRevision, revision }: Pick<NoticeItem, 'revision' | 'seenRevision'>): boolean =>
  seenRevision !== null && seenRevision >= revision

/** Whether waiting for the end of the quiet hours would cost the owner the decision. */
export function wouldMiss(
  { must, decideBy }: Pick<NoticeItem, 'decideBy' | 'must'>,
  endsAt: string,
): boolean {
  return must && decideBy !== null && Date.parse(decideBy.at) < Date.parse(endsAt) + DEADLINE_MARGIN_MS
}

/** When the quiet hours end for this item; null when they don't hold it up. */
export const quietUntil = (item: Pick<NoticeItem, 'decideBy' | 'must'>, quiet: QuietWindow): string | null =>
  quiet.active && quiet.endsAt && !wouldMiss(item, quiet.endsAt) ? quiet.endsAt : null

/** Whether, where and from when the owner is told of an item as it stands now. Most need nobody to look where they are. */
export function decide(item: NoticeItem, look: () => NoticeSetting): Decision {
  const { owed } = item
  if (!owed || owed.isSettled || item.phase !== 'closed') return decideByAttention(item, look)
  if (item.outcome === 'cancelled') return { reason: 'owed_cancelled', owed: 'released' }
  if (item.attention === 'needed') return { ...decideByAttention(item, look), owed: 'released' }
  if (isSeen(item)) return { reason: 'seen', owed: 'seen' }

  const { bodies, nowMs, presence, quiet } = look()
  // Whoever asked on their phone gets the answer there, wherever they are by now.
  const origin = bodies.find(({ bodyId }) => bodyId === owed.originBodyId)
  const body = origin?.reachable && !origin.effective.homeBase ? origin : rankBodies(bodies)[0]
  if (!body) return { reason: 'owed_no_body' }
  const endsAt = quietUntil(item, quiet)
  if (endsAt) return { reason: 'owed_quiet_hours', deliver: { body, notBefore: endsAt } }
  return presence === 'away'
    ? { reason: 'owed_away', deliver: { body, notBefore: null } }
    : { reason: 'owed_finish_grace', deliver: { body, notBefore: after(nowMs, FINISH_GRACE_MS) } }
}

function decideByAttention(item: NoticeItem, look: () => NoticeSetting): Decision {
  if (isSeen(item)) return { reason: 'seen' }
  if (item.attention !== 'needed') return { reason: 'no_attention' }
  const { presence, bodies, nowMs, graceMs, quiet } = look()
  const [body] = rankBodies(bodies)
  if (!body) return { reason: 'no_reachable_body' }
  const soon = { body, notBefore: after(nowMs, graceMs) }
  // At the screen they are awake, whatever the hour.
  if (presence === 'present') return { reason: 'present_grace', deliver: soon }
  const endsAt = quietUntil(item, quiet)
  if (endsAt) return { reason: 'quiet_hours', deliver: { body, notBefore: endsAt } }
  if (presence === 'unsure') return { reason: 'unsure_grace', deliver: soon }
  return { reason: 'away', deliver: { body, notBefore: null } }
}

const after = (nowMs: number, ms: number) => new Date(nowMs + ms).toISOString()
