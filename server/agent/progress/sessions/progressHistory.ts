/*
 * Replays a conversation's events in one pass, first those in the file, then those that memory
 * still has to write, and keeps a projection of each turn on the way. The state reached at the end
 * also knows which step each tool call belonged to, and this is laid onto the content parts of the
 * messages. Someone who isn't the owner gets the messages back unchanged and no snapshots, and so
 * does everyone when the replay fails.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { foldProgress } from '../state/foldProgress.ts'
import type { ProgressEvent } from '../state/progressEvent.ts'
import { createProgressState, entryOf, type ProgressState } from '../state/progressState.ts'
import { type ProgressProjection, projectProgress, showCutOff } from '../state/projectProgress.ts'
import type { ProgressRecords } from '../store/progressRecords.ts'
import type { Conversations } from './conversations.ts'

/** Adds to a conversation's messages what each tool call was for, and how every turn of it stood at its end. */
export type RestoreProgressHistory = <Message>(
  id: string,
  userId: string | number,
  messages?: Message[],
) => { messages: Message[]; progressSnapshots: ProgressProjection[] }

interface Parts {
  conversations: Conversations
  records: ProgressRecords
  executor: string
  log: Log
}

export function createRestoreProgressHistory(parts: Parts): RestoreProgressHistory {
  const { conversations, records, executor, log } = parts

  // Written events leave the unwritten queue, so none comes twice, and the queue holds the later
  // ones.
  function* eventsOf(id: string): Generator<ProgressEvent> {
    for (const { event } of records.history(id)) yield event
    // Copies, for they still have to be written as they are.
    yield* structuredClone(conversations.held(id)?.unwritten.events ?? [])
  }

  return (givenId, userId, messages = []) => {
    try {
      const id = conversations.resolve(givenId)
      // Ids are compared as text, so 7 matches "7". A conversation without an owner is refused
      // like a foreign one.
      if (conversations.owner(id)?.user_id !== String(userId)) return { messages, progressSnapshots: [] }
      const state = createProgressState(id)
      const snapshots = new Map<string, ProgressProjection>()
      // Starts with the turns running in this process; a turn that is in here neither by this nor
      // by its run.end is shown as cut off.
      const endedOrAtWork = new Set(conversations.held(id)?.sessions.map(({ runId }) => runId))
      const keepSnapshot = () => {
        // A copy, because the state is folded in place and later events could change a snapshot
        // already kept.
        if (state.runId) snapshots.set(state.runId, structuredClone(projectProgress(state, { executor })))
      }
      for (const event of eventsOf(id)) {
        // Has to come before the fold, while the state is still that of the previous turn. With
        // runs a and b, the start of a keeps nothing, the start of b keeps a, and the call after
        // the loop keeps b.
        if (event.type === 'run.start' && event.runId !== state.runId) keepSnapshot()
        foldProgress(state, event, { inPlace: true })
        // It may come after the next turn has begun.
        if (event.type === 'run.end') endedOrAtWork.add(event.runId)
      }
      keepSnapshot()
      return {
        messages: messages.map((message) => identify(state, message)),
        progressSnapshots: [...snapshots].map(([runId, turn]) =>
          endedOrAtWork.has(runId) ? turn : showCutOff(turn),
        ),
      }
    } catch (error) {
      // The conversation must stay readable without it.
      log.warn('[TaskProgress] the history is shown without progress:', codeOf(error) ?? 'failed')
      return { messages, progressSnapshots: [] }
    }
  }
}

function identify<Message>(state: ProgressState, message: Message): Message {
  if (!isRecord(message) || typeof message.uuid !== 'string') return message
  const known = entryOf(state.messages, message.uuid)
  const content = isRecord(message.message) ? message.message.content : message.content
  // A message that the events don't know stays as it is, even if it contains tool calls.
  if (!known || !Array.isArray(content)) return message
  // One entry per content part, at the same index; what the call's binding says replaces what was
  // known of the part.
  const progressIdentities = content.map((part, index) => ({
    ...known.identities[index],
    ...(isRecord(part) && part.type === 'tool_use' ? identityOfCall(state, String(part.id)) : {}),
  }))
  // Parts without an identity stay as empty objects to keep the indexes, but a message with
  // nothing else gets no field at all.
  return progressIdentities.some((identity) => 'runId' in identity)
    ? { ...message, progressIdentities }
    : message
}

/**
 * Gives undefined for a call without a binding, which adds nothing when spread. An empty evidence
 * object becomes null too, unlike the other fields, where only a missing value does.
 */
function identityOfCall(state: ProgressState, toolUseId: string) {
  const binding = entryOf(state.bindings, toolUseId)
  return (
    binding && {
      runId: binding.runId,
      stepId: binding.stepId ?? null,
      stepTitle: binding.stepTitle ?? null,
      runtimeLine: binding.line ?? null,
      evidenceCategory: binding.category ?? null,
      evidenceKind: binding.objectKind ?? null,
      evidenceObject: binding.object || null,
      taskProgressEnabled: true,
    }
  )
}
