import { isRecord } from '../../../../contracts/isRecord.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { readJson } from '../../ledger/facts/normalise.ts'
import { valueTextOrNull } from '../valueText.ts'

/** A deprecated dataset can still be read; nothing more is written into it. */
export const DATASET_STATUSES = ['active', 'deprecated'] as const
export type DatasetStatus = (typeof DATASET_STATUSES)[number]

/** Nothing but a skill's declaration, a checked package of master data, or what was written here. */
export const DATASET_SOURCE_KINDS = ['declared', 'file_package', 'records'] as const
type DatasetSourceKind = (typeof DATASET_SOURCE_KINDS)[number]

export type SourceReference = Record<string, unknown>

export interface Dataset {
  id: string
  label: string
  /** Null when it belongs to nobody yet. */
  ownerOrgId: string | null
  /** The skill that declared it first. Only this one may change the declaration. */
  declaredBy: string | null
  declaredVersion: string | null
  schema: unknown
  schemaRaw: string | null
  /** The payload field by which a record is known. */
  businessKey: string | null
  /** What the skill declares instead by now, although there are records that are known by the other field. */
  refusedBusinessKey: string | null
  currentSourceKind: DatasetSourceKind
  currentSourceRef: SourceReference | null
  sourceFingerprint: string | null
  materialize: unknown
  package: unknown
  /** Fingerprint of the package that the records were last taken from. */
  importedSourceFingerprint: string | null
  /** The skills that use it. */
  consumers: string[]
  /** Rises by one with every batch that changed a record. */
  revision: number
  status: DatasetStatus
  createdAt: string
  updatedAt: string
}

export interface DatasetRow {
  id: string
  label: string | null
  owner_org_id: string | null
  declared_by: string | null
  declared_version: string | null
  schema_json: string | null
  business_key: string | null
  refused_business_key: string | null
  current_source_kind: DatasetSourceKind | null
  current_source_ref: string | null
  materialize_json: string | null
  package_json: string | null
  imported_source_fingerprint: string | null
  consumers_json: string | null
  revision: number
  status: DatasetStatus | null
  created_at: string
  updated_at: string
}

export function toDataset(row: DatasetRow): Dataset {
  const reference = readJson(row.current_source_ref)
  const currentSourceRef = isRecord(reference) ? reference : null
  const consumers = readJson(row.consumers_json)
  return {
    id: row.id,
    label: row.label || row.id,
    ownerOrgId: valueTextOrNull(row.owner_org_id),
    declaredBy: valueTextOrNull(row.declared_by),
    declaredVersion: valueTextOrNull(row.declared_version),
    schema: readJson(row.schema_json),
    schemaRaw: row.schema_json || null,
    businessKey: valueTextOrNull(row.business_key),
    refusedBusinessKey: valueTextOrNull(row.refused_business_key),
    currentSourceKind: row.current_source_kind || 'declared',
    currentSourceRef,
    sourceFingerprint: sourceFingerprint(currentSourceRef),
    materialize: readJson(row.materialize_json),
    package: readJson(row.package_json),
    importedSourceFingerprint: valueTextOrNull(row.imported_source_fingerprint),
    consumers: Array.isArray(consumers) ? consumers : [],
    revision: Number(row.revision) || 0,
    status: row.status || 'active',
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

/** The same data fetched again is the same source, whenever that was. */
export function sourceFingerprint(reference: SourceReference | null): string | null {
  if (!reference) return null
  const { syncedAt: _, ...source } = reference
  return contentHash(source)
}

/** A dataset without an owner is everybody's, and an installation without an organisation sees all. */
export function isVisibleTo(
  { ownerOrgId }: Pick<Dataset, 'ownerOrgId'>,
  orgId: string | null | undefined,
): boolean {
  return !ownerOrgId || !orgId || ownerOrgId === orgId
}

/** The same as a condition on the table `d`, for the parameter `orgId`. */
export const VISIBLE =
  "(COALESCE(d.owner_org_id, '') = '' OR COALESCE(@orgId, '') = '' OR d.owner_org_id = @orgId)"
