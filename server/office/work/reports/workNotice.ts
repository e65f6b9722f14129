/*
 * Builds the notices a conversation shows about a work: taking it on, a changed contract, a pause,
 * a new place to report, a handoff that waits for an answer, and takeovers that failed or were
 * refused. The builders only turn records into a WorkNotice and write nothing themselves. Stored
 * content is JSON, which parseWorkNotice checks on the way back and renderWorkNoticeText flattens
 * to plain text. A handoff notice has to pass through projectHandoffConfirmNotice before it is
 * shown, because its buttons depend on the draft's present state.
 */
import { type WorkNotice, workNoticeSchema } from '../../../../contracts/work/workNotice.ts'
import type { RoomTakeover, TakeoverEffect } from '../../../agent/rooms/index.ts'
import { parseJson } from '../../../base/data/jsonValues.ts'
import { clip } from '../clip.ts'
import type { RevisionEffect } from '../store/index.ts'
import type { ContractDiff, HandoffDraft, Revision, Work } from '../store/records.ts'
import { listed, placeName, type WorkNames } from './cardParts.ts'

/**
 * What the assistant itself says about changes to a work. Its voice is plain: no cheering, no polite fillers, no
 * internal words, and never its own name but as the mention "@Oza".
 */

export const WORK_NOTICE_MESSAGE_KIND = 'work_notice'

/**
 * Belongs to no employee or workspace, so the id is null. Notices share this one object, and
 * freezing it keeps one user of it from changing the author for the others.
 */
export const MIVO_NOTICE_AUTHOR = Object.freeze({ kind: 'mivo', id: null } as const)

/** One notice for each fact, however often it is written. */
export const workNoticeMessageId = {
  claim: (workId: string) => `claim:${workId}`,
  // The number keeps revisions apart: revisions 2 and 3 of work w1 get `revision:w1:2` and
  // `revision:w1:3`, while writing revision 2 again meets the same id.
  revision: (workId: string, revision: number) => `revision:${workId}:${revision}`,
  pause: (blockerId: string) => `pause:${blockerId}`,
  location: (workId: string, conversationId: string) => `location:${workId}:${conversationId}`,
  handoffConfirm: (draftId: string) => `handoff:${draftId}`,
  takeoverFailed: (takeoverId: string) => `takeover-failed:${takeoverId}`,
}

interface About {
  work: Work
  names?: WorkNames
}

/**
 * Empty lines are dropped here, so a builder passes '' for a part that has nothing to say. Notices
 * made this way have no actions.
 */
function notice(
  type: WorkNotice['type'],
  { work }: Pick<About, 'work'>,
  lines: readonly string[],
): WorkNotice {
  const { workId, title } = work
  return { version: 1, type, workId, title, lines: lines.filter(Boolean), actions: [] }
}

export function buildClaimNotice({ work, names = {} }: About): WorkNotice {
  // `||` lets an empty goal, not just a missing one, fall back to the title.
  return notice('claim', { work }, [
    `我开始跟进：${clip(work.contract?.goal || work.title, 120)}`,
    `等${names.employeeName || '员工'}这一轮结束后接手，之后的进展和结果都会回到这里。`,
    '不想让我跟了，点状态条上的停止。',
  ])
}

const SOURCES: Readonly<Record<Revision['source'], (place: string) => string>> = {
  mivo_turn: () => '按你跟我说的，约定改了',
  room_takeover: (place) => `按你在${place}会话里 @Oza 说的，约定改了`,
  execution_session: (place) => `按你在${place}会话里直接说的，约定改了`,
  scope_narrowing: () => '按你说的，范围缩小了',
}

/** What the revision does to the work. */
const EFFECTS: Readonly<Record<RevisionEffect, string>> = {
  next_start: '还没有开始做，开始时就按新约定来。',
  queued: '已经排上，接下来按新约定做。',
  stopping: '手上的处理正在停下，停稳后按新约定接着做。',
  reopened: '上一版留着，接下来按新约定再出一版。',
  pending: '这一版正在核对，核对完再按新约定接着做。',
}

export function buildRevisionNotice({
  work,
  revision,
  effect = null,
  names = {},
}: About & {
  revision: Pick<Revision, 'source' | 'diff' | 'userQuote'>
  effect?: RevisionEffect | null
}): WorkNotice {
  const { source, diff, userQuote } = revision
  // The reader first learns where the change came from, then what changed, then their own words,
  // then what happens next. A source without an entry gets the general sentence, and an unknown
  // place becomes '' so that no `undefined` ends up in the text.
  return notice('revision', { work }, [
    SOURCES[source]?.(placeName(names.workspaceName) ?? '') ?? '约定改了',
    ...describeContractDiff(diff),
    userQuote ? `你说：“${clip(userQuote, 120)}”` : '',
    effect ? EFFECTS[effect] : '',
  ])
}

/**
 * A changed field without an entry here gives no line at all, so a new contract field needs its
 * words added before it is mentioned.
 */
const FIELDS: Readonly<Record<string, string>> = {
  goal: '要做的事',
  period: '期间',
  coverage: '覆盖范围',
  inputRefs: '用到的材料',
  outputs: '要交的成果',
  requirements: '要求',
  constraints: '限制',
}

/**
 * With changed ['goal', 'coverage'] and one added unit, the result is the `新增覆盖` line and then
 * `改了要做的事`: coverage isn't named twice once its units are listed. An empty diff gives an empty
 * list.
 */
export function describeContractDiff(diff: ContractDiff): string[] {
  const { changed = [], coverage, addedRequirements = [], addedConstraints = [] } = diff
  const { removed = [], added = [] } = coverage ?? {}
  const hasUnits = removed.length + added.length > 0
  return [
    ...(removed.length > 0 ? [`不再覆盖：${listed(removed, 10, 200)}`] : []),
    ...(added.length > 0 ? [`新增覆盖：${listed(added, 10, 200)}`] : []),
    ...changed.flatMap((field) =>
      FIELDS[field] && !(field === 'coverage' && hasUnits) ? [`改了${FIELDS[field]}`] : [],
    ),
    ...addedRequirements.map((text) => `新加要求：${clip(text, 80)}`),
    ...addedConstraints.map((text) => `新加限制：${clip(text, 80)}`),
  ]
}

export function buildPauseNotice({
  work,
  names = {},
  expiresAt = null,
}: About & { expiresAt?: string | null }): WorkNotice {
  const place = placeName(names.workspaceName)
  // Takes the date as it stands in the ISO string: 2027-01-01T00:00:00.000Z gives 2027-01-01, with
  // no shift to the reader's time zone.
  const limit = expiresAt ? `；${expiresAt.slice(0, 10)} 前没说继续，会按已有部分记为未完成` : ''
  return notice('pause', { work }, [
    '已暂停：这件工作先不做了，已经形成的部分会保留。',
    `说“继续”就接着做${limit}。`,
    place ? `处理的空间：${place}` : '',
  ])
}

export function buildLocationNotice({ work }: Pick<About, 'work'>): WorkNotice {
  return notice('location', { work }, ['好的，这件工作的进展和结果之后回到这里。'])
}

export function buildHandoffConfirmNotice({
  draft,
  names = {},
  materials = [],
}: {
  draft: Pick<HandoffDraft, 'draftId' | 'contract' | 'target'>
  names?: WorkNames
  /** As the user knows them. */
  materials?: readonly string[]
}): WorkNotice {
  const { draftId: ref, contract, target } = draft
  const place = placeName(names.workspaceName) ?? '那个空间'
  // Holds the name itself or something falsy, not a strict boolean. An employee whose name isn't
  // known is shown by place alone.
  const isPerson = target.executor.kind === 'employee' && names.employeeName
  const goal = clip(contract?.goal, 200)
  const lines = [
    `交给：${isPerson ? `${names.employeeName}（${place}）` : place}`,
    goal && `做什么：${goal}`,
    materials.length > 0 ? `带上：${listed(materials, 10, 200)}` : '不带文件',
    '结果会回到这个会话。',
  ]
  // Put together by hand because notice() needs a work and gives no actions. The buttons and
  // draftId carry the same draft id, so an answer can be matched to its draft.
  return {
    version: 1,
    type: 'handoff_confirm',
    workId: null,
    title: goal || '交给别的空间',
    lines: lines.filter(Boolean),
    actions: [
      { kind: 'confirm_handoff', label: '交给它', ref },
      { kind: 'decline_handoff', label: '先不了', ref },
    ],
    draftId: ref,
  }
}

/** The stored card never changes: whoever shows it shows how the question stands now. */
export function projectHandoffConfirmNotice(
  notice: WorkNotice,
  draft: Pick<HandoffDraft, 'state' | 'expiresAt' | 'workId'> | null,
  now = Date.now(),
): WorkNotice {
  if (notice.type !== 'handoff_confirm' || !draft) return notice
  const { state, expiresAt, workId } = draft
  // The expiry must be strictly later than now: a draft that expires at this very moment has
  // expired, and so has one whose date can't be parsed, since a comparison with NaN is false.
  if (state === 'awaiting_confirm' && Date.parse(expiresAt) > now) return { ...notice, settled: null }
  const settled: Partial<Record<typeof state, string>> = {
    confirmed: '已交出，结果会回到这里',
    declined: '好的，先不交',
  }
  // Copies the notice and leaves the given one as it was. A state without its own text, or an
  // awaiting draft past its expiry, gets the expired sentence. Spreading false adds nothing, so
  // the work id is replaced only after a confirmation.
  return {
    ...notice,
    actions: [],
    settled: settled[state] ?? '这张确认卡已经过期，什么都没有交出',
    ...(state === 'confirmed' && { workId }),
  }
}

const TAKEN_EFFECT: Readonly<Record<string, string>> = {
  claim: '已经开始跟进这件工作，但约定可能没写完整，可以在状态条里看看',
  revision: '约定已经改了一版',
  supplement: '补充已经交给了这件工作',
  narrowing: '这件工作的范围已经按你的话缩小',
  handoff_draft: '交接确认卡已经发出，点不点由你',
}

/** Tells truly what stays of a takeover that went wrong. */
export function buildTakeoverFailedNotice({
  takeover,
  effects = takeover.committedEffects,
}: {
  takeover: Pick<RoomTakeover, 'committedEffects'>
  effects?: readonly Pick<TakeoverEffect, 'type'>[] | null
}): WorkNotice {
  // Null counts as no effects, while leaving the argument out takes the committed ones. Two
  // `supplement` effects give one sentence, since equal texts merge in the order of their first
  // appearance.
  const stays = [...new Set((effects ?? []).flatMap(({ type }) => TAKEN_EFFECT[type] ?? []))]
  const lines =
    stays.length > 0
      ? [
          '刚才那件事没有全部办完。',
          ...stays.map((text) => `${text}。`),
          '其余的没有改动，需要的话再 @Oza 说一次。',
        ]
      : ['刚才那件事没办成，什么都没改。需要的话再 @Oza 说一次。']
  return { version: 1, type: 'takeover_failed', workId: null, title: null, lines, actions: [] }
}

/** For a job that the assistant has said to take, and could not. */
export function buildTakeoverRefusedNotice(reason: string): WorkNotice {
  const why: Readonly<Record<string, string>> = {
    'takeover-busy': '我还在办这个会话里的上一件事，刚说的这件没有接。办完再 @Oza 说一次。',
    'not-awaiting': '刚才问你的那件事已经结束了，没有接着办。需要的话再 @Oza 说一次。',
  }
  // A reason without its own text still gets an answer, so a refusal is never silent.
  const lines = [why[reason] ?? '刚说的这件事没有接成，什么都没改。需要的话再 @Oza 说一次。']
  return { version: 1, type: 'takeover_failed', workId: null, title: null, lines, actions: [] }
}

export function parseWorkNotice(content: string): WorkNotice | null {
  // safeParse leaves `data` undefined when the shape doesn't match, so such content gives null
  // instead of an exception.
  return workNoticeSchema.safeParse(parseJson(content)).data ?? null
}

/**
 * Takeover notices have a null title, hence the fallback heading. Two lines and a settled text
 * make four lines in all, heading included.
 */
export function renderWorkNoticeText({ title, lines, settled }: WorkNotice): string {
  return [`【${title ?? '没有办完'}】`, ...lines, ...(settled ? [settled] : [])].join('\n')
}
