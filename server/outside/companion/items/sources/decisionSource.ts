/*
 * Turns the questions agents have put to their users into items. Listing walks the recent
 * conversations and the decisions in their state, a read finds one by its key, and both let toFact
 * build the item or refuse it. An open decision is waiting and carries a deadline; a resolved one
 * is closed, as done when it was answered and as expired otherwise.
 */
import type { Decision } from '../../../../agent/progress/index.ts'
import type { ItemFact } from '../itemFact.ts'
import type { ItemSource, ReadContext } from '../itemSource.ts'
import { type Conversation, type Conversations, isoOf, splitProgressKey } from './conversations.ts'

/** What happens by itself at the deadline. */
const IF_NOT: Record<Decision['timeoutPolicy']['onTimeout'], string> = {
  deny: '到时没有回音，就当作不同意。',
  decline: '到时没有回音，就不等这个答复了。',
  cancel: '到时没有回音，这一步就取消。',
}

/** What an agent has asked its user, and waits for. */
export function createDecisionSource(conversations: Conversations): ItemSource {
  async function toFact(
    conversation: Conversation,
    decision: Decision,
    ctx: ReadContext,
  ): Promise<ItemFact | null> {
    const { id, ids, userId, projectName } = conversation
    const openedAt = isoOf(decision.since)!
    const isWaiting = decision.resolution === null
    const { deadlineAt, timeoutPolicy } = decision
    // These few fields cost no lookup and are enough for the context to refuse the item, so titles
    // and workspace names are fetched just for items that are wanted.
    const known = {
      key: `${id}:${decision.id}`,
      ownerUserId: userId,
      phase: isWaiting ? ('waiting' as const) : ('closed' as const),
      outcome: isWaiting
        ? null
        : decision.resolution === 'answered'
          ? ('done' as const)
          : ('expired' as const),
    }
    if (!ctx.isWanted('decision', known) || (await conversations.isOfOthers(conversation, ctx))) return null
    return {
      ...known,
      sourceRef: { conversationId: id, decisionId: decision.id, projectName, conversationIds: ids },
      title: await conversations.titleOf(conversation, ctx),
      speaker: {
        workspaceId: projectName,
        workspace: await conversations.workspaceNameOf(projectName, userId, ctx),
        employee: null,
      },
      waitingFor: isWaiting ? 'decision' : null,
      attention: isWaiting ? 'needed' : 'none',
      must: isWaiting,
      gist: decision.line,
      brief: [],
      decideBy: isWaiting ? { at: isoOf(deadlineAt)!, ifNot: IF_NOT[timeoutPolicy.onTimeout] } : null,
      // Devices show it, and its user answers on the page.
      page: { mode: 'none' },
      brakes: isWaiting ? ['cancel'] : [],
      openedAt,
      closedAt: isWaiting ? null : (isoOf(decision.resolvedAt) ?? openedAt),
    }
  }

  return {
    kind: 'decision',

    async *list(query) {
      const sinceMs = Date.parse(query.sinceIso) || 0
      for await (const conversation of conversations.recent('decision', query)) {
        for (const decision of Object.values(conversation.state.decisions)) {
          // Open decisions have no time of resolution and pass however old they are. A start that
          // can't be parsed became 0 above, which lets the resolved ones through too.
          if (decision.resolvedAt !== null && decision.resolvedAt < sinceMs) continue
          const fact = await toFact(conversation, decision, query.ctx)
          if (fact) yield fact
        }
      }
    },

    async read(key, ctx) {
      // The key is split at its first colon, so "c1:a:b" is decision "a:b" of conversation "c1".
      const parts = splitProgressKey(key)
      const conversation = parts && conversations.find('decision', parts.conversationId, ctx)
      const decisions = conversation?.state.decisions ?? {}
      // The id comes from outside the state; without hasOwn, a name such as "toString" would find
      // an inherited function instead of a decision.
      if (!conversation || !Object.hasOwn(decisions, parts.rest)) return null
      return toFact(conversation, decisions[parts.rest]!, ctx)
    },
  }
}
