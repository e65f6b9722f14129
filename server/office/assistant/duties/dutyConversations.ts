import { existsSync } from 'node:fs'
import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'
import { isProactiveSourceTurn } from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { RoomParticipant } from '../../../agent/rooms/index.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { DutyWork } from './duty.ts'
import { shownWordsOf } from './dutyPrompt.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'

/** A conversation that the assistant has begun by itself. One that goes on under another id has a row for each. */
export interface DutyConversation {
  conversationId: string
  workKey: string
  /** The newest id of the same conversation. */
  canonicalId: string
  localEpoch: string
  visibility: 'internal' | 'user_visible'
  initiatedBy: string | null
  /** For which it was shown last; before that, for which it was begun. */
  wakeId: string | null
  projectName: string | null
  publishedAt: string | null
  unreadSince: string | null
  firstReplyAt: string | null
  /** The installation on which it was begun. */
  originInstanceId: string | null
}

/** What neighbours ask about any conversation. None of it ever fails: without an answer it is an ordinary one. */
export interface SessionVisibility {
  sessionVisibility(sessionId: string): DutyConversation | null
  /** False for what the user hasn't been shown yet, and for an id that a newer one has replaced. */
  isSessionVisible(sessionId: string): boolean
  sessionVisibilitySnapshot(): { isVisible(sessionId: string): boolean }
  /** Shows what the host has told the assistant as one line of its own, and not as words of the user. */
  annotateSessionEntry<Entry extends object>(sessionId: string, entry: Entry): Entry
  mivoParticipants<Participant>(sessionId: string, participants: Participant[]): Participant[]
}

export interface DutyConversations extends SessionVisibility {
  /** From now on nobody sees it, until it is published. With the id before, it is the same conversation as that. */
  registerProactiveSession(session: {
    conversationId: string
    previousId?: string | null
    work: Pick<DutyWork, 'workKey' | 'localEpoch'>
    wakeId: string | null
    projectName: string | null
  }): void
  /** Hides a conversation that has no name yet, until the answer is called. */
  hideRun(conversationId: string): () => void
  /** The user has begun it: they see it, and there is nothing in it that they haven't read. */
  joinUser(conversationId: string): void
  /** Within the transaction that writes down what becomes of the work. */
  publishSession(session: { conversationId: string; wakeId: string; at: string }): void
  /** Whether the user has been shown what this wake has to say. */
  isPublished(conversationId: string | null, wakeId: string): boolean
  /** Whether there was one of this epoch. */
  markSessionRead(sessionId: string, localEpoch: string): boolean
  noteReply(sessionId: string, at: string): void
  /** All ids of a conversation that was deleted; null for one that was no duty's. */
  forgetSession(sessionId: string): { workKey: string; ids: string[] } | null
}

const LOOK_AGAIN_MS = 60_000

export function createDutyConversations(
  { file, prepare, inTransaction }: ProactiveDatabase,
  log: Log,
  identity: Pick<Identity, 'currentEpoch'>,
): DutyConversations {
  /** Every frame of every run asks. */
  let hidden: Set<string> | null = null
  const hiddenRuns = new Set<string>()
  let brokenAt = Number.NEGATIVE_INFINITY

  function read<T>(look: () => T, otherwise: T): T {
    // Whoever belongs to no organisation has no duties, and needs no file.
    if (performance.now() - brokenAt < LOOK_AGAIN_MS || !existsSync(file)) return otherwise
    try {
      return look()
    } catch (error) {
      brokenAt = performance.now()
      log.warn('[MivoVisibility] The conversations of the duties cannot be read:', messageOf(error))
      return otherwise
    }
  }

  const find = (id: string) =>
    prepare<DutyConversation>('SELECT * FROM session_visibility WHERE conversationId = ?').get(id) ?? null

  function readHidden(): Set<string> {
    const rows = prepare<{ conversationId: string }>(
      `SELECT conversationId FROM session_visibility
       WHERE visibility <> 'user_visible' OR canonicalId <> conversationId`,
    ).all()
    return new Set(rows.map(({ conversationId }) => conversationId))
  }

  function isSessionVisible(sessionId: string): boolean {
    if (hiddenRuns.has(sessionId)) return false
    hidden ??= read<Set<string> | null>(readHidden, null)
    return !hidden?.has(sessionId)
  }

  const sessionVisibility = (sessionId: string) => read(() => find(sessionId), null)

  return {
    sessionVisibility,
    isSessionVisible,
    sessionVisibilitySnapshot: () => ({ isVisible: isSessionVisible }),

    annotateSessionEntry(sessionId, entry) {
      const { message } = entry as { message?: unknown }
      const content = isJsonObject(message) ? message.content : null
      const text = Array.isArray(content) ? content.find(({ type }) => type === 'text')?.text : content
      if (!isProactiveSourceTurn(text) || !sessionVisibility(sessionId)) return entry
      return { ...entry, message: { ...(message as object), content: shownWordsOf(text) } }
    },

    mivoParticipants<Participant>(sessionId: string, participants: Participant[]) {
      const present = participants as (Participant & Partial<RoomParticipant>)[]
      const joinedAt = present[0]?.joinedAt
      if (!joinedAt || present.some(({ kind }) => kind === 'mivo') || !sessionVisibility(sessionId)) {
        return participants
      }
      const assistant: RoomParticipant = {
        kind: 'mivo',
        id: null,
        name: ASSISTANT_NAME,
        role: 'founder',
        joinedAt,
        brainRef: null,
      }
      return [...participants, assistant as Participant]
    },

    registerProactiveSession({ conversationId, previousId = null, work, wakeId, projectName }) {
      inTransaction(() => {
        if (find(conversationId)) return
        const previous = previousId === null ? null : find(previousId)
        const { workKey, localEpoch } = work
        const originInstanceId = identity.currentEpoch()?.instanceId ?? null
        insertRow<DutyConversation>(prepare, 'session_visibility', {
          // What was public stays public, under its newest id alone.
          ...(previous ?? {
            workKey,
            localEpoch,
            visibility: 'internal',
            wakeId,
            projectName,
            originInstanceId,
          }),
          conversationId,
          canonicalId: conversationId,
        })
        if (!previous) return
        const { canonicalId } = previous
        prepare('UPDATE session_visibility SET canonicalId = ? WHERE canonicalId = ?').run(
          conversationId,
          canonicalId,
        )
        prepare('UPDATE mivo_work SET conversationId = ? WHERE conversationId = ?').run(
          conversationId,
          canonicalId,
        )
      })
      hidden = null
    },

    hideRun(conversationId) {
      // A run may go on in what the user sees already.
      if (sessionVisibility(conversationId)) return () => {}
      hiddenRuns.add(conversationId)
      return () => void hiddenRuns.delete(conversationId)
    },

    joinUser(conversationId) {
      prepare(
        `UPDATE session_visibility SET visibility = 'user_visible', initiatedBy = 'user'
         WHERE conversationId = ? AND publishedAt IS NULL`,
      ).run(conversationId)
      hidden = null
    },

    publishSession({ conversationId, wakeId, at }) {
      prepare(
        `UPDATE session_visibility
         SET visibility = 'user_visible', wakeId = @wakeId, publishedAt = @at, unreadSince = @at
         WHERE conversationId = @conversationId`,
      ).run({ conversationId, wakeId, at })
      hidden = null
    },

    isPublished(conversationId, wakeId) {
      const row = conversationId === null ? null : find(conversationId)
      return row?.visibility === 'user_visible' && row.wakeId === wakeId && row.publishedAt !== null
    },

    markSessionRead: (sessionId, localEpoch) =>
      prepare(
        `UPDATE session_visibility SET unreadSince = NULL
         WHERE canonicalId = (SELECT canonicalId FROM session_visibility WHERE conversationId = ?)
           AND localEpoch = ? AND visibility = 'user_visible'`,
      ).run(sessionId, localEpoch).changes > 0,

    noteReply: (sessionId, at) =>
      void prepare(
        `UPDATE session_visibility SET firstReplyAt = COALESCE(firstReplyAt, ?), unreadSince = NULL
         WHERE canonicalId = ? AND publishedAt IS NOT NULL`,
      ).run(at, sessionId),

    forgetSession(sessionId) {
      const row = find(sessionId)
      if (!row) return null
      const { workKey, canonicalId } = row
      const gone = prepare<{ conversationId: string }>(
        'DELETE FROM session_visibility WHERE canonicalId = ? RETURNING conversationId',
      ).all(canonicalId)
      hidden = null
      return { workKey, ids: gone.map(({ conversationId }) => conversationId) }
    },
  }
}
