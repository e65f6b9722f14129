import { userWordsOf } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { isSdkSyntheticTranscriptEntry } from '../../../../contracts/conversation/transcriptEntries.ts'
import { isJsonObject, listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { hasToolBusinessError } from '../../../base/tools/toolBusinessError.ts'
import { isExternalToolName } from '../../../base/tools/toolNames.ts'
import {
  type TranscriptEntry,
  toConversationEntry,
  wordsOfUser,
} from '../../../workspaces/sessions/transcriptEntry.ts'
import { diffKeyPaths, flattenKeyPaths, type KeyPathChanges } from './keyPaths.ts'

export interface ToolCall {
  kind: 'tool'
  id: string
  name: string
  input: unknown
  attemptNo: number
  startedAt: number | null
  /** Its result was seen. */
  completed: boolean
  isError: boolean
  output: unknown
  durationMs: number | null
  /** It did right what the call of that id had done wrong. */
  correction?: KeyPathChanges & { fixes: string }
}

/** What the agent wrote down in one session of a run. */
export interface Attempt {
  entries: readonly TranscriptEntry[]
  /** Nothing of it is missing. */
  isWhole: boolean
}

export type AttemptEvent = { kind: 'user_words'; text: string } | ToolCall

const CORRECTION_LOOKAHEAD = 5

/** What happened in one attempt, from the transcript of its session: what people said into it, and which tools were called. */
export function extractAttemptEvents(entries: Attempt['entries'], attemptNo: number): AttemptEvent[] {
  const events: AttemptEvent[] = []
  const pending = new Map<string, ToolCall>()
  let hasPrompt = false
  for (const entry of entries) {
    const said = toConversationEntry(entry)
    if (!said || said.isSidechain === true || isSdkSyntheticTranscriptEntry(said)) continue
    const { role, content } = recordOf(said.message)
    const at = Date.parse(stringOf(said.timestamp)) || null
    const blocks = listOf(content).filter(isJsonObject)
    if ((role ?? said.type) === 'assistant') {
      for (const { type, id, name, input } of blocks) {
        if (type !== 'tool_use') continue
        const call: ToolCall = {
          kind: 'tool',
          id: stringOf(id),
          name: stringOf(name) || 'unknown',
          input,
          attemptNo,
          startedAt: at,
          completed: false,
          isError: false,
          output: null,
          durationMs: null,
        }
        pending.set(call.id, call)
        events.push(call)
      }
      continue
    }
    for (const { type, tool_use_id: id, is_error: isError, content: output } of blocks) {
      const call = type === 'tool_result' ? pending.get(stringOf(id)) : undefined
      if (!call) continue
      const durationMs = at && call.startedAt && Math.max(0, at - call.startedAt)
      Object.assign(call, { completed: true, isError: isError === true, output, durationMs })
    }
    const words = wordsOfUser(said)
    if (words === null) continue
    // The house wrote it, with files of the workspace in it.
    const isPrompt = !hasPrompt
    hasPrompt = true
    const text = isPrompt || said.promptSource === 'system' ? '' : userWordsOf(words)
    if (text) events.push({ kind: 'user_words', text })
  }
  annotateCorrections(events)
  return events
}

/** Whether a call came to nothing, whoever says so. */
export const isFailedToolCall = ({ completed, isError, output }: ToolCall): boolean =>
  !completed || isError || hasToolBusinessError(Array.isArray(output) ? { content: output } : output)

export const keyPathsOf = ({ input }: ToolCall) => Object.keys(flattenKeyPaths(input).shape)

/** Only of tools beyond this system: what a routine learns about the others is ours to mend. */
function annotateCorrections(events: readonly AttemptEvent[]): void {
  const calls = events.filter((event) => event.kind === 'tool').filter(({ name }) => isExternalToolName(name))
  calls.forEach((failed, index) => {
    if (!isFailedToolCall(failed)) return
    const later = calls.slice(index + 1).filter(({ name }) => name === failed.name)
    const right = later.slice(0, CORRECTION_LOOKAHEAD).find((call) => !isFailedToolCall(call))
    if (!right || right.correction) return
    const changes = diffKeyPaths(keyPathsOf(failed), keyPathsOf(right))
    if (Object.values(changes).some((paths) => paths.length > 0)) {
      right.correction = { fixes: failed.id, ...changes }
    }
  })
}
