import type { SayResult } from '../../../../contracts/body/say.ts'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import type { CompanionStore, InboundRow } from '../store/index.ts'

type State = InboundRow['state']

const OPEN: readonly State[] = ['received', 'judging']

/**
 * All that can happen to something said. `routed` and `failed` are its ends; whatever a killed server leaves open is
 * taken up again at the next start, or given up when it is too old.
 */
export const SAY_MOVES = {
  /** Its turn has come among all that its owner has said. */
  begin: { from: OPEN, to: 'judging' },
  /** More is known of it, and it isn't over. */
  note: { from: OPEN, to: 'judging' },
  settle: { from: OPEN, to: 'routed' },
  refuse: { from: OPEN, to: 'failed' },
  /** After a restart. */
  resume: { from: OPEN, to: 'received' },
} as const satisfies Record<string, { from: readonly State[]; to: State }>

/** What came of something said, field by field as it becomes known. */
export interface SaidResult {
  /** What its device was told last. */
  say?: SayResult
  /** Whether that has left on a stream or with a synchronisation. */
  sayHanded?: boolean
  /** Whether the device has confirmed the final one. */
  sayAcked?: boolean
  asksProgress?: true
  /** The way of a task was tried, and led nowhere. */
  attempted?: 'task'
  /** An answer that is being written in the companion conversation. */
  pendingRoom?: (Place & { messageId: string }) | null
  /** Its own turn of the agent, once that has used a tool: what it has done must not be done again. */
  hasActed?: true
  roomMessageId?: string
  sessionId?: string
  projectName?: string
  /** The run by whose name the files of an answer are found. */
  deliveryRunId?: string
  gist?: string | null
  text?: string
  /** The quick answer that has passed it on as a task. */
  reroutedFrom?: string
  brake?: { itemId: string; action: string; done: boolean }
  /** Why it was only noted down. */
  aiDown?: string
}

export interface Place {
  projectName: string
  sessionId: string
}

export const resultOf = ({ result }: Pick<InboundRow, 'result'>): SaidResult => {
  const value = parseJson(result ?? '')
  return isJsonObject(value) ? value : {}
}

export interface SaidThings {
  read(inboundId: string): InboundRow | null
  /** False when it is over already, or gone. */
  move(
    inboundId: string,
    move: keyof typeof SAY_MOVES,
    result?: SaidResult,
    columns?: Partial<Pick<InboundRow, 'attempt' | 'route' | 'settled_at'>>,
  ): boolean
  /** What is known of it besides, whatever its state. */
  amend(inboundId: string, result: SaidResult): void
}

export function createSaidThings(store: Pick<CompanionStore, 'inTransaction' | 'prepare'>): SaidThings {
  const { prepare, inTransaction } = store
  const read = (inboundId: string) =>
    prepare<InboundRow>('SELECT * FROM tp_inbound WHERE inbound_id = ?').get(inboundId) ?? null

  function write(row: InboundRow, result: SaidResult, columns: Partial<InboundRow>): void {
    const changes = { ...columns, result: JSON.stringify({ ...resultOf(row), ...result }) }
    const assignments = Object.keys(changes).map((column) => `${column} = @${column}`)
    prepare(`UPDATE tp_inbound SET ${assignments.join(', ')} WHERE inbound_id = @inboundId`).run({
      ...changes,
      inboundId: row.inbound_id,
    })
  }

  return {
    read,
    move: (inboundId, move, result = {}, columns = {}) =>
      inTransaction(() => {
        const row = read(inboundId)
        const { from, to } = SAY_MOVES[move]
        if (!row || !from.some((state) => state === row.state)) return false
        write(row, result, { ...columns, state: to })
        return true
      }),
    amend: (inboundId, result) =>
      inTransaction(() => {
        const row = read(inboundId)
        if (row) write(row, result, {})
      }),
  }
}
