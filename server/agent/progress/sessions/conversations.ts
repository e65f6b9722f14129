import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { foldProgress } from '../state/foldProgress.ts'
import {
  PROGRESS_VERSION,
  type ProgressEvent,
  type ProgressEventData,
  type ProgressEventType,
} from '../state/progressEvent.ts'
import { createProgressState, entryOf, type ProgressState } from '../state/progressState.ts'
import type { ProgressOwner, ProgressRecords } from '../store/progressRecords.ts'
import type { Replay } from '../store/replay.ts'
import type { ProgressSession } from './progressSession.ts'

/** A conversation that is ahead of the file, or whose turn runs here: its one state is the one in here. */
export interface HeldConversation {
  readonly id: string
  owner: ProgressOwner | null
  state: ProgressState
  /** The turns that run now; the last is the newest, and as a rule the only one. */
  sessions: ProgressSession[]
  /** What the file doesn't have yet, in the order in which it gets it. */
  unwritten: { owner: boolean; aliases: string[]; events: ProgressEvent[] }
}

export interface EventFields<Type extends ProgressEventType> {
  type: Type
  runId: string
  data: ProgressEventData[Type]
  skillInstanceId?: string | undefined
  stageId?: string | undefined
}

export interface Conversations {
  /** The conversation that an id leads to. */
  resolve(id: string): string
  owner(id: string): ProgressOwner | null
  state(id: string): ProgressState
  held(id: string): HeldConversation | undefined
  /** Brings the conversation into memory, where it stays as long as it has a turn. */
  hold(id: string): HeldConversation
  /** Tries again what couldn't be written, and lets go of the conversation when no turn needs it either. */
  release(conversation: HeldConversation): boolean
  /** Adds one event; false when it couldn't be written yet. */
  record<Type extends ProgressEventType>(id: string, event: EventFields<Type>, at?: number): boolean
  /** Whose it is in a turn that begins, and under which ids it is known; written with the turn's first event. */
  begin(conversation: HeldConversation, owner: ProgressOwner, aliases: readonly string[]): void
  alias(id: string, alias: string): void
  aliasesOf(id: string): string[]
  /** Drops what is in memory, unwritten events as well. */
  forget(id: string): void
  heldConversations(): readonly HeldConversation[]
}

interface Parts {
  records: ProgressRecords
  replay: Replay
  log: Log
  onEvent(id: string, event: ProgressEvent): void
  now(): number
}

export function createConversations({ records, replay, log, onEvent, now }: Parts): Conversations {
  const held = new Map<string, HeldConversation>()
  /** Of the conversations held, so that a turn doesn't depend on the file to be found. */
  const aliases = new Map<string, string>()

  /** What is new leaves the queue only once it is written, so that nothing overtakes what failed before it. */
  function flush({ id, owner, unwritten }: HeldConversation): boolean {
    try {
      const { aliases, events } = unwritten
      if (!unwritten.owner && aliases.length + events.length === 0) return true
      records.write(id, { owner: unwritten.owner ? owner : null, aliases, events })
      Object.assign(unwritten, { owner: false, aliases: [], events: [] })
      return true
    } catch (error) {
      // Once, not for every event of a turn that goes on.
      if (unwritten.events.length <= 1) {
        log.warn('[TaskProgress] events are kept in memory for now', {
          id,
          reason: codeOf(error) ?? 'failed',
        })
      }
      return false
    }
  }

  function forget(id: string): void {
    const conversation = held.get(id)
    held.delete(id)
    for (const [alias, target] of aliases) if (target === id) aliases.delete(alias)
    for (const session of conversation?.sessions ?? []) session.dispose()
  }

  function release(conversation: HeldConversation): boolean {
    // Forgotten: nothing of it may come back.
    if (held.get(conversation.id) !== conversation) return true
    const isWritten = flush(conversation)
    if (isWritten && conversation.sessions.length === 0) forget(conversation.id)
    return isWritten
  }

  function hold(id: string): HeldConversation {
    const known = held.get(id)
    if (known) return known
    const conversation: HeldConversation = {
      id,
      ...readOrBegin(id),
      sessions: [],
      unwritten: { owner: false, aliases: [], events: [] },
    }
    held.set(id, conversation)
    return conversation
  }

  function addAlias({ id, unwritten }: HeldConversation, alias: string): void {
    if (alias === id || aliases.get(alias) === id) return
    aliases.set(alias, id)
    unwritten.aliases.push(alias)
  }

  return {
    resolve: (id) => aliases.get(id) ?? (held.has(id) ? id : records.resolve(id)),
    owner: (id) => held.get(id)?.owner ?? records.owner(id),

    state(id) {
      const conversation = held.get(id)
      if (!conversation) return replay.replay(id)
      release(conversation)
      return conversation.state
    },

    held: (id) => held.get(id),
    heldConversations: () => [...held.values()],

    hold,
    release,
    forget,

    record(id, fields, at = now()) {
      const conversation = hold(id)
      const seq = (entryOf(conversation.state.runSeqs, fields.runId) ?? 0) + 1
      // The file and the state get the same: what JSON can't say is nowhere.
      const event = JSON.parse(
        JSON.stringify({ version: PROGRESS_VERSION, seq, at, ...fields }),
      ) as ProgressEvent
      conversation.state = foldProgress(conversation.state, event)
      conversation.unwritten.events.push(event)
      const isWritten = release(conversation)
      onEvent(id, event)
      return isWritten
    },

    begin(conversation, owner, names) {
      conversation.owner = owner
      conversation.unwritten.owner = true
      for (const alias of names) addAlias(conversation, alias)
    },

    alias(id, alias) {
      const conversation = hold(id)
      addAlias(conversation, alias)
      release(conversation)
    },

    aliasesOf: (id) => {
      const inMemory = [...aliases].filter(([, target]) => target === id).map(([alias]) => alias)
      return [...new Set([...records.aliasesOf(id), ...inMemory])]
    },
  }

  /** A turn goes on without its conversation's past when that can't be read. */
  function readOrBegin(id: string): Pick<HeldConversation, 'owner' | 'state'> {
    try {
      return { owner: records.owner(id), state: replay.replay(id) }
    } catch (error) {
      log.warn('[TaskProgress] earlier progress could not be read', { id, reason: codeOf(error) ?? 'failed' })
      return { owner: null, state: createProgressState(id) }
    }
  }
}
