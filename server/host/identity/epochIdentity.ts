import { randomUUID } from 'node:crypto'
import type { Variables } from '../../base/processes/processes.ts'

/** To whom and through what this installation is bound. The epoch lasts while this stays the same. */
export interface EpochInput {
  orgId: string | null
  sub: string | null
  instanceId: string | null
  credentialSource: 'env' | 'enrolled' | null
  /** Absent in records that were written before endpoints were recorded, and after an unbind. */
  cloudUrl?: string
  companyId?: string | null
  employeeId?: null
}

export interface EpochIdentity extends EpochInput {
  localEpoch: string
  /** The ended records, oldest first. */
  prevEpochs: EndedEpoch[]
  /** Whether the computation of this record began a new epoch. */
  changed: boolean
}

type EndedEpoch = Omit<EpochIdentity, 'prevEpochs'> & { endedAt: string }

/** The instance token is no part of it: a rotated token doesn't end an epoch. */
export function buildEpochIdentity(
  binding: { orgId?: string | null; sub?: string | null; companyId?: string | null },
  enrolled: { instance_id: string } | null,
  variables: Variables,
): EpochInput {
  const id = variables.KAVRO_INSTANCE_ID?.trim()
  const token = variables.KAVRO_INSTANCE_TOKEN?.trim()
  const fromEnvironment = id && token ? id : null
  return {
    orgId: binding.orgId || null,
    sub: binding.sub || null,
    instanceId: fromEnvironment ?? enrolled?.instance_id ?? null,
    credentialSource: fromEnvironment ? 'env' : 'enrolled',
    cloudUrl: (variables.KAVRO_CLOUD_URL ?? '').trim().replace(/\/+$/, ''),
    companyId: binding.companyId || null,
    employeeId: null,
  }
}

/** The record that follows: in the same epoch, or in a new one with the previous record in its history. */
export function nextEpoch(
  previous: EpochIdentity | null,
  identity: EpochInput,
  { rebind = false, now = new Date() }: { rebind?: boolean; now?: Date } = {},
): EpochIdentity {
  if (!previous?.localEpoch) {
    return {
      ...identity,
      localEpoch: randomUUID(),
      prevEpochs: previous?.prevEpochs ?? [],
      changed: false,
    }
  }
  const { prevEpochs = [], ...ended } = previous
  const hasMoved = previous.cloudUrl !== undefined && previous.cloudUrl !== identity.cloudUrl
  const changed =
    rebind ||
    hasMoved ||
    previous.orgId !== identity.orgId ||
    previous.sub !== identity.sub ||
    previous.instanceId !== identity.instanceId ||
    previous.credentialSource !== identity.credentialSource
  return {
    ...identity,
    localEpoch: changed ? randomUUID() : previous.localEpoch,
    prevEpochs: changed ? [...prevEpochs, { ...ended, endedAt: now.toISOString() }] : prevEpochs,
    changed,
  }
}

/**
 * The earlier epochs in which the installation belonged to the same member of the same organisation as now. What was
 * left there is theirs again, unless they have released the installation since: that gives up everything.
 */
export function ownEarlierEpochs({ orgId, sub, prevEpochs }: EpochIdentity): string[] {
  if (!orgId || !sub) return []
  const sinceRelease = prevEpochs.slice(prevEpochs.findLastIndex((ended) => ended.orgId === null) + 1)
  return sinceRelease
    .filter((ended) => ended.orgId === orgId && ended.sub === sub)
    .map(({ localEpoch }) => localEpoch)
}
