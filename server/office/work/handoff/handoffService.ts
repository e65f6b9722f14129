/*
 * Takes a hand-off from the assistant's draft through the user's answer to an accepted work.
 * Drafting resolves the material refs, has the delegation checked, stores the draft and writes a
 * confirmation card. Confirming stages the files, lets the work service accept the delegation and
 * only then marks the draft; declining closes it. The draft's state in the store is what these
 * steps share, and answers to one draft run in turn. A work is found again by a request ref made
 * from the draft id, so a press that broke off can be carried on by the next press or by
 * `prepareAcceptedHandoff`.
 */
import { parseOrRefuse } from '../../../../contracts/work/validationIssues.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { parseDraftHandoffInput } from '../../../../contracts/work/workInputs.ts'
import { isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import { createKeyedTurns } from '../../../base/async/createTurns.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { type Clock, isoOf } from '../../routines/clock.ts'
import type { CapabilityCard } from '../directory/capabilityCard.ts'
import type { CapabilityDirectory } from '../directory/capabilityDirectory.ts'
import { placeName } from '../reports/cardParts.ts'
import type { NoticeWriter } from '../reports/noticeWriter.ts'
import { buildHandoffConfirmNotice, workNoticeMessageId } from '../reports/workNotice.ts'
import type { Callers } from '../service/callers.ts'
import type { WorkContext } from '../service/context.ts'
import type { AcceptanceReceipt, WorkService } from '../service/index.ts'
import { handoffRequestRef } from '../store/handoffDrafts.ts'
import type { WorkStore } from '../store/index.ts'
import type { HandoffDraft, Work, WorkScope } from '../store/records.ts'
import { type HandoffMaterials, requireHandoff } from './handoffMaterials.ts'

export interface HandoffServiceNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName' | 'listProjectsMetadata'>
}

interface Parts {
  store: WorkStore
  service: Pick<WorkService, 'acceptDelegation' | 'checkDelegation'> &
    Pick<Callers, 'requireHosting' | 'requireScope'>
  materials: HandoffMaterials
  notices: Pick<NoticeWriter, 'republishNotice' | 'writeNotice'>
  clock: Clock
  executionReady(): boolean
  directory: Pick<CapabilityDirectory, 'deriveCapabilityCards'>
}

/**
 * Either the receipt of a fresh acceptance or the short answer for a hand-off that had already
 * gone through.
 */
type Confirmed = (
  | AcceptanceReceipt
  | { ok: true; replayed: true; workId: string; title: string; reply: string }
) & {
  status: 'confirmed'
}

/**
 * Hands a part of a conversation's job to another workspace. The assistant drafts it, and the user's press on the card
 * is what counts: before it nothing leaves the conversation.
 */
export interface HandoffService extends Pick<HandoffMaterials, 'listSessionMaterials'> {
  draftHandoff(ctx: WorkContext, raw: unknown): Promise<object>
  confirmHandoff(ctx: WorkContext, draftId: string): Promise<Confirmed>
  declineHandoff(
    ctx: WorkContext,
    draftId: string,
  ): Promise<{ ok: true; status: 'declined'; replayed?: true; reply?: string }>
  /** For a work whose run was never ordered. Fails when its files can't be had, for it can't begin without them. */
  prepareAcceptedHandoff(work: Work): Promise<void>
  /** Writes the cards that could not be written at once; how many. */
  repairConfirmCards(): Promise<number>
  cleanupHandoffStaging(): Promise<number>
}

/**
 * 86,400,000 ms from drafting. The stored draft carries its materials itself, so confirming
 * doesn't depend on refs held in memory.
 */
const DRAFT_VALID_MS = 24 * 3_600_000
const EXPIRED = '这张确认卡已经过期，需要的话再 @Oza 说一次'
/** Said to the assistant, who chooses; whoever presses the button has nothing to choose. */
const CHOICES_GONE = ['WORK_EXECUTOR_MISMATCH', 'WORK_TARGET_EVIDENCE_INVALID'] as const
const TARGET_CHANGED =
  '这张卡发出以后，要交给的空间有了变动（员工、技能或数据），没有交出；需要的话再 @Oza 说一次'
const GUIDANCE = '照 reply 告诉用户即可；不要说已经交出去了，也不要再调用别的提交类工具。'

const conflict = (message: string, details = {}) => new WorkError('WORK_STATE_CONFLICT', message, details)

export function createHandoffService(
  { log }: Pick<Environment, 'log'>,
  needs: HandoffServiceNeeds,
  parts: Parts,
): HandoffService {
  const { store, service, materials, notices, clock } = parts
  /** Of two presses on one card the second sees what came of the first. */
  const inTurn = createKeyedTurns()

  // The room a card is written to: the conversation the draft came from, with the draft's owner as
  // user.
  const roomOf = ({ source, ownerUserId }: HandoffDraft) => ({ ...source, userId: ownerUserId })
  // A directory that fails counts as one without cards. Drafting and card repair can go on with
  // names missing; `confirm` asks the directory itself, because it can't do without the card.
  const cardsOf = (userId: string) => parts.directory.deriveCapabilityCards({ userId }).catch(() => [])

  // Looks within the caller's scope, and what isn't found there is reported as missing. The
  // `ForHost` lookups take the id alone, so their callers have to compare owners where that
  // matters.
  function requireDraft(scope: WorkScope, draftId: string): HandoffDraft {
    const draft = store.getHandoffDraft(scope, draftId)
    if (draft) return draft
    throw new WorkError('WORK_NOT_FOUND', '找不到这张交接确认卡')
  }

  /** Shows the question as answered, wherever it stands open. */
  function settleCard({ draftId }: HandoffDraft): void {
    // Read anew, because callers pass the draft as it was before they changed its state. Without a
    // card there is nothing to update.
    const draft = store.getHandoffDraftForHost(draftId)
    if (!draft?.cardMessageId) return
    try {
      notices.republishNotice(roomOf(draft), draft.cardMessageId, draft)
    } catch (error) {
      // Only logged: the state is already stored, and a page that isn't told must not undo the
      // answer.
      log.warn('[ContinuousWork] pages not told of a hand-off:', draftId, messageOf(error))
    }
  }

  /** A draft whose card can't be written is as good, and gets it later. */
  async function publishCard(draft: HandoffDraft, card: CapabilityCard | undefined): Promise<boolean> {
    const { executor } = draft.target
    const employee =
      executor.kind === 'employee'
        ? card?.staff.find(({ employeeId }) => employeeId === executor.employeeId)
        : undefined
    // Derived from the draft id, so a later attempt writes under the same message id.
    const cardMessageId = workNoticeMessageId.handoffConfirm(draft.draftId)
    try {
      const notice = buildHandoffConfirmNotice({
        draft,
        names: { workspaceName: card?.displayName, employeeName: employee?.name },
        materials: draft.materials.map(({ title, name }) => title || name),
      })
      const { ok } = await notices.writeNotice(roomOf(draft), cardMessageId, notice)
      // The message id is stored only after the card has been written. Until then the draft has
      // none, which is how `draftHandoff` sees that a card is still owed.
      if (ok) store.setHandoffDraftState(draft.draftId, { to: 'awaiting_confirm', cardMessageId })
      else log.warn('[ContinuousWork] handoff card not written:', draft.draftId)
      return ok
    } catch (error) {
      log.warn('[ContinuousWork] handoff card not written:', draft.draftId, messageOf(error))
      return false
    }
  }

  // Words the answer by what has really happened. Without a card it promises a later one and says
  // that nothing is handed over before; a replay gets a shorter reply. With two materials the
  // reply contains `带上 2 份材料，`, with none that part is left out.
  function draftReceipt(
    draft: HandoffDraft,
    card: CapabilityCard | undefined,
    { replayed, isPublished }: { replayed: boolean; isPublished: boolean },
  ) {
    const place = placeName(card?.displayName) ?? '那个空间'
    const receipt = { ok: true, status: 'drafted', replayed, draftId: draft.draftId }
    if (!isPublished) {
      return {
        ...receipt,
        cardPublished: false,
        reply: `交接草稿已经记下（交给${place}），但确认卡暂时没能发到会话里，稍后会自动补发；补发前不会交出任何东西。`,
        guidance:
          '照 reply 告诉用户即可；不要说确认卡已经发出，也不要说已经交出去了，不要再调用别的提交类工具。',
      }
    }
    const count = draft.materials.length
    const carried = count > 0 ? `带上 ${count} 份材料，` : ''
    const reply = replayed
      ? '交接确认卡已经发在会话里了，点“交给它”才会交出。'
      : `交接确认卡已经发在会话里：交给${place}，${carried}结果会回到这个会话。点“交给它”才会交出。`
    return { ...receipt, reply, guidance: GUIDANCE }
  }

  /** The work of a draft, if a press has got that far. */
  const findAccepted = (draft: HandoffDraft) =>
    store.findWorkByOrigin(draft, handoffRequestRef(draft.draftId))

  // For a press after the fact. The title is read from the work as it is now and is blank if the
  // work can't be found.
  function confirmedBefore(workId: string): Confirmed {
    const title = store.getWorkForHost(workId)?.title ?? ''
    const reply = '已经交出了，结果会回到这里。'
    return { ok: true, status: 'confirmed', replayed: true, workId, title, reply }
  }

  function markConfirmed(draft: HandoffDraft, workId: string): void {
    // A refused change of state is logged and not thrown, since the work exists by now and the
    // user should hear of it.
    if (!store.setHandoffDraftState(draft.draftId, { to: 'confirmed', workId })) {
      log.warn('[ContinuousWork] handoff draft not marked confirmed:', draft.draftId, workId)
    }
    settleCard(draft)
  }

  // The order of the checks matters. An earlier success is looked for before expiry, so a late
  // second press still hears that the hand-off went through. Hosting, readiness and the target's
  // card are checked before files are copied.
  async function confirm(ctx: WorkContext, draftId: string): Promise<Confirmed> {
    const scope = service.requireScope(ctx)
    const draft = requireDraft(scope, draftId)
    const { state, workId, target, contract, routingId, evidenceRefs, source } = draft
    if (state === 'confirmed' && workId) return confirmedBefore(workId)
    if (state !== 'awaiting_confirm') {
      throw conflict(state === 'declined' ? '这次交接已经选了“先不了”' : EXPIRED)
    }
    const accepted = findAccepted(draft)
    // A run exists although the draft still waits: an earlier press got through acceptance but not
    // as far as the marking, which is made up for here.
    if (accepted?.run) {
      markConfirmed(draft, accepted.workId)
      return confirmedBefore(accepted.workId)
    }
    if (accepted && isTerminalWorkPhase(accepted.phase)) {
      // Its end was told where it reports; pressing again begins nothing.
      store.setHandoffDraftState(draftId, { to: 'expired' })
      settleCard(draft)
      throw conflict('这次交接没有办成，需要的话再 @Oza 说一次')
    }
    // Expiry is inclusive: at exactly `expiresAt` the card no longer counts.
    if (Date.parse(draft.expiresAt) <= clock.now()) {
      store.setHandoffDraftState(draftId, { to: 'expired' })
      settleCard(draft)
      throw conflict(EXPIRED)
    }
    service.requireHosting(ctx)
    if (!parts.executionReady()) {
      throw new WorkError('WORK_TARGET_UNAVAILABLE', '委托执行暂时不可用，稍后再点一次')
    }
    // Not through `cardsOf`, which would make a failing directory look like a workspace that has
    // gone.
    const cards = await parts.directory.deriveCapabilityCards({ userId: scope.ownerUserId })
    const card = cards.find(({ workspaceId }) => workspaceId === target.workspaceId)
    if (!card || !contract) {
      throw new WorkError('WORK_TARGET_UNAVAILABLE', '要交给的空间现在不可用，没有交出')
    }

    // True if a broken-off press had already given the work its files. They are then neither
    // copied nor recorded again.
    const isSettled = accepted !== null && materials.hasMaterials(accepted)
    const staging =
      draft.materials.length > 0 && !isSettled
        ? await materials.stageMaterials(draft, card.workspacePath)
        : null
    // A work left by an earlier press gets its files here. A new one has no id yet, so its files
    // are settled in `beforeEnqueue`, once the service passes the work in.
    if (staging && accepted) await materials.settleMaterials(accepted, draft, staging)
    const receipt = await service
      .acceptDelegation({
        scope,
        origin: { ...source, requestRef: handoffRequestRef(draftId) },
        // The card has named the workspace, so that the press is the user's choice.
        args: { target, contract, routingId, evidenceRefs, userChoice: true },
        requestFingerprint: contentHash({ handoff: draftId, target, contract }),
        originKind: 'space_handoff',
        ...(staging &&
          !accepted && { beforeEnqueue: (work: Work) => materials.settleMaterials(work, draft, staging) }),
      })
      .catch(async (error) => {
        // Does nothing for null, and nothing either if settling has already moved the folder away,
        // as a missing folder is no error.
        await materials.discard(staging)
        // For these two codes the assistant's message is replaced by one meant for the person at
        // the card, with the code kept. Other errors pass unchanged.
        const gone = CHOICES_GONE.find((code) => code === codeOf(error))
        throw gone ? new WorkError(gone, TARGET_CHANGED) : error
      })
    // Comes last: if the process stops before it, the draft still waits and the next press finds
    // the accepted work.
    markConfirmed(draft, receipt.workId)
    return { ...receipt, status: 'confirmed' }
  }

  async function decline(ctx: WorkContext, draftId: string) {
    const draft = requireDraft(service.requireScope(ctx), draftId)
    if (draft.state === 'declined') return { ok: true, status: 'declined', replayed: true } as const
    const accepted = findAccepted(draft)
    // Brings a draft that a press had left unmarked up to date before refusing, so the card no
    // longer stands open.
    if (accepted?.run && draft.state === 'awaiting_confirm') markConfirmed(draft, accepted.workId)
    if (accepted?.run || draft.state === 'confirmed') {
      throw conflict('已经交出了；不想要了可以在状态条上停止')
    }
    // The store may refuse the change, and then nothing below happens: no cancelling and no update
    // of the card.
    if (!store.setHandoffDraftState(draftId, { to: 'declined' })) {
      throw conflict('这张确认卡已经过期，什么都没有交出')
    }
    // A press that broke off has left a work behind that nobody has begun.
    if (accepted) store.requestCancel(draft, accepted.workId, { source: 'handoff_declined' })
    settleCard(draft)
    return { ok: true, status: 'declined', reply: '好的，先不交。' } as const
  }

  // Finishes what a press had begun, in the order of `confirm`: files first, mark afterwards. If
  // the files can't be had it throws before marking, and the draft keeps its state.
  async function prepare(work: Work, draftId: string): Promise<void> {
    const draft = store.getHandoffDraftForHost(draftId)
    // Also covers a draft that doesn't exist, as `undefined` never equals the owner's id.
    if (draft?.ownerUserId !== work.ownerUserId) {
      throw new WorkError('WORK_NOT_FOUND', '找不到这件工作对应的交接确认卡')
    }
    // The user's refusal outweighs a work that was created but not begun: it is cancelled and gets
    // no files.
    if (draft.state === 'declined') {
      store.requestCancel(draft, work.workId, { source: 'handoff_declined' })
      return
    }
    if (draft.materials.length > 0 && !materials.hasMaterials(work)) {
      const project = await needs.catalogue.findProjectByName(work.target.projectName)
      if (!project) {
        throw new WorkError('WORK_TARGET_UNAVAILABLE', '找不到对应的工作空间，暂时不能交出材料')
      }
      const staging = await materials.stageMaterials(draft, project.fullPath)
      await materials.settleMaterials(work, draft, staging)
    }
    if (draft.state !== 'confirmed') markConfirmed(draft, work.workId)
  }

  return {
    listSessionMaterials: materials.listSessionMaterials,

    async draftHandoff(ctx, raw) {
      const takeover = requireHandoff(ctx)
      const { materials: named, ...args } = parseOrRefuse(
        parseDraftHandoffInput,
        raw,
        '工作约定不完整或格式不对',
      )
      const scope = service.requireScope(ctx)
      // One bad ref fails the whole draft before anything is stored. From here on the materials
      // themselves are passed along, not the refs.
      const chosen = named.map(({ ref }) => materials.resolveMaterial(ref, takeover))
      const cards = await cardsOf(scope.ownerUserId)
      const { workspaceId, conversationId } = takeover.scope
      // The takeover's `workspaceId` is compared with a card's `projectName`, whereas a draft's
      // target is matched with a card's `workspaceId`. The two ids are not interchangeable.
      const own = cards.find(({ projectName }) => projectName === workspaceId)
      // A skill counts as available here in any case, a connector only if this workspace's own
      // card lists it. Without an own card no connector does.
      const isOwnAbility = (ref: string) =>
        ref.startsWith('skill:') || (ref.startsWith('connector:') && own?.refs.includes(ref))
      // Refuses only if all the evidence is of that sort; one ref of another kind is enough to
      // pass. The length is tested because `every` is true for an empty list.
      if (args.evidenceRefs.length > 0 && args.evidenceRefs.every(isOwnAbility)) {
        throw new WorkError(
          'WORK_HANDOFF_CAPABILITY_ONLY',
          '只因为那边有这项技能或连接器，不用交出去：这个空间自己就能用。确实要那边的数据或人来做时，再说明依据。',
        )
      }

      const { takeoverId } = takeover
      const requestRef = `takeover:${takeoverId}`
      const source = { workspaceId, conversationId }
      // A takeover that already has a pending draft skips the check, so that a repeated call can
      // be answered as a replay.
      if (!store.findPendingHandoffDraftForHost(takeoverId)) {
        await service.checkDelegation({ args, scope, origin: { ...source, requestRef } })
      }
      const inserted = store.insertHandoffDraft({
        ...args,
        userChoice: args.userChoice === true,
        scope,
        takeoverId,
        requestRef,
        source,
        materials: chosen,
        expiresAt: isoOf(clock.now() + DRAFT_VALID_MS),
      })
      const { replayed, draft } = inserted
      // Chosen by the stored draft's target and not by `args`, since a replay answers with the
      // draft that the store returns.
      const card = cards.find((each) => each.workspaceId === draft.target.workspaceId)
      // A draft with a card isn't given another; one whose card had failed gets a new attempt on
      // this call.
      const isPublished = draft.cardMessageId !== null || (await publishCard(draft, card))
      return draftReceipt(draft, card, { replayed, isPublished })
    },

    // Confirming, declining and preparing use the draft id as key, so two of them can't interleave
    // on one draft.
    confirmHandoff: (ctx, draftId) => inTurn(draftId, () => confirm(ctx, draftId)),
    declineHandoff: (ctx, draftId) => inTurn(draftId, () => decline(ctx, draftId)),

    prepareAcceptedHandoff(work) {
      // Takes the draft id back out of the work's origin: `handoff:whd_ab` gives `whd_ab`.
      const [, draftId = ''] = /^handoff:(.+)$/.exec(work.origin.requestRef) ?? []
      return inTurn(draftId, () => prepare(work, draftId))
    },

    async repairConfirmCards() {
      const drafts = store.listHandoffDraftsMissingCardForHost({ nowIso: isoOf(clock.now()) })
      const cards = new Map<string, readonly CapabilityCard[]>()
      let written = 0
      for (const draft of drafts) {
        const { ownerUserId, target } = draft
        // Each owner's cards are fetched once per run. An empty list from a failed fetch is kept
        // too, because `??` passes over only null and undefined.
        const known = cards.get(ownerUserId) ?? (await cardsOf(ownerUserId))
        cards.set(ownerUserId, known)
        const card = known.find(({ workspaceId }) => workspaceId === target.workspaceId)
        // Goes ahead without a matching card, with the names missing. A failure only lowers the
        // count, and the next draft follows.
        if (await publishCard(draft, card)) written += 1
      }
      return written
    },

    async cleanupHandoffStaging() {
      // Only workspaces named as a target by some hand-off are visited; if there are none, the
      // catalogue isn't even listed.
      const targets = new Set(store.listHandoffTargetWorkspacesForHost())
      if (targets.size === 0) return 0
      let removed = 0
      for (const { id, fullPath } of await needs.catalogue.listProjectsMetadata()) {
        if (targets.has(id)) removed += await materials.cleanupStaging(fullPath)
      }
      return removed
    },
  }
}
