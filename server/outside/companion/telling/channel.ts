import type { BodyItem } from '../../../../contracts/body/item.ts'
import type { WakeEnvelope } from '../../../../contracts/body/notification.ts'
import type { OwnersBody } from '../bodies/kinds.ts'
import type { DeliveryRow } from '../store/index.ts'

/** What a body may see of an item; on one that others see, only that there is something. */
export type NoticeProjection = Partial<BodyItem> & { state?: string }

/** One notice on its way out. */
export interface Notice {
  purpose: DeliveryRow['purpose']
  body: OwnersBody
  /** The item's number among all that its owner's devices ask for. */
  seq: number
  /** Its source has written to its owner by itself. */
  hasOwnMail: boolean
  /** For what passes an outside platform anyway. */
  projection: NoticeProjection
  /** For what only hears that there is something to fetch. */
  envelope: WakeEnvelope
}

export type NoticeResult = { ok: true; ref: string } | { ok: false; retryable: boolean; reason: string }

/** A way to bodies of one kind of access. */
export interface Channel {
  id: string
  access: OwnersBody['effective']['access']
  serves(body: OwnersBody): boolean
  /** Whether it could deliver to this body now. */
  reachable(body: OwnersBody): boolean
  deliver(notice: Notice): Promise<NoticeResult>
}

export interface Channels {
  /** Null for a body to which nothing leads yet. */
  channelFor(body: OwnersBody): Channel | null
}

export function createChannels(channels: readonly Channel[]): Channels {
  return {
    channelFor: (body) =>
      channels.find(({ access, serves }) => access === body.effective.access && serves(body)) ?? null,
  }
}
