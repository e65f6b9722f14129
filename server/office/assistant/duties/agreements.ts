/*
 * Keeps the agreed times for coming back to a work, as rows in the database. Agreeing checks the
 * input, supersedes the work's pending agreement and stores the new one; firing turns a pending
 * row into `due` or `missed` and queues a wake for the work. Both run in a transaction, so that
 * the agreement and the work's next wake time change together. Firing takes the time from its
 * caller and doesn't wait for it.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { isTimeZone } from '../../../../contracts/isTimeZone.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { AppError } from '../../../base/errors.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { DutyWork } from './duty.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import { agreementCause, type Works } from './works.ts'

/**
 * Strict, so an unknown key is refused instead of ignored. `at` needs an offset or `Z`, which
 * makes it one definite moment whatever `timezone` says.
 */
const OnceSchedule = z.strictObject({
  type: z.literal('once'),
  at: z.iso.datetime({ offset: true }),
  timezone: z.string().min(1).refine(isTimeZone, 'Unknown time zone'),
  workKey: z.string().min(1),
  conversationId: z.string().min(1),
  allowedAction: z.enum(['remind', 'continue']),
  /** In seconds: how late it may come and still be on time. */
  deadline: z
    .int()
    .min(0)
    .max(7 * 24 * 60 * 60),
})
export type OnceSchedule = z.infer<typeof OnceSchedule>

/**
 * A row as stored: `schedule` is JSON text and has to be parsed before use.
 */
interface Agreement {
  id: string
  workKey: string
  localEpoch: string
  schedule: string
  status: 'pending' | 'superseded' | 'cancelled' | 'due' | 'missed'
  wakeId: string | null
}

/** A time at which the assistant has agreed with its user to come back to a work. A later one takes the place of an earlier. */
export interface Agreements {
  agreeFollowup(
    work: DutyWork,
    input: unknown,
  ): { id: string; schedule: OnceSchedule; executed: true; businessExecuted: false }
  /** Wakes the assistant. False when it isn't time, or the agreement doesn't hold any more. */
  fireAgreement(id: string, now: number): { status: 'due' | 'missed'; wakeId: string } | false
  listPendingAgreements(localEpoch: string): { id: string; schedule: OnceSchedule }[]
  hasAgreement(workKey: string): boolean
  /** For whoever looks into the work: the newest first. */
  describeAgreements(workKey: string): { schedule: OnceSchedule; status: string }[]
}

export function createAgreements(
  { prepare, inTransaction }: ProactiveDatabase,
  identity: Pick<Identity, 'assertCurrentEpoch'>,
  works: Pick<Works, 'enqueueWake' | 'updateWork'>,
): Agreements {
  const setStatus = (id: string, status: Agreement['status'], wakeId: string | null) =>
    prepare('UPDATE mivo_agreements SET status = ?, wakeId = ? WHERE id = ?').run(status, wakeId, id)
  // The limit can't hide a pending agreement: each new one supersedes those before it, so the
  // pending one is the newest row.
  const ofWork = (workKey: string) =>
    prepare<Agreement>('SELECT * FROM mivo_agreements WHERE workKey = ? ORDER BY rowid DESC LIMIT 10').all(
      workKey,
    )

  return {
    agreeFollowup(work, input) {
      const { workKey, localEpoch, conversationId } = work
      identity.assertCurrentEpoch(localEpoch)
      // The work's own key and conversation come after the spread, so the input can't point the
      // agreement at another work.
      const schedule = parseInput(OnceSchedule, {
        ...(input as object),
        type: 'once',
        workKey,
        conversationId,
      })
      if (Date.parse(schedule.at) <= Date.now()) {
        throw new AppError('AGREEMENT_IN_THE_PAST', '约定时刻必须在未来，请澄清时间', { statusCode: 400 })
      }
      const id = randomUUID()
      // Superseding must come before the insert, or it would hit the new row as well.
      inTransaction(() => {
        prepare(
          `UPDATE mivo_agreements SET status = 'superseded' WHERE workKey = ? AND status = 'pending'`,
        ).run(workKey)
        // Status and wake id aren't given here, so the table's defaults fill them; the queries
        // rely on a new row being `pending`.
        const row = { id, workKey, localEpoch, schedule: JSON.stringify(schedule) }
        insertRow<Agreement>(prepare, 'mivo_agreements', row)
        works.updateWork(workKey, { state: 'agreed', nextWakeAt: schedule.at })
      })
      return { id, schedule, executed: true, businessExecuted: false }
    },

    fireAgreement: (id, now) =>
      inTransaction(() => {
        const row = prepare<Agreement>('SELECT * FROM mivo_agreements WHERE id = ?').get(id)
        // Covers an unknown id too. As the status changes in this same transaction, an agreement
        // fires once at most.
        if (row?.status !== 'pending') return false
        identity.assertCurrentEpoch(row.localEpoch)
        const { at, deadline } = JSON.parse(row.schedule) as OnceSchedule
        const lateMs = now - Date.parse(at)
        // Too early: the row stays pending and can be tried again later.
        if (lateMs < 0) return false
        // With a deadline of 60 seconds, 60000 ms late is still `due` and 60001 is `missed`.
        const status = lateMs > deadline * 1000 ? 'missed' : 'due'
        // A missed agreement wakes the assistant as well; the cause carries the status, which
        // tells the two apart.
        const wakeId = works.enqueueWake(row.workKey, [agreementCause(id, status)])
        setStatus(id, status, wakeId)
        // The agreed time is used up, so the work no longer shows it as its next wake.
        works.updateWork(row.workKey, { nextWakeAt: null })
        return { status, wakeId }
      }),

    listPendingAgreements: (localEpoch) =>
      prepare<Agreement>(`SELECT * FROM mivo_agreements WHERE localEpoch = ? AND status = 'pending'`)
        .all(localEpoch)
        .map(({ id, schedule }) => ({ id, schedule: JSON.parse(schedule) })),
    // Superseded, cancelled and fired agreements don't count.
    hasAgreement: (workKey) => ofWork(workKey).some(({ status }) => status === 'pending'),
    describeAgreements: (workKey) =>
      ofWork(workKey).map(({ schedule, status }) => ({ schedule: JSON.parse(schedule), status })),
  }
}
