/*
 * Takes what a user adds to a work, such as files, a narrower scope or the word to go on, and
 * turns it into one recorded supplement. It comes in either as raw input from a conversation or as
 * text and pictures from the conversation in which the work is carried out. Both ways look for an
 * earlier supplement from the same message, copy new files into the target workspace and then call
 * `supply`, which deletes the copies again if the supplement is not taken. The first way ends in a
 * receipt whose reply tells the user what was received and what happens next.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { parseOrRefuse } from '../../../../contracts/work/validationIssues.ts'
import type { WorkContract, WorkInputRef } from '../../../../contracts/work/workContract.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { parseSupplyWorkInput, type SupplyWorkInput } from '../../../../contracts/work/workInputs.ts'
import type { WorkPhase } from '../../../../contracts/work/workPhases.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { CapabilityDirectory } from '../directory/capabilityDirectory.ts'
import type { AwayWorkspaces } from '../execution/awayWorkspaces.ts'
import { isAway } from '../execution/blockers.ts'
import { type Attachment, copyAttachment, type InboxPlace, layPicture } from '../inputs/copyAttachment.ts'
import type { ResolveWorkInputs } from '../inputs/workInputs.ts'
import { placeName } from '../reports/cardParts.ts'
import type { ResolveWorkNames } from '../reports/workNames.ts'
import type { Blocker, SupplementItem, Work, WorkStore } from '../store/index.ts'
import type { NewSupplement } from '../store/supplements.ts'
import {
  hasExplicitContinueIntent,
  hasExplicitNarrowingIntent,
  roomBrakeIntent,
} from '../words/userIntent.ts'
import type { Callers } from './callers.ts'
import type { WorkContext } from './context.ts'
import { awayNote, continueTrigger, type Display, isContinuable, type WorkViews } from './workViews.ts'

export interface SupplyingNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName'>
}

export interface SupplementReceipt extends Display {
  ok: true
  replayed: boolean
  workId: string
  title: string
  queued: boolean
  reply: string
  guidance: string
}

/** Whatever is added to a work goes one way: it is recorded, and a work that waits for it goes on, once. */
export interface Supplying {
  supplyWork(ctx: WorkContext, raw: unknown): Promise<SupplementReceipt>
  /** What the user says to the employee in the conversation in which the work is carried out. */
  supplyFromExecutionSession(words: {
    userId: string | number
    work: Work
    text: string
    /** As the page sends them with a message. */
    images?: readonly unknown[]
    clientRequestId: string | null
  }): Promise<{ workId: string; queued: boolean; replayed: boolean; phase: WorkPhase; title: string }>
}

/** More than people type; what they paste beyond it belongs in a file. */
const EXECUTION_SUPPLEMENT_CHARS = 100_000
const GUIDANCE =
  '按 reply 告诉用户（可以润色语气，但交给了哪个空间、用于哪件工作、接下来会怎样都要说到）。不要说已经做完；不要提工作编号、文件路径或目录名。'

const rejected = (message: string) => new WorkError('WORK_SUPPLY_REJECTED', message)

export function createSupplying(
  needs: SupplyingNeeds,
  parts: {
    store: WorkStore
    callers: Callers
    views: WorkViews
    away: Pick<AwayWorkspaces, 'supply'>
    directory: CapabilityDirectory
    resolveInputs: ResolveWorkInputs
    namesOf: ResolveWorkNames
  },
): Supplying {
  const { store, callers, views, away } = parts

  async function pathOf(projectName: string, userId: string): Promise<string> {
    const project = await needs.catalogue.findProjectByName(projectName, userId)
    if (project) return project.fullPath
    throw new WorkError('WORK_TARGET_UNAVAILABLE', '找不到对应的工作空间，材料没有交过去')
  }

  /** Whether the work goes on at the user's word alone. */
  function mayContinue(ctx: WorkContext, work: Work, input: SupplyWorkInput): boolean {
    // There are three outcomes: true, false and a refusal. A wish to continue that doesn't fit the
    // work's state is refused only when it came alone; with attachments, placed files or a
    // narrowing beside it, it is dropped and the rest is still considered. Empty lists count as
    // nothing brought.
    if (!input.continue) return false
    const blocker = views.blockerOf(work)
    const isAlone = !input.attachments?.length && !input.placed?.length && !input.narrowScope
    if (!blocker) {
      if (!isAlone) return false
      throw rejected(`这件工作现在${views.displayOf(work).displayLabel}，不用说继续`)
    }
    if (!isContinuable(blocker)) {
      if (!isAlone) return false
      if (isAway(blocker)) throw rejected(awayNote(blocker))
      throw rejected('这件工作在等材料：光说继续补不上缺的东西，要补上材料，或者由用户缩小范围')
    }
    // The flag in the input is not enough: the user's own message must say it, even when material
    // came along.
    if (hasExplicitContinueIntent(ctx.userMessage ?? '')) return true
    throw new WorkError('WORK_PERMISSION_REQUIRED', '要接着做，需要用户在这条消息里明确说“继续”')
  }

  /** What is left out at the user's word; null when nothing is. */
  function narrowingOf(
    ctx: WorkContext,
    work: Work,
    { narrowScope }: SupplyWorkInput,
  ): NonNullable<NewSupplement['narrowing']> | null {
    if (!narrowScope) return null
    if (!hasExplicitNarrowingIntent(ctx.userMessage ?? '')) {
      throw new WorkError(
        'WORK_PERMISSION_REQUIRED',
        '缩小范围需要用户明确说不等了、或只要哪些部分；请先和用户确认',
      )
    }
    // The attempt that runs works by what it began with, and would be refused at its end.
    if (work.phase !== 'waiting_input') {
      throw new WorkError(
        'WORK_STATE_CONFLICT',
        '这件工作现在没有在等补充，不能直接缩小范围；要改约定请用 revise_work',
        { workId: work.workId },
      )
    }
    const agreed = work.contract?.coverage?.expectedUnits
    if (!work.contract || !agreed) throw rejected('这件工作没有限定范围，要限定请用 revise_work')
    // With A, B and C agreed and A, A, C asked for, the set gives A and C, and B is what is left
    // out. Asking for D is refused. Asking for all three gives null, so that nothing counts as
    // narrowed.
    const expectedUnits = [...new Set(narrowScope.expectedUnits)]
    const added = expectedUnits.find((unit) => !agreed.includes(unit))
    if (added)
      throw rejected(`「${added}」不在约定的范围里：补充时只能去掉，不能新增；要新增请用 revise_work`)
    const excludedUnits = agreed.filter((unit) => !expectedUnits.includes(unit))
    if (excludedUnits.length === 0) return null
    const contract: WorkContract = { ...work.contract, coverage: { expectedUnits } }
    return {
      baseRevision: work.contractRevision,
      contract,
      contractHash: contentHash(contract),
      excludedUnits,
    }
  }

  async function findPlaced(
    work: Work,
    placed: NonNullable<SupplyWorkInput['placed']>,
    workspacePath: string,
  ) {
    if (placed.length === 0) return []
    // The capability card serves only to supply the datasets, so files alone don't cause it to be
    // derived.
    const hasDatasets = placed.some(({ kind }) => kind === 'dataset_revision')
    const card = hasDatasets
      ? await parts.directory.deriveCapabilityCard(work.ownerUserId, work.target.projectName)
      : null
    const target = { workspacePath, datasets: card?.datasets ?? [] }
    const { pinnedRefs } = await parts.resolveInputs({ inputRefs: placed as WorkInputRef[], target })
    // A record yields no item. The `!` marks rely on the resolver having pinned a file with its
    // fingerprint and a dataset with its revision.
    return pinnedRefs.flatMap((ref): SupplementItem[] => {
      if (ref.kind === 'workspace_file') return [{ ...ref, fingerprint: ref.fingerprint! }]
      if (ref.kind === 'record') return []
      return [{ ...ref, revision: ref.revision! }]
    })
  }

  /** Everything that was brought, in its place; nothing stays behind when some of it can't be had. */
  async function collectItems(
    ctx: WorkContext,
    work: Work,
    { attachments = [], placed = [] }: SupplyWorkInput,
  ): Promise<{ items: SupplementItem[]; copied: string[] }> {
    if (attachments.length + placed.length === 0) return { items: [], copied: [] }
    const { workId, ownerUserId } = work
    const targetPath = await pathOf(work.target.projectName, ownerUserId)
    // Placed things are looked up before anything is copied, so a failure here leaves no files to
    // remove.
    const items = await findPlaced(work, placed, targetPath)
    if (attachments.length === 0) return { items, copied: [] }
    // In a takeover the attachments come from the workspace of that conversation, otherwise from
    // the project of the context. Both paths are looked up as the work's owner, not as the
    // speaker.
    const originPath = await pathOf(ctx.takeover?.scope.workspaceId ?? ctx.projectName ?? '', ownerUserId)
    const brought = await bring(attachments, { targetPath, workId }, ({ path }, place) =>
      copyAttachment(originPath, path, place),
    )
    return { items: [...items, ...brought.items], copied: brought.copied }
  }

  /** Into one folder, or nowhere. */
  async function bring<Given>(
    given: readonly Given[],
    { targetPath, workId }: Pick<InboxPlace, 'targetPath' | 'workId'>,
    copy: (each: Given, place: InboxPlace, index: number) => Promise<Attachment>,
  ): Promise<{ items: Attachment[]; copied: string[] }> {
    // Counts on from the supplements already recorded: with two there, this batch is number 3, and
    // all its files share that number.
    const supplyNo = store.listOutcomes(workId, { kind: 'supplement' }).length + 1
    const items: Attachment[] = []
    const copied: string[] = []
    try {
      for (const [index, each] of given.entries()) {
        const item = await copy(each, { targetPath, workId, supplyNo }, index)
        // Noted right after each copy, so if the third of three files fails, the first two are
        // deleted and the error goes on to the caller.
        copied.push(join(targetPath, item.copy.path))
        items.push(item)
      }
      return { items, copied }
    } catch (error) {
      await discard(copied)
      throw error
    }
  }

  /** What was copied for it goes when it is refused, or was taken from the same message before. */
  async function supply(
    supplement: Parameters<AwayWorkspaces['supply']>[0],
    trigger: Parameters<AwayWorkspaces['supply']>[1],
    copied: readonly string[],
  ): ReturnType<AwayWorkspaces['supply']> {
    // Stays false when `away.supply` throws and when it reports a replay. Nothing was taken from
    // this call then, so `finally` deletes the fresh copies.
    let isTaken = false
    try {
      const supplied = await away.supply(supplement, trigger)
      isTaken = !supplied.replayed
      return supplied
    } finally {
      if (!isTaken) await discard(copied)
    }
  }

  async function receiptOf(
    ctx: WorkContext,
    about: {
      /**
       * The work as it stood before the supply, since the wording depends on whether it was
       * waiting then; `work` is how it stands afterwards.
       */
      before: Work
      work: Work
      items: SupplementItem[]
      excludedUnits?: string[]
      queued: boolean
      replayed: boolean
    },
  ): Promise<SupplementReceipt> {
    const { work, items, queued, replayed } = about
    const { workId, title, reportTo } = work
    const display = views.displayOf(work)
    const names = await parts.namesOf(work)
    const place = placeName(names.workspaceName) ?? '目标空间'
    // Compares the conversation that gets the report with the one spoken in, taking the takeover's
    // before the session's, to say where the result will appear.
    const isHere = reportTo.conversationId === (ctx.takeover?.scope.conversationId ?? ctx.sessionId)
    const lines = [
      ...items.map((item) => describeItem(item, place, title)),
      ...(about.excludedUnits?.length
        ? [
            `「${title}」的范围已按你的确认缩小，这次不含：${about.excludedUnits.slice(0, 8).join('、')}。报告会写明覆盖边界。`,
          ]
        : []),
      describeNext({
        who: names.employeeName ?? place,
        queued,
        replayed,
        isHere,
        isWaiting: about.before.phase === 'waiting_input',
        blocker: views.blockerOf(work),
        label: display.displayLabel,
      }),
    ]
    const reply = lines.join('')
    return { ok: true, replayed, workId, title, ...display, queued, reply, guidance: GUIDANCE }
  }

  return {
    async supplyWork(ctx, raw) {
      const input = parseOrRefuse(parseSupplyWorkInput, raw, '补充的内容不完整或格式不对')
      callers.requireInteractive(ctx)
      const { work, scope } = callers.requireWork(ctx, input.workId)
      callers.requireTakeoverBound(ctx, scope, work)
      const { workId } = work
      const { takeover } = ctx
      // The prefix keeps ids of room messages apart from request ids. Without either, the
      // reference is null and a repeat can't be recognised here.
      const messageRef = takeover ? `room:${takeover.inboundMessageId}` : (ctx.clientRequestId ?? null)
      const requestHash = contentHash(input)
      // A repeat is answered before the checks below, which judge the present state: if the first
      // “继续” has already set the work going, `mayContinue` would find no blocker and refuse the
      // second. Nothing is copied or supplied again.
      if (messageRef && store.findSupplement(workId, messageRef, requestHash)) {
        return receiptOf(ctx, { before: work, work, items: [], queued: false, replayed: true })
      }
      // This check and the next two come before `collectItems`, so a refusal by them leaves no
      // copied files behind.
      store.assertTakesSupplements(workId)
      const isContinued = mayContinue(ctx, work, input)
      const narrowing = narrowingOf(ctx, work, input)

      const { items, copied } = await collectItems(ctx, work, input)
      const hasMaterial = items.length > 0 || narrowing !== null
      const body = { material: hasMaterial, items, ...(isContinued && { continue: true }) }
      const source = takeover ? 'room_takeover' : 'mivo_turn'
      // Material decides the trigger even when the user also said to continue; the blocker is
      // asked only when nothing was brought or narrowed.
      const trigger = hasMaterial ? 'supplement' : continueTrigger(views.blockerOf(work))
      const supplement = { workId, scope, source, body, messageRef, requestHash, narrowing } as const
      const supplied = await supply(supplement, trigger, copied)
      return receiptOf(ctx, {
        before: work,
        items,
        excludedUnits: narrowing?.excludedUnits ?? [],
        work: supplied.work,
        queued: supplied.queued !== null,
        replayed: supplied.replayed,
      })
    },

    async supplyFromExecutionSession({ userId, work, text, images = [], clientRequestId }) {
      const { workId, ownerUserId, title } = work
      if (ownerUserId !== String(userId)) {
        throw new WorkError('WORK_PERMISSION_REQUIRED', '这件工作不是你的')
      }
      const blocker = views.blockerOf(work)
      const words = text.trim()
      // Measured after trimming; exactly 100,000 characters still pass.
      if (words.length > EXECUTION_SUPPLEMENT_CHARS) {
        throw rejected('这段话太长，没能记给这件工作：请存成文件放进工作空间，再说一次')
      }
      // Only a blocker that the user's word can lift makes “继续” a command; otherwise it is
      // recorded as ordinary text.
      const saysContinue = blocker !== null && isContinuable(blocker) && roomBrakeIntent(text) === 'continue'
      const requestHash = contentHash([words, images])
      const isKnown = clientRequestId && store.findSupplement(workId, clientRequestId, requestHash)
      // A message already known lays no pictures a second time but still goes to `supply`, whose
      // answer gives the work's phase. Pictures are numbered from 1 in the order they were sent.
      const { items, copied } =
        images.length === 0 || isKnown
          ? { items: [], copied: [] }
          : await bring(
              images,
              { targetPath: await pathOf(work.target.projectName, ownerUserId), workId },
              (picture, place, index) => layPicture(picture, index + 1, place),
            )
      // What is said in this conversation counts as material even when it is words alone, so a
      // short remark is recorded with empty `items`.
      const body = {
        material: true,
        items,
        text: words,
        via: 'execution_session',
        ...(saysContinue && { continue: true }),
      }
      const about = { workId, scope: work, source: 'execution_session' as const }
      const supplied = await supply(
        { ...about, body, messageRef: clientRequestId, requestHash },
        blocker?.kind === 'paused' ? 'continue_after_pause' : 'supplement',
        copied,
      )
      const { queued, replayed } = supplied
      return { workId, queued: queued !== null, replayed, phase: supplied.work.phase, title }
    },
  }
}

/**
 * `force` passes over files that are already gone, and other failures are swallowed, so clearing
 * up never replaces the error that led to it.
 */
const discard = (paths: readonly string[]) =>
  Promise.all(paths.map((path) => rm(path, { force: true }).catch(() => {})))

function describeItem(item: SupplementItem, place: string, title: string): string {
  switch (item.kind) {
    case 'attachment':
      return `「${item.name}」已交给${place}，用于「${title}」这件工作。`
    case 'workspace_file':
      // Only the last part of the path is told: `in/a.csv` becomes `a.csv`, in keeping with the
      // guidance not to mention paths.
      return `已在${place}找到你放好的「${item.path.split('/').at(-1)}」，作为「${title}」的补充。`
    case 'dataset_revision':
      return `已核对${place}的业务数据（当前第 ${item.revision} 版），作为「${title}」的补充。`
  }
}

/**
 * The first case that fits wins, so the order carries meaning. A replay for a work that wasn't
 * waiting gets the sentence about its present state, not the one about repeats; the away and
 * paused notes are reached only by a waiting work that was not queued.
 */
function describeNext(next: {
  who: string
  queued: boolean
  replayed: boolean
  isHere: boolean
  isWaiting: boolean
  blocker: Blocker | null
  label: string
}): string {
  if (next.queued) {
    const place = next.isHere ? '结果会回到这个会话。' : '结果会送回原来跟进它的那个会话。'
    return `${next.who}会先核对补充的材料，再接着完成，不用重新交代；${place}`
  }
  if (!next.isWaiting) {
    return `这件工作现在${next.label}，补充已经记下：这次处理用不上，如果它再停下来，下一次会一起核对。`
  }
  if (next.replayed) return '这条补充之前已经收到，不会重复处理。'
  if (next.blocker && isAway(next.blocker)) return `补充已经记下。${awayNote(next.blocker)}`
  if (next.blocker?.kind === 'paused')
    return '补充已经记下。这件工作已经暂停；你说“继续”后会把这份补充一起核对。'
  // What is left is a work that was waiting, was not queued again and is neither away nor paused.
  return `补充已经记下。上一次处理还没确认停下，为了不重复做，${next.who}先不接着做；你说“继续”后会把这份补充一起核对。`
}
