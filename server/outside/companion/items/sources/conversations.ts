import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Progress, ProgressReading } from '../../../../agent/progress/index.ts'
import { workspaceTitle } from '../../../../office/work/reports/workNames.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { CompanionStore } from '../../store/index.ts'
import type { ListQuery, ReadContext } from '../itemSource.ts'

export interface ConversationNeeds {
  progress: Pick<
    Progress,
    'liveProgressSession' | 'progressEventStore' | 'readProgressOwner' | 'readProgressState'
  >
  sessions: Pick<Sessions, 'getRecentSessionMessages' | 'getSessionMetadata'>
  catalogue: Pick<Catalogue, 'getProjectByName'>
}

/** A person's conversation with an agent, as far as its turns and questions can become items. */
export interface Conversation {
  id: string
  /** All by which it is known, its own first. */
  ids: string[]
  userId: string
  projectName: string | null
  state: ReturnType<ProgressReading['readProgressState']>
  isLive: boolean
}

/** Their results reach whoever asks in another way: as answers and works, or over the program's own connection. */
const OTHERS = ['companion', 'client']
const LOOKED_AT_ONCE = 100
/** Before a conversation has one of its own. */
const TITLE = '工作台里的一件事'

export type Conversations = ReturnType<typeof createConversations>

export function createConversations(needs: ConversationNeeds, { prepare }: Pick<CompanionStore, 'prepare'>) {
  const { progress, sessions, catalogue } = needs

  function metadataOf(conversation: Conversation, ctx: ReadContext) {
    const { projectName, userId, ids } = conversation
    if (projectName === null) return Promise.resolve([])
    return Promise.all(
      ids.map((id) =>
        ctx.memo(`session:${projectName}:${id}:${userId}`, () =>
          sessions.getSessionMetadata(projectName, id, userId),
        ),
      ),
    )
  }

  function open(owner: NonNullable<ReturnType<typeof progress.readProgressOwner>>): Conversation {
    const id = owner.conversation_id
    return {
      id,
      ids: [...new Set([id, ...progress.progressEventStore.aliasesOf(id)])],
      userId: owner.user_id,
      projectName: owner.project_name,
      state: progress.readProgressState(id),
      isLive: progress.liveProgressSession(id) !== null,
    }
  }

  /**
   * Whether anything in it can be an item that may still change. To know a conversation's state all that ever happened
   * in it is gone through, after each of its turns.
   */
  const counts = (kind: 'turn' | 'decision', id: string, ctx: ReadContext): boolean =>
    progress.liveProgressSession(id) !== null ||
    (kind === 'turn' && progress.progressEventStore.hasPromise(id)) ||
    prepare<{ id: string }>('SELECT item_id AS id FROM tp_attention WHERE item_id > ? AND item_id < ?')
      .all(`${kind}:${id}:`, `${kind}:${id};`)
      .some((item) => !ctx.isSettled(kind, item.id.slice(kind.length + 1)))

  return {
    /** Null for one that is gone, or has no items. */
    find(kind: 'turn' | 'decision', conversationId: string, ctx: ReadContext): Conversation | null {
      const owner = progress.readProgressOwner(conversationId)
      return owner && counts(kind, owner.conversation_id, ctx) ? open(owner) : null
    },

    /** Others have their turn in between. */
    async *recent(
      kind: 'turn' | 'decision',
      { ownerUserId, sinceIso, ctx }: ListQuery,
    ): AsyncGenerator<Conversation> {
      const owners = progress.progressEventStore.recentConversations(Date.parse(sinceIso) || 0)
      for (const [index, owner] of owners.entries()) {
        if (index % LOOKED_AT_ONCE === 0) await nextTurn()
        if (ownerUserId !== null && owner.user_id !== ownerUserId) continue
        if (!counts(kind, owner.conversation_id, ctx)) continue
        await nextTurn()
        yield open(owner)
      }
    },

    async isOfOthers(conversation: Conversation, ctx: ReadContext): Promise<boolean> {
      const known = await metadataOf(conversation, ctx)
      return known.some((metadata) => OTHERS.includes(metadata?.origin?.kind ?? ''))
    },

    async titleOf(conversation: Conversation, ctx: ReadContext): Promise<string> {
      const known = await metadataOf(conversation, ctx)
      return known.flatMap((metadata) => metadata?.displayName?.trim() || [])[0] ?? TITLE
    },

    async workspaceNameOf(
      projectName: string | null,
      userId: string,
      ctx: ReadContext,
    ): Promise<string | null> {
      if (projectName === null) return null
      const project = await ctx.memo(`project:${projectName}:${userId}`, () =>
        catalogue.getProjectByName(projectName, userId),
      )
      return project && workspaceTitle(project)
    },

    /** The last messages, wherever the conversation has them. */
    async recentMessagesOf({ projectName, ids, userId }: Conversation, ctx: ReadContext) {
      if (projectName === null) return []
      const tails = await Promise.all(
        ids.map((id) =>
          ctx.memo(`tail:${projectName}:${id}:${userId}`, () =>
            sessions.getRecentSessionMessages(projectName, id, userId),
          ),
        ),
      )
      return tails.map((tail) => tail?.entries ?? [])
    },
  }
}

/** A key has the conversation first, and then what may hold colons itself. */
export function splitProgressKey(key: string): { conversationId: string; rest: string } | null {
  const at = key.indexOf(':')
  return at > 0 && at < key.length - 1 ? { conversationId: key.slice(0, at), rest: key.slice(at + 1) } : null
}

export const isoOf = (ms: number | null | undefined): string | null =>
  ms && Number.isFinite(ms) && ms > 0 ? new Date(ms).toISOString() : null
