/*
 * Condenses a list of mail records into one object of counts and averages: by status, by
 * workspace, by age and for the AI runs. Everything is worked out anew from the records handed in.
 */
import { countBy } from '../../../../base/data/countBy.ts'
import { listOf } from '../../../../base/data/jsonValues.ts'
import type { MailLocation } from './mailLocation.ts'

const DAY_MS = 86_400_000

/** Counts of everything that has ever come in, and how well it went. */
export function getOverallStats(records: readonly MailLocation[]) {
  const countStatus = (of: readonly MailLocation[], wanted: string) =>
    of.filter(({ status }) => status === wanted).length
  const byWorkspace = Object.fromEntries(
    [...Map.groupBy(records, ({ workspaceId }) => workspaceId)].map(([workspaceId, own]) => [
      workspaceId,
      {
        total: own.length,
        assigned: countStatus(own, 'assigned'),
        unassigned: countStatus(own, 'unassigned'),
        authFailed: countStatus(own, 'auth_failed'),
      },
    ]),
  )
  // The zeros come first so that an age bucket without mails still shows up as 0, and the counts
  // then replace them.
  return {
    totalEmails: records.length,
    assignedEmails: countStatus(records, 'assigned'),
    unassignedEmails: countStatus(records, 'unassigned'),
    authFailedEmails: countStatus(records, 'auth_failed'),
    byWorkspace,
    byDate: { today: 0, week: 0, month: 0, older: 0, ...countBy(records, bucketOf) },
    ...calculateAIMetrics(records),
    lastUpdated: new Date().toISOString(),
  }
}

function bucketOf({ receivedAt }: MailLocation): string {
  // An unreadable date gives NaN, which fails each comparison and lands in 'older'. The buckets
  // don't overlap: a mail of 3 days ago counts in 'week' and not in 'month'.
  const days = (Date.now() - Date.parse(receivedAt)) / DAY_MS
  return days < 1 ? 'today' : days < 7 ? 'week' : days < 30 ? 'month' : 'older'
}

function calculateAIMetrics(records: readonly MailLocation[]) {
  const runs = records.flatMap(({ receivedAt, aiDecisionProcess }) =>
    aiDecisionProcess ? [{ receivedAt, ...aiDecisionProcess }] : [],
  )
  const scores = runs.flatMap(({ outcome }) => outcome?.qualityScore || [])
  // A run without completedAt gives NaN, which the filter drops together with negative spans.
  const seconds = runs
    .map(
      ({ receivedAt, outcome }) => (Date.parse(outcome?.completedAt ?? '') - Date.parse(receivedAt)) / 1000,
    )
    .filter((time) => time >= 0)
  // The time keeps one decimal: 12.34 becomes 123.4, then 123, then 12.3.
  return {
    avgQualityScore: Math.round(meanOf(scores)),
    avgDecisionTime: Math.round(meanOf(seconds) * 10) / 10,
    totalOperations: runs.reduce(
      (sum, { processing }) => sum + listOf(processing?.aiOperationChain).length,
      0,
    ),
  }
}

const meanOf = (numbers: readonly number[]) =>
  numbers.length === 0 ? 0 : numbers.reduce((sum, number) => sum + number, 0) / numbers.length
