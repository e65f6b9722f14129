/*
 * Compares what a run's skills have promised with what the run has brought or tried, and stores a
 * failed request for each required promise left over. Promises are first reduced to one per key,
 * then held against the run's delivery refs and receipts. The caller has to pass receipts that
 * already include the run's own submissions, or tried promises would be reported as missing.
 */
import type { DeliveryContract, Skills } from '../../../office/skills/index.ts'
import { scopeOfDeclaration } from '../declaration/scopes.ts'
import { DELIVERY_ERROR_CODES } from '../deliveryError.ts'
import type { DeliveryEvents } from '../events.ts'
import type { RunReads } from '../reads/runReads.ts'
import type { DeliveryReceipt } from '../requests/receipts.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'

/** What a skill that worked in the run has promised; one skill may promise several things. */
export interface SkillContract {
  skillName: string
  contract: DeliveryContract
}

export interface RunOfSkills {
  projectName: string
  sessionId: string | null
  runId: string
  actor: unknown
  skillContracts: readonly SkillContract[]
}

export interface ContractReceipt extends DeliveryReceipt {
  /**
   * Matched together with the pattern below, since two skills may promise the same one.
   */
  skillName?: string
  /** The pattern of the promise. */
  contractPath?: string
}

export interface UnmetObligation {
  requestId: string
  skillName: string
  path: string
  code: string
  message: string
}

export interface ObligationsNeeds {
  skills: Pick<Skills, 'scopeMatchesContract'>
}

/** Each promise once. */
export function normalizeSkillContracts(
  contracts: readonly SkillContract[],
): (SkillContract & { key: string })[] {
  const known = new Map<string, SkillContract & { key: string }>()
  for (const { skillName, contract } of contracts) {
    // Title, entry and `required` aren't part of the key, so of two promises with the same skill,
    // kind and path the first decides all three.
    const key = `${skillName}|${contract.kind}:${contract.path}`
    if (!known.has(key)) known.set(key, { skillName, contract, key })
  }
  return [...known.values()]
}

/**
 * Writes down each promise of which the run has brought nothing and tried nothing. An attempt that failed has a reason
 * of its own, and isn't reported a second time.
 */
export function recordUnmetDeliveryObligations(
  needs: ObligationsNeeds,
  { stores, reads, events }: { stores: DeliveryStores; reads: RunReads; events: DeliveryEvents },
  { projectName, sessionId, runId, actor, skillContracts }: RunOfSkills,
  receipts: readonly ContractReceipt[],
): UnmetObligation[] {
  const required = normalizeSkillContracts(skillContracts).filter(({ contract }) => contract.required)
  if (!projectName || !runId || required.length === 0) return []
  // A failed receipt with a source counts here too, as an attempt. An open one is only a handle
  // that was not completed, and a withdrawal brings nothing.
  const brought = [
    ...reads
      .listRunDeliveryRefs(projectName, runId)
      .filter(({ kind }) => kind !== 'withdraw')
      .map(({ sourceKind, path }) => ({ kind: sourceKind, path })),
    ...receipts.flatMap(({ status, source }) =>
      status !== 'open' && source ? scopeOfDeclaration({ source }) : [],
    ),
  ]

  return required.flatMap(({ skillName, contract, key }) => {
    const wasTried = receipts.some(
      (receipt) => receipt.skillName === skillName && receipt.contractPath === contract.path,
    )
    if (wasTried || brought.some((scope) => needs.skills.scopeMatchesContract(contract, scope))) return []
    const store = stores.of(projectName)
    const idempotencyKey = `obligation:${runId}:${key}`
    const message = `技能 ${skillName} 声明的成果（${contract.path}）本次没有产出`
    // Has to be asked before the insert, which takes the key. A run that is finished twice is thus
    // counted once.
    const isNew = !store.getRequestByIdempotencyKey(idempotencyKey)
    const { requestId } = store.insertRequest({
      idempotencyKey,
      sessionId,
      runId,
      actor,
      origin: 'obligation',
      phase: 'failed',
      sourceKind: contract.kind,
      sourceKey: contract.path,
      errorCode: DELIVERY_ERROR_CODES.MISSING,
      errorDetail: { message, skillName, pattern: contract.path },
    })
    if (isNew) events.countDeliveryEvent('missing', { skill: skillName })
    return [{ requestId, skillName, path: contract.path, code: DELIVERY_ERROR_CODES.MISSING, message }]
  })
}
