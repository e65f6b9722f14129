import type { WorkspaceList } from '../../../workspaces/catalogue/index.ts'
import { type NameOf, signerNameOf } from '../../ledger/actorNames.ts'
import { resolveWorkspaceFile } from '../registration/registrable.ts'
import type { Finalization } from '../signing/finalizations.ts'
import type { FileObject, FileOrigin, FileVersion } from '../store/fileRecords.ts'

/** "finalized_drifted": changed after it was signed, which the signature doesn't cover. */
export type FileState = 'draft' | 'finalized' | 'finalized_drifted'

/** Who answers for a file: whoever signed it, else whoever it came from. */
export type FileResponsibility =
  | {
      kind: 'finalized'
      role: 'finalized'
      version: number
      name: string | null
      at: string
      by: 'human' | 'rule'
    }
  | {
      kind: 'draft'
      role: 'uploaded' | 'received' | 'produced' | 'registered'
      version: number
      name: string | null
      at: string
      actorType: string | null
    }

const ROLES: Readonly<Partial<Record<FileOrigin, 'uploaded' | 'received' | 'produced'>>> = {
  user_upload: 'uploaded',
  mail_attachment: 'received',
  run_output: 'produced',
  artifact: 'produced',
  artifact_save: 'produced',
}

export function deriveFileState(file: FileObject, finalized: Finalization | null): FileState {
  if (!finalized) return 'draft'
  return finalized.version === file.currentVersion ? 'finalized' : 'finalized_drifted'
}

export function describeFileResponsibility(
  file: FileObject,
  { finalized, current }: { finalized: Finalization | null; current: FileVersion | null },
  nameOf: NameOf,
): FileResponsibility {
  if (finalized) {
    const { fact, version } = finalized
    return {
      kind: 'finalized',
      role: 'finalized',
      version,
      name: signerNameOf(fact, nameOf),
      at: fact.confirmedAt,
      by: fact.actorKind,
    }
  }
  return {
    kind: 'draft',
    role: ROLES[current?.origin ?? file.origin] ?? 'registered',
    version: file.currentVersion,
    name: current && employeeNameOf(current, nameOf),
    at: current?.createdAt ?? file.updatedAt,
    actorType: current?.actorType ?? null,
  }
}

/** Only employees are named as makers of a draft; nobody is put down as having signed it. */
export function employeeNameOf(
  { actorType, actorId }: Pick<FileVersion, 'actorType' | 'actorId'>,
  nameOf: NameOf,
): string | null {
  if (actorType !== 'employee') return null
  // An id that nobody bears comes back as it is.
  const name = nameOf(actorId)
  return name === actorId ? null : name
}

export interface WhereaboutsNeeds {
  catalogue: Pick<WorkspaceList, 'resolveProjectFullPath'>
}

/** Where a file is by now: people also remove and rename files where nobody notices, and archive whole workspaces. */
export async function whereaboutsOf(
  { catalogue }: WhereaboutsNeeds,
  { presence, workspaceId, path }: FileObject,
): Promise<{ presence: FileObject['presence']; isAtHand: boolean }> {
  const folder = presence === 'present' ? await catalogue.resolveProjectFullPath(workspaceId) : null
  // With its workspace it comes back as it was.
  if (!folder) return { presence, isAtHand: false }
  const found = await resolveWorkspaceFile(folder, path)
  if (!found.ok && found.reason === 'not_found') return { presence: 'missing', isAtHand: false }
  return { presence, isAtHand: found.ok }
}
