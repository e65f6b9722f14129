import { listOf, parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { CompanionStore, InboundRow } from '../store/index.ts'
import { SAY_LINES } from './sayLines.ts'
import { resultOf, type SaidResult } from './sayStates.ts'
import type { Uploads } from './uploads.ts'

/** Stands for what was said, once that is gone. */
export const NO_WORDS = '{}'

export interface ForgetSaid {
  /** What was said in deleted conversations, and the files that came with it. Only what it was stays. */
  inConversations(projectName: string, sessionIds: readonly string[]): Promise<void>
  /** The same for a whole workspace, whose files are gone already. */
  inWorkspace(projectName: string): void
}

export function createForgetSaid(store: CompanionStore, uploads: Pick<Uploads, 'remove'>): ForgetSaid {
  const { prepare } = store

  const find = (condition: string, ...values: unknown[]) =>
    prepare<InboundRow>(`SELECT * FROM tp_inbound WHERE result ->> '$.projectName' = ? ${condition}`).all(
      ...values,
    )

  /** Also what is still being answered: that ends with its conversation, and leaves no word either. */
  const forget = (said: readonly InboundRow[]) =>
    store.inTransaction(() => {
      for (const row of said) {
        const { inbound_id: id } = row
        prepare(`UPDATE tp_inbound SET payload = '${NO_WORDS}', result = ? WHERE inbound_id = ?`).run(
          lastWordOn(row),
          id,
        )
        // What its owner wanted to hear at the workbench, they still will.
        prepare('DELETE FROM tp_notes WHERE inbound_id = ? AND delivered_at IS NOT NULL').run(id)
      }
    })

  return {
    async inConversations(projectName, sessionIds) {
      const among = `AND result ->> '$.sessionId' IN (SELECT value FROM json_each(?))`
      const said = find(among, projectName, JSON.stringify(sessionIds))
      const uploadIds = said.flatMap(({ payload }) => {
        const { attachments, voice } = recordOf(parseJson(payload))
        return [...listOf(attachments), recordOf(voice).uploadId].map(stringOf).filter(Boolean)
      })
      // First, since nothing else knows of them: after a kill this begins anew.
      await uploads.remove(uploadIds)
      forget(said)
    },
    inWorkspace: (projectName) => forget(find('', projectName)),
  }
}

/** A device that still waits for an answer hears that none will come, or it would wait for ever. */
function lastWordOn(row: InboundRow): string | null {
  const { say, sayAcked } = resultOf(row)
  if (!say || say.pending || sayAcked) return null
  const { requestId, route, itemId } = say
  const last: SaidResult = {
    say: { requestId, route, itemId, line1: SAY_LINES.deleted, line2: null, pending: false },
  }
  return JSON.stringify(last)
}
