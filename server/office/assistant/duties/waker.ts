import { createComplaints } from '../../../base/complaints.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Sockets } from '../../../host/socket/index.ts'
import type { Routines } from '../../routines/index.ts'
import type { Agreements } from './agreements.ts'
import { AI_AVAILABILITY_DUTY, aiNoticeKey, type createAiUnavailableReason } from './aiAvailability.ts'
import type { DutyTable } from './dutyTable.ts'
import type { Notices } from './notices.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'
import type { SweepDuties } from './sweep.ts'
import type { Wakes } from './wakes.ts'
import type { Works } from './works.ts'
import type { WorkTurns } from './workTurns.ts'

export interface WakerNeeds {
  cloud: {
    /** What the organisation sends its members. Each of these goes on alone, however often it is called. */
    receiveInstanceEvents(): Promise<unknown>
    processInstanceEvents(): Promise<unknown>
    stopInstanceEvents(): void
    /** Does nothing before its time, unless it is forced. */
    reconcileBlueprints(options: { force: boolean }): Promise<unknown>
  }
  identity: Pick<Identity, 'boundUserFor' | 'currentEpoch'>
  routines: Pick<Routines, 'createScheduleKernel'>
  sockets: Pick<Sockets, 'broadcastToUser'>
}

/** The heartbeat of the duties: looks at what has happened, says what has to be said, and lets the assistant wake. */
export interface Waker {
  startProactiveWaker(): Promise<void>
  /** What the assistant is at goes on, and is taken up by the next start if it ends with the server. */
  stopProactiveWaker(): void
}

interface Parts {
  agreements: Pick<Agreements, 'fireAgreement' | 'listPendingAgreements'>
  aiUnavailableReason: ReturnType<typeof createAiUnavailableReason>
  database: ProactiveDatabase
  duties: DutyTable
  notices: Notices
  recoverFinishedAttempts(localEpoch: string): Promise<void>
  recoverPlaybookFacts(): Promise<void>
  sweepDuties: SweepDuties
  wakes: Wakes
  works: Works
  workTurns: Pick<WorkTurns, 'isFree'>
}

type Epoch = NonNullable<ReturnType<Identity['currentEpoch']>>

const TICK_MS = 2000
const MOST_WAKES = 4

export function createWaker({ closing, log }: Environment, needs: WakerNeeds, parts: Parts): Waker {
  const { notices, works } = parts
  const complaints = createComplaints()
  /** Model runs, for which no beat waits. */
  const atWork = new Set<string>()
  let timer: NodeJS.Timeout | null = null
  let forgetEnd = () => {}
  let isTicking = false
  let kernel: ReturnType<Routines['createScheduleKernel']> | null = null

  /** Says once what goes wrong at every beat, and lets everything else go on. */
  async function attempt(tag: string, act: () => unknown): Promise<void> {
    try {
      await act()
      complaints.settle(tag)
    } catch (error) {
      if (codeOf(error) === 'STALE_LOCAL_EPOCH') throw error
      if (complaints.isNew(tag, error)) log.warn(tag, messageOf(error))
    }
  }

  /** Whether the assistant can't speak, and whether a notice has changed with it. */
  function watchAi(epoch: Epoch): { aiUnavailable: boolean; hasChanged: boolean } {
    const { localEpoch } = epoch
    const reason = parts.aiUnavailableReason(epoch)
    const key = aiNoticeKey(localEpoch)
    if (reason) {
      const about = { workKey: key, localEpoch, dutyId: AI_AVAILABILITY_DUTY }
      return { aiUnavailable: true, hasChanged: notices.openFallbackNotice(about, reason) }
    }
    const hasChanged = notices.resolveFallbackNotice(key)
    if (hasChanged) works.hurryWakes(localEpoch)
    return { aiUnavailable: false, hasChanged }
  }

  async function lookAround(epoch: Epoch): Promise<{ aiUnavailable: boolean }> {
    const { localEpoch } = epoch
    for (const { id, reconcile } of parts.duties.listDuties()) {
      if (reconcile) await attempt(`[MivoDuty] ${id}:`, () => reconcile(localEpoch))
    }
    let ai = { aiUnavailable: false, hasChanged: false }
    await attempt(`[MivoDuty] ${AI_AVAILABILITY_DUTY}:`, () => {
      ai = watchAi(epoch)
    })
    const { aiUnavailable } = ai
    await attempt('[MivoMust]', () => {
      works.absorbEvents(localEpoch)
      const hasChanged = parts.sweepDuties({ localEpoch, aiUnavailable, now: Date.now() }) || ai.hasChanged
      const user = hasChanged ? needs.identity.boundUserFor(epoch) : null
      if (user) needs.sockets.broadcastToUser(user.id, { type: 'mivo-proactive-updated', notices: true })
    })
    return { aiUnavailable }
  }

  function planAgreements(localEpoch: string): void {
    for (const { id, schedule } of parts.agreements.listPendingAgreements(localEpoch)) {
      const fire = async (now: number) => parts.agreements.fireAgreement(id, now)
      kernel?.registerOnce({ id, schedule, fire })
    }
  }

  function wakeAssistant(localEpoch: string): void {
    for (const wake of works.listDueWakes(localEpoch, Date.now())) {
      if (atWork.size >= MOST_WAKES) return
      const { wakeId, workKey } = wake
      // Its user is talking about it.
      if (!parts.workTurns.isFree(workKey)) continue
      atWork.add(wakeId)
      void attempt('[MivoWaker]', () => parts.wakes.handle(wake))
        .catch(() => {})
        .finally(() => atWork.delete(wakeId))
    }
  }

  async function tick(): Promise<void> {
    if (isTicking || !timer) return
    isTicking = true
    try {
      const epoch = needs.identity.currentEpoch()
      // Until then the facts wait where they are.
      if (!epoch?.companyId || !epoch.sub) return
      const { aiUnavailable } = await lookAround(epoch)
      planAgreements(epoch.localEpoch)
      // A run would fail, and count against its duty.
      if (!aiUnavailable && timer) wakeAssistant(epoch.localEpoch)
    } finally {
      isTicking = false
    }
  }

  function beat(force = false): void {
    const { cloud } = needs
    const beats: [tag: string, act: () => unknown][] = [
      ['[MivoWaker]', tick],
      ['[MivoInstanceEvents] receiving:', cloud.receiveInstanceEvents],
      ['[MivoInstanceEvents] processing:', cloud.processInstanceEvents],
      ['[MivoReconcile]', () => cloud.reconcileBlueprints({ force })],
    ]
    // The installation may change hands in the middle: the next beat begins with whom it belongs to now.
    for (const [tag, act] of beats) void attempt(tag, act).catch(() => {})
  }

  function stopProactiveWaker(): void {
    if (!timer) return
    clearInterval(timer)
    timer = null
    forgetEnd()
    kernel?.stopAll()
    needs.cloud.stopInstanceEvents()
    parts.wakes.stop()
  }

  return {
    stopProactiveWaker,

    async startProactiveWaker() {
      if (timer) return
      // A damaged file costs the duties alone, and says so once.
      parts.database.open()
      works.resumeWakes()
      await attempt('[MivoRecovery]', parts.recoverPlaybookFacts).catch(() => {})
      const epoch = needs.identity.currentEpoch()
      if (epoch) await attempt('[MivoRecovery]', () => parts.recoverFinishedAttempts(epoch.localEpoch))
      kernel = needs.routines.createScheduleKernel()
      timer = setInterval(() => beat(), TICK_MS).unref()
      forgetEnd = closing.add('what the assistant looks after by itself', stopProactiveWaker)
      beat(true)
    },
  }
}
