import { normalizeDatasetId } from '../../../ledger/cites.ts'
import {
  byName,
  type DatasetDeclaration,
  type Frontmatter,
  readSkillDatasetDeclarations,
  readSkillDatasetUsage,
} from './skillDeclarations.ts'

/** A skill with what it says about datasets, or with the front matter in which that stands. */
export interface DatasetSkill {
  name?: string | null
  datasetDeclarations?: readonly DatasetDeclaration[] | null
  datasetUsage?: readonly string[] | null
  frontmatter?: Frontmatter | null
}

export interface CollectedDeclaration extends DatasetDeclaration {
  declaredBy: string | null
}

/** Two skills claimed one dataset. */
export interface DeclarationConflict {
  id: string
  declaredBy: string | null
  rejected: string | null
  reason: 'duplicate_dataset_declaration'
}

export interface CollectedDatasets {
  declarations: CollectedDeclaration[]
  /** The names of the skills that use a dataset, by its id. */
  usage: Record<string, string[]>
  conflicts: DeclarationConflict[]
}

/**
 * Settles which skill a dataset belongs to: the one that has it already, if that is known here, or the first by name
 * that declares it. In whatever order the skills were found, the same ones therefore give the same catalogue.
 */
export function collectDatasetDeclarations(
  skills: readonly DatasetSkill[],
  declarerOf: (id: string) => string | null | undefined = () => undefined,
): CollectedDatasets {
  const inOrder = skills
    .map((skill) => ({ ...skill, name: skill.name?.trim() || null }))
    .sort((a, b) => byName(a.name ?? '', b.name ?? ''))

  const claims = new Map<string, CollectedDeclaration[]>()
  const consumers = new Map<string, Set<string>>()
  for (const { name, frontmatter, datasetDeclarations, datasetUsage } of inOrder) {
    for (const declaration of datasetDeclarations ?? readSkillDatasetDeclarations(frontmatter ?? {})) {
      const id = normalizeDatasetId(declaration.id)
      if (id) claims.set(id, [...(claims.get(id) ?? []), { ...declaration, id, declaredBy: name }])
    }
    for (const used of name ? (datasetUsage ?? readSkillDatasetUsage(frontmatter ?? {})) : []) {
      const id = normalizeDatasetId(used)
      if (id) consumers.set(id, (consumers.get(id) ?? new Set()).add(name!))
    }
  }

  const declarations: CollectedDeclaration[] = []
  const conflicts: DeclarationConflict[] = []
  for (const [id, claimants] of claims) {
    const declarer = declarerOf(id)
    const winner = claimants.find((claim) => claim.declaredBy === declarer) ?? claimants[0]!
    declarations.push(winner)
    const { declaredBy } = winner
    for (const { declaredBy: rejected } of claimants) {
      if (rejected === declaredBy) continue
      conflicts.push({ id, declaredBy, rejected, reason: 'duplicate_dataset_declaration' })
    }
  }
  return {
    declarations,
    usage: Object.fromEntries([...consumers].map(([id, names]) => [id, [...names].sort(byName)])),
    conflicts,
  }
}
