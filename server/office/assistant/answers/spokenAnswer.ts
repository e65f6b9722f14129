import { createTakeoverMarkerFilter } from '../../work/takeover/takeoverMarker.ts'
import type { Question, WorkFacts } from './attachedFacts.ts'
import { judgeMarkedAnswer, type MarkedAnswer } from './markedAnswer.ts'

/** An answer as the user hears it while the model speaks: what is stored in the end is what was shown. */
export interface SpokenAnswer {
  readonly text: string
  hear(piece: string): void
  /** Tells what is to follow. A model that has ended in order is given words if it said none. */
  end(isComplete: boolean): MarkedAnswer
}

export function createSpokenAnswer(
  { room, emit }: Pick<Question, 'room' | 'emit'>,
  work: WorkFacts | null,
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
