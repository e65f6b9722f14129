/*
 * Answers whether a configuration change, or an advice about one, will reach the user through the
 * playbook duty, so that others needn't tell it. A change is split into items, each item is
 * matched with the committed playbook facts of the current epoch, and a matching fact counts only
 * if willTell expects the assistant to speak of it. An advice is traced to its change and judged
 * the same way. In doubt the answer is false, and whatever else tells the change goes on.
 */
import type { EnterpriseEvent } from '../../../../contracts/events/enterpriseEvents.ts'
import { isJsonObject, parseJson, recordOf } from '../../../base/data/jsonValues.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { DutyWork } from './duty.ts'
import type { DutyTable } from './dutyTable.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import type { Works } from './works.ts'

export interface ChangeOwnershipNeeds {
  identity: Pick<Identity, 'currentEpoch'> & { kavroDb: Pick<Identity['kavroDb'], 'getConfigChange'> }
}

/** Which changes of the organisation's configuration the assistant will surely tell: whatever else tells them steps aside. */
export interface ChangeOwnership {
  changesetOwned(change: { items: unknown }): boolean
  adviceOwned(advice: { changeset_id: number | null }): boolean
}

const DUTY = 'blueprint-maintenance'

type SyncFact = Extract<
  EnterpriseEvent,
  {
    type:
      | 'kavro.playbook.definition.ready.v1'
      | 'kavro.playbook.sync.failed.v1'
      | 'kavro.playbook.definition.removed.v1'
  }
>

type KnownFact = SyncFact & { recordedAt: string }

export function createChangeOwnership(
  needs: ChangeOwnershipNeeds,
  { prepare }: Pick<ProactiveDatabase, 'prepare'>,
  { duties, works }: { duties: DutyTable; works: Pick<Works, 'getWork'> },
): ChangeOwnership {
  function listSyncFacts(localEpoch: string): KnownFact[] {
    return prepare<{ payload: string; recordedAt: string }>(
      `SELECT payload, recordedAt FROM mivo_events WHERE localEpoch = ? AND dutyId = ? AND status = 'committed' AND type IN
         ('kavro.playbook.definition.ready.v1', 'kavro.playbook.sync.failed.v1', 'kavro.playbook.definition.removed.v1')`,
    )
      .all(localEpoch, DUTY)
      .map(({ payload, recordedAt }) => ({ ...(JSON.parse(payload) as SyncFact), recordedAt }))
  }

  /** An earlier word about the same playbook says nothing of what is new: the assistant may keep that to itself. */
  function willTell(localEpoch: string, { data: { catalogId }, recordedAt }: KnownFact): boolean {
    const work = works.getWork(`${localEpoch}/${catalogId}/${DUTY}`)
    // Told at or after the fact was recorded, so the user knows. Times are compared as text and
    // need one sortable format; a missing one becomes '' and sorts before them all.
    if (work?.visibility === 'user_visible' && (work.mustDeliveredAt ?? '') >= recordedAt) return true
    // Closing the matter covers only what was known by then. Closed at 09:00 with a fact of 10:00,
    // userClosedAt is cleared below and the duty judges afresh; closed at 11:00, it stays.
    const isClosed = (work?.userClosedAt ?? '') > recordedAt
    const about = {
      ...(work ?? { localEpoch, catalogId }),
      ...(!isClosed && { userClosedAt: null }),
    } as DutyWork
    // For a subject without a work yet, the duty sees just localEpoch and catalogId, so its
    // mustReason has to manage with those two here.
    return Boolean(duties.getDuty(DUTY)?.mustReason(about))
  }

  function isOwned(item: unknown, localEpoch: string, facts: readonly KnownFact[]): boolean {
    const { channel, key, change, detail } = recordOf(item)
    if (channel !== 'playbook') return false
    const isRemoval = change === 'removed'
    const { fromVersion, toVersion } = recordOf(detail)
    // A removal has to be matched by the version that goes, anything else by the one that comes.
    const version = isRemoval ? fromVersion : toVersion
    return facts.some((fact) => {
      const { data } = fact
      const isOfRemoval =
        'previousRelease' in data || ('errorCode' in data && data.errorCode === 'REMOVE_FAILED')
      const release = releaseOf(data)
      // An item may name its release by version or by manifest hash.
      const isSameRelease = version === release.version || version === release.manifestHash
      const isMeant = data.playbookKey === key && isOfRemoval === isRemoval && isSameRelease
      return isMeant && willTell(localEpoch, fact)
    })
  }

  const changesetOwned: ChangeOwnership['changesetOwned'] = ({ items: given }) => {
    const items = typeof given === 'string' ? parseJson(given) : given
    // Also stops an empty list, for which the every() below would be true.
    if (!Array.isArray(items) || !items.some((item) => isJsonObject(item) && item.channel === 'playbook')) {
      return false
    }
    const localEpoch = needs.identity.currentEpoch()?.localEpoch
    if (!localEpoch) return false
    const facts = listSyncFacts(localEpoch)
    // One item of another channel, or one playbook that won't be told, leaves the whole change to
    // the others.
    return items.every((item) => isOwned(item, localEpoch, facts))
  }

  return {
    changesetOwned,
    adviceOwned({ changeset_id }) {
      const change = changeset_id === null ? null : needs.identity.kavroDb.getConfigChange(changeset_id)
      return change !== null && changesetOwned(change)
    },
  }
}

const releaseOf = (data: SyncFact['data']) =>
  'release' in data ? data.release : 'attemptedRelease' in data ? data.attemptedRelease : data.previousRelease
