/*
 * Turns of conversations become items here, with their state, final reply and files. A key names a
 * conversation and a run in it; findTurn resolves it for read, files and paper, while list walks
 * the recent conversations and takes just the last run of each. The last run is read from the
 * conversation's state, an earlier one from its kept changes, and both become a TurnRun that the
 * rest works on. Replies once found are shared between toFact and paper through one map.
 */
import type { ItemFact } from '../itemFact.ts'
import type { ItemSource, ReadContext } from '../itemSource.ts'
import { type OutputFiles, withinTurn } from '../outputFiles.ts'
import { finalReplyText, gistOf, splitBlocks } from '../replyText.ts'
import { type Conversation, type Conversations, isoOf, splitProgressKey } from './conversations.ts'

interface Parts extends OutputFiles {
  conversations: Conversations
}

/** One turn of a conversation. */
interface TurnRun {
  runId: string
  startedAt: number
  /**
   * Null means the turn still runs, whatever the outcome says.
   */
  endedAt: number | null
  outcome: string | null
  promised: boolean
  /**
   * Where its files are filed if not under its own run id; null falls back to runId.
   */
  deliveryRunId: string | null
}

interface Change {
  runId: string
  op: string
  at: number
  deliveryRunId?: string
  outcome?: string
}

/** What ends without a word was cut off: a killed server says nothing any more. */
const INTERRUPTED = 'interrupted'
const REPLIES_MAX = 500

/** What a person has asked for on the page, while it runs and when it ends. */
export function createTurnSource({ conversations, runDeliveryFiles, awaitRunDeliveries }: Parts): ItemSource {
  // Only replies that were found go in, so a completed turn without one is looked up again the
  // next time.
  const replies = new Map<string, string>()

  function findTurn(key: string, ctx: ReadContext) {
    const parts = splitProgressKey(key)
    const conversation = parts && conversations.find('turn', parts.conversationId, ctx)
    if (!conversation) return null
    const { state } = conversation
    // The state describes a single run, the last one. Any other id has to be pieced together from
    // the changes.
    const run = state.runId === parts.rest ? latestRun(conversation) : earlierRun(state, parts.rest)
    return run && { conversation, run }
  }

  /** A transcript is opened once for each item. */
  async function replyOf(conversation: Conversation, run: TurnRun, ctx: ReadContext): Promise<string | null> {
    const key = `${conversation.id}:${run.runId}`
    const known = replies.get(key)
    // A turn that runs, failed or was cancelled gets no reply, and its transcript isn't opened for
    // it.
    if (known || run.outcome !== 'completed') return known ?? null
    const isOfRun = ({ identities }: { identities: readonly { runId: string }[] }) =>
      identities.some(({ runId }) => runId === run.runId)
    const messages = Object.values(conversation.state.messages).filter(isOfRun)
    const uuids = new Set(messages.map(({ uuid }) => uuid))
    if (uuids.size === 0) return null
    const tails = await conversations.recentMessagesOf(conversation, ctx)
    // There may be several transcripts; those without a final reply for these messages drop out,
    // and the first hit wins.
    const [reply] = tails.flatMap((entries) => finalReplyText(entries, uuids) ?? [])
    // The transcript may not be written yet.
    if (!reply) return null
    // A Map keeps the order of insertion, so at 500 entries the one put in first goes. Reading an
    // entry doesn't make it younger.
    if (replies.size >= REPLIES_MAX) replies.delete(replies.keys().next().value!)
    replies.set(key, reply)
    return reply
  }

  async function toFact(
    conversation: Conversation,
    run: TurnRun,
    ctx: ReadContext,
  ): Promise<ItemFact | null> {
    const { id, ids, userId, projectName } = conversation
    const known = {
      key: `${id}:${run.runId}`,
      ownerUserId: userId,
      ...stateOf(run),
      ...(run.promised && { owed: { kind: 'promised', target: { type: 'primary' } } as const }),
    }
    // Asked before title, workspace and reply are fetched, so an unwanted item costs none of these
    // reads. The key, owner, state and promise have to be in known by then, as isWanted judges by
    // them.
    if (!ctx.isWanted('turn', known) || (await conversations.isOfOthers(conversation, ctx))) return null
    const [title, workspace, reply] = await Promise.all([
      conversations.titleOf(conversation, ctx),
      conversations.workspaceNameOf(projectName, userId, ctx),
      replyOf(conversation, run, ctx),
    ])
    const openedAt = isoOf(run.startedAt)!
    return {
      ...known,
      sourceRef: { conversationId: id, runId: run.runId, projectName, conversationIds: ids },
      title,
      speaker: { workspaceId: projectName, workspace, employee: null },
      waitingFor: null,
      gist: reply && gistOf(reply),
      brief: [],
      decideBy: null,
      page: { mode: reply ? 'native' : 'none' },
      brakes: [],
      openedAt,
      closedAt: run.endedAt === null ? null : (isoOf(run.endedAt) ?? openedAt),
    }
  }

  return {
    kind: 'turn',

    async *list(query) {
      for await (const conversation of conversations.recent('turn', query)) {
        const run = latestRun(conversation)
        const fact = run && (await toFact(conversation, run, query.ctx))
        if (fact) yield fact
      }
    },

    async read(key, ctx) {
      const turn = findTurn(key, ctx)
      return turn && toFact(turn.conversation, turn.run, ctx)
    },

    async files(key, ctx) {
      const turn = findTurn(key, ctx)
      if (!turn) return []
      const { conversation, run } = turn
      const { projectName, ids, state } = conversation
      // Null is the answer while files may still come: the turn runs, or its deliveries aren't
      // through in time. An empty list says that there are none.
      if (run.endedAt === null) return null
      if (run.outcome !== 'completed' || projectName === null) return []
      const deliveryRunId = run.deliveryRunId ?? run.runId
      if ((await awaitRunDeliveries(deliveryRunId)) === 'timeout') return null
      const files = await runDeliveryFiles(projectName, deliveryRunId)
      // Earlier releases delivered all turns of a conversation under its own id.
      if (!ids.includes(deliveryRunId)) return files
      // Such an id holds the files of many turns, so those of this one are cut out by time: from
      // its start until the next turn starts, or without an upper end if none has.
      return withinTurn(files, { fromMs: run.startedAt, untilMs: nextStartOf(state, run) })
    },

    async paper(key, ctx) {
      const turn = findTurn(key, ctx)
      const reply = turn && (await replyOf(turn.conversation, turn.run, ctx))
      return reply ? { blocks: splitBlocks(reply, { gist: gistOf(reply) }) } : null
    },
  }
}

/** Null for a conversation whose last turn nobody has asked for on the page. */
function latestRun({ state, isLive }: Conversation): TurnRun | null {
  const { runId, startedAt, endedAt, outcome, promise, deliveryRunId = null } = state
  if (!runId || !startedAt || state.trigger !== 'interactive') return null
  const run = { runId, startedAt, promised: promise !== null, deliveryRunId }
  // An end on record stands as it is, and a live conversation keeps a null end, which reads as
  // running.
  if (endedAt !== null || isLive) return { ...run, endedAt, outcome }
  // Its process is gone. The moment is the same whenever somebody asks.
  return { ...run, endedAt: state.runtime.updatedAt ?? startedAt, outcome: INTERRUPTED }
}

/** Of a turn before the last one only the changes tell, as long as they are kept. */
function earlierRun(state: Conversation['state'], runId: string): TurnRun | null {
  const changes = (state.changes as unknown as Change[]).filter((change) => change.runId === runId)
  const start = changes.find(({ op }) => op === 'run.start')
  const end = changes.find(({ op }) => op === 'run.end')
  // The start may have been dropped while the end is still kept. With nothing but an end at 5000,
  // the turn both starts and ends at 5000; with neither there is no turn.
  const begun = start ?? end
  if (!begun) return null
  // Without an end of its own the turn counts as interrupted, and it ends where the conversation's
  // last run started, or else at its own start. An end that names no outcome counts as completed.
  return {
    runId,
    startedAt: begun.at,
    endedAt: end?.at ?? state.startedAt ?? begun.at,
    outcome: end ? (end.outcome ?? 'completed') : INTERRUPTED,
    promised: changes.some(({ op }) => op === 'run.promise'),
    deliveryRunId: start?.deliveryRunId ?? null,
  }
}

function nextStartOf(state: Conversation['state'], run: TurnRun): number | null {
  // For a run started at 1000 and others started at 4000 and 9000 the answer is 4000.
  const starts = state.changes.flatMap(({ op, runId, at }) =>
    op === 'run.start' && runId !== run.runId && at > run.startedAt ? at : [],
  )
  // The last run is added from the state, since its start need not be among the changes. A
  // duplicate does no harm to the minimum.
  if (state.runId !== run.runId && state.startedAt! > run.startedAt) starts.push(state.startedAt!)
  return starts.length > 0 ? Math.min(...starts) : null
}

function stateOf({ endedAt, outcome }: TurnRun): Pick<ItemFact, 'phase' | 'outcome' | 'attention' | 'must'> {
  if (endedAt === null) return { phase: 'doing', outcome: null, attention: 'none', must: false }
  if (outcome === 'completed') return { phase: 'closed', outcome: 'done', attention: 'none', must: false }
  if (outcome === 'cancelled')
    return { phase: 'closed', outcome: 'cancelled', attention: 'none', must: false }
  // Whatever else ended lands here: an interrupted turn, an unknown outcome and a null one alike.
  return { phase: 'closed', outcome: 'failed', attention: 'needed', must: true }
}
