import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'

/** What the assistant can say, on the first line of an answer, that it does with a job. */
export type TakeoverMarkerKind = 'follow' | 'revise' | 'handoff' | 'resume' | 'delegate'

const KINDS: ReadonlyMap<string, TakeoverMarkerKind> = new Map([
  ['跟进', 'follow'],
  ['修订', 'revise'],
  ['交出', 'handoff'],
  ['续', 'resume'],
  ['交代', 'delegate'],
])

/** Models copy the form in which a conversation names its speakers. */
const LABELS = [ASSISTANT_NAME.toLowerCase(), 'mivo', '欧扎'].flatMap((name) => [`[${name}]`, `【${name}】`])
const MARKER = /^\[\[接活[:：]([^\]\n]{0,20})\]\]\s*/
const MARKER_BEGINNING = /^\[(?:\[(?:接(?:活(?:[:：](?:[^\]\n]{0,20}\]?)?)?)?)?)?$/

interface Opening {
  kind: TakeoverMarkerKind | null
  marker: boolean
  /** Without the label and the marker's line. */
  text: string
}

/** Takes off the marker with which an answer begins, and the assistant's own name in front of it. */
export function stripTakeoverMarker(answer: string): Opening {
  const { kind, marker, text } = readOpening(answer)
  return { kind, marker, text }
}

/** Does the same to an answer that arrives in pieces, and holds back no more than it has to. */
export interface TakeoverMarkerFilter {
  /** What may be shown now. */
  push(piece: string): string
  /** What is left at the end. */
  flush(): string
  /** Known before the first text is shown. */
  readonly kind: TakeoverMarkerKind | null
}

export function createTakeoverMarkerFilter(): TakeoverMarkerFilter {
  let held = ''
  let isOpen = false
  let kind: TakeoverMarkerKind | null = null

  const release = (text: string) => {
    isOpen = true
    held = ''
    return text
  }
  return {
    push(piece) {
      if (isOpen) return piece
      held += piece
      const opening = readOpening(held)
      kind = opening.kind
      return opening.mayGoOn ? '' : release(opening.text)
    },
    flush: () => (isOpen ? '' : release(readOpening(held).text)),
    get kind() {
      return kind
    },
  }
}

/** `mayGoOn` tells that what follows can still change how the beginning is to be read. */
function readOpening(answer: string): Opening & { mayGoOn: boolean } {
  const start = answer.trimStart()
  const afterLabel = stripAssistantSelfLabel(start)
  const [line, word] = MARKER.exec(afterLabel) ?? []
  const text = line === undefined ? afterLabel : stripAssistantSelfLabel(afterLabel.slice(line.length))
  const isAsItWas = text === start
  return {
    kind: KINDS.get(word?.trim() ?? '') ?? null,
    marker: line !== undefined,
    text: isAsItWas ? answer : text,
    mayGoOn:
      text === '' ||
      (line === undefined && MARKER_BEGINNING.test(text)) ||
      ((isAsItWas || line !== undefined) && LABELS.some((label) => label.startsWith(text.toLowerCase()))),
  }
}

/** Takes off the assistant's own name with which a text begins. */
export function stripAssistantSelfLabel(text: string): string {
  const label = LABELS.find((each) => text.slice(0, each.length).toLowerCase() === each)
  return label ? text.slice(label.length).replace(/^\s*[:：]?\s*/, '') : text
}
