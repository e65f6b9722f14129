import type { RoomWorkFacts } from '../../work/index.ts'
import { evaluateTakeover } from '../../work/takeover/evaluateTakeover.ts'
import { createTakeoverMarkerFilter, type TakeoverMarkerKind } from '../../work/takeover/takeoverMarker.ts'
import type { Asked, Question } from './attachedFacts.ts'

/** Said in a companion conversation when the request is passed on as a task and the model says nothing more. */
const COMPANION_REROUTE_REPLY = '好，这件事我去办。'

/** Said when the model takes a job over without a word. */
const RECEIPTS = {
  follow: '好，这件事我来跟进。',
  revise: '好，我按你说的改约定。',
  handoff: '好，我来准备转交，交出去之前会请你确认。',
  resume: '知道了，我接着办。',
} as const

export type TakeoverKind = keyof typeof RECEIPTS

/** What becomes of an answer that begins with a takeover marker. */
export interface MarkedAnswer {
  /** The job to take over once the answer is stored. */
  takeover: TakeoverKind | null
  /** The request is one for the assistant's own agent. */
  reroute: boolean
  /** Stands in the place of whatever the model says. */
  instead: string | null
  /** Stands in for an answer without words. */
  fallback: string
}

const PLAIN: MarkedAnswer = { takeover: null, reroute: false, instead: null, fallback: '' }

function judgeMarkedAnswer(
  kind: TakeoverMarkerKind | null,
  room: Asked['room'],
  work: RoomWorkFacts | null,
): MarkedAnswer {
  if (kind === null) return PLAIN
  const isTask = kind === 'delegate' || kind === 'follow' || kind === 'handoff'
  if (room.origin?.kind === 'companion' && isTask) {
    return { ...PLAIN, reroute: true, fallback: COMPANION_REROUTE_REPLY }
  }
  const { ok, note } = evaluateTakeover({
    kind,
    snapshot: work?.snapshot,
    activeTakeover: work?.activeTakeover,
  })
  if (ok && kind !== 'delegate') return { ...PLAIN, takeover: kind, fallback: RECEIPTS[kind] }
  return { ...PLAIN, instead: note }
}

/** An answer as the user hears it while the model speaks: what is stored in the end is what was shown. */
interface SpokenAnswer {
  readonly text: string
  hear(piece: string): void
  /** Tells what is to follow. A model that has ended in order is given words if it said none. */
  end(isComplete: boolean): MarkedAnswer
}

export function createSpokenAnswer(
  { room, emit }: Pick<Question, 'room' | 'emit'>,
  work: RoomWorkFacts | null,
): SpokenAnswer {
  const filter = createTakeoverMarkerFilter()
  let marked: MarkedAnswer | null = null
  let spoken = ''

  function say(text: string): void {
    if (text === '') return
    spoken += text
    emit({ type: 'room-message-delta', text })
  }

  function judge(): MarkedAnswer {
    if (marked) return marked
    marked = judgeMarkedAnswer(filter.kind, room, work)
    say(marked.instead ?? '')
    return marked
  }

  function show(text: string): void {
    if (text !== '' && judge().instead === null) say(text)
  }

  return {
    get text() {
      return spoken
    },
    hear: (piece) => show(filter.push(piece)),
    end(isComplete) {
      show(filter.flush())
      const result = judge()
      if (isComplete && spoken.trim() === '') say(result.fallback)
      return result
    },
  }
}
