/*
 * Turns answered questions from the tp_inbound table into items with a page and files. A routed
 * answer without a parent becomes one item, and the rows that name it as parent are its
 * follow-ups. Listing and single reads both end in toFact, which looks for files of the follow-ups
 * to number the edition; the page and the file list find the root again by its key. Whether a run
 * brought files is remembered in one map for as long as the source lives.
 */
import type { Rooms } from '../../../../agent/rooms/index.ts'
import { listOf, parseJson, recordOf, stringOf, textOf } from '../../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import type { CompanionStore, InboundRow } from '../../store/index.ts'
import type { ItemFact } from '../itemFact.ts'
import type { ItemSource, PaperText } from '../itemSource.ts'
import { type FileCandidate, latestPerDelivery, type OutputFiles } from '../outputFiles.ts'
import { answerTitle, splitBlocks } from '../replyText.ts'

export interface AnswerSourceNeeds {
  rooms: { sessionRoomStore: Pick<Rooms['sessionRoomStore'], 'getMessage'> }
}

interface Parts extends OutputFiles {
  store: Pick<CompanionStore, 'prepare'>
  now(): number
}

/**
 * The oldest follow-ups are kept, since the query sorts by arrival before it cuts: a 51st shows
 * nowhere and raises no edition.
 */
const FOLLOW_UP_MAX = 50
const QUESTION_MAX = 4000
/** Deliveries come at most a minute after their turn: a run that has none by then never has any. */
const NO_FILES_FINAL_MS = 5 * 60_000
const FILE_RUNS_MAX = 1000

/** An answer that was written; later questions about it stand on its page, and are no items of their own. */
const ROOTS = `
  SELECT * FROM tp_inbound AS root WHERE route = 'answer' AND state = 'routed' AND parent_inbound_id IS NULL
`

/** What somebody has asked on one of their devices, once it is answered. */
export function createAnswerSource(needs: AnswerSourceNeeds, parts: Parts): ItemSource {
  const { prepare } = parts.store
  /** Whether a turn has brought files, once that is certain. */
  const fileRuns = new Map<string, boolean>()

  // ROOTS ends inside its WHERE clause, so what is appended has to begin with AND. The id of a
  // follow-up finds nothing here.
  const findRoot = (key: string) => prepare<InboundRow>(`${ROOTS} AND inbound_id = ?`).get(key)
  const followUpsOf = (row: InboundRow) =>
    prepare<InboundRow>(`
      SELECT * FROM tp_inbound WHERE parent_inbound_id = ?
        AND (state IN ('received', 'judging') OR (state = 'routed' AND route = 'answer'))
      ORDER BY received_at, inbound_id LIMIT ${FOLLOW_UP_MAX}
    `).all(row.inbound_id)

  async function hasFiles(row: InboundRow, projectName: string): Promise<boolean> {
    const runId = deliveryRunOf(row)
    if (!runId || !projectName) return false
    const known = fileRuns.get(runId)
    if (known !== undefined) return known
    // A failed lookup counts as no files for now and isn't remembered, so the next reading asks
    // again.
    const files = await parts.runDeliveryFiles(projectName, runId).catch(() => null)
    if (!files) return false
    const has = files.length > 0
    const settledFor = parts.now() - Date.parse(row.settled_at ?? row.received_at)
    // A yes is kept at once, a no only after five minutes. For a turn settled at 10:00, an empty
    // answer at 10:04 is returned but asked for again, and one at 10:05 stays.
    if (has || settledFor >= NO_FILES_FINAL_MS) {
      // A Map keeps the order of insertion, so its first key is the run remembered longest.
      // Forgetting it costs one more lookup.
      if (fileRuns.size >= FILE_RUNS_MAX) fileRuns.delete(fileRuns.keys().next().value!)
      fileRuns.set(runId, has)
    }
    return has
  }

  /** Null when it can't be read, such as after its conversation was deleted. */
  function textOfAnswer(row: InboundRow): string | null {
    // The text is in the row's own result, unless that names a room message; then the message
    // alone counts, and needs both session and project to be found.
    const { roomMessageId, sessionId, projectName, text } = resultOf(row)
    if (!roomMessageId) return textOf(text) ? stringOf(text) : null
    if (!sessionId || !projectName) return null
    const found = needs.rooms.sessionRoomStore.getMessage({
      scope: {
        conversationId: stringOf(sessionId),
        workspaceId: stringOf(projectName),
        userId: row.owner_user_id,
      },
      messageId: stringOf(roomMessageId),
    })
    const message = found.ok ? found.message : null
    // A message still being written, or broken off, reads as null, so half an answer never gets
    // onto a page.
    return message?.status === 'complete' ? message.content : null
  }

  async function toFact(row: InboundRow): Promise<ItemFact> {
    const result = resultOf(row)
    const projectName = stringOf(result.projectName)
    const sessionId = stringOf(result.sessionId)
    const followUps = followUpsOf(row)
    const withFiles = await Promise.all(followUps.map((each) => hasFiles(each, projectName)))
    // Each follow-up with files makes one more edition: two of them give edition 3, and without
    // one the field is left out. Files of the first answer don't count.
    const editions = withFiles.filter(Boolean).length
    return {
      key: row.inbound_id,
      ownerUserId: row.owner_user_id,
      sourceRef: {
        inboundId: row.inbound_id,
        sessionId: sessionId || null,
        projectName: projectName || null,
        roomMessageId: stringOf(result.roomMessageId) || null,
        followUps: followUps.map((each) => `${each.inbound_id}:${each.state}`),
        conversationIds: sessionId ? [sessionId] : [],
      },
      title: answerTitle(questionOf(row)),
      speaker: { workspaceId: projectName || null, workspace: null, employee: null },
      phase: 'closed',
      outcome: 'done',
      waitingFor: null,
      attention: 'none',
      must: false,
      gist: stringOf(result.gist) || null,
      brief: [],
      decideBy: null,
      page: { mode: result.roomMessageId && textOfAnswer(row) === null ? 'none' : 'native' },
      brakes: [],
      openedAt: row.received_at,
      closedAt: row.settled_at ?? row.received_at,
      owed: { kind: 'asked', target: { type: 'origin', inboundId: row.inbound_id } },
      ...(editions > 0 && { edition: editions + 1 }),
    }
  }

  return {
    kind: 'answer',

    async *list({ ownerUserId, sinceIso }) {
      // A null owner matches every row through coalesce. An old root comes back when one of its
      // follow-ups is recent, as its page has changed with it.
      const rows = prepare<InboundRow>(`
        ${ROOTS} AND owner_user_id = coalesce(@ownerUserId, owner_user_id) AND (
          coalesce(settled_at, received_at) >= @sinceIso OR EXISTS (
            SELECT 1 FROM tp_inbound WHERE parent_inbound_id = root.inbound_id
              AND coalesce(settled_at, received_at) >= @sinceIso))
        ORDER BY received_at
      `).all({ ownerUserId, sinceIso })
      for (const row of rows) yield await toFact(row)
    },

    async read(key) {
      const row = findRoot(key)
      return row ? toFact(row) : null
    },

    async files(key) {
      const root = findRoot(key)
      const projectName = root && stringOf(resultOf(root).projectName)
      if (!projectName) return []
      const files: FileCandidate[] = []
      for (const runId of [root, ...followUpsOf(root)].map(deliveryRunOf).filter((id) => id !== null)) {
        // Null means that it isn't known yet, unlike an empty list. One run that times out holds
        // back the whole list, so nobody takes a part for everything.
        if ((await parts.awaitRunDeliveries(runId)) === 'timeout') return null
        files.push(...(await parts.runDeliveryFiles(projectName, runId)))
      }
      return latestPerDelivery(files)
    },

    async paper(key): Promise<PaperText | null> {
      const root = findRoot(key)
      const text = root && textOfAnswer(root)
      if (!text) return null
      // A follow-up still being judged is shown with its question and no blocks. One that is done
      // but can't be read has no blocks either.
      const followUps = followUpsOf(root).map((row) => {
        const done = row.state === 'routed'
        return {
          id: row.inbound_id.replace(/^in_/, 'fu_'),
          question: firstCharacters(questionOf(row) || '（接着问）', QUESTION_MAX),
          blocks: splitBlocks((done && textOfAnswer(row)) || ''),
          done,
        }
      })
      // The gist is handed over so that splitBlocks drops it from the start of the text, where it
      // would be repeated.
      return { blocks: splitBlocks(text, { gist: stringOf(resultOf(root).gist) }), followUps }
    },
  }
}

const resultOf = ({ result }: InboundRow) => recordOf(parseJson(result ?? ''))

function deliveryRunOf(row: InboundRow): string | null {
  const isAnswer = row.state === 'routed' && row.route === 'answer'
  return isAnswer ? stringOf(resultOf(row).deliveryRunId) || null : null
}

/**
 * Files sent without words give a phrase with their number. With neither, the empty string lets
 * the callers put in their own wording.
 */
function questionOf({ payload }: InboundRow): string {
  const { text, attachments } = recordOf(parseJson(payload))
  const count = listOf(attachments).length
  return textOf(text) || (count > 0 ? `（发来 ${count} 个文件）` : '')
}
