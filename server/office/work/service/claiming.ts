/*
 * Takes over a conversation as a followed work and answers with a receipt for the user. The
 * request must come with a takeover; scope and conversation come from that, while the model
 * supplies just the contract and the quotes behind it. Repeats and conversations already followed
 * are answered first, then come the checks of hosting, preset, project, limit and quotes, then
 * executor and files are settled. Nothing is stored until acceptWork, so a refusal before it
 * leaves no work behind. After that the revision notice is published and a first handover is
 * started without waiting for it.
 */
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import { parseOrRefuse } from '../../../../contracts/work/validationIssues.ts'
import type { WorkContract, WorkInputRef } from '../../../../contracts/work/workContract.ts'
import { MAX_INPUT_REFS } from '../../../../contracts/work/workContract.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { parseClaimSessionWorkInput } from '../../../../contracts/work/workInputs.ts'
import { isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { Permissions } from '../../../agent/permissions/index.ts'
import type { Rooms } from '../../../agent/rooms/index.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Routines } from '../../routines/index.ts'
import { clipLine } from '../clip.ts'
import type { CapabilityCard } from '../directory/capabilityCard.ts'
import type { CapabilityDirectory } from '../directory/capabilityDirectory.ts'
import type { NextAttempts } from '../execution/nextAttempts.ts'
import { isDocumentLikeName, namedFileCandidates } from '../inputs/namedFiles.ts'
import type { PinnedInputs, ResolveWorkInputs } from '../inputs/workInputs.ts'
import { MAX_ACTIVE_WORKS_PER_USER, PRIOR_DELIVERIES_LIMIT } from '../limits.ts'
import type { DeliveryRef, Work, WorkExecutor, WorkStore } from '../store/index.ts'
import { noPlaceLeft } from '../store/phases.ts'
import { createListRoomRequests, type RoomRequestsNeeds } from '../takeover/roomRequests.ts'
import { quoteAnchored } from '../words/userIntent.ts'
import { refuseUnclearContract } from './acceptance.ts'
import type { Callers } from './callers.ts'
import type { TakeoverContext, WorkContext } from './context.ts'
import type { Revising } from './revising.ts'
import type { Display, WorkViews } from './workViews.ts'

export interface ClaimingNeeds extends RoomRequestsNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName'>
  deliveries: Pick<Deliveries, 'listSessionDeliveryRefs'>
  permissions: Pick<Permissions, 'isMivoProject'>
  rooms: Pick<Rooms, 'createSessionRoomResolver' | 'sessionRoomStore'>
  routines: Pick<Routines, 'resolveRoutineApprovalPreset'>
}

/**
 * A repeat of the same takeover comes back as 'claimed' with replayed true; 'already_bound' means
 * that another request had bound the conversation to a work that is still unfinished.
 */
export interface ClaimReceipt extends Display {
  ok: true
  status: 'claimed' | 'already_bound'
  workId: string
  title: string
  reply: string
  replayed: boolean
}

/** The assistant follows a job that is being done in a conversation; the conversation stays where it reports. */
export interface Claiming {
  claimSessionWork(ctx: WorkContext, raw: unknown): Promise<ClaimReceipt>
}

/** A file that the user has named and that could not be made sure of. */
interface Unregistered {
  name: string
  ambiguous: boolean
}

const TITLE_CHARS = 40
const unavailable = (message: string) => new WorkError('WORK_CLAIM_UNAVAILABLE', message)
/**
 * Used both when the project can't be found and when no capability card can be derived for it, so
 * the user reads the same words in either case.
 */
const placeUnavailable = () => unavailable('这个会话所在的空间现在接不了跟进')

export function createClaiming(
  log: Log,
  needs: ClaimingNeeds,
  parts: {
    store: WorkStore
    callers: Callers
    views: WorkViews
    directory: CapabilityDirectory
    resolveInputs: ResolveWorkInputs
    revising: Pick<Revising, 'publishRevisionNotice'>
    nextAttempts: Pick<NextAttempts, 'handoverIfIdle'>
    executionReady(): boolean
  },
): Claiming {
  const { store, callers } = parts
  const listRoomRequests = createListRoomRequests(log, needs)

  /** What the user calls by name is registered even if the model has left it out. */
  async function addNamedFiles(
    pinned: PinnedInputs,
    target: CapabilityCard,
    texts: readonly string[],
    fileRefs: readonly unknown[],
  ): Promise<Unregistered[]> {
    // Collects the names that the receipt has to mention. What could be resolved goes straight
    // into the caller's pinned object instead of being returned.
    const unregistered: Unregistered[] = []
    // Paths are resolved one by one, so that a path that fails costs just itself and not the
    // others.
    const resolve = async (path: string) => {
      const inputRefs: WorkInputRef[] = [{ kind: 'workspace_file', path }]
      return parts.resolveInputs({ inputRefs, target })
    }
    for (const { paths, label, explicit } of namedFileCandidates(texts, fileRefs)) {
      // A full contract ends the search: names after this point are neither pinned nor reported as
      // missing.
      if (pinned.inputs.length >= MAX_INPUT_REFS) break
      let ambiguous = false
      let found: PinnedInputs | null = null
      // One name may stand for several paths. They are tried in the given order and the first that
      // resolves wins.
      for (const path of paths) {
        found = await resolve(path).catch((error) => {
          // A failure that carries a list of matches means several files fit the name. That is
          // remembered across the remaining paths, because the user is then asked which one is
          // meant instead of being told that nothing was found.
          ambiguous ||= error instanceof WorkError && Array.isArray(error.details.matches)
          return null
        })
        if (found) break
      }
      const [input] = found?.inputs ?? []
      if (!input) {
        // Names are guessed from free text, so a miss is reported just when the user marked the
        // file explicitly, several files matched, or the name looks like a document. Other misses
        // are dropped without a word.
        if (explicit || ambiguous || isDocumentLikeName(label)) unregistered.push({ name: label, ambiguous })
      } else if (!pinned.inputs.some(({ inputKey }) => inputKey === input.inputKey)) {
        // The two lists grow together: inputs are stored with the work, pinnedRefs become the
        // contract's inputRefs. A file whose inputKey is already there is skipped, so naming a
        // file that the model has listed adds no second entry.
        pinned.inputs.push(input)
        pinned.pinnedRefs.push(...found!.pinnedRefs)
      }
    }
    return unregistered
  }

  function receiptOf(
    work: Work,
    status: ClaimReceipt['status'],
    { replayed = false, unregistered = [] }: { replayed?: boolean; unregistered?: Unregistered[] } = {},
  ): ClaimReceipt {
    const { workId, title } = work
    const display = parts.views.displayOf(work)
    const reply =
      status === 'already_bound'
        ? `这个会话已经有一件在跟的工作：「${title}」，现在${display.displayLabel}。`
        : `开始跟进「${title}」：等这一轮结束后接手，之后的进展和结果都会回到这个会话。${inputsSentence(work.contract, unregistered)}`
    return { ok: true, status, workId, title, ...display, reply, replayed }
  }

  function listPriorDeliveries({ scope }: TakeoverContext): DeliveryRef[] {
    const limit = PRIOR_DELIVERIES_LIMIT
    return needs.deliveries.listSessionDeliveryRefs(scope.workspaceId, scope.conversationId, { limit })
  }

  // The room decides who does the work: without an employee it is the workspace itself, otherwise
  // that employee, who must still be among the card's staff. Putting the workspace in for a
  // missing employee would change who answers in the conversation, so that case throws.
  async function executorOf({ scope }: TakeoverContext, card: CapabilityCard): Promise<WorkExecutor> {
    const { workspaceId: projectName, conversationId: sessionId, userId } = scope
    const room = await needs.rooms.createSessionRoomResolver()({ projectName, sessionId }, userId)
    if (!room) throw unavailable('这个会话现在不能交给 Oza 跟进')
    const { employeeId } = room
    if (!employeeId) return { kind: 'workspace' }
    if (card.staff.some((member) => member.employeeId === employeeId)) return { kind: 'employee', employeeId }
    throw new WorkError('WORK_EXECUTOR_MISMATCH', '处理这个会话的员工已经不在这个空间，跟不了；可以重新交代')
  }

  return {
    async claimSessionWork(ctx, raw) {
      callers.requireInteractive(ctx)
      const { takeover } = ctx
      if (!takeover) {
        throw new WorkError('WORK_PERMISSION_REQUIRED', '跟进一个会话要用户在那个会话里 @Oza，或者从菜单里交')
      }
      const input = parseOrRefuse(parseClaimSessionWorkInput, raw, '工作约定不完整或格式不对')
      const scope = callers.requireScope(ctx)
      // The conversation is taken from the takeover and not from ctx.sessionId or the model's
      // input.
      const { workspaceId: projectName, conversationId } = takeover.scope
      // Built from the takeover's id, so a retry yields the same key: takeoverId "t1" gives
      // "takeover:t1" both times. It serves as origin reference and as request fingerprint.
      const requestRef = `takeover:${takeover.takeoverId}`
      const known = store.findWorkByOrigin(scope, requestRef)
      // Stands before the checks of hosting, preset and limit, so a repeated call still gets its
      // receipt when one of those would now refuse a new work.
      if (known) return receiptOf(known, 'claimed', { replayed: true })
      const bound = store.findWorkBySession(scope, [conversationId])
      // A finished work doesn't hold the conversation; it can be claimed again under a new
      // takeover.
      if (bound && !isTerminalWorkPhase(bound.phase)) return receiptOf(bound, 'already_bound')

      callers.requireHosting(ctx)
      if (!parts.executionReady()) throw unavailable('执行委托工作的部分还没准备好，请稍后再交一次')
      if (isTemporarySessionId(conversationId)) {
        throw new WorkError('WORK_BINDING_FAILED', '会话还没建立好，请稍后再交代一次')
      }
      if (needs.routines.resolveRoutineApprovalPreset() === 'ask') {
        throw new WorkError(
          'WORK_TRUST_UNSUPPORTED',
          '当前履职档位是“手动”：你不在场时没人审批，Oza 接不了跟进',
        )
      }
      const project = await needs.catalogue.findProjectByName(projectName, scope.ownerUserId)
      // It may have been archived since the assistant took the job.
      if (!project) throw placeUnavailable()
      if (needs.permissions.isMivoProject(project)) {
        throw unavailable('这是 Oza 自己的会话，不用跟进；要交代工作直接说就好')
      }
      // Refuses early, before the slower steps. Other works may be accepted during the awaits
      // below, which is why acceptWork is handed the same limit again.
      if (store.countActiveWorks(scope) >= MAX_ACTIVE_WORKS_PER_USER) throw noPlaceLeft()

      // Quotes are checked against the requests listed for the room plus the text that set off the
      // takeover. Blank texts are dropped.
      const said = await listRoomRequests(takeover.scope)
      const texts = [...said.map(({ text }) => text), takeover.inboundText].filter((text) => text.trim())
      const { basisQuotes } = input
      const isMadeUp = ({ quote }: { quote: string }) => !quoteAnchored(quote, texts)
      const issues = basisQuotes
        .filter(isMadeUp)
        .map(({ field, quote }) => `${field}: “${clipLine(quote, 40)}”不是用户在这个会话里说过的原话`)
      // At least one quote has to support the goal. The field may be written with or without its
      // prefix: "contract.goal" is cut to "goal" and counts as well.
      if (!basisQuotes.some(({ field }) => field.replace(/^contract\./, '') === 'goal')) {
        issues.push('goal: 要引用用户说要做这件事的那句原话')
      }
      if (issues.length > 0) {
        const message = '约定要以用户说过的话为依据；不清楚的地方请先问用户'
        // All quotes are checked before refusing, so several problems can be mended in one go; at
        // most eight are passed on.
        throw new WorkError('WORK_SCOPE_UNCLEAR', message, { issues: issues.slice(0, 8) })
      }
      refuseUnclearContract(input.contract)

      const card = await parts.directory.deriveCapabilityCard(scope.ownerUserId, projectName)
      if (!card) throw placeUnavailable()
      const executor = await executorOf(takeover, card)
      const pinned = await parts.resolveInputs({ inputRefs: input.contract.inputRefs, target: card })
      // Has to run before the contract is built, since it adds to pinned.pinnedRefs.
      const unregistered = await addNamedFiles(pinned, card, texts, takeover.inboundFileRefs)
      // The pinned references replace those that the model sent, so the stored contract and its
      // hash both speak of the files as they were resolved.
      const contract: WorkContract = { ...input.contract, inputRefs: pinned.pinnedRefs }
      const { replayed, work } = store.acceptWork({
        scope,
        origin: { workspaceId: projectName, conversationId, requestRef },
        requestFingerprint: requestRef,
        title: clipLine(contract.goal, TITLE_CHARS),
        target: { workspaceId: card.workspaceId, projectName, executor },
        approvalPreset: needs.routines.resolveRoutineApprovalPreset(),
        contract,
        contractHash: contentHash(contract),
        inputs: pinned.inputs,
        originKind: 'claimed',
        initialPhase: 'handover_pending',
        executionSession: conversationId,
        priorDeliveries: listPriorDeliveries(takeover),
        mostUnderWay: MAX_ACTIVE_WORKS_PER_USER,
      })
      // The store can find the same request here although the lookup above did not, as when two
      // calls for one takeover overlap. The notice and the handover are then left to the call that
      // created the work.
      if (replayed) return receiptOf(work, 'claimed', { replayed: true })
      await parts.revising.publishRevisionNotice(work, store.getRevision(work.workId, 1)!)
      // Not awaited, so the receipt doesn't depend on it: the work is already stored as
      // 'handover_pending', and a failure here is just logged.
      void parts.nextAttempts.handoverIfIdle(work.workId).catch((error) => {
        log.warn('[ContinuousWork] handover deferred to sweep', work.workId, messageOf(error))
      })
      return receiptOf(work, 'claimed', { unregistered })
    },
  }
}

/** Which files are taken as they are now, and which of those that the user named are not. */
function inputsSentence(contract: WorkContract | null, unregistered: readonly Unregistered[]): string {
  // Only the last part of a path is shown, so "reports/a.csv" reads "a.csv". Up to eight of these
  // names are listed.
  const names = (contract?.inputRefs ?? []).flatMap((ref) =>
    ref.kind === 'workspace_file' ? [ref.path.split('/').at(-1)!] : [],
  )
  // Takes up to five names of one kind. With none the result is an empty string, which leaves out
  // the sentence for that kind.
  const listed = (isAmbiguous: boolean) =>
    unregistered
      .filter(({ ambiguous }) => ambiguous === isAmbiguous)
      .slice(0, 5)
      .map(({ name }) => `「${name}」`)
      .join('、')
  const [missing, ambiguous] = [listed(false), listed(true)]
  return [
    names.length > 0 ? `用到的文件已记下当前版本：${names.slice(0, 8).join('、')}。` : '',
    missing
      ? `话里提到的${missing}在这个空间里没找到，没有记成用到的文件；要用的话请在 @Oza 的话里 @ 上它再说一次。`
      : '',
    ambiguous ? `${ambiguous}在这个空间里有几份同名的，没有记成用到的文件；请用户说清是哪一份。` : '',
  ].join('')
}
