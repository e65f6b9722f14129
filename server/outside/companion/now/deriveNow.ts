/*
 * Turns the items of one owner, with a few facts about the moment, into the single state that a
 * device or the workbench shows. Both exported derivations start from deriveTable, which sorts the
 * items into groups and lets the first group with something in it fill the tier, the figure's
 * state and the lines. Then they change that fresh result in place: the workbench adds finished
 * work and notes, a device adds sleep and examples for newcomers. Later changes overwrite earlier
 * ones, so their order decides what is read.
 */
import { NOW_TTL_SEC, PROTOCOL } from '../../../../contracts/body/bodyProtocol.ts'
import type { Now } from '../../../../contracts/body/now.ts'
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { lineOf } from './lines.ts'
import type { NowInputs, NowItem } from './nowInputs.ts'
import { doingLineText } from './promises.ts'

export interface NowMoment extends NowInputs {
  nowMs: number
  quietHours: boolean
  /** When something has ended: nobody was disturbed then. */
  isQuietAt(time: string | null): boolean
}

interface Workbench {
  reach: Now['reach'] | null
  /** The invitation to the phone is due. */
  invite: boolean
}

type Starter = NonNullable<Now['starters']>[number]

const CALM = '我这边没有要你管的。'
const TO_THE_COMPUTER = '回电脑看 ›'
const INVITATION = '想交代点什么？挑一件试试，或者直接跟我说。'
const BARE_INVITATION = '想交代点什么，直接跟我说一声就行。'

const HAPPY_MS = 10 * 60_000
const PROOF_MS = 12 * 60 * 60_000
const MINUTE_MS = 60_000

/** For the pages: their user sits before them, so that nothing sleeps, and sees what was done while they were away. */
export function deriveWorkbenchNow(moment: NowMoment, { reach, invite }: Workbench): Now {
  const now = deriveTable(moment)
  if (reach) now.reach = reach
  const proof = findProof(moment)
  if (proof) {
    // Good news never hides what needs somebody.
    if (now.tier !== 'needs_you') {
      const workState = isJustClosed(proof, moment) ? 'happy' : 'idle'
      // Overrides 'working' too: what was finished meanwhile comes before what is still going on.
      Object.assign(now, { tier: 'handled', gaze: false, line1: CALM, workState } satisfies Partial<Now>)
    }
    // Also when somebody is needed: then the first line keeps the need, and this replaces its
    // second line.
    now.line2 = proofLine(proof)
    now.line2Target = { type: 'item', itemId: proof.item_id }
    if (invite) now.invite = true
  }
  // Stands last so that notes win the second line over the finished turn; an invite set above
  // stays.
  if (moment.notes > 0) {
    now.line2 = `你在手机上让我记了 ${moment.notes} 件事 ›`
    now.line2Target = { type: 'notes' }
  }
  return now
}

/** For devices: at night the figure sleeps, and who is new gets examples of what to ask for. */
export function deriveBodyNow(moment: NowMoment, starters: readonly Starter[] | null): Now {
  // Devices get no notes: counts.notes comes out as 0 for them.
  const now = deriveTable({ ...moment, notes: 0 })
  if (moment.quietHours) now.workState = 'quiet'
  if (!moment.neverHandedOff) return now
  now.newcomer = true
  // Null leaves the calm line as it is, while an empty list still brings the bare invitation.
  if (now.tier !== 'quiet' || moment.quietHours || !starters) return now
  if (starters.length > 0) now.starters = starters.slice(0, 3)
  now.line2 = starters.length > 0 ? INVITATION : BARE_INVITATION
  now.line2Target = null
  return now
}

/** The first rule that applies says it all. */
function deriveTable(moment: NowMoment): Now {
  const { items, handedBack, notes } = moment
  const doing = items.filter(({ phase }) => phase === 'doing')
  // What its owner has paused needs nobody.
  const waiting = items
    .filter(({ phase, attention }) => phase === 'waiting' && attention === 'needed')
    .toSorted((one, other) => deadlineOf(one).localeCompare(deadlineOf(other)))
  // needed and stack keep this order, the newest closing first. It relies on closed items having
  // closed_at.
  const closed = items
    .filter((item) => item.phase === 'closed' && isUnseen(item))
    .toSorted((one, other) => other.closed_at!.localeCompare(one.closed_at!))
  const late = items
    .filter(({ phase, promise }) => phase !== 'closed' && promise?.unseenLate && promise.lateLine)
    .toSorted((one, other) => other.seq - one.seq)
  const needed = closed.filter(({ attention }) => attention === 'needed')
  const stack = closed.filter(
    (item) => item.attention === 'none' && item.outcome === 'done' && pageModeOf(item) !== 'none',
  )
  const failed = needed.find(({ must, outcome }) => must === 1 && outcome === 'failed')

  const state = (): Pick<Now, 'tier' | 'workState' | 'gaze' | 'line1' | 'line2' | 'line2Target'> => {
    const needsYou = { tier: 'needs_you', gaze: true, line2: null, line2Target: null } as const
    const calm = { gaze: false, line1: CALM, line2: null, line2Target: null } as const
    if (failed) {
      const line2 = ifNotOf(failed) ?? TO_THE_COMPUTER
      return { ...needsYou, workState: 'error', line1: lineOf(failed), line2, line2Target: targetOf(failed) }
    }
    // The nearest deadline speaks. Without one the key is 'z' and opened_at, which sorts behind
    // the digits of a date, so those follow, the oldest first.
    if (waiting[0]) {
      const [item] = waiting
      const line2 = ifNotOf(item)
      const line2Target = line2 === null ? null : targetOf(item)
      // The gaze ends once this revision was seen, though the item still needs its owner.
      const gaze = isUnseen(item)
      return { ...needsYou, workState: 'waiting_you', gaze, line1: lineOf(item), line2, line2Target }
    }
    if (late[0]) {
      const { lateKind, lateLine } = late[0].promise!
      return { ...needsYou, workState: lateKind === 'broken' ? 'error' : 'waiting_you', line1: lateLine! }
    }
    if (needed[0]) return { ...needsYou, workState: 'waiting_you', line1: lineOf(needed[0]) }
    if (stack[0]) {
      const workState = isJustClosed(stack[0], moment) ? 'happy' : 'idle'
      const line2 = stackLine(stack, moment)
      return { ...calm, tier: 'handled', workState, line2, line2Target: { type: 'stack' } }
    }
    if (doing.length > 0) {
      const line2 = doingLineText(doing.length, earliestLabel(doing))
      return { ...calm, tier: 'working', workState: 'thinking', line2 }
    }
    return { ...calm, tier: 'quiet', workState: 'idle' }
  }

  // A waiting item whose promise is late would count twice. With one such item and one late item
  // in progress, needsYou is 1 + 0 + 1 = 2.
  const lateOnly = late.filter((item) => !waiting.includes(item))
  return {
    protocol: PROTOCOL,
    asOf: new Date(moment.nowMs).toISOString(),
    ttlSec: NOW_TTL_SEC,
    ...state(),
    counts: {
      needsYou: waiting.length + needed.length + lateOnly.length,
      doing: doing.length,
      handedBack,
      notes,
    },
    quietHours: moment.quietHours,
    speakerNameShown: moment.firstWeek,
  }
}

/**
 * A new revision makes an item unseen again: seen at 1, it is unseen at 2.
 */
const isUnseen = ({ seen_revision, revision }: NowItem) => seen_revision === null || seen_revision < revision
const jsonIn = (text: string | null) => recordOf(parseJson(text ?? ''))
const pageModeOf = ({ page }: NowItem) => stringOf(jsonIn(page).mode) || 'none'
const ifNotOf = ({ decide_by }: NowItem) => stringOf(jsonIn(decide_by).ifNot) || null
const targetOf = ({ item_id }: NowItem) => ({ type: 'item' as const, itemId: item_id })
/** What has none comes last. */
const deadlineOf = ({ decide_by, opened_at }: NowItem) => stringOf(jsonIn(decide_by).at) || `z${opened_at}`

const isJustClosed = ({ closed_at }: NowItem, { nowMs }: NowMoment) =>
  nowMs - Date.parse(closed_at!) <= HAPPY_MS

function earliestLabel(doing: readonly NowItem[]): string | null {
  // The empty array drops items without an open promise, so the label is null if none has one.
  const open = doing.flatMap(({ promise }) => (promise?.view.state === 'open' ? promise.view : []))
  return open.toSorted((one, other) => one.dueAt.localeCompare(other.dueAt))[0]?.label ?? null
}

/** The newest comes first. */
function stackLine(stack: readonly NowItem[], { handedBack: count, isQuietAt }: NowMoment): string {
  // The count is handedBack, not the length of the stack, and includes the answer itself: 3 gives
  // 另外 2 件.
  if (stack[0]!.kind === 'answer')
    return count === 1 ? '你问的写好了，放在这儿了 ›' : `你问的写好了，和另外 ${count - 1} 件放在一起 ›`
  if (count === 2 && stack.every((item) => isQuietAt(item.closed_at))) return '昨晚两件没吵你，都办妥了 ›'
  return `还有 ${count} 件办妥了，没吵你 ›`
}

/** The last turn that went on alone and came to a good end. */
function findProof({ items, nowMs }: NowMoment): NowItem | undefined {
  // Without closed_at the age is NaN and the item drops out, so that the sort and proofLine can
  // rely on it.
  return items
    .filter(
      (item) =>
        item.kind === 'turn' &&
        item.outcome === 'done' &&
        item.away_at !== null &&
        isUnseen(item) &&
        nowMs - Date.parse(item.closed_at!) <= PROOF_MS,
    )
    .toSorted((one, other) => other.closed_at!.localeCompare(one.closed_at!))[0]
}

function proofLine({ title, closed_at, away_at }: NowItem): string {
  // Less than five minutes, or a closing before the leaving, gives null and the wording without a
  // duration.
  const duration = awayDurationText((Date.parse(closed_at!) - Date.parse(away_at!)) / MINUTE_MS)
  const what = `${title?.trim() || '那件事'}做完了 ›`
  return duration ? `你走开以后${duration}，${what}` : `你走开没多久，${what}`
}

/**
 * 两 and not 二, since these stand before 个. From ten hours on the number itself is written.
 */
const DIGITS = ['', '一', '两', '三', '四', '五', '六', '七', '八', '九']
const TENS = ['', '十', '二十', '三十', '四十', '五十']

/** As people say it; null for less than five minutes. */
export function awayDurationText(minutes: number): string | null {
  // Down to full fives: 29 becomes 25 and is said as 二十来分钟, while 95 stays and, with 35 over the
  // hour, is 一个半小时.
  const whole = Math.floor(minutes / 5) * 5
  // Written this way round, it also catches NaN.
  if (!(whole >= 5)) return null
  if (whole < 10) return '五分钟'
  if (whole < 60) return `${TENS[Math.floor(whole / 10)]}来分钟`
  const hours = Math.floor(whole / 60)
  const rest = whole % 60
  return `${DIGITS[hours] ?? hours}个${rest === 0 ? '' : rest >= 30 ? '半' : '多'}小时`
}
