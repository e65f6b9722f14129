/*
 * Brings a delegation from the request to a stored work with a queued first run, and answers with
 * a receipt. A conversation first gets its possible workspaces from `listTargets`, and the
 * `routingId` of a later delegation has to belong to that same conversation. `delegateWork` checks
 * the caller, parses and fingerprints the input and passes it to `acceptDelegation`, which answers
 * a known request from its stored work, or else chooses the target, resolves the inputs, stores
 * the work and begins it. `checkDelegation` goes through the contract, target and input checks of
 * that path without storing a work.
 */
import { parseOrRefuse } from '../../../../contracts/work/validationIssues.ts'
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import { WorkError, type WorkErrorCode } from '../../../../contracts/work/workError.ts'
import { type DelegateWorkInput, parseDelegateWorkInput } from '../../../../contracts/work/workInputs.ts'
import type { OriginKind } from '../../../../contracts/work/workVocabulary.ts'
import { createKeyedTurns } from '../../../base/async/createTurns.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Routines } from '../../routines/index.ts'
import type { CapabilityCard } from '../directory/capabilityCard.ts'
import type { CapabilityDirectory } from '../directory/capabilityDirectory.ts'
import {
  ambiguousCandidates,
  describeAmbiguity,
  evaluateTargetEvidence,
  type TargetVerdict,
} from '../directory/targetChoice.ts'
import type { ResolveWorkInputs } from '../inputs/workInputs.ts'
import { DELEGATED_WORK_TIMEOUT_SEC, MAX_ACTIVE_WORKS_PER_USER } from '../limits.ts'
import type { Work, WorkScope, WorkStore } from '../store/index.ts'
import { noPlaceLeft, requestConflict } from '../store/phases.ts'
import type { NewRoutingDecision, RoutingRecord } from '../store/routing.ts'
import { findTechnicalText } from '../technicalText.ts'
import type { Callers, WorkOrigin } from './callers.ts'
import type { WorkContext } from './context.ts'
import { type Display, type ExecutorView, executorView, type WorkViews } from './workViews.ts'

export interface AcceptanceNeeds {
  routines: Pick<
    Routines,
    'buildRunId' | 'cancelTaskRun' | 'enqueueDelegatedRun' | 'resolveRoutineApprovalPreset'
  >
}

/** What the assistant tells the user of an accepted work. */
export interface AcceptanceReceipt extends Display {
  ok: true
  /**
   * True when the work was stored by an earlier request; the status in the receipt is the present
   * one all the same.
   */
  replayed: boolean
  workId: string
  title: string
  workspace: { workspaceId: string; name: string | null }
  executor: ExecutorView
  approvalNote: string | null
  reply: string
  guidance: string
}

export interface Delegation {
  scope: WorkScope
  /** The same request again answers the work that came of it. */
  origin: WorkOrigin
  args: Omit<DelegateWorkInput, 'relatedWorkId'> & { relatedWorkId?: string | undefined }
  /**
   * Tells a true repeat from another job under the same `requestRef`: with a different fingerprint
   * the request is refused as a conflict instead of being answered with the old work.
   */
  requestFingerprint: string
  originKind?: OriginKind
  /** Runs between the storing of the work and its first run. When it fails, so does the work. */
  beforeEnqueue?: (work: Work) => Promise<void>
}

/** A job is given to a workspace: once for each message, and truthfully. */
export interface Acceptance {
  listTargets(ctx: WorkContext, needs: { datasets?: unknown; keywords?: unknown }): Promise<object>
  delegateWork(ctx: WorkContext, raw: unknown): Promise<AcceptanceReceipt>
  /**
   * Makes no check of the caller and doesn't ask whether execution is ready. `delegateWork` does
   * both before it comes here, and any other caller has to see to them first.
   */
  acceptDelegation(delegation: Delegation): Promise<AcceptanceReceipt>
  /** For a draft that the user has to agree to: refuses what would be refused then, when nobody can mend it. */
  checkDelegation(draft: Pick<Delegation, 'args' | 'origin' | 'scope'>): Promise<void>
}

const TARGETS_GUIDANCE =
  '依据只能引用卡片上的 ref（dataset: / skill: / connector: / staff:）；summary 与 trackRecord（以前做完过几件）只帮你理解，不能当依据。' +
  '只有一个空间合适时直接交代并用业务语言说明为什么选它；拿不准时用业务语言问用户一次；没有合适空间时说清缺的是数据、技能还是权限。' +
  '对用户说技能时用卡片上的显示名或它能做什么，不说技能英文名；ref 里的名字只用于 evidenceRefs。'

const RECEIPT_GUIDANCE =
  '按 reply 告诉用户（可以润色语气，但交给谁、在哪个空间、现在的状态、执行档位四件事都要说到）。' +
  '不要说已经在处理；不要提工作编号、空间编号、技能英文名，也不要复述文件路径或目录名——资料用业务说法（例如“你放好的审核记录”）。'

/**
 * Keyed by approval preset. A preset without an entry gives a receipt without a note; `ask` needs
 * none, because `accept` refuses it before anything is stored.
 */
const TRUST_NOTES: Readonly<Record<string, string>> = {
  full_access:
    '按「完全访问」档执行，执行方式与云端例行相同：日常操作直接进行；高风险操作仍会停下，记为未完成并说明原因。',
  auto: '按「自动」档执行：日常操作直接进行；需要你审批的操作不会执行，会停下，记为未完成并说明原因。',
}

const NOT_READY = '执行委托工作的部分还没准备好，请稍后再交代一次'

const refusal = (code: WorkErrorCode, message: string, details?: Record<string, unknown>) =>
  new WorkError(code, message, details)

export function createAcceptance(
  log: Log,
  needs: AcceptanceNeeds,
  parts: {
    store: WorkStore
    callers: Callers
    views: WorkViews
    directory: CapabilityDirectory
    resolveInputs: ResolveWorkInputs
    /**
     * Asked at each `delegateWork` and not once at creation, so works are taken as soon as the
     * answer changes.
     */
    executionReady(): boolean
  },
): Acceptance {
  const { store, callers, directory } = parts
  const inTurn = createKeyedTurns()

  /** Kept to learn from; a choice never depends on it. */
  function recordDecision(decision: NewRoutingDecision): void {
    // Nothing may escape from here: after `acceptWork` the work is already stored, and an error at
    // that point would keep `begin` from being called.
    try {
      store.appendRoutingDecision(decision)
    } catch (error) {
      log.warn('[ContinuousWork] routing decision not recorded', messageOf(error))
    }
  }

  // Status, title and executor come from the work, while the card adds the name of the workspace.
  // On a replay the card can be null, and the text then speaks of 「目标空间」.
  function receiptOf(work: Work, card: CapabilityCard | null, replayed: boolean): AcceptanceReceipt {
    const display = parts.views.displayOf(work)
    const executor = executorView(work, card)
    // Taken from the stored work, not from the current setting, so a replay still names the preset
    // under which the work was accepted.
    const approvalNote = TRUST_NOTES[work.approvalPreset] ?? null
    const place = card ? `「${card.displayName}」` : '目标空间'
    const post = executor.kind === 'employee' && executor.role ? `（${executor.role}）` : ''
    // An employee A with the role B in workspace C reads as A（B），在「C」处理. Without a name, or when
    // the workspace itself does the work, it is just 「C」处理.
    const who =
      executor.kind === 'employee' && executor.name
        ? `${executor.name}${post}，在${place}处理`
        : `${place}处理`
    return {
      ok: true,
      replayed,
      workId: work.workId,
      title: work.title,
      ...display,
      workspace: { workspaceId: work.target.workspaceId, name: card?.displayName ?? null },
      executor,
      approvalNote,
      reply: `已交给${who}，现在${display.displayLabel}。${approvalNote ?? ''}完成或受阻后，结果会回到这个会话。`,
      guidance: RECEIPT_GUIDANCE,
    }
  }

  /** False when the work goes on all the same, which is no failure. */
  function failUnbegun(workId: string, message: string): boolean {
    try {
      const work = store.getWorkForHost(workId)!
      // Somebody else may have moved it on.
      if (work.phase !== 'queued') return false
      const body = { reason: 'not_started', message }
      // There is no run id yet when the failure came before `bindQueuedRun`, for instance in
      // `beforeEnqueue`.
      store.commitResult(workId, { to: 'failed', runId: work.run?.runId, body })
      return true
    } catch (error) {
      // Whoever looks after works that nobody looks after begins it, so that it has not failed.
      log.error('[ContinuousWork] accepted work left behind:', workId, error)
      // With false, `begin` returns normally and the caller gets a receipt instead of a refusal.
      return false
    }
  }

  /** From the stored work to its first run. Whatever fails here fails the work, so that none waits for ever. */
  async function begin(
    { workId, target }: Work,
    { beforeEnqueue }: Pick<Delegation, 'beforeEnqueue'>,
  ): Promise<void> {
    const { projectName, workspaceId } = target
    // Reads the work anew each time, since the one passed in may be out of date after an await.
    const present = () => store.getWorkForHost(workId)!
    // Made before the `try`, so that the `catch` can cancel the run by its id however far the
    // enqueueing came.
    const runId = needs.routines.buildRunId()
    try {
      await beforeEnqueue?.(present())
      // The user can stop a work as soon as it is there, and a server that has just started begins what it finds.
      const { phase, run } = present()
      // Between this reading and `bindQueuedRun` nothing is awaited, so no other request in this
      // process can stop or begin the work in between.
      if (phase !== 'queued' || run) return
      // Bound before it is enqueued, so the work already knows its run when the queue does.
      // `replay` takes a bound run as a sign that nothing is left to begin, and so doesn't enqueue
      // a second one.
      store.bindQueuedRun(workId, { workspaceId, runId })
      await needs.routines.enqueueDelegatedRun({ projectName, runId, timeoutSec: DELEGATED_WORK_TIMEOUT_SEC })
    } catch (error) {
      log.warn('[ContinuousWork] accepted work not started:', workId, messageOf(error))
      // The message of a `WorkError` is passed on to the user; any other error is replaced by a
      // general reason and appears only in the log.
      const why = error instanceof WorkError ? error.message : '没能排进目标空间的执行队列'
      const message = `这件工作没有开始：${why}`
      // Must come before the cancelling: if the work goes on after all, its run has to be left
      // alone.
      if (!failUnbegun(workId, message)) return
      // The row may have been written before it failed.
      await needs.routines
        .cancelTaskRun({ projectName, runId, reason: 'delegated-work-canceled' })
        .catch(() => {})
      // The failed work stays stored. The same request sent again finds it in `replay` and is
      // refused with the same message.
      throw refusal('WORK_TARGET_UNAVAILABLE', message, { workId })
    }
  }

  /** The message has been answered before; how far that had come when the server ended decides what is left. */
  async function replay(work: Work, delegation: Delegation): Promise<AcceptanceReceipt> {
    // Compared before anything else, so a conflicting request can't set the older work going.
    if (work.requestFingerprint !== delegation.requestFingerprint) throw requestConflict(work.workId)
    // Queued without a run means that the earlier attempt ended between storing and binding.
    // `beforeEnqueue` may have run by then and runs again here, so it has to bear being repeated.
    if (work.phase === 'queued' && !work.run) await begin(work, delegation)
    // An attempt without `startedAt` was only queued. A work that failed after it had started was
    // really accepted, so it gets a receipt; only one that never started is refused again.
    const hasBegun = store.listAttempts(work.workId).some(({ startedAt }) => startedAt !== null)
    if (work.phase === 'failed' && !hasBegun) {
      const result = store.listOutcomes(work.workId, { kind: 'result' }).at(-1)?.body
      const message = result?.message ?? '这件工作没有开始'
      throw refusal('WORK_TARGET_UNAVAILABLE', message, { workId: work.workId })
    }
    const { ownerUserId, target } = work
    // Only the display name depends on the card, so a failure here must not spoil the answer.
    const card = await directory.deriveCapabilityCard(ownerUserId, target.projectName).catch(() => null)
    // Read again because `begin` may have changed the phase and the run.
    return receiptOf(store.getWorkForHost(work.workId)!, card, true)
  }

  /** Which workspaces were offered to this very conversation. */
  function requireRouting({
    args,
    scope,
    origin,
  }: Pick<Delegation, 'args' | 'origin' | 'scope'>): RoutingRecord {
    // An unknown routing and one from another conversation get the same refusal; without the
    // second test, a `routingId` could be carried from one conversation to another.
    const routing = store.getRouting(scope, args.routingId)
    if (routing?.originConversationId === origin.conversationId) return routing
    throw refusal('WORK_TARGET_UNAVAILABLE', '这次可选的空间不是在这个会话里查的，请先重新查一次')
  }

  function chooseTarget(
    { routingId, evidenceRefs, userChoice, target }: Delegation['args'],
    routing: RoutingRecord,
    cards: readonly CapabilityCard[],
  ): { card: CapabilityCard; verdict: TargetVerdict } {
    // Sets the candidates stored with the routing against cards derived just now, because a
    // workspace can change or disappear between the offer and the choice.
    const verdict = evaluateTargetEvidence({
      currentCards: cards,
      candidateIds: routing.candidates.map(({ workspaceId }) => workspaceId),
      targetWorkspaceId: target.workspaceId,
      evidenceRefs,
      userChoice,
    })
    const { outcome, invalidRefs, satisfying, message } = verdict
    const chosen = { routingId, chosenWorkspaceId: target.workspaceId, evidenceRefs, satisfying }
    if (outcome === 'not_candidate' || outcome === 'unavailable') {
      throw refusal('WORK_TARGET_UNAVAILABLE', '这个空间不在可选的空间里，或者已经不在了，请重新查一次')
    }
    if (outcome === 'evidence_invalid') {
      const why = message ?? '这些依据不在目标空间的卡片上，请只引用卡片上的 ref'
      throw refusal('WORK_TARGET_EVIDENCE_INVALID', why, { invalidRefs })
    }
    if (outcome === 'ambiguous') {
      // Of the refusals in this method only this one is recorded. Asking the user is a step of the
      // choice, and the request can come back with `userChoice`.
      recordDecision({ ...chosen, result: 'ambiguous', clarified: true })
      const question = '请用业务语言问用户一次选哪个空间，选定后带上 userChoice 再交代。'
      const candidates = ambiguousCandidates(cards, verdict)
      throw refusal('WORK_TARGET_AMBIGUOUS', describeAmbiguity(verdict) + question, { candidates })
    }
    // Can't be missing: a target that is gone or was never offered has been refused by the first
    // outcome check.
    const card = cards.find(({ workspaceId }) => workspaceId === target.workspaceId)!
    const { executor } = target
    // With the staff e1 and e2 on the card, e3 is refused. An executor of another kind isn't
    // looked up at all.
    if (
      executor.kind === 'employee' &&
      !card.staff.some(({ employeeId }) => employeeId === executor.employeeId)
    ) {
      throw refusal(
        'WORK_EXECUTOR_MISMATCH',
        '指定的员工不在这个空间；请从卡片上的员工里选，或者交给空间本身',
      )
    }
    return { card, verdict }
  }

  /** Who does it, and with what. */
  async function prepare({ args, scope }: Pick<Delegation, 'args' | 'scope'>, routing: RoutingRecord) {
    const cards = await directory.deriveCapabilityCards({ userId: scope.ownerUserId })
    const { card, verdict } = chooseTarget(args, routing, cards)
    const { inputRefs } = args.contract
    // The inputs are resolved against the chosen card, so this has to follow `chooseTarget`.
    // `accept` uses the resulting `inputs` and `pinnedRefs`; `checkDelegation` only cares whether
    // this throws.
    return { card, verdict, ...(await parts.resolveInputs({ inputRefs, target: card })) }
  }

  /** A message that comes twice at once waits for what becomes of the first. */
  const acceptDelegation: Acceptance['acceptDelegation'] = (delegation) => {
    const { localEpoch, ownerUserId } = delegation.scope
    // Encoded as an array so that the parts can't run together: joined with a colon, "a" and "b:c"
    // would give the same key as "a:b" and "c".
    const key = JSON.stringify([localEpoch, ownerUserId, delegation.origin.requestRef])
    return inTurn(key, () => accept(delegation))
  }

  async function accept(delegation: Delegation): Promise<AcceptanceReceipt> {
    const { scope, origin, args, requestFingerprint, originKind = 'mivo' } = delegation
    // Looked up inside the turn, so a second copy finds what the first has stored. It also
    // precedes the limit and preset checks, so a repeat is still answered when a new work would be
    // refused.
    const known = store.findWorkByOrigin(scope, origin.requestRef)
    if (known) return replay(known, delegation)

    const routing = requireRouting(delegation)
    refuseUnclearContract(args.contract)
    const approvalPreset = needs.routines.resolveRoutineApprovalPreset()
    const { routingId, evidenceRefs, target, userChoice = false } = args
    // Decided before the evidence is judged, which is why this record has no `satisfying`.
    if (approvalPreset === 'ask') {
      const errorCode = 'WORK_TRUST_UNSUPPORTED'
      recordDecision({
        routingId,
        chosenWorkspaceId: target.workspaceId,
        evidenceRefs,
        result: 'refused',
        errorCode,
      })
      throw refusal(errorCode, '当前履职档位是“手动”：你不在场时没人审批，这件工作交不出去')
    }
    // Refuses early, before the cards and inputs are worked out. Other messages of the same user
    // aren't held back by this turn and can store works while `prepare` is awaited, so
    // `acceptWork` gets the same limit as `mostUnderWay`.
    if (store.countActiveWorks(scope) >= MAX_ACTIVE_WORKS_PER_USER) throw noPlaceLeft()
    const { card, verdict, inputs, pinnedRefs } = await prepare(delegation, routing)
    // The stored contract and its hash contain the pinned references. The fingerprint was made
    // earlier, so a repeated request is compared without regard to the pinning.
    const contract = { ...args.contract, inputRefs: pinnedRefs }
    const { projectName, workspaceId } = card
    const { work } = store.acceptWork({
      scope,
      origin,
      requestFingerprint,
      title: contract.goal,
      target: { workspaceId, projectName, executor: target.executor },
      approvalPreset,
      contract,
      contractHash: contentHash(contract),
      inputs,
      routingId,
      relatedWorkId: args.relatedWorkId ?? null,
      originKind,
      mostUnderWay: MAX_ACTIVE_WORKS_PER_USER,
    })
    // Recorded after storing, since only then is there a `workId` to put in.
    recordDecision({
      routingId,
      result: 'accepted',
      chosenWorkspaceId: workspaceId,
      evidenceRefs,
      satisfying: verdict.satisfying,
      clarified: userChoice,
      userChoice,
      workId: work.workId,
    })
    // Throws when the work has been failed, so a receipt is given only for a work that is queued
    // or has moved on.
    await begin(work, delegation)
    return receiptOf(store.getWorkForHost(work.workId)!, card, false)
  }

  return {
    async listTargets(ctx, wanted) {
      callers.requireInteractive(ctx)
      callers.requireHosting(ctx)
      const scope = callers.requireScope(ctx)
      const { takeover, userContext = null } = ctx
      // In a hand-off the origin is the conversation being taken over, not the one in `ctx`. Its
      // message m1 becomes `handoff:m1`, which keeps it apart from an ordinary request m1.
      const isHandoff = takeover?.kind === 'handoff'
      const origin = isHandoff
        ? { ...takeover.scope, requestRef: `handoff:${takeover.inboundMessageId}` }
        : callers.requireOrigin(ctx)
      const targets = await directory.listWorkTargets({
        scope,
        origin,
        needs: wanted,
        userId: scope.ownerUserId,
        userContext,
        // A part of the job is to leave the conversation for somewhere else.
        excludeProjectNames: isHandoff ? [takeover.scope.workspaceId] : [],
      })
      return { ok: true, ...targets, guidance: TARGETS_GUIDANCE }
    },

    async delegateWork(ctx, raw) {
      callers.requireInteractive(ctx)
      callers.requireHosting(ctx)
      if (!parts.executionReady()) throw refusal('WORK_TARGET_UNAVAILABLE', NOT_READY)
      const args = parseOrRefuse(parseDelegateWorkInput, raw, '工作约定不完整或格式不对')
      const scope = callers.requireScope(ctx)
      const origin = callers.requireOrigin(ctx)
      // Covers only the target and the contract. The same job sent again with a new `routingId`,
      // other evidence or an added `userChoice` therefore still counts as the same request.
      const requestFingerprint = contentHash({ target: args.target, contract: args.contract })
      return acceptDelegation({ scope, origin, args, requestFingerprint })
    },

    acceptDelegation,

    async checkDelegation({ args, ...draft }) {
      const routing = requireRouting({ args, ...draft })
      refuseUnclearContract(args.contract)
      // Judged as if the user had chosen, because agreeing to the draft is still to come. The
      // preset and the number of active works can change until then, so they are left to `accept`.
      await prepare({ args: { ...args, userChoice: true }, ...draft }, routing)
    },
  }
}

/** The user reads the goal and the requirements as they are. */
export function refuseUnclearContract({ goal, requirements, outputs }: WorkContract): void {
  // Each text carries its path in the contract, so the second requirement is reported as
  // `contract.requirements[1]`.
  const texts: [field: string, text: string][] = [
    ['contract.goal', goal],
    ...requirements.map((text, index): [string, string] => [`contract.requirements[${index}]`, text]),
  ]
  const issues = texts.flatMap(([field, text]) => {
    // Only the first finding in each text is named, which gives at most one issue per text.
    const [found] = findTechnicalText(text)
    return found ? [`${field}: 请改成业务说法，不要写“${found}”`] : []
  })
  // An empty list of outputs fails here too, because `some` is false for it.
  if (!outputs.some(({ required }) => required)) {
    issues.push('contract.outputs: 至少要有一项 required=true 的产出')
  }
  if (issues.length === 0) return
  // All issues are gathered before refusing, so they can be mended together, but only eight are
  // sent: with a bad goal and nine bad requirements, the last two are dropped.
  throw refusal('WORK_SCOPE_UNCLEAR', '工作约定不完整或格式不对', { issues: issues.slice(0, 8) })
}
