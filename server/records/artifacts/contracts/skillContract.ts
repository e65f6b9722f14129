/*
 * Turns the loosely written artifact declaration in a skill's frontmatter into a contract with
 * fixed fields, or into null. Data goes one way: the declaration is located, its five lists of
 * entries are merged into one, each entry is normalized, and entries with the same type and
 * purpose are folded together. An entry without a usable type is dropped without an error.
 */
import { isJsonObject, type JsonRecord, listOf, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import {
  normalizeArtifactType,
  normalizePreferredPrimitive,
  normalizePurpose,
  normalizeRenderer,
} from '../gateway/vocabulary.ts'

/** A script of the skill that proves, once it has run, that the work has come so far. */
export interface StageEvidence {
  /** Relative to the skill's folder. */
  script: string
  /** The words that follow it. */
  args: string[]
}

/** One artifact that a skill's work may or must produce. */
export interface ContractType {
  id: string
  artifactType: string
  purpose: string
  preferredPrimitive: string
  renderer: JsonRecord | null
  required: boolean
  stage: string | null
  stageEvidence: StageEvidence[] | null
  source: JsonRecord | null
}

/** Which artifacts a skill's work produces, by its own declaration. */
export interface SkillArtifactContract {
  version: string
  /**
   * A disabled declaration gives null instead of a contract, so there is no `false` to test for.
   */
  enabled: true
  skillName: string | null
  source: string
  /** Whatever isn't as declared is refused. */
  strict: boolean
  types: ContractType[]
  /**
   * Runs parallel to `types`, so a type declared for two purposes stands here twice, while
   * `purposes` holds each one once.
   */
  artifactTypes: string[]
  purposes: string[]
}

/** Null where nothing usable is declared; one bad entry never costs the others. */
export function normalizeSkillArtifactContract(
  frontmatter: unknown,
  context: { skillName?: string; source?: string } = {},
): SkillArtifactContract | null {
  const { metadata, artifacts } = recordOf(frontmatter)
  // A declaration under `metadata` hides the top-level one completely; the two are not merged.
  const declared = recordOf(metadata).artifacts ?? artifacts
  if (!isJsonObject(declared) || declared.enabled === false) return null
  const types = normalizeArtifactTypes(declared)
  // An explicit `enabled: true` keeps a contract that has no types. Without it, an empty list
  // counts as no declaration.
  if (declared.enabled !== true && types.length === 0) return null
  return {
    version: textOf(declared.version) || textOf(declared.contractVersion) || 'artifact-contract.v1',
    enabled: true,
    skillName: context.skillName ?? null,
    source: context.source ?? 'skill',
    strict: declared.strict === true,
    types,
    artifactTypes: types.map(({ artifactType }) => artifactType),
    purposes: [...new Set(types.map(({ purpose }) => purpose))],
  }
}

function normalizeArtifactTypes(declared: JsonRecord): ContractType[] {
  const { types, review, progress, diagnostic, final } = declared
  // The order decides between duplicates: a later entry replaces an earlier one of the same type
  // and purpose. An entry in `review` therefore overrides the same one in `types`, yet keeps its
  // place in the result, since a Map keeps the position of the first insertion.
  const entries = [
    ...listOf(types),
    ...listOf(review).map(withPurpose('review')),
    ...listOf(progress).map(withPurpose('progress')),
    ...listOf(diagnostic).map(withPurpose('diagnostic')),
    ...listOf(isJsonObject(final) ? [final] : final).map(withPurpose('deliverable')),
  ]
  const found = new Map<string, ContractType>()
  for (const entry of entries) {
    const type = normalizeArtifactTypeContract(entry)
    if (type) found.set(JSON.stringify([type.artifactType, type.purpose]), type)
  }
  return [...found.values()]
}

/**
 * The list only supplies a default: an entry under `review` that names its own purpose keeps it.
 * The spread makes a copy, so the frontmatter stays unchanged.
 */
const withPurpose = (purpose: string) => (entry: unknown) =>
  isJsonObject(entry) ? { ...entry, purpose: entry.purpose ?? purpose } : entry

function normalizeArtifactTypeContract(entry: unknown): ContractType | null {
  const declared = recordOf(entry)
  const artifactType = normalizeArtifactType(declared.artifactType) ?? normalizeArtifactType(declared.type)
  if (!artifactType) return null
  const preferredPrimitive = normalizePreferredPrimitive(declared.preferredPrimitive ?? declared.primitive)
  const { renderer, source } = declared
  return {
    id: textOf(declared.id) || artifactType,
    artifactType,
    purpose: normalizePurpose(declared.purpose),
    preferredPrimitive,
    renderer: isJsonObject(renderer) ? normalizeRenderer(renderer, preferredPrimitive) : null,
    required: declared.required === true,
    stage: textOf(declared.stage) || textOf(declared.when) || null,
    stageEvidence: normalizeStageEvidence(declared.stageEvidence),
    source: isJsonObject(source) ? { ...source } : null,
  }
}

function normalizeStageEvidence(value: unknown): StageEvidence[] | null {
  // Accepts one rule or a list of them, each a bare path or an object. The string './check.sh'
  // becomes { script: 'check.sh', args: [] }. Rules without a script fall out, and null is
  // returned when none is left.
  const rules = (Array.isArray(value) ? value : [value]).flatMap((entry: unknown): StageEvidence[] => {
    const { script: path, args } = typeof entry === 'string' ? { script: entry, args: [] } : recordOf(entry)
    const script = textOf(path).replace(/^\.\//, '')
    return script === '' ? [] : [{ script, args: listOf(args).map(textOf).filter(Boolean) }]
  })
  return rules.length > 0 ? rules : null
}
