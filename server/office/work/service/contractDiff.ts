/*
 * Compares two versions of an agreement and decides what the change amounts to. Coverage and
 * inputs are compared item by item, the other fields as canonical JSON, and the findings feed one
 * diff that goes with every verdict. The verdict then falls by a fixed order of rules, in which
 * the first that fits wins.
 */
import type { WorkContract, WorkInputRef } from '../../../../contracts/work/workContract.ts'
import type { RevisionKind } from '../../../../contracts/work/workVocabulary.ts'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import type { ContractDiff } from '../store/index.ts'
import { inputKeyOf } from '../store/rows.ts'

/** What a changed agreement is: nothing, another work, something forbidden, or a revision of a kind. */
export interface ContractChange {
  verdict: 'unchanged' | 'new_work' | 'rejected' | Exclude<RevisionKind, 'initial'>
  reason: 'period' | 'constraints_removed' | null
  diff: ContractDiff
  /** It takes something away, which the user has to have asked for. */
  needsNarrowIntent: boolean
  addedInputRefs: WorkInputRef[]
}

const FIELDS = ['goal', 'period', 'coverage', 'inputRefs', 'outputs', 'requirements', 'constraints'] as const

const without = (items: readonly string[], others: readonly string[]) =>
  items.filter((item) => !others.includes(item))

export function classifyContractDiff(base: WorkContract, next: WorkContract): ContractChange {
  // Undefined means no limit, which differs from an empty list.
  const [before, after] = [base.coverage?.expectedUnits, next.coverage?.expectedUnits]
  // Without a list a work covers everything.
  const isFromEverything = !before && after !== undefined
  const removed = before && after ? without(before, after) : []
  // Giving up the list widens the work but names no unit, so a fixed phrase stands in the diff and
  // makes added non-empty.
  const added = before ? (after ? without(after, before) : ['（不再限定范围）']) : []

  const [had, has] = [base.inputRefs.map(inputKeyOf), next.inputRefs.map(inputKeyOf)]
  const inputs = { added: without(has, had), removed: without(had, has) }
  const hasInputs = inputs.added.length + inputs.removed.length > 0
  const isChanged = (field: (typeof FIELDS)[number]) =>
    field === 'inputRefs'
      ? hasInputs
      : canonicalJson(comparable(base, field)) !== canonicalJson(comparable(next, field))
  const changed = FIELDS.filter(isChanged)
  const diff: ContractDiff = {
    changed,
    ...((removed.length > 0 || added.length > 0) && { coverage: { removed, added } }),
    ...(hasInputs && { inputs }),
    addedRequirements: without(next.requirements, base.requirements),
    addedConstraints: without(next.constraints, base.constraints),
  }
  // A list in place of everything yields no removed units, as there was no list to take them from;
  // isFromEverything makes it count as shrinking.
  const shrinks = removed.length > 0 || isFromEverything
  const grows = added.length > 0 || inputs.added.length > 0
  const addedInputRefs = next.inputRefs.filter((ref) => inputs.added.includes(inputKeyOf(ref)))
  const is = (verdict: ContractChange['verdict'], reason: ContractChange['reason'] = null) => ({
    verdict,
    reason,
    diff,
    addedInputRefs,
    needsNarrowIntent: shrinks,
  })

  if (changed.length === 0) return is('unchanged')
  if (changed.includes('period')) return is('new_work', 'period')
  // Stands before the wider and narrower verdicts, so a constraint can't be dropped along with
  // another change.
  if (without(base.constraints, next.constraints).length > 0) return is('rejected', 'constraints_removed')
  if (grows) return is('expand')
  // Going from three units to one is 'narrow'; with a requirement dropped as well, two fields have
  // changed and it is 'amend'. needsNarrowIntent stays true in both.
  return is(shrinks && changed.length === 1 ? 'narrow' : 'amend')
}

function comparable(contract: WorkContract, field: (typeof FIELDS)[number]): unknown {
  const { period } = contract
  // A missing field becomes null, so that absent on both sides counts as equal.
  if (field !== 'period' || !period) return contract[field] ?? null
  // One moment can be written for any time zone.
  return { ...period, from: Date.parse(period.from), toExclusive: Date.parse(period.toExclusive) }
}

/** Enough of an agreement to talk about it. */
export const contractSummary = (contract: WorkContract | null) =>
  contract && {
    goal: contract.goal,
    coverage: contract.coverage?.expectedUnits.slice(0, 20) ?? null,
    outputs: contract.outputs.map(({ purpose }) => purpose),
    requirements: contract.requirements.slice(0, 10),
    constraints: contract.constraints.slice(0, 10),
  }
