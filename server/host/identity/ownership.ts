import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Binding } from './binding.ts'

/** The member of an organisation to whom this installation belongs. */
export interface BoundIdentity {
  orgId: string
  sub: string | null
  username: string | null
  /** How the cloud knows the installation: from its environment, or from an enrolment. */
  source: string | null
  /** To whom it belonged before. */
  prev: { orgId: string; sub: string | null } | null
}

/** On whose behalf something was put here. It stays with the thing, also when the installation changes hands. */
export interface Provenance {
  orgId: string
  sub: string | null
  /** What it was made from, by the name that the organisation has given it. */
  sourceKey: string | null
  materializedBy: string | null
  materializedAt: string | null
}

export type Ownership = ReturnType<typeof createOwnership>

/** Whose something is: this person's, this organisation's, or nobody's any more. */
export function createOwnership({
  getBinding,
  getSettledOwner,
}: Pick<Binding, 'getBinding' | 'getSettledOwner'>) {
  /** Null while the installation belongs to nobody. Ask at every use: it changes while the server runs. */
  function resolveBoundIdentity(): BoundIdentity | null {
    const binding = getBinding()
    if (!binding?.org_id) return null
    const { org_id: orgId, sub, username, source, prev_org_id, prev_sub } = binding
    const prev = prev_org_id ? { orgId: prev_org_id, sub: prev_sub } : null
    return { orgId, sub, username, source, prev }
  }

  function stampProvenance(
    stamp: Pick<Provenance, 'orgId'> & Partial<Omit<Provenance, 'materializedAt'>>,
  ): Provenance {
    const { orgId, sub = null, sourceKey = null, materializedBy = null } = stamp
    return { orgId, sub, sourceKey, materializedBy, materializedAt: new Date().toISOString() }
  }

  return {
    resolveBoundIdentity,
    stampProvenance,
    readProvenance,

    /** For a routine that brings no stamp of its own; null while the installation belongs to nobody. */
    async buildRoutineProvenance(): Promise<Provenance | null> {
      const owner = resolveBoundIdentity()
      return owner && stampProvenance({ orgId: owner.orgId, sub: owner.sub, materializedBy: 'routine' })
    },

    /**
     * True from the moment in which the installation changes hands until everything of the former organisation is
     * out of use, also after a kill. Until then, of what was delivered only that of the present one is used.
     */
    isMigrationPending(): boolean {
      const { org_id: orgId = null, sub = null } = getBinding() ?? {}
      const settled = getSettledOwner()
      return orgId !== settled.org_id || sub !== settled.sub
    },

    /** Whether a thing has to stay out of use while a migration is pending. People's own things never do. */
    blocksForeignCloudAsset({ cloudManaged, provenanceOrgId, boundOrgId }: CloudAsset): boolean {
      return Boolean(cloudManaged) && (!boundOrgId || provenanceOrgId !== boundOrgId)
    },
  }
}

interface CloudAsset {
  cloudManaged: boolean | undefined
  provenanceOrgId: string | null | undefined
  boundOrgId: string | null | undefined
}

/** The stamp of an entry or record of any kind; null when it bears none. */
function readProvenance(entry: unknown): Provenance | null {
  if (!isJsonObject(entry)) return null
  const { kavro, metadata, managedBy, orgId } = entry
  const carriers = [entry, kavro, metadata].filter(isJsonObject)
  // Early entries of the cloud name their organisation and nothing else.
  const stamps = [...carriers.map(({ provenance }) => provenance), managedBy === 'kavro-cloud' && { orgId }]
  const stamp = stamps.filter(isJsonObject).find((each) => textOf(each.orgId))
  if (!stamp) return null
  const text = (name: keyof Provenance) => textOf(stamp[name]) || null
  return {
    orgId: textOf(stamp.orgId),
    sub: text('sub'),
    sourceKey: text('sourceKey'),
    materializedBy: text('materializedBy'),
    materializedAt: text('materializedAt'),
  }
}
