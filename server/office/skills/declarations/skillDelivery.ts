/*
 * Turns the delivery part of a skill's front matter into contracts, and fills in the title of
 * something delivered under one. Each declared shape goes through `readDeliveryShape`, which
 * answers with a contract or a list of complaints. Complaints from all shapes are gathered before
 * the result is decided, so an author sees them together.
 */
import { recordOf } from '../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { Mapping } from '../frontmatter/yaml.ts'
import { type DeliveryContract, type DeliveryRules, readDeliveryShape } from './deliveryShape.ts'

const MAX_CONTRACTS = 8
const LABEL = 'metadata.delivery'

export interface SkillDelivery {
  contracts: DeliveryContract[]
  errors: string[]
}

/** Reads what a skill says about its deliveries. One error discards everything. */
export function validateSkillDelivery(rules: DeliveryRules, frontmatter: Mapping): SkillDelivery {
  const declared = recordOf(frontmatter.metadata).delivery ?? null
  if (declared === null) return { contracts: [], errors: [] }
  const isList = Array.isArray(declared)
  const shapes: unknown[] = isList ? declared : [declared]
  if (shapes.length === 0) return { contracts: [], errors: [`${LABEL}: 列表不能为空`] }
  if (shapes.length > MAX_CONTRACTS) {
    return { contracts: [], errors: [`${LABEL}: 最多声明 ${MAX_CONTRACTS} 种成果形状`] }
  }

  const contracts = new Map<string, DeliveryContract>()
  const errors: string[] = []
  for (const [index, shape] of shapes.entries()) {
    const read = readDeliveryShape(rules, shape)
    if (Array.isArray(read)) {
      const place = isList ? `${LABEL}[${index}]` : LABEL
      errors.push(...read.map((complaint) => `${place}: ${complaint}`))
      continue
    }
    // Kind and path make the key: a folder and a file may share a path, but shapes differing only
    // in title or entry are duplicates.
    const key = `${read.kind}:${read.path}`
    if (contracts.has(key)) errors.push(`${LABEL}: 重复的成果形状 ${read.path}`)
    contracts.set(key, read)
  }
  return { contracts: errors.length > 0 ? [] : [...contracts.values()], errors }
}

/** Empty for a contract without a title. */
export function renderContractTitle(
  { DELIVERY_TITLE_MAX }: DeliveryRules,
  { title = '' }: DeliveryContract,
  scopePath: string,
): string {
  const name = scopePath.split('/').at(-1)!
  // As a function, the replacement puts in a name such as `$&` literally. The cut comes afterwards
  // because the name can lengthen the title.
  const filledIn = title.replaceAll('{name}', () => name)
  return firstCharacters(filledIn, DELIVERY_TITLE_MAX)
}
