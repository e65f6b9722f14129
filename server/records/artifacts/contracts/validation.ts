/*
 * Compares an artifact with the contracts of its run and answers allow, warn or reject. The
 * context is first reduced to one set of declared types and the sources of strictness; then issues
 * are collected, and strictness alone decides whether they warn or reject. The exported function
 * throws on a reject with a message built from the issues, and returns the validation in the other
 * cases, so a caller must read `decision` to notice a warning.
 */
import {
  isJsonObject,
  type JsonRecord,
  listOf,
  recordOf,
  stringOf,
  textOf,
} from '../../../base/data/jsonValues.ts'
import { normalizePreferredPrimitive, normalizePurpose } from '../gateway/vocabulary.ts'
import { refusal } from '../gateway/workspacePaths.ts'
import type { ContractType, SkillArtifactContract } from './skillContract.ts'

interface Issue {
  code: string
  detail: JsonRecord
}

/** What came of comparing an artifact with what the run's skills have promised. */
export interface ArtifactContractValidation {
  decision: 'allow' | 'warn' | 'reject'
  mode: 'off' | 'warn' | 'strict'
  issues: Issue[]
  contractVersions: string[]
  skillNames: string[]
  artifactType: string | null
  purpose: string | null
  allowedArtifactTypes: string[]
  /** Who wants it strict: the run itself, or these skills. */
  strictSource: 'context' | string[]
}

/**
 * The active contracts of a run, or one record that stands for them. `usedSkills` names the skills that have worked in
 * it: a promise binds nobody who does something else. Without it, all of them have.
 */
export type ContractContext = JsonRecord | null | undefined

/**
 * The common form of both kinds of context. An empty list in `strictSource` means that nobody asks
 * for strictness.
 */
interface Contracts {
  types: ContractType[]
  contractVersions: string[]
  skillNames: string[]
  strictSource: 'context' | string[]
}

/** Fails for an artifact that breaks what was promised strictly. */
export function requireContract(
  ...call: Parameters<typeof validateArtifactAgainstContract>
): ArtifactContractValidation {
  const contractValidation = validateArtifactAgainstContract(...call)
  if (contractValidation.decision !== 'reject') return contractValidation
  const message = formatArtifactContractValidationMessage(contractValidation)
  // The whole validation travels on the error, so a handler can read the issues without parsing
  // the message.
  throw Object.assign(refusal(message), { contractValidation })
}

function validateArtifactAgainstContract(
  artifact: JsonRecord,
  { preferredPrimitive }: { preferredPrimitive?: string | undefined },
  context: ContractContext,
): ArtifactContractValidation {
  const artifactType = textOf(artifact.artifactType) || null
  const purpose = normalizePurpose(artifact.purpose) || null
  const contracts = readContracts(context)
  const about = { artifactType, purpose }
  // With no promises there is nothing to compare, so even an artifact without a type is allowed.
  if (!contracts) {
    const nothing = {
      issues: [],
      contractVersions: [],
      skillNames: [],
      allowedArtifactTypes: [],
      strictSource: [],
    }
    return { decision: 'allow', mode: 'off', ...nothing, ...about }
  }
  const { types, strictSource, ...named } = contracts
  const allowedArtifactTypes = [...new Set(types.map((type) => type.artifactType))]
  // The requested primitive counts before the artifact's own `type`, which is consulted only when
  // the request normalizes to 'auto'.
  const wanted = normalizePreferredPrimitive(preferredPrimitive)
  const actualPrimitive = wanted === 'auto' ? stringOf(artifact.type) : wanted
  const issues = findIssues(
    { ...about, actualPrimitive, renderer: recordOf(artifact.renderer) },
    types,
    allowedArtifactTypes,
  )
  // Works for both forms: the word 'context' has a length above zero, and so has a list with at
  // least one skill, while an empty list means not strict.
  const isStrict = strictSource.length > 0
  return {
    decision: issues.length === 0 ? 'allow' : isStrict ? 'reject' : 'warn',
    mode: isStrict ? 'strict' : 'warn',
    issues,
    ...named,
    ...about,
    allowedArtifactTypes,
    strictSource,
  }
}

function findIssues(
  artifact: {
    artifactType: string | null
    purpose: string | null
    actualPrimitive: string
    renderer: JsonRecord
  },
  types: readonly ContractType[],
  allowedArtifactTypes: string[],
): Issue[] {
  const { artifactType, purpose, actualPrimitive, renderer } = artifact
  // Without a type there are no entries to compare with, so this issue stands alone. The same goes
  // for an undeclared type below; the later checks can add up to three issues together.
  if (!artifactType) return [{ code: 'artifact_type_missing', detail: {} }]
  const declared = types.filter((type) => type.artifactType === artifactType)
  if (declared.length === 0) {
    return [{ code: 'artifact_type_not_declared', detail: { artifactType, allowedArtifactTypes } }]
  }
  const issues: Issue[] = []
  const allowedPurposes = declared.map((type) => type.purpose).filter(Boolean)
  // A purpose missing on either side matches, so only two named and different purposes conflict.
  const isForIt = (type: ContractType) => !purpose || !type.purpose || type.purpose === purpose
  if (!declared.some(isForIt)) {
    issues.push({ code: 'purpose_mismatch', detail: { artifactType, purpose, allowedPurposes } })
  }
  // The remaining checks use the entries for this purpose. If none fits, they use all entries of
  // the type, so that a wrong primitive is reported in the same answer as the wrong purpose.
  const entries = declared.some(isForIt) ? declared.filter(isForIt) : declared
  const allowedPrimitives = entries.map((type) => type.preferredPrimitive)
  // An entry with 'auto' accepts whatever was made. Otherwise both sides are mapped first, so a
  // declared 'workbook' accepts a 'spreadsheet'.
  const isAllowed = (primitive: string) =>
    primitive === 'auto' || primitiveOf(primitive) === primitiveOf(actualPrimitive)
  if (!allowedPrimitives.some(isAllowed)) {
    const detail = { artifactType, actualPrimitive, allowedPrimitives }
    issues.push({ code: 'preferred_primitive_mismatch', detail })
  }
  const engines = entries.map((type) => textOf(type.renderer?.engine))
  const rendererEngine = textOf(renderer.engine)
  // An engine is wrong only if the artifact names one and each entry names a different one. With
  // engines ['', 'a'] and an artifact that uses 'b' there is no issue, because the first entry
  // leaves the choice open.
  if (rendererEngine && engines.every((engine) => engine !== '' && engine !== rendererEngine)) {
    const detail = { rendererEngine, allowedRendererEngines: engines }
    issues.push({ code: 'renderer_engine_mismatch', detail })
  }
  return issues
}

/** Contracts call a spreadsheet file a workbook. */
const primitiveOf = (primitive: string) => (primitive === 'spreadsheet' ? 'workbook' : primitive)

/** Null when nothing was promised. */
function readContracts(context: ContractContext): Contracts | null {
  if (!isJsonObject(context) || context.enabled === false) return null
  if (Array.isArray(context.contracts)) {
    // Contracts without types are dropped before anything else, so a strict but empty one can't
    // make the run strict.
    const contracts = (context.contracts as SkillArtifactContract[]).filter(
      (contract) => contract?.enabled && Array.isArray(contract.types) && contract.types.length > 0,
    )
    if (contracts.length === 0) return null
    // A contract without a skill name binds in each case, since it can't be matched against the
    // list of used skills.
    const isUsed = (name: string | null) =>
      name === null || !Array.isArray(context.usedSkills) || context.usedSkills.includes(name)
    // Use limits strictness only; the types of all contracts stay declared. If skill A is strict
    // but unused and skill B is loose and used, the types of both are allowed and an issue gives a
    // warning.
    const strict = contracts.filter((contract) => contract.strict && isUsed(contract.skillName))
    return {
      types: contracts.flatMap(({ types }) => types),
      contractVersions: [...new Set(contracts.map(({ version }) => version))],
      skillNames: [...new Set(contracts.flatMap(({ skillName }) => skillName ?? []))],
      strictSource: strict.map(({ skillName }) => skillName ?? 'unknown'),
    }
  }
  // Here the context is itself the merged record, so strictness comes from its `mode` and is
  // credited to the run instead of a skill.
  const types = listOf(context.types) as ContractType[]
  if (types.length === 0) return null
  return {
    types,
    contractVersions: textsOf(context.contractVersions),
    skillNames: textsOf(context.skillNames),
    strictSource: context.mode === 'strict' ? 'context' : [],
  }
}

const textsOf = (value: unknown) => listOf(value).map(textOf).filter(Boolean)

/** Lists what is declared and why the call was strict, so that the agent can correct it in one step. */
function formatArtifactContractValidationMessage(validation: ArtifactContractValidation): string {
  const { decision, issues, allowedArtifactTypes, strictSource } = validation
  const parts = issues.map((issue) => describeIssue(issue, allowedArtifactTypes))
  const strict =
    strictSource === 'context'
      ? ' Strict validation is enforced for this run.'
      : ` Strict validation is enforced by skill contract: ${joined(strictSource)}.`
  const reasons = parts.join('; ') || 'unknown'
  return `Artifact contract validation failed: ${reasons}.${decision === 'reject' ? strict : ''}`
}

function describeIssue({ code, detail }: Issue, allowedArtifactTypes: string[]): string {
  const type = `artifactType="${stringOf(detail.artifactType)}"`
  // Takes the list recorded with the issue, or the validation's own list when the issue has none.
  const declared = joined(detail.allowedArtifactTypes ?? allowedArtifactTypes)
  switch (code) {
    case 'artifact_type_missing':
      // This issue carries an empty detail, so the declared types come from the parameter.
      return `${code} (artifactType is required; declared types: ${joined(allowedArtifactTypes)})`
    case 'artifact_type_not_declared':
      return `${code} (${type}; declared types: ${declared})`
    case 'purpose_mismatch':
      return `${code} (${type} purpose="${stringOf(detail.purpose)}"; allowed purposes: ${joined(detail.allowedPurposes)})`
    case 'preferred_primitive_mismatch':
      return `${code} (${type} primitive="${stringOf(detail.actualPrimitive)}"; allowed primitives: ${joined(detail.allowedPrimitives)})`
    case 'renderer_engine_mismatch':
      return `${code} (renderer="${stringOf(detail.rendererEngine)}"; allowed renderer engines: ${joined(detail.allowedRendererEngines)})`
    default:
      return code || 'unknown'
  }
}

/**
 * An empty or absent list reads as 'none', so a message never ends in an empty enumeration.
 */
const joined = (list: unknown) => (Array.isArray(list) && list.length > 0 ? list.join(', ') : 'none')
