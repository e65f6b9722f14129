/*
 * Puts together the full description of a file for display and a shorter one for an agent. Both
 * start from `standingOf`, which reads the finalization and the current version once and derives
 * state and responsibility from them, and both take the presence from `whereaboutsOf` instead of
 * the stored record. The full view also finds out for each version where its bytes can still be
 * had, which asks the blob store and, if need be, a probe from the caller. The short one goes
 * without these questions and is therefore more cautious about what can be opened.
 */
import { toFingerprint } from '../../../base/data/canonicalJson.ts'
import { fileKindLabel } from '../../../base/fileKinds/fileKinds.ts'
import { type ActorNames, type NameOf, signerNameOf } from '../../ledger/actorNames.ts'
import { buildFactCite } from '../../ledger/cites.ts'
import type { FactQueries } from '../../ledger/index.ts'
import type { FileBlobs } from '../blobs/fileBlobs.ts'
import { type Finalization, type Finalizations, isFileVisibleToOrg } from '../signing/finalizations.ts'
import type { SentFact, SentFacts } from '../signing/sentFacts.ts'
import { citeFile } from '../store/citeFile.ts'
import type { FileReads } from '../store/fileReads.ts'
import type { FileObject, FileVersion } from '../store/fileRecords.ts'
import type { FileReferences } from '../store/fileReferences.ts'
import {
  deriveFileState,
  describeFileResponsibility,
  employeeNameOf,
  type WhereaboutsNeeds,
  whereaboutsOf,
} from './fileState.ts'

export interface FileViewNeeds extends WhereaboutsNeeds {
  ledger: Pick<ActorNames, 'createActorNameResolver'> & Pick<FactQueries, 'getFact'>
}

/** Whether the protection point of a version still holds it. */
export type ProbeSnapshot = (file: FileObject, version: FileVersion) => Promise<boolean>

/**
 * These limits hold for the agent's description alone; the full view passes none.
 */
const RECEIPT_VERSION_LIMIT = 10
const RECEIPT_SENT_LIMIT = 10

export type FileViews = ReturnType<typeof createFileViews>

/** Everything that is known of one file, for a person who opens it and for an agent that asks. */
export function createFileViews(
  needs: FileViewNeeds,
  parts: {
    reads: FileReads
    references: FileReferences
    blobs: FileBlobs
    finalizations: Finalizations
    sentFacts: SentFacts
  },
) {
  const { reads, references, blobs, finalizations, sentFacts } = parts

  /** Where the bytes of a version can still be had; null when nowhere. */
  async function describeAvailability(
    file: FileObject,
    version: FileVersion,
    { isAtHand, probeSnapshot }: { isAtHand: boolean; probeSnapshot: ProbeSnapshot },
  ) {
    // The size has to match, too, so an incomplete blob doesn't count. The order is that of
    // reading: blob first. Unlike there, the workspace comes before the protection point, which
    // saves the probe for a current file that is at hand.
    if ((await blobs.getBlobSize(version.contentHash)) === version.sizeBytes) return 'blob'
    if (isAtHand && version.version === file.currentVersion) return 'workspace'
    // The probe runs only for a version that has a protection point. If it fails, the version
    // counts as not held, and the rest of the view is still built.
    const isHeld = version.snapshotRef !== null && (await probeSnapshot(file, version).catch(() => false))
    return isHeld ? 'snapshot' : null
  }

  // Describes the signature together with the one it replaced, one step back and no further.
  // `previous` is null if it replaced none or the ledger doesn't know the older fact.
  function describeFinalized({ fact, version, contentHash }: Finalization, file: FileObject, nameOf: NameOf) {
    const replaced = fact.supersedesId ? needs.ledger.getFact(fact.supersedesId) : null
    // The payload has no type of its own here, so this cast has to fit what is written into such
    // facts.
    const { size, note } = fact.payload as { size: number; note: string | null }
    return {
      factId: fact.id,
      ...buildFactCite(fact, file.name),
      version,
      contentHash,
      fingerprint: toFingerprint(contentHash),
      size,
      note,
      by: signerNameOf(fact, nameOf),
      at: fact.confirmedAt,
      actorKind: fact.actorKind,
      previous: replaced && {
        factId: replaced.id,
        version: (replaced.payload as { version: number }).version,
        by: signerNameOf(replaced, nameOf),
        at: replaced.confirmedAt,
      },
      fileCite: citeFile(file, version).cite,
    }
  }

  // Version and fingerprint come from the fact, so they tell what was sent even after the file has
  // changed.
  const describeSent = ({ id, payload }: SentFact, file: FileObject) => ({
    factId: id,
    version: payload.version,
    to: payload.to,
    cc: payload.cc,
    subject: payload.subject,
    at: payload.sentAt,
    outboxId: payload.outboxId,
    fingerprint: toFingerprint(payload.contentHash),
    cite: citeFile(file, payload.version).cite,
  })

  /** The first lines of every description. */
  function standingOf(file: FileObject, nameOf: NameOf) {
    // Null for a file that nobody has signed; the state is then 'draft' and the current version
    // tells who is responsible.
    const finalized = finalizations.readFinalization(file.id)
    const current = reads.getFileVersion(file.id, file.currentVersion)
    return {
      finalized,
      state: deriveFileState(file, finalized),
      responsible: describeFileResponsibility(file, { finalized, current }, nameOf),
    }
  }

  return {
    /** Null for a file that doesn't exist or isn't visible. */
    async buildFileView({
      fileId,
      orgId,
      probeSnapshot,
    }: {
      fileId: string
      orgId: string | null
      probeSnapshot: ProbeSnapshot
    }) {
      const file = reads.getFileObject(fileId)
      // Both cases give the same null, so the caller can't tell a hidden file from one that
      // doesn't exist.
      if (!file || !isFileVisibleToOrg(file, orgId)) return null
      const nameOf = await needs.ledger.createActorNameResolver()
      const { finalized, state, responsible } = standingOf(file, nameOf)
      const { currentVersion } = file
      const { presence, isAtHand } = await whereaboutsOf(needs, file)
      const limit = blobs.getFileBlobMaxBytes()
      // The versions are looked into side by side: this yields promises, which are awaited
      // together further down. They keep the order of the list.
      const versions = reads.listFileVersions(fileId).map(async (version) => {
        const availability = await describeAvailability(file, version, { isAtHand, probeSnapshot })
        // Renamed because `version` is the whole record here and `number` its number.
        const { version: number, origin, createdAt, actorType, actorId, skillRef, stored } = version
        return {
          version: number,
          origin,
          createdAt,
          size: version.sizeBytes,
          path: version.path,
          isCurrent: number === currentVersion,
          isFinalized: number === finalized?.version,
          actor: { type: actorType, id: actorId, name: employeeNameOf(version, nameOf) },
          skillRef,
          fingerprint: toFingerprint(version.contentHash),
          stored,
          availability,
          openable: availability !== null,
          // Of such a version only the fingerprint was kept.
          overRetentionLimit: !stored && version.sizeBytes > limit,
        }
      })
      // The owner is taken out so that it doesn't get into the answer. Hash and workspace move to
      // `technical`, and whatever else the record has is passed on, including fields added to it
      // later.
      const { currentHash, workspaceId, ownerOrgId: _, ...fields } = file
      // `presence` has to follow the spread fields, or the stored value would win over the one
      // just looked up. The drift is filled only if the file went on after its signature: signed
      // at version 2 and now at 3, it gives 2 and 3.
      return {
        file: { ...fields, presence, kindLabel: fileKindLabel(file.kind), state, cite: citeFile(file).cite },
        responsible,
        finalized: finalized && describeFinalized(finalized, file, nameOf),
        finalizedDrift:
          finalized && state === 'finalized_drifted'
            ? { finalizedVersion: finalized.version, currentVersion }
            : null,
        versions: await Promise.all(versions),
        sent: sentFacts.listFileSentFacts(fileId).map((fact) => describeSent(fact, file)),
        references: references.listFileReferences(fileId),
        technical: { fileId, contentHash: currentHash, workspaceId },
      }
    },

    /** What an agent is told. It says of no version that it can be opened unless that is sure. */
    async describeFileForReceipt(file: FileObject) {
      // Doesn't check visibility as `buildFileView` does, so the caller must have settled that for
      // the file it hands in.
      const { id, name, path, kind, currentVersion, currentHash } = file
      const { presence } = await whereaboutsOf(needs, file)
      const nameOf = await needs.ledger.createActorNameResolver()
      const { finalized, state, responsible } = standingOf(file, nameOf)
      // A version is openable here if it is marked as stored, or is the current one of a file that
      // is present. One that only a protection point holds is given as not openable, although the
      // full view may find it there.
      return {
        id,
        name,
        path,
        kind,
        kindLabel: fileKindLabel(kind),
        state,
        presence,
        currentVersion,
        ...citeFile(file),
        fingerprint: toFingerprint(currentHash),
        responsible,
        finalized: finalized && {
          version: finalized.version,
          by: signerNameOf(finalized.fact, nameOf),
          at: finalized.fact.confirmedAt,
          cite: citeFile(file, finalized.version).cite,
        },
        sent: sentFacts.listFileSentFacts(id, { limit: RECEIPT_SENT_LIMIT }).map((fact) => {
          // Copy recipients, subject and outbox id are left out for the agent.
          const { version, to, at, cite } = describeSent(fact, file)
          return { version, to, at, cite }
        }),
        versions: reads.listFileVersions(id, { limit: RECEIPT_VERSION_LIMIT }).map((version) => ({
          version: version.version,
          origin: version.origin,
          actor: employeeNameOf(version, nameOf) ?? version.actorId,
          at: version.createdAt,
          fingerprint: toFingerprint(version.contentHash),
          openable: version.stored || (presence === 'present' && version.version === currentVersion),
        })),
      }
    },
  }
}
