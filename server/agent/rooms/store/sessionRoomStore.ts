import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { consumeCatchup } from './catchupCursors.ts'
import { deleteSession, deleteWorkspace, isSessionDeleted } from './deletion.ts'
import { listRecentExchanges } from './exchanges.ts'
import { appendHostCard } from './hostCards.ts'
import { listMetricRows } from './metricRows.ts'
import { Refusal, type RefusalReason, type Refused } from './refusals.ts'
import { openRoomDatabase, type RoomDatabase } from './roomDatabase.ts'
import {
  createTakeover,
  findActiveTakeover,
  getTakeover,
  getTakeoverForHost,
  listTakeoversByReceipt,
  listTakeoversByStateForHost,
  markTakeoverCommitted,
  setTakeoverState,
} from './takeovers.ts'
import {
  beginMessage,
  cancelMessage,
  canStreamMessage,
  completeMessage,
  failMessage,
  getMessage,
  listMessages,
} from './utterances.ts'

export type SessionRoomStore = ReturnType<typeof createSessionRoomStore>

/** `KAVRO_SESSION_ROOM_DB_PATH`, or a file beside the other databases. */
export function getSessionRoomDbPath({ variables, paths }: Pick<Environment, 'variables' | 'paths'>): string {
  return variables.KAVRO_SESSION_ROOM_DB_PATH || join(paths.getSorvaneDir(), 'session-rooms.db')
}

/**
 * Everything that is said in a conversation beside the employee's own transcript. The file is opened at
 * first use. No operation fails: a refusal is an answer, and when the file can't be used each answers
 * "store-unavailable", by which the rest of the system knows that there are no rooms.
 */
export function createSessionRoomStore(env: Environment, filename?: string) {
  let opened: RoomDatabase | null | undefined
  const open = () => {
    if (opened === undefined) opened = openRoomDatabase(env, filename ?? getSessionRoomDbPath(env))
    return opened
  }

  function guarded<Input, Result>(name: string, operation: (room: RoomDatabase, input: Input) => Result) {
    return (input: Input): Result | Refused => {
      const room = open()
      if (!room) return refused('store-unavailable')
      try {
        return operation(room, input)
      } catch (error) {
        if (error instanceof Refusal) return refused(error.reason)
        // The error's own text may quote what was to be stored.
        env.log.error('[SessionRoom] operation failed', { operation: name, reason: 'store-unavailable' })
        return refused('store-unavailable')
      }
    }
  }

  return {
    get available() {
      return open() !== null
    },
    /** A file of an earlier release that could not be brought forward may lack some kinds. */
    get supportsHostCards() {
      return open()?.kinds.hostCards ?? false
    },
    get supportsBlockerCards() {
      return open()?.kinds.blockerCards ?? false
    },
    get supportsWorkNotices() {
      return open()?.kinds.workNotices ?? false
    },

    beginMessage: guarded('beginMessage', beginMessage),
    completeMessage: guarded('completeMessage', completeMessage),
    failMessage: guarded('failMessage', failMessage),
    cancelMessage: guarded('cancelMessage', cancelMessage),
    canStreamMessage: guarded('canStreamMessage', canStreamMessage),
    getMessage: guarded('getMessage', getMessage),
    listMessages: guarded('listMessages', listMessages),
    listRecentExchanges: guarded('listRecentExchanges', listRecentExchanges),
    appendHostCard: guarded('appendHostCard', appendHostCard),
    consumeCatchup: guarded('consumeCatchup', consumeCatchup),
    listMetricRows: guarded('listMetricRows', listMetricRows),
    deleteSession: guarded('deleteSession', deleteSession),
    deleteWorkspace: guarded('deleteWorkspace', deleteWorkspace),
    /** Anything but true counts as not deleted. */
    isSessionDeleted: guarded('isSessionDeleted', isSessionDeleted),

    createTakeover: guarded('createTakeover', createTakeover),
    getTakeover: guarded('getTakeover', getTakeover),
    getTakeoverForHost: guarded('getTakeoverForHost', getTakeoverForHost),
    findActiveTakeover: guarded('findActiveTakeover', findActiveTakeover),
    listTakeoversByReceipt: guarded('listTakeoversByReceipt', listTakeoversByReceipt),
    listTakeoversByStateForHost: guarded('listTakeoversByStateForHost', listTakeoversByStateForHost),
    setTakeoverState: guarded('setTakeoverState', setTakeoverState),
    markTakeoverCommitted: guarded('markTakeoverCommitted', markTakeoverCommitted),
  }
}

const refused = (reason: RefusalReason): Refused => ({ ok: false, persisted: false, reason })
