import { randomBytes } from 'node:crypto'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { CompanionStore, DeliveryRow } from '../store/index.ts'

type Status = DeliveryRow['status']

interface Move {
  from: readonly Status[]
  /** While a notice is with its channel, only the channel's answer moves it. */
  inFlight: boolean
  to: Status
}

const UNSENT: readonly Status[] = ['held', 'queued', 'failed']
const SENDABLE: readonly Status[] = ['queued', 'failed']

/**
 * All that can happen to a notice. `sent`, `expired` and `superseded` are its ends.
 *
 * A new one is `held` until its moment, or `queued` when that is now.
 */
export const DELIVERY_MOVES = {
  /** Its moment has come. */
  release: { from: ['held'], inFlight: false, to: 'queued' },
  /** Its owner sits before the screen, or sleeps. What was tried before stays counted. */
  hold: { from: UNSENT, inFlight: false, to: 'held' },
  /** It is no news any more: seen, or overtaken by what came after it. */
  outdate: { from: UNSENT, inFlight: false, to: 'superseded' },
  /** It goes to its channel. Who finds it in flight at a start can't know whether it has arrived. */
  begin: { from: SENDABLE, inFlight: false, to: 'queued' },
  arrive: { from: SENDABLE, inFlight: true, to: 'sent' },
  retry: { from: SENDABLE, inFlight: true, to: 'failed' },
  giveUp: { from: SENDABLE, inFlight: true, to: 'expired' },
} as const satisfies Record<string, Move>

export const IN_FLIGHT = 'inflight'

/** False when the notice isn't where this can happen to it. */
export type MoveDelivery = (
  deliveryId: string,
  move: keyof typeof DELIVERY_MOVES,
  changes?: Partial<DeliveryRow>,
) => boolean

export function createMoveDelivery({ prepare }: Pick<CompanionStore, 'prepare'>): MoveDelivery {
  return (deliveryId, move, changes = {}) => {
    const { from, inFlight, to } = DELIVERY_MOVES[move]
    const row = { channel_ref: move === 'begin' ? IN_FLIGHT : null, ...changes, status: to }
    const columns = Object.keys(row).map((column) => `${column} = @${column}`)
    return (
      prepare(
        `UPDATE tp_deliveries SET ${columns.join(', ')}
         WHERE delivery_id = @deliveryId AND status IN (${from.map((status) => `'${status}'`).join(', ')})
           AND channel_ref IS ${inFlight ? '' : 'NOT '}'${IN_FLIGHT}'`,
      ).run({ ...row, deliveryId }).changes > 0
    )
  }
}

type NewDelivery = Pick<DeliveryRow, 'item_id' | 'purpose' | 'revision'> & Partial<DeliveryRow>

/** False when the same was decided before: a notice is told once for each revision, purpose and discriminator. */
export function addDelivery(
  { prepare }: Pick<CompanionStore, 'prepare'>,
  nowMs: number,
  delivery: NewDelivery,
): boolean {
  return insertRow<DeliveryRow>(
    prepare,
    'tp_deliveries',
    {
      delivery_id: `dlv_${randomBytes(9).toString('base64url')}`,
      discriminator: '',
      channel: '',
      status: delivery.not_before ? 'held' : 'queued',
      created_at: new Date(nowMs).toISOString(),
      ...delivery,
    },
    'INSERT OR IGNORE',
  )
}
