import {
  classifyUpstreamFailure,
  describeUpstreamFailure,
} from '../../../contracts/models/upstreamFailure.ts'
import { type TranscriptEntry, wordsOfUser } from './transcriptEntry.ts'

const COMPACTION = '/compact'
const COMMAND_OUTPUT = /^<local-command-std(out|err)>/

/**
 * The agent program keeps each refusal of the AI service in the service's own words. Pages have never shown those:
 * they told of the turn's failure. And when a conversation had only grown too long they showed nothing, for the host
 * has it compacted and sends the message again, which the program keeps as if the user had said both.
 * Takes the entries in the order of their times, and the ids of those that the host has written.
 */
export function tellFailedCalls(
  entries: readonly TranscriptEntry[],
  hostTurns: ReadonlySet<unknown>,
): TranscriptEntry[] {
  const shown: TranscriptEntry[] = []
  let said: string | null = null
  /** The program notes down late what a compaction has answered, perhaps behind the message that is sent again. */
  let isOutputDue = false
  for (let at = 0; at < entries.length; at++) {
    const entry = entries[at]!
    if (isOutputDue && isCommandOutput(entry)) {
      isOutputDue = false
      continue
    }
    if (entry.isApiErrorMessage !== true) {
      said = wordsOfUser(entry) ?? said
      shown.push(entry)
      continue
    }
    const next = nextNews(entries, at + 1)
    if (entries[next]?.isRunFailure) continue
    if (!entries[next] || wordsOfUser(entries[next]) !== COMPACTION) {
      shown.push(inOurWords(entry))
      continue
    }
    const end = nextNews(entries, next + 1)
    const words = entries[end] ? wordsOfUser(entries[end]) : null
    const isSentAgain = words !== null && (words === said || hostTurns.has(entries[end]!.uuid))
    isOutputDue = !entries.slice(next, end).some(isCommandOutput)
    at = isSentAgain ? end : end - 1
  }
  return shown
}

const isCommandOutput = (entry: TranscriptEntry) => COMMAND_OUTPUT.test(wordsOfUser(entry) ?? '')

/**
 * Where somebody says something, or a turn has failed; behind the last entry when that never happens. A picture that
 * is sent again has no words, but an answer.
 */
function nextNews(entries: readonly TranscriptEntry[], from: number): number {
  for (let at = from; at < entries.length; at++) {
    const entry = entries[at]!
    const words = wordsOfUser(entry)
    const isAnswer = entry.type === 'assistant' && entry.isApiErrorMessage !== true
    if (entry.isRunFailure || isAnswer || (words !== null && !isCommandOutput(entry))) return at
  }
  return entries.length
}

/** Of a turn whose failure nobody has kept. */
function inOurWords(entry: TranscriptEntry): TranscriptEntry {
  const { apiErrorStatus: status, error: sdkError, errorDetails: _, ...rest } = entry
  const failure = classifyUpstreamFailure({
    ...(typeof status === 'number' && { status }),
    ...(typeof sdkError === 'string' && { sdkError }),
  })
  const content = [{ type: 'text', text: `${describeUpstreamFailure(failure)}。` }]
  return { ...rest, message: { ...(rest.message as object), content } }
}
