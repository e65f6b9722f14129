import { insertRow, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { CloudNeeds } from '../index.ts'
import type { ChannelName } from './deliveryLists.ts'

export interface DeliveryRecord {
  org_id: string
  channel: ChannelName
  key: string
  /** Of what was last tried. */
  fingerprint: string
  /** "begun" after a kill in the middle. */
  state: 'begun' | 'installed' | 'failed'
  /** Of what is here; null before the first that came whole. */
  version: string | null
  error: string | null
  failures: number
  /** In milliseconds since the epoch. */
  retry_at: number
}

export type DeliveryRecords = ReturnType<typeof createDeliveryRecords>

/**
 * What the organisation has delivered. A row is there before the first file is, so that nothing is left behind of
 * which nobody knows; and what is unchanged costs a comparison.
 */
export function createDeliveryRecords(needs: Pick<CloudNeeds, 'accounts'>) {
  const prepare = prepareOnce(() => needs.accounts.db)

  return {
    list: (orgId: string): DeliveryRecord[] =>
      prepare<DeliveryRecord>('SELECT * FROM kavro_deliveries WHERE org_id = ?').all(orgId),

    keep: (record: DeliveryRecord): boolean =>
      insertRow(prepare, 'kavro_deliveries', record, 'INSERT OR REPLACE'),

    forget({ org_id, channel, key }: Pick<DeliveryRecord, 'org_id' | 'channel' | 'key'>): void {
      prepare('DELETE FROM kavro_deliveries WHERE org_id = ? AND channel = ? AND key = ?').run(
        org_id,
        channel,
        key,
      )
    },

    /** With another organisation its things are out of use, and come anew when it does. */
    forgetOthers(orgId: string | null): void {
      prepare('DELETE FROM kavro_deliveries WHERE org_id IS NOT ?').run(orgId)
    },
  }
}
