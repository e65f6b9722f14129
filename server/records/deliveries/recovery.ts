import { createComplaints } from '../../base/complaints.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import type { DeliveryEvents } from './events.ts'
import type { Processing } from './requests/processing.ts'
import type { TellLateDeliveries } from './runCard/lateDeliveries.ts'
import type { DeliveryStore, DeliveryStores } from './store/deliveryStores.ts'
import { isWithOtherServer } from './store/owner.ts'
import type { Undo } from './undo/undoRun.ts'

export interface RecoveryNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
}

/** Goes on with what a crash, a full disk or a page that wasn't there has left. */
export interface Recovery {
  /** One pass over these workspaces, or over all that have deliveries. Answers how many requests it took up. */
  recoverDeliveries(projectNames?: readonly string[]): Promise<number>
  /** Begins soon and never ends; further calls do nothing. */
  startDeliveryRecoveryLoop(intervalMs?: number): void
}

const FIRST_PASS_MS = 2000
const INTERVAL_MS = 30_000
/** How far back a pass looks for runs whose cards still wait; the first one also finds what a kill has left. */
const LATE_MS = { first: 24 * 3_600_000, further: 600_000 }

export function createRecovery(
  { log, closing }: Pick<Environment, 'log' | 'closing'>,
  needs: RecoveryNeeds,
  {
    stores,
    events,
    owner,
    processDeliveryRequest,
    resumeUndoOps,
    tellLateDeliveries,
  }: {
    owner: string
    stores: DeliveryStores
    events: DeliveryEvents
    tellLateDeliveries: TellLateDeliveries
  } & Processing &
    Undo,
): Recovery {
  let timer: NodeJS.Timeout | undefined
  let isOver = false
  const known = new Set<string>()
  const complaints = createComplaints()

  /** The scripts that were to complete them ended with the process that had started them. */
  function endHandlesOfEarlierProcesses(store: DeliveryStore): void {
    for (const { requestId, leaseOwner } of store.listRequestsByPhase(['open'])) {
      if (leaseOwner === owner || isWithOtherServer(leaseOwner, owner)) continue
      store.updateRequest(requestId, { phase: 'cancelled' }, { phases: ['open'] })
    }
  }

  async function recover(projectName: string): Promise<number> {
    const workspacePath = await needs.catalogue.resolveProjectFullPath(projectName)
    // Somebody has archived it, or its disk is away: everything waits until the folder is back.
    if (!workspacePath || !(await pathExists(workspacePath))) return 0
    await resumeUndoOps({ projectName, workspacePath })
    // The workspace may have gone meanwhile, and its file must not come back.
    const store = stores.existing(projectName)
    if (store) endHandlesOfEarlierProcesses(store)
    const requests = store?.listRecoverableRequests() ?? []
    for (const { requestId, phase } of requests) {
      await processDeliveryRequest(projectName, requestId)
      events.countDeliveryEvent('recovered', { phase })
    }
    events.dispatchDeliveryOutbox(projectName)
    const lateMs = known.has(projectName) ? LATE_MS.further : LATE_MS.first
    await tellLateDeliveries(projectName, new Date(Date.now() - lateMs).toISOString())
    known.add(projectName)
    return requests.length
  }

  async function recoverDeliveries(projectNames = stores.listProjectsWithDeliveries()): Promise<number> {
    let processed = 0
    for (const projectName of projectNames) {
      if (isOver) break
      try {
        processed += await recover(projectName)
        complaints.settle(projectName)
      } catch (error) {
        if (!complaints.isNew(projectName, error)) continue
        log.warn('[Delivery] recovery pass failed', { projectName, error: messageOf(error) })
      }
    }
    return processed
  }

  return {
    recoverDeliveries,

    startDeliveryRecoveryLoop(intervalMs = INTERVAL_MS) {
      if (timer) return
      const pass = async () => {
        try {
          await recoverDeliveries()
        } catch (error) {
          log.warn('[Delivery] recovery loop error', messageOf(error))
        }
        if (!isOver) timer = setTimeout(() => void pass(), intervalMs).unref()
      }
      timer = setTimeout(() => void pass(), FIRST_PASS_MS).unref()
      closing.add('the recovery of deliveries', () => {
        isOver = true
        clearTimeout(timer)
      })
    },
  }
}
