import { AppError } from '../../../base/errors.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { IN_FLIGHT } from './requests.ts'
import { newId, now, readJson, toJson, type WorkspaceDatabase } from './workspaceDatabase.ts'

/** How far the deliveries were at one moment: the epoch, and the state of every scope that ever was delivered. */
export interface PublicationBaseline {
  epoch: number
  states: Record<string, number>
}

export type UndoPhase = 'started' | 'rolled_back' | 'reconciled' | 'done' | 'conflict'

/** One rollback of the workspace with what it meant for the deliveries. */
export interface UndoOperation {
  opId: string
  epoch: number | null
  baseline: PublicationBaseline | null
  sessionId: string | null
  runId: string | null
  /** Whose card of the run has to hear of it. */
  userId: string | null
  /** The process that works on it. */
  owner: string | null
  targetRef: string
  headBefore: string | null
  backupRef: string | null
  afterRef: string | null
  phase: UndoPhase
  result: Record<string, unknown> | null
  error: string | null
  createdAt: string
}

const COLUMNS = {
  opId: 'op_id',
  epoch: 'epoch',
  baseline: 'baseline_json',
  sessionId: 'session_id',
  runId: 'run_id',
  userId: 'user_id',
  owner: 'owner',
  targetRef: 'target_ref',
  headBefore: 'head_before',
  backupRef: 'backup_ref',
  afterRef: 'after_ref',
  phase: 'phase',
  result: 'result_json',
  error: 'error',
  createdAt: 'created_at',
} satisfies Record<keyof UndoOperation, string>

const SELECT = `SELECT ${Object.entries(COLUMNS)
  .map(([field, column]) => `${column} AS ${field}`)
  .join(', ')} FROM delivery_undo_ops`

/** What was on its way when an undo began. */
interface Cancelled {
  id: string
  phase: string
  /** The process that holds an open handle. */
  owner: string | null
}

type Row = Omit<UndoOperation, 'baseline' | 'result'> & { baseline: string | null; result: string | null }

export type UndoPatch = Partial<
  Pick<UndoOperation, 'phase' | 'headBefore' | 'backupRef' | 'afterRef' | 'result' | 'error'>
>

export type UndoRequest = Pick<UndoOperation, 'sessionId' | 'runId' | 'userId' | 'owner' | 'targetRef'> & {
  /** None for an operation that nobody will ask for again. */
  opId: string | null
}

/** The operations that take the workspace back; while one isn't finished it holds the workspace. */
export interface UndoOperations {
  getPublicationControl(): { epoch: number; activeUndo: string | null }
  /** Fails while an undo holds the workspace: it is about to make the answer false. */
  capturePublicationBaseline(): PublicationBaseline
  getUndoOp(opId: string): UndoOperation | null
  updateUndoOp(opId: string, patch: UndoPatch): void
  /**
   * Starts an operation, from which moment on nothing that was accepted before can be published any more, or
   * answers the one that this request began earlier. One that has ended is answered only as long as it is the last:
   * after a later one the files are no longer as it left them.
   */
  beginUndoOperation(request: UndoRequest): { operation: UndoOperation; created: boolean }
  /** Ends it for good and releases the workspace. */
  finishUndoOperation(opId: string, patch: UndoPatch): UndoOperation
  /** Takes back one that has touched nothing, so that the same request can be made again, and deliveries go on. */
  abandonUndoOperation(opId: string): void
  /** In the order in which they began. */
  listUnfinishedUndoOps(): UndoOperation[]
  /** By the protection point that holds the files as they were before it. */
  findUndoByBackup(backupRef: string | null): UndoOperation | null
}

export function createUndoOperations(database: WorkspaceDatabase): UndoOperations {
  const { projectName, prepare, transact } = database
  const list = (rest: string, ...values: unknown[]): UndoOperation[] =>
    prepare<Row>(`${SELECT} ${rest}`)
      .all(...values)
      .map((row) => ({ ...row, baseline: readJson(row.baseline), result: readJson(row.result) }))

  const getUndoOp = (opId: string): UndoOperation | null => list('WHERE op_id = ?', opId)[0] ?? null

  const getPublicationControl: UndoOperations['getPublicationControl'] = () =>
    prepare<{ epoch: number; activeUndo: string | null }>(
      'SELECT epoch, active_undo AS activeUndo FROM delivery_control',
    ).get()!

  const capturePublicationBaseline = (): PublicationBaseline =>
    transact(() => {
      const { epoch, activeUndo } = getPublicationControl()
      if (activeUndo) {
        throw new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNSTABLE, '工作空间正在撤销或等待撤销恢复')
      }
      const sql = "SELECT source_kind || ':' || source_key AS key, state_seq AS state FROM deliveries"
      const states = prepare<{ key: string; state: number }>(sql).all()
      return { epoch, states: Object.fromEntries(states.map(({ key, state }) => [key, state])) }
    })

  function updateUndoOp(opId: string, patch: UndoPatch): void {
    const row = Object.fromEntries(
      (Object.keys(patch) as (keyof UndoPatch)[]).map((field) => [
        COLUMNS[field],
        field === 'result' ? toJson(patch.result) : (patch[field] ?? null),
      ]),
    )
    const changes = Object.keys(row).map((column) => `${column} = @${column}`)
    prepare(
      `UPDATE delivery_undo_ops SET ${[...changes, 'updated_at = @now'].join(', ')} WHERE op_id = @id`,
    ).run({ ...row, now: now(), id: opId })
  }

  const release = (opId: string) =>
    prepare('UPDATE delivery_control SET active_undo = NULL WHERE active_undo = ?').run(opId)

  function isLast({ epoch }: UndoOperation): boolean {
    const sql = 'SELECT 1 FROM delivery_undo_ops WHERE epoch > ? AND after_ref IS NOT NULL'
    return prepare(sql).get(epoch) === undefined
  }

  /** The operation that the request means, and the id of the next one when there is none. */
  function findOperation(request: UndoRequest): { known: UndoOperation | null; opId: string } {
    if (!request.opId) return { known: null, opId: newId('dundo') }
    for (let attempt = 1; ; attempt++) {
      const opId = attempt === 1 ? request.opId : `${request.opId}.${attempt}`
      const known = getUndoOp(opId)
      if (!known) return { known, opId }
      // Callers choose such ids: somebody else's operation is neither repeated nor in the way.
      if (known.userId !== null && known.userId !== request.userId) continue
      const fields = ['targetRef', 'runId', 'sessionId'] as const
      if (fields.some((field) => known[field] !== request[field])) {
        throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_CONFLICT, '撤销操作标识已绑定其他请求')
      }
      const hasEnded = known.phase === 'done' || known.phase === 'conflict'
      if (!hasEnded || isLast(known)) return { known, opId }
    }
  }

  return {
    getPublicationControl,
    capturePublicationBaseline,
    getUndoOp,
    updateUndoOp,

    beginUndoOperation: (request) =>
      transact(() => {
        const { known, opId } = findOperation(request)
        if (known) return { operation: known, created: false }
        const baseline = capturePublicationBaseline()
        const epoch = baseline.epoch + 1
        const time = now()
        prepare(`
          INSERT INTO delivery_undo_ops
            (op_id, workspace_id, session_id, run_id, user_id, owner, target_ref, phase, epoch, baseline_json,
             created_at, updated_at)
          VALUES (@opId, @projectName, @sessionId, @runId, @userId, @owner, @targetRef, 'started', @epoch, @baseline,
            @time, @time)`).run({ ...request, opId, projectName, epoch, baseline: toJson(baseline), time })
        prepare('UPDATE delivery_control SET epoch = ?, active_undo = ?').run(epoch, opId)
        const phases = IN_FLIGHT.map((phase) => `'${phase}'`).join(', ')
        prepare(`
          UPDATE delivery_undo_ops SET cancelled_json = (
            SELECT json_group_array(json_object('id', request_id, 'phase', phase, 'owner', lease_owner))
            FROM delivery_requests WHERE phase IN (${phases})
          ) WHERE op_id = ?`).run(opId)
        prepare(`
          UPDATE delivery_requests
          SET phase = 'cancelled', fence = fence + 1, error_code = ?, lease_owner = NULL, lease_until = NULL,
            updated_at = ?
          WHERE phase IN (${phases})`).run(DELIVERY_ERROR_CODES.SUPERSEDED, time)
        return { operation: getUndoOp(opId)!, created: true }
      }),

    finishUndoOperation: (opId, patch) =>
      transact(() => {
        const operation = getUndoOp(opId)
        if (!operation) throw new AppError('UNDO_NOT_FOUND', 'This undo operation does not exist')
        if (operation.phase === 'done') return operation
        updateUndoOp(opId, patch)
        release(opId)
        return getUndoOp(opId)!
      }),

    abandonUndoOperation: (opId) =>
      transact(() => {
        const sql = 'SELECT cancelled_json FROM delivery_undo_ops WHERE op_id = ?'
        const cancelled = readJson<Cancelled[]>(prepare<string | null>(sql).pluck().get(opId) ?? null) ?? []
        for (const request of cancelled) {
          prepare(`
            UPDATE delivery_requests
            SET phase = @phase, lease_owner = iif(@phase = 'open', @owner, NULL), error_code = NULL, updated_at = @time
            WHERE request_id = @id AND phase = 'cancelled'`).run({ ...request, time: now() })
        }
        // Nobody could learn of the new epoch meanwhile, and what is based on the one before still holds.
        prepare('UPDATE delivery_control SET epoch = epoch - 1 WHERE active_undo = ?').run(opId)
        release(opId)
        prepare('DELETE FROM delivery_undo_ops WHERE op_id = ?').run(opId)
      }),

    listUnfinishedUndoOps: () => list("WHERE phase NOT IN ('done', 'conflict') ORDER BY epoch, rowid"),

    findUndoByBackup: (backupRef) =>
      list("WHERE phase = 'done' AND backup_ref = ? ORDER BY epoch DESC LIMIT 1", backupRef)[0] ?? null,
  }
}
