import { type Duty, type DutyWork, type WakingDuty, wakesAssistant } from './duty.ts'
import type { DutyTable } from './dutyTable.ts'
import type { Facts } from './facts.ts'
import type { Notices } from './notices.ts'
import { RESOLVED, type Works } from './works.ts'

/** Looks what the user has to hear, and whether they have. Asks no model. Answers whether a notice has changed. */
export type SweepDuties = (sweep: { localEpoch: string; aiUnavailable: boolean; now: number }) => boolean

/** So long the assistant has to tell it in its own words. */
const MUST_DELIVERY_DEADLINE_MS = 10 * 60_000

export function createSweepDuties(parts: {
  duties: DutyTable
  facts: Pick<Facts, 'latestFactAt'>
  notices: Notices
  works: Works
}): SweepDuties {
  const { duties, facts, notices, works } = parts

  /** What was told already isn't told again because a workspace is back, or a file can be read once more. */
  function begin(work: DutyWork, mustReason: DutyWork['mustReason'], now: string): DutyWork {
    const isNews = facts.latestFactAt(work) > (work.mustDeliveredAt ?? '')
    const change = { mustReason, mustClockAt: now, ...(isNews && { mustSince: now, mustDeliveredAt: null }) }
    works.updateWork(work.workKey, change)
    return { ...work, ...change }
  }

  function end(work: DutyWork, duty: Duty): boolean {
    const { workKey, conversationId, mustDeliveredAt } = work
    works.updateWork(workKey, { mustReason: null, mustClockAt: null })
    // Whoever never heard that something was wrong needn't hear that it is over.
    const isKnown = conversationId !== null && mustDeliveredAt !== null
    if (isKnown && wakesAssistant(duty) && duty.isResolved?.(work)) {
      works.updateWork(workKey, { state: 'done' })
      works.enqueueWake(workKey, [RESOLVED])
    }
    return notices.resolveFallbackNotice(workKey)
  }

  /** The assistant has let it rest before there was a reason to tell it. */
  function reopen({ workKey, inputEventIds, state }: DutyWork, duty: WakingDuty, now: number): void {
    if (state !== 'done' || works.hasOpenWake(workKey) || duty.throttle?.(workKey, now)) return
    works.updateWork(workKey, { state: 'investigating' })
    works.enqueueWake(workKey, inputEventIds.slice(-1))
  }

  function look(found: DutyWork, duty: Duty, aiUnavailable: boolean, now: number): boolean {
    const mustReason = duty.mustReason(found)
    if (!mustReason) return found.mustReason !== null && end(found, duty)
    const work = found.mustReason ? found : begin(found, mustReason, new Date(now).toISOString())
    // One notice counts all that are held back, and nobody who takes their first steps is late in hearing of it.
    const isHeldBack = work.state === 'throttled' || work.state === 'deferred_to_voyage'
    if (work.mustDeliveredAt || isHeldBack) return false
    if (wakesAssistant(duty)) reopen(work, duty, now)
    const isLate = now - Date.parse(work.mustClockAt!) >= MUST_DELIVERY_DEADLINE_MS
    return isLate && !aiUnavailable && notices.openFallbackNotice(work, 'delivery_deadline')
  }

  /** As many as may begin now. */
  function release(duty: WakingDuty, key: string, localEpoch: string, now: number): boolean {
    const held = works.listWorksIn(localEpoch, 'throttled', duty.id)
    const left = held.filter(({ workKey, inputEventIds }) => {
      if (duty.throttle?.(workKey, now)) return true
      works.updateWork(workKey, { state: 'investigating' })
      works.enqueueWake(workKey, inputEventIds.slice(-1))
      return false
    })
    if (left.length === 0) return notices.resolveFallbackNotice(key)
    const about = { workKey: key, localEpoch, dutyId: duty.id }
    return notices.openFallbackNotice(about, 'throttled', String(left.length))
  }

  return ({ localEpoch, aiUnavailable, now }) => {
    let hasChanged = false
    for (const work of works.listWorksToLookAt(localEpoch)) {
      const duty = duties.getDuty(work.dutyId)
      if (duty && look(work, duty, aiUnavailable, now)) hasChanged = true
    }
    for (const duty of duties.listDuties()) {
      if (!wakesAssistant(duty) || !duty.summaryKey) continue
      if (release(duty, duty.summaryKey(localEpoch), localEpoch, now)) hasChanged = true
    }
    return hasChanged
  }
}
