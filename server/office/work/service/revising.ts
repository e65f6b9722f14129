/*
 * Changes the agreement of a work when the user's own words ask for it. Requests come from a
 * conversation or from the employee's run; both entrances gather the words that were heard and
 * hand over to one common path. That path checks the base revision and the quote, classifies the
 * difference, pins the inputs and stores the new revision, and only then stops or queues runs and
 * writes the card. A card that fails stays unmarked in the store, where a later sweep finds it.
 */
import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'
import { parseOrRefuse } from '../../../../contracts/work/validationIssues.ts'
import {
  type WorkContract,
  type WorkInputRef,
  writtenContract,
} from '../../../../contracts/work/workContract.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import {
  parseReviseWorkContractInput,
  parseReviseWorkInput,
  type ReviseWorkContractInput,
} from '../../../../contracts/work/workInputs.ts'
import { isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { RevisionKind, RevisionSource } from '../../../../contracts/work/workVocabulary.ts'
import type { Permissions } from '../../../agent/permissions/index.ts'
import type { WorkRun } from '../../../agent/runs/index.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { CapabilityDirectory } from '../directory/capabilityDirectory.ts'
import { FIXED_WORK_LIMITS } from '../execution/workPrompt.ts'
import type { WorkRuns } from '../execution/workRuns.ts'
import type { ResolveWorkInputs } from '../inputs/workInputs.ts'
import type { NoticeWriter } from '../reports/noticeWriter.ts'
import { type ResolveWorkNames, workspaceTitle } from '../reports/workNames.ts'
import { buildClaimNotice, buildRevisionNotice, workNoticeMessageId } from '../reports/workNotice.ts'
import type { Revision, RevisionEffect, Work, WorkStore } from '../store/index.ts'
import { revisionConflict } from '../store/revisions.ts'
import { inputKeyOf } from '../store/rows.ts'
import { hasExplicitNarrowingIntent, quoteAnchored } from '../words/userIntent.ts'
import { refuseUnclearContract } from './acceptance.ts'
import type { Callers } from './callers.ts'
import type { WorkContext } from './context.ts'
import { classifyContractDiff, contractSummary } from './contractDiff.ts'
import type { SteeringOperations } from './steering.ts'

export interface RevisingNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  permissions: Pick<Permissions, 'isMivoProject'>
}

/**
 * The effect is there only for a stored revision. When nothing changed, revision repeats the base
 * that was sent and note says so; after a change note may be null.
 */
export interface RevisionReceipt {
  ok: true
  status: 'unchanged' | 'revised'
  workId: string
  revision: number
  effect?: RevisionEffect
  note: string | null
}

/** Changes what was agreed, at the user's own words, without giving the job away anew. */
export interface Revising {
  reviseWork(ctx: WorkContext, raw: unknown): Promise<RevisionReceipt>
  /** By the employee who carries the work out; the run says which work and which attempt. */
  reviseWorkFromExecution(run: ExecutingRun, raw: unknown): Promise<RevisionReceipt>
  /** Tells the conversation to which the work reports; once, and answers the message's id. */
  publishRevisionNotice(
    work: Work,
    revision: Revision,
    about?: { effect?: RevisionEffect | null },
  ): Promise<string | null>
  /** Writes the cards that could not be written at once; how many. */
  sweepRevisionNotices(options?: { limit?: number }): Promise<number>
}

/**
 * Without an attemptNo the words of the work's current attempt are looked at.
 */
export type ExecutingRun = Pick<WorkRun, 'workId' | 'runId' | 'contractHash'> & { attemptNo?: number }

/**
 * What both entrances bring into the same shape, so that revise need not know which of them asked,
 * beyond storing the source.
 */
interface Request extends ReviseWorkContractInput {
  work: Work
  source: RevisionSource
  /** The user's own words, in one of which the quote has to stand. */
  quoteSources: readonly string[]
  /**
   * Points to the message that holds the words; null where the turn or message had no reference.
   */
  quoteMessageRef: string | null
  /** From which it is asked. */
  sessionId: string | null
}

const rejected = (message: string, details?: Record<string, unknown>) =>
  new WorkError('WORK_REVISION_REJECTED', message, details)

export function createRevising(
  log: Log,
  needs: RevisingNeeds,
  parts: {
    store: WorkStore
    callers: Callers
    runs: WorkRuns
    directory: CapabilityDirectory
    resolveInputs: ResolveWorkInputs
    notices: Pick<NoticeWriter, 'writeNotice'>
    namesOf: ResolveWorkNames
    steering: Pick<SteeringOperations, 'stopAttempt'>
  },
): Revising {
  const { store, callers, runs } = parts

  /** What stays named stays pinned as it was, whatever the model has made of the pins. */
  async function pin(work: Work, base: WorkContract, next: WorkContract, added: readonly WorkInputRef[]) {
    // With nothing added there is nothing to resolve, so the directory is not asked and a target
    // that can't be read does not stand in the way of the change.
    if (added.length === 0) return { contract: repin(next, base.inputRefs), inputs: [] }
    const target = await parts.directory.deriveCapabilityCard(work.ownerUserId, work.target.projectName)
    if (!target) {
      throw new WorkError('WORK_TARGET_UNAVAILABLE', '处理这件工作的空间现在读不到，材料没法核对，约定没有改')
    }
    // The comparison is by object identity: added has to hold the very objects that stand in
    // next.inputRefs. Copies of them would count as kept and would be neither resolved nor removed
    // here.
    const kept = next.inputRefs.filter((ref) => !added.includes(ref))
    const { inputs, pinnedRefs } = await parts.resolveInputs({ inputRefs: added, target })
    const known = new Set(kept.map(inputKeyOf))
    // An added reference may resolve to something that is already agreed. It is dropped by its
    // key, so the kept entry with its old pin wins.
    const fresh = pinnedRefs.filter((ref) => !known.has(inputKeyOf(ref)))
    const contract = { ...repin({ ...next, inputRefs: kept }, base.inputRefs) }
    contract.inputRefs = [...contract.inputRefs, ...fresh]
    // Filtered by the same keys as the references, so that the stored inputs and the contract name
    // the same new material.
    return { contract, inputs: inputs.filter(({ inputKey }) => !known.has(inputKey)) }
  }

  async function revise(request: Request): Promise<RevisionReceipt> {
    const { source, baseRevision, userQuote, quoteMessageRef, contract: next } = request
    const { workId } = request.work
    // A pending revision is the newest agreement even though the work does not run by it yet. With
    // contractRevision 1 and pendingRevision 3 a change has to build on 3; a base of 1 or 2 is a
    // conflict.
    const agreed = store.getRevision(workId, request.work.pendingRevision ?? request.work.contractRevision)
    if (!agreed?.contract || agreed.revision !== baseRevision) {
      // The conflict carries the present agreement, so the caller can build its change on that and
      // ask again.
      const current = contractSummary(agreed?.contract ?? null)
      throw revisionConflict(workId, agreed?.revision ?? request.work.contractRevision, { current })
    }
    // Checked before the difference is looked at, so a quote that the user has not said is refused
    // even where the contract is unchanged.
    if (!quoteAnchored(userQuote, request.quoteSources)) {
      throw rejected('引用的话不是用户在这里说的原话；请逐字引用用户要改约定的那句话')
    }
    const change = classifyContractDiff(agreed.contract, next)
    const { verdict, diff, addedInputRefs } = change
    // Returns before anything is stored: no new revision, no card and no run.
    if (verdict === 'unchanged') {
      const note = '约定没有变化，这件工作照原样进行。'
      return { ok: true, status: 'unchanged', workId, revision: baseRevision, note }
    }
    // Whoever has only copied it badly finds here how it reads.
    const current = writtenContract(agreed.contract)
    if (verdict === 'new_work') {
      const message =
        '换了期间就是另一件工作：请用 delegate_work 重新交代，并带上 relatedWorkId 沿用这件的要求'
      throw new WorkError('WORK_REVISION_NEW_WORK', message, { current })
    }
    if (verdict === 'rejected') {
      throw rejected('约定里的限制不能去掉；要放开限制，请用户重新交代一件工作', { current })
    }
    // Doing less needs more than a true quote: the quoted words themselves have to say what is to
    // be left out. "Add a chart" can't carry a smaller list of departments.
    if (change.needsNarrowIntent && !hasExplicitNarrowingIntent(userQuote)) {
      throw rejected('缩小范围需要用户明确说不要哪些部分；请先和用户确认，再引用他的原话')
    }
    // Unclear wording is refused before the directory is asked or any material is resolved.
    refuseUnclearContract(next)
    const { contract, inputs } = await pin(request.work, agreed.contract, next, addedInputRefs)
    // The hash is taken from the pinned contract, not from the one that was sent, since the pinned
    // one is stored. A run id is made beforehand because the store decides within this call
    // whether a run is queued.
    const revised = store.appendRevision({
      workId,
      scope: request.work,
      baseRevision,
      kind: verdict satisfies RevisionKind,
      source,
      contract,
      contractHash: contentHash(contract),
      inputs,
      userQuote,
      quoteMessageRef,
      diff,
      runId: runs.newRunId(),
    })
    const { work, revision, effect, stoppingRun, queued } = revised
    // From here on the agreement is another one, whatever else goes wrong.
    if (stoppingRun) parts.steering.stopAttempt(work, stoppingRun, 'delegated-work-revised')
    // Should this throw, the revision is already stored but this call writes no card for it.
    if (queued) await runs.enqueue(work, queued.runId)
    await publishRevisionNotice(work, revision, { effect })
    const note = await reportPlaceNote(work, request.sessionId)
    return { ok: true, status: 'revised', workId, revision: revision.revision, effect, note }
  }

  const publishRevisionNotice: Revising['publishRevisionNotice'] = async (
    work,
    revision,
    { effect = null } = {},
  ) => {
    // A revision that carries a message id has been told already; null here means that nothing was
    // written now.
    if (revision.noticeMessageId) return null
    const { workId, ownerUserId: userId, reportTo } = work
    // The first revision is the agreement as it was claimed and gets the claim card; later ones
    // get a card with their number. The id is made of the work and that number alone, so another
    // try uses the same id.
    const isClaim = revision.revision === 1
    const messageId = isClaim
      ? workNoticeMessageId.claim(workId)
      : workNoticeMessageId.revision(workId, revision.revision)
    try {
      const names = await parts.namesOf(work)
      const notice = isClaim
        ? buildClaimNotice({ work, names })
        : buildRevisionNotice({ work, revision, effect, names })
      const written = await parts.notices.writeNotice({ userId, ...reportTo }, messageId, notice)
      // In a deleted conversation nobody reads it: tried for ever, it would keep later ones from being written.
      if (!written.ok && written.reason !== 'session-deleted') return null
      // Marked after the attempt to write, so a failure in between leaves the revision to be found
      // by the sweep. One whose conversation is deleted is marked as well and counts as told.
      store.setRevisionNotice(workId, revision.revision, messageId)
      return messageId
    } catch (error) {
      // Swallowed because the change itself stands; the caller gets null and the card is tried
      // again later.
      log.warn('[ContinuousWork] revision notice deferred', workId, messageOf(error))
      return null
    }
  }

  /** Where the user will read of it; null when nobody asks from a conversation. */
  async function reportPlaceNote(
    { reportTo, ownerUserId }: Work,
    sessionId: string | null,
  ): Promise<string | null> {
    if (!sessionId) return null
    if (reportTo.conversationId === sessionId) return '修订卡和之后的结果都在这个会话。'
    // The list only serves to name the place. If it can't be read, the sentence falls back to
    // general words and the revision still succeeds.
    const projects = await needs.catalogue.listProjectsMetadata(ownerUserId).catch(() => [])
    const project = projects.find(({ name }) => name === reportTo.workspaceId)
    let place = '原来跟进它的那段会话'
    if (project) {
      place = needs.permissions.isMivoProject(project)
        ? `跟进它的那段 ${ASSISTANT_NAME} 会话`
        : `「${workspaceTitle(project)}」里跟进它的那段会话`
    }
    return `修订卡已发到${place}，之后的结果也送到那里，不回这个会话。`
  }

  return {
    publishRevisionNotice,

    async reviseWork(ctx, raw) {
      callers.requireInteractive(ctx)
      callers.requireHosting(ctx)
      const input = parseOrRefuse(parseReviseWorkInput, raw, '约定不完整或格式不对')
      const { work, scope } = callers.requireWork(ctx, input.workId)
      // The turn's rights are checked in steps: that it is interactive and hosted before the input
      // is parsed, and that a takeover is bound to this work once the work is known.
      callers.requireTakeoverBound(ctx, scope, work)
      const { takeover, clientRequestId, userMessage = '', sessionId = null } = ctx
      // In a takeover the quote has to stand in the message that came in from the room; otherwise
      // it has to stand in what the user wrote in this turn. A missing message counts as empty
      // text.
      const said = takeover
        ? { quoteSources: [takeover.inboundText], quoteMessageRef: `room:${takeover.inboundMessageId}` }
        : {
            quoteSources: [userMessage],
            quoteMessageRef: clientRequestId ? `mivo:${clientRequestId}` : null,
          }
      return revise({
        ...input,
        ...said,
        work,
        source: takeover ? 'room_takeover' : 'mivo_turn',
        sessionId: takeover ? takeover.scope.conversationId : sessionId,
      })
    },

    async reviseWorkFromExecution({ workId, contractHash, ...run }, raw) {
      const input = parseOrRefuse(parseReviseWorkContractInput, raw, '约定不完整或格式不对')
      const work = store.getWorkForHost(workId)
      if (!work || isTerminalWorkPhase(work.phase)) {
        throw new WorkError('WORK_STATE_CONFLICT', '这件工作已经结束，不能再改约定', { workId })
      }
      // The hash shows by which agreement the run works. After a successful change the same run is
      // refused here, because the work has moved on to another hash.
      if (work.contractHash !== contractHash) {
        throw new WorkError('WORK_STATE_CONFLICT', '约定已经更新，这次处理已停下，不用再改', { workId })
      }
      const attemptNo = run.attemptNo ?? work.currentAttemptNo
      // Supplements count only if they were said in the execution session; material that came
      // another way is no order to change the agreement.
      const supplied = store
        .listAttemptSupplements(workId, attemptNo)
        .filter(({ body }) => body?.source === 'execution_session')
        .map(({ body }) => ({ text: body?.text, ref: body?.messageRef }))
      const steered = store
        .listAttemptWords(workId, attemptNo)
        .map(({ body }) => ({ text: body?.text, ref: body?.messageRef }))
      // Entries without text, such as a supplement that is just a picture, can't hold a quote and
      // are left out.
      const heard = [...supplied, ...steered].filter(({ text }) => text?.trim())
      if (heard.length === 0) {
        throw new WorkError(
          'WORK_PERMISSION_REQUIRED',
          '只有用户在这个会话里直接说过要改时才能改约定；不要替用户改',
        )
      }
      const { constraints } = input.contract
      // The base is the version in force. If a newer one is pending, revise compares with that and
      // answers with a conflict. The message reference is that of the last words heard, whichever
      // of them holds the quote.
      return revise({
        userQuote: input.userQuote,
        // The host has added its own to those that it told the employee.
        contract: {
          ...input.contract,
          constraints: constraints.filter((limit) => !FIXED_WORK_LIMITS.includes(limit)),
        },
        // By its hash the run is known to go by the present version, whose number it may never have been told.
        baseRevision: work.contractRevision,
        work,
        source: 'execution_session',
        quoteSources: heard.map(({ text }) => text!),
        quoteMessageRef: heard.at(-1)!.ref ?? null,
        sessionId: work.providerSessionRef,
      })
    },

    // Goes through at most limit revisions one after the other and counts those that are settled,
    // which includes those whose conversation is gone. No effect is passed on, so such a card is
    // built with null in its place.
    async sweepRevisionNotices({ limit = 50 } = {}) {
      let written = 0
      for (const revision of store.listRevisionsNeedingNoticeForHost({ limit })) {
        const work = store.getWorkForHost(revision.workId)
        if (work && (await publishRevisionNotice(work, revision))) written += 1
      }
      return written
    },
  }
}

/**
 * Puts the agreed reference in place of each one with the same key and leaves the others as they
 * are. With pins for a and b and a contract naming a and c, the result holds the pinned a and the
 * c that was given; b does not come back.
 */
function repin(contract: WorkContract, pins: readonly WorkInputRef[]): WorkContract {
  const pinned = new Map(pins.map((ref) => [inputKeyOf(ref), ref]))
  return { ...contract, inputRefs: contract.inputRefs.map((ref) => pinned.get(inputKeyOf(ref)) ?? ref) }
}
