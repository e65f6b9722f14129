import { randomUUID } from 'node:crypto'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { AppError } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import { type Duty, type DutyWork, wakesAssistant } from './duty.ts'
import type { DutyTable } from './dutyTable.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'

/** Once that the assistant looks into a work, or says something about it. Tried again until something came of it. */
export interface Wake {
  wakeId: string
  workKey: string
  /** The facts that have caused it, or why the assistant has to say something. */
  inputEventIds: string[]
  /** How often a model was asked. */
  attempts: number
  failures: number
  decision: string | null
  failurePhase: string | null
  status: 'pending' | 'running' | 'done' | 'superseded'
  nextAttemptAt: number
  createdAt: string
}

/** What is changed about a work from outside. Everything else about it is fixed, or follows from its facts. */
type WorkChange = Partial<
  Pick<
    DutyWork,
    | 'runId'
    | 'conversationId'
    | 'visibility'
    | 'state'
    | 'nextWakeAt'
    | 'wakeId'
    | 'mustReason'
    | 'mustSince'
    | 'mustClockAt'
    | 'mustDeliveredAt'
    | 'userClosedAt'
  >
>
type WakeChange = Partial<
  Pick<Wake, 'attempts' | 'failures' | 'decision' | 'failurePhase' | 'status' | 'nextAttemptAt'>
>

/** The things that the assistant follows up, and when it wakes for them. */
export interface Works {
  getWork(workKey: string): DutyWork | null
  /** Whose conversation this is, under any of its ids. */
  workForConversation(sessionId: string | null | undefined): DutyWork | null
  updateWork(workKey: string, change: WorkChange): void
  /** Those that something may have to be done about, and the others a few at a time. */
  listWorksToLookAt(localEpoch: string): DutyWork[]
  listWorksIn(localEpoch: string, state: DutyWork['state'], dutyId: string): DutyWork[]
  /** For a work that begins with its user and not with a fact. */
  ensureWork(work: Pick<DutyWork, 'localEpoch' | 'catalogId' | 'dutyId'>): DutyWork
  /** A fact that its user hears of at this moment: it belongs to the work, and wakes nobody. */
  noteEvent(workKey: string, eventId: string): void
  /** Gives every new fact to its work, and wakes the assistant where its duty wants that. */
  absorbEvents(localEpoch: string): void

  enqueueWake(workKey: string, causes: readonly string[]): string
  /** Those that haven't begun: there is nothing left to find out. */
  dropWakes(workKey: string): void
  updateWake(wakeId: string, change: WakeChange): void
  getWake(wakeId: string): Wake | null
  hasOpenWake(workKey: string): boolean
  /** The oldest first. */
  listDueWakes(localEpoch: string, now: number): Wake[]
  /** The last process was killed at these. */
  resumeWakes(): void
  /** The reason for which they have waited is gone. */
  hurryWakes(localEpoch: string): void

  /** At the user's word, which only counts in the conversation that the work has with them. */
  closeWorkFollowup(
    work: DutyWork,
    conversationId: string,
  ): { executed: true; resolution: 'user_closed_followup'; applicationChanged: false }
}

/** Why the assistant wakes where no fact has come. These have a colon, which the ids of facts don't. */
export const RESOLVED = 'resolved:'
export const agreementCause = (id: string, status: 'due' | 'missed') => `agreement:${id}:${status}`

/** Something may fail every minute for a year. */
const KEPT_FACTS = 200
/** Of works at which nothing goes on, so many are looked at in a row. */
const AT_REST_AT_ONCE = 50
const RECENT_MS = 24 * 60 * 60_000

type WorkRow = Omit<DutyWork, 'inputEventIds'> & { inputEventIds: string }
type WakeRow = Omit<Wake, 'inputEventIds' | 'failures'> & { inputEventIds: string; failures: number | null }
type NewFact = { eventId: string; catalogId: string; dutyId: string }

export function createWorks(
  { prepare, inTransaction }: ProactiveDatabase,
  identity: Pick<Identity, 'assertCurrentEpoch'>,
  { getDuty }: Pick<DutyTable, 'getDuty'>,
): Works {
  let lastLookedAt = 0
  const toWork = (row: WorkRow): DutyWork => ({ ...row, inputEventIds: JSON.parse(row.inputEventIds) })
  const toWake = (row: WakeRow): Wake => ({
    ...row,
    failures: row.failures ?? 0,
    inputEventIds: JSON.parse(row.inputEventIds),
  })

  function getWork(workKey: string): DutyWork | null {
    const row = prepare<WorkRow>('SELECT * FROM mivo_work WHERE workKey = ?').get(workKey)
    return row ? toWork(row) : null
  }

  function update(table: string, key: string, id: string, change: object): void {
    const columns = Object.keys(change).map((column) => `${column} = @${column}`)
    prepare(`UPDATE ${table} SET ${columns.join(', ')} WHERE ${key} = @id`).run({ ...change, id })
  }
  const updateWork: Works['updateWork'] = (workKey, change) =>
    update('mivo_work', 'workKey', workKey, { ...change, updatedAt: new Date().toISOString() })

  function enqueueWake(workKey: string, causes: readonly string[]): string {
    const wakeId = randomUUID()
    insertRow<WakeRow>(prepare, 'mivo_wakes', {
      wakeId,
      workKey,
      inputEventIds: JSON.stringify(causes),
      createdAt: new Date().toISOString(),
    })
    return wakeId
  }

  const dropWakes = (workKey: string) =>
    void prepare(`UPDATE mivo_wakes SET status = 'superseded' WHERE workKey = ? AND status = 'pending'`).run(
      workKey,
    )

  /** One that hasn't begun yet looks into all of it at once. */
  function wakeForFact({ workKey }: DutyWork, eventId: string): void {
    const waiting = prepare<WakeRow>(
      `SELECT * FROM mivo_wakes WHERE workKey = ? AND status = 'pending' AND inputEventIds NOT LIKE '%:%'`,
    ).get(workKey)
    if (!waiting) enqueueWake(workKey, [eventId])
    else {
      const causes = [...toWake(waiting).inputEventIds, eventId].slice(-KEPT_FACTS)
      const change = { inputEventIds: JSON.stringify(causes) }
      update('mivo_wakes', 'wakeId', waiting.wakeId, change)
    }
  }

  function create(
    { localEpoch, catalogId, dutyId }: Pick<DutyWork, 'localEpoch' | 'catalogId' | 'dutyId'>,
    duty: Duty,
  ): DutyWork {
    const workKey = `${localEpoch}/${catalogId}/${dutyId}`
    const updatedAt = new Date().toISOString()
    const state = wakesAssistant(duty) ? 'investigating' : 'done'
    insertRow<WorkRow>(
      prepare,
      'mivo_work',
      { workKey, localEpoch, catalogId, dutyId, dutyVersion: duty.version, state, updatedAt },
      'INSERT OR IGNORE',
    )
    return getWork(workKey)!
  }

  function noteEvent(workKey: string, eventId: string): void {
    const known = getWork(workKey)?.inputEventIds ?? []
    const inputEventIds = JSON.stringify([...known, eventId].slice(-KEPT_FACTS))
    update('mivo_work', 'workKey', workKey, { inputEventIds, updatedAt: new Date().toISOString() })
    prepare('UPDATE mivo_events SET consumed = 1 WHERE eventId = ?').run(eventId)
  }

  function absorb({ eventId, catalogId, dutyId }: NewFact, localEpoch: string): void {
    const duty = getDuty(dutyId)
    // A later release has written it, and will look after it.
    if (!duty) return
    const work = create({ localEpoch, catalogId, dutyId }, duty)
    const { workKey } = work
    noteEvent(workKey, eventId)
    const settled = wakesAssistant(duty) ? duty.settles?.(eventId) : null
    if (settled) {
      updateWork(workKey, { state: settled })
      return
    }
    // What the user has closed was about what had happened until then.
    update('mivo_work', 'workKey', workKey, { userClosedAt: null })
    if (!wakesAssistant(duty)) return
    const throttled = duty.throttle?.(workKey, Date.now()) ?? null
    if (throttled === 'quota') updateWork(workKey, { state: 'throttled' })
    if (throttled) return
    wakeForFact(work, eventId)
    updateWork(workKey, { state: 'investigating' })
  }

  return {
    getWork,
    updateWork,
    noteEvent,
    enqueueWake,

    ensureWork: (work) => create(work, getDuty(work.dutyId)!),

    workForConversation(sessionId) {
      if (!sessionId) return null
      const row = prepare<WorkRow>(
        `SELECT mivo_work.* FROM mivo_work JOIN session_visibility USING (workKey)
         WHERE session_visibility.conversationId = ?`,
      ).get(sessionId)
      return row ? toWork(row) : null
    },

    listWorksToLookAt(localEpoch) {
      const since = new Date(Date.now() - RECENT_MS).toISOString()
      const restless = prepare<WorkRow>(
        `SELECT * FROM mivo_work WHERE rowid IN (
           SELECT rowid FROM mivo_work WHERE localEpoch = @localEpoch AND updatedAt > @since
           UNION SELECT rowid FROM mivo_work WHERE localEpoch = @localEpoch
             AND (mustReason IS NOT NULL OR state NOT IN ('done', 'waiting_user')))`,
      ).all({ localEpoch, since })
      const others = prepare<WorkRow & { rowid: number }>(
        'SELECT rowid, * FROM mivo_work WHERE localEpoch = ? AND rowid > ? ORDER BY rowid LIMIT ?',
      ).all(localEpoch, lastLookedAt, AT_REST_AT_ONCE)
      lastLookedAt = others.length < AT_REST_AT_ONCE ? 0 : others.at(-1)!.rowid
      const works = new Map([...restless, ...others].map((row) => [row.workKey, row]))
      return [...works.values()].map(toWork)
    },

    listWorksIn: (localEpoch, state, dutyId) =>
      prepare<WorkRow>(
        'SELECT * FROM mivo_work WHERE localEpoch = ? AND state = ? AND dutyId = ? ORDER BY updatedAt',
      )
        .all(localEpoch, state, dutyId)
        .map(toWork),

    absorbEvents(localEpoch) {
      const facts = prepare<NewFact>(
        `SELECT eventId, catalogId, dutyId FROM mivo_events
         WHERE localEpoch = ? AND consumed = 0 AND status = 'committed' ORDER BY rowid`,
      ).all(localEpoch)
      if (facts.length === 0) return
      inTransaction(() => {
        for (const fact of facts) absorb(fact, localEpoch)
      })
    },

    dropWakes,
    updateWake: (wakeId, change) => update('mivo_wakes', 'wakeId', wakeId, change),
    getWake(wakeId) {
      const row = prepare<WakeRow>('SELECT * FROM mivo_wakes WHERE wakeId = ?').get(wakeId)
      return row ? toWake(row) : null
    },
    hasOpenWake: (workKey) =>
      prepare(`SELECT 1 FROM mivo_wakes WHERE workKey = ? AND status IN ('pending', 'running')`).get(
        workKey,
      ) !== undefined,
    listDueWakes: (localEpoch, now) =>
      prepare<WakeRow>(
        `SELECT mivo_wakes.* FROM mivo_wakes JOIN mivo_work USING (workKey)
         WHERE status = 'pending' AND nextAttemptAt <= ? AND localEpoch = ? ORDER BY createdAt`,
      )
        .all(now, localEpoch)
        .map(toWake),
    resumeWakes: () =>
      void prepare(`UPDATE mivo_wakes SET status = 'pending' WHERE status = 'running'`).run(),
    hurryWakes: (localEpoch) =>
      void prepare(
        `UPDATE mivo_wakes SET nextAttemptAt = 0 WHERE status = 'pending'
         AND workKey IN (SELECT workKey FROM mivo_work WHERE localEpoch = ?)`,
      ).run(localEpoch),

    closeWorkFollowup({ workKey, localEpoch }, conversationId) {
      identity.assertCurrentEpoch(localEpoch)
      inTransaction(() => {
        const work = getWork(workKey)
        if (work?.visibility !== 'user_visible' || work.conversationId !== conversationId) {
          throw new AppError('WORK_CONVERSATION_MISMATCH', 'WORK_CONVERSATION_MISMATCH', { statusCode: 409 })
        }
        if (work.state === 'applying') {
          throw new AppError('WORK_APPLYING', '应用尚在进行，请等待真实结果后再结束跟进', { statusCode: 409 })
        }
        const now = new Date().toISOString()
        prepare(
          `UPDATE mivo_agreements SET status = 'cancelled' WHERE workKey = ? AND status = 'pending'`,
        ).run(workKey)
        dropWakes(workKey)
        updateWork(workKey, {
          state: 'done',
          nextWakeAt: null,
          userClosedAt: now,
          mustReason: null,
          mustClockAt: null,
        })
        prepare(
          'UPDATE mivo_fallback_notices SET resolvedAt = ? WHERE workKey = ? AND resolvedAt IS NULL',
        ).run(now, workKey)
      })
      return { executed: true, resolution: 'user_closed_followup', applicationChanged: false }
    },
  }
}
