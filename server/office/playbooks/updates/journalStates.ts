/*
 * Builds the journals that stand for each outcome of a playbook: unknown, applied or recovered.
 * The functions return new objects and store nothing; the callers write them through the journals.
 * Whether people have overrides is found by merging the baseline with the current state.
 */
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { mergePlaybook } from './mergePlaybook.ts'
import type { Projection } from './projection.ts'
import { identityOf, type UpdateJournal } from './updateJournal.ts'

/** A journal that knows a release that was applied whole. */
export type AppliedJournal = UpdateJournal &
  Required<Pick<UpdateJournal, 'appliedSnapshot' | 'appliedVersion' | 'appliedHash'>>

/**
 * A recovered journal may lack these values, and then there is no release to commit.
 */
export const isApplied = (journal: UpdateJournal): journal is AppliedJournal =>
  Boolean(journal.appliedSnapshot && journal.appliedVersion && journal.appliedHash)

/** Of a playbook that was applied before anybody kept journals. */
export function unknownJournal(record: PlaybookRecord): UpdateJournal {
  return {
    identity: identityOf(record),
    playbook: toPlaybook(record),
    status: 'BASELINE_REQUIRED',
    overrides: [],
    operation: null,
    releasedSkills: [],
    sequence: 0,
    updatedAt: '',
  }
}

export function toPlaybook({
  id,
  source,
  manifest,
  manifestHash,
  cloud,
}: PlaybookRecord): UpdateJournal['playbook'] {
  const { version } = manifest.meta
  return { id, source, manifestHash, manifest: { meta: { version } }, ...(cloud && { cloud }) }
}

/** The journal of a playbook whose release stands here now. */
export function toApplied(
  record: PlaybookRecord,
  journal: UpdateJournal | null,
  { baseline, current }: { baseline: Projection; current: Projection },
): AppliedJournal {
  // With the baseline as target too, neither changes nor conflicts can come out, and each
  // difference is an override. Baseline `old` and current `trained` give one override and the
  // status `APPLIED_WITH_OVERRIDES`.
  const { overrides } = mergePlaybook(baseline, current, baseline)
  return {
    ...(journal ?? unknownJournal(record)),
    playbook: toPlaybook(record),
    baseline,
    appliedSnapshot: current,
    appliedVersion: record.manifest.meta.version,
    appliedHash: record.manifestHash,
    status: overrides.length > 0 ? 'APPLIED_WITH_OVERRIDES' : 'APPLIED',
    overrides,
    operation: null,
    pendingPlan: undefined,
    releasedSkills: [...new Set([...(journal?.releasedSkills ?? []), ...skillsIn(baseline)])],
  }
}

/** After a recovery the release of before stands here again, with what people had made of it. */
export function toRecovered(journal: UpdateJournal, current: Projection): UpdateJournal {
  const { baseline } = journal
  // Version and hash stay as the journal had them, since the update that was taken back never
  // replaced them.
  const recovered = { ...journal, appliedSnapshot: current, operation: null, pendingPlan: undefined }
  if (!baseline) return { ...recovered, status: 'BASELINE_REQUIRED', overrides: [] }
  const { overrides } = mergePlaybook(baseline, current, baseline)
  return { ...recovered, status: overrides.length > 0 ? 'APPLIED_WITH_OVERRIDES' : 'APPLIED', overrides }
}

/**
 * Skills without a fingerprint drop out, because `flatMap` flattens the empty array away.
 */
const skillsIn = ({ workspaces }: Projection) =>
  Object.values(workspaces).flatMap(({ skills }) => Object.values(skills).flatMap(({ hash }) => hash ?? []))
