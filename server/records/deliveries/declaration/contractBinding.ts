/*
 * Turns contract data, given directly or taken from a finished check, into one normal form of
 * `ContractBinding`. `contractBindingFromValidation` decides whether a check earns a binding and
 * hands it to `normalizeContractBinding`, so both ways end in the same limits and the same sorted
 * lists. Null means that there is no binding, while malformed input throws.
 */
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { invalid, normalizeText } from './texts.ts'

/** Under which promises of the skills an output was accepted. Only the host says so, never an agent or a script. */
export interface ContractBinding {
  artifactType: string
  skillNames: string[]
  contractVersions: string[]
  decision: 'allow' | 'warn'
}

/** What came of checking an output against the contracts of the skills. */
export interface ContractValidation {
  decision: 'allow' | 'warn' | 'reject'
  issues?: readonly { code: string }[]
  allowedArtifactTypes?: readonly string[]
  skillNames?: readonly string[]
  contractVersions?: readonly string[]
}

const FIELDS = ['artifactType', 'skillNames', 'contractVersions', 'decision']
const MAX_NAMES = 16
const MAX_NAME_LENGTH = 200
const MAX_ISSUES = 8

export function normalizeContractBinding(binding: unknown): ContractBinding | null {
  if (binding === undefined || binding === null) return null
  if (!isJsonObject(binding)) throw invalid('contractBinding 必须是对象', 'contractBinding')
  // Unknown fields are refused by name and not dropped, so a misspelt one doesn't get lost
  // unnoticed.
  const unknown = Object.keys(binding).filter((field) => !FIELDS.includes(field))
  if (unknown.length > 0) {
    throw invalid(`contractBinding 含未知字段：${unknown.join(', ')}`, 'contractBinding', { unknown })
  }
  const field = 'contractBinding.artifactType'
  const artifactType = normalizeText(binding.artifactType, { max: MAX_NAME_LENGTH, field })
  if (artifactType === '') throw invalid('contractBinding 缺少 artifactType', field)
  const { decision } = binding
  if (decision !== 'allow' && decision !== 'warn') {
    throw invalid('contractBinding.decision 只能是 allow 或 warn', 'contractBinding.decision')
  }
  return {
    artifactType,
    skillNames: normalizeNameList(binding.skillNames, 'skillNames'),
    contractVersions: normalizeNameList(binding.contractVersions, 'contractVersions'),
    decision,
  }
}

/** The binding that a check has earned; null when no contract speaks of this type. */
export function contractBindingFromValidation(
  validation: ContractValidation | null | undefined,
  givenType: string | null | undefined,
): ContractBinding | null {
  const artifactType = givenType?.trim()
  if (!artifactType || !validation) return null
  const { decision, issues = [], allowedArtifactTypes = [], skillNames, contractVersions } = validation
  // Stands before the test of the allowed types, so a rejected output fails even when its type
  // isn't among them. The details carry at most eight issue codes: of ten, the last two are left
  // out.
  if (decision === 'reject') {
    throw new DeliveryError(DELIVERY_ERROR_CODES.CONTRACT_FAILED, '成果没有通过适用的业务契约校验', {
      artifactType,
      issues: issues.slice(0, MAX_ISSUES).map(({ code }) => code),
    })
  }
  if (!allowedArtifactTypes.includes(artifactType)) return null
  return normalizeContractBinding({ artifactType, skillNames, contractVersions, decision })
}

function normalizeNameList(value: unknown, name: string): string[] {
  if (value === undefined || value === null) return []
  const field = `contractBinding.${name}`
  // The limit applies before blanks and repeats are removed: a list of 17 times `a` is refused,
  // though one name would remain.
  if (!Array.isArray(value) || value.length > MAX_NAMES) throw invalid(`${field} 不合法`, field)
  const names = value.map((item) => normalizeText(item, { max: MAX_NAME_LENGTH, field }))
  // `[' b', 'a', 'b', '']` becomes `['a', 'b']`, so order and repeats make no difference to the
  // declaration that holds the binding.
  return [...new Set(names.filter((item) => item !== ''))].sort()
}
