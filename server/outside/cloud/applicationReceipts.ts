import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createRetry } from '../../base/async/createRetry.ts'
import { createTurns } from '../../base/async/createTurns.ts'
import { createComplaints } from '../../base/complaints.ts'
import { recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import type { PlaybookRecord, Playbooks } from '../../office/playbooks/index.ts'
import { appliedFromInstantiationState } from '../../office/playbooks/state/applied.ts'
import type { CloudClient } from './cloudClient.ts'
import type { CloudNeeds } from './index.ts'
import type { Installation } from './installation.ts'

export interface ApplicationReceiptsNeeds {
  playbooks: Pick<
    Playbooks,
    'listManagedPlaybooks' | 'loadPlaybook' | 'loadPlaybookState' | 'readApplicationJournal'
  >
}

interface Parts {
  client: CloudClient
  installation: Installation
}

/** Only a sign-in changes the cloud's mind, and sends them by itself. */
const REFUSED_PAUSE_MS = 3_600_000

const STORED = { mode: 0o600, damaged: 'setAside' } as const

const STATUS_OF_RUN: Record<string, string> = {
  running: 'APPLYING',
  failed: 'FAILED_PARTIAL',
  deferred: 'AWAITING_CONFIRMATION',
}

/**
 * Tells the cloud what has become of its playbooks here. Only that there is something to tell is kept; what it is, is
 * looked up when it is told, so that a late receipt is as true as one at once.
 */
export function createApplicationReceipts(env: Environment, needs: CloudNeeds, parts: Parts) {
  const { closing, log, paths, stateFiles } = env
  const { playbooks, identity } = needs
  const inTurn = createTurns()
  const complaints = createComplaints()
  const path = () => join(paths.getLocalPlaybooksStateDir(), 'reports', 'pending.json')
  /** As whom the cloud knows this installation since it was last told of something. */
  const instancePath = () => join(paths.getSorvaneDir(), 'playbook-receipts.json')
  let isClosed = false
  // Nobody waits for the cloud: what it has not heard by then it hears after the next start.
  closing.add('the receipts of playbooks', async () => {
    isClosed = true
    for (const file of [instancePath(), path()]) await stateFiles.inTurn(file, async () => {})
  })

  async function describe(record: PlaybookRecord) {
    const received = { version: record.cloud?.version ?? null, manifest_hash: record.manifestHash }
    const toReceipt = (status: string, more: object = {}) => ({
      received,
      status,
      applied: null,
      operation_id: null,
      conflict_count: 0,
      override_count: 0,
      ...more,
    })
    const releaseOf = (version: unknown, hash: unknown) =>
      version && hash ? { version, manifest_hash: hash } : null

    const journal = await playbooks.readApplicationJournal(record)
    if (journal) {
      return toReceipt(journal.status, {
        applied: releaseOf(journal.appliedVersion, journal.appliedHash),
        operation_id: journal.operation?.id ?? null,
        conflict_count: journal.pendingPlan?.conflicts.length ?? 0,
        override_count: journal.overrides.length,
      })
    }
    const state = await playbooks.loadPlaybookState(record.id)
    const { applied, lastRun } = appliedFromInstantiationState(state)
    const run = state.runs.at(-1)
    const operation = { operation_id: run?.planId ?? null }
    const unfinished = STATUS_OF_RUN[run?.outcome ?? '']
    if (unfinished) return toReceipt(unfinished, operation)
    if (!applied) return toReceipt('NOT_INSTANTIATED')
    return toReceipt('BASELINE_REQUIRED', {
      ...operation,
      applied: releaseOf(lastRun?.version, lastRun?.manifestHash),
    })
  }

  async function reportPlaybookApplication(record: PlaybookRecord): Promise<void> {
    const catalogId = record.cloud?.catalog_id
    const credentials = parts.installation.resolveInstanceCredentials()
    const isOurs = record.cloud?.orgId === identity.resolveBoundIdentity()?.orgId
    if (!catalogId || !credentials || !isOurs) return
    await parts.client.putPlaybookApplication(catalogId, await describe(record), credentials)
  }

  async function order(ids: Iterable<string>, localEpoch: string | null): Promise<void> {
    const ordered = Array.from(ids, (id) => [id, { localEpoch, order: randomUUID() }])
    if (ordered.length === 0) return
    await stateFiles.update(
      path(),
      (stored) => ({ ...recordOf(stored), ...Object.fromEntries(ordered) }),
      STORED,
    )
  }

  /** An installation that was connected anew is another one to the cloud, and all that it has told was of the former. */
  async function orderAfterReconnection(): Promise<void> {
    const { localEpoch, instanceId } = identity.currentEpoch() ?? {}
    if (!localEpoch || !instanceId) return
    await stateFiles.update(
      instancePath(),
      async (stored) => {
        const known = recordOf(stored)
        const isSameEpoch = known.localEpoch === localEpoch
        if (isSameEpoch && known.instanceId === instanceId) return undefined
        if (isSameEpoch) await order((await playbooks.listManagedPlaybooks()).keys(), localEpoch)
        return { localEpoch, instanceId }
      },
      STORED,
    )
  }

  /** Meanwhile more may be ordered, also of the same playbook. */
  async function sendAll(): Promise<void> {
    if (isClosed) return
    await orderAfterReconnection()
    if (!existsSync(path())) return
    const present = identity.currentEpoch()?.localEpoch
    const done = new Set<unknown>()
    for (const [id, waiting] of Object.entries(recordOf(await stateFiles.read(path())))) {
      const { localEpoch, order } = recordOf(waiting)
      const record = localEpoch === present ? await playbooks.loadPlaybook(id).catch(() => null) : null
      try {
        if (record) await reportPlaybookApplication(record)
        done.add(order)
        complaints.settle(id)
      } catch (error) {
        if (complaints.isNew(id, error)) {
          log.warn('[ProvisionReport] The organisation has not heard of a playbook yet:', messageOf(error))
        }
        const tryAgain = codeOf(error) === 'KAVRO_CLOUD_REFUSED' ? retryRefused : retry
        tryAgain()
      }
    }
    if (done.size === 0 || isClosed) return
    await stateFiles.update(path(), (stored) => {
      const left = Object.entries(recordOf(stored)).filter(
        ([, waiting]) => !done.has(recordOf(waiting).order),
      )
      return Object.fromEntries(left)
    })
  }

  async function sendWaitingReceipts(): Promise<void> {
    await inTurn(sendAll).catch((error) => {
      log.warn('[ProvisionReport] Some receipts are left:', messageOf(error))
    })
  }
  const words = 'tell the organisation of its playbooks'
  const retry = createRetry(env, words, sendWaitingReceipts)
  const retryRefused = createRetry(env, words, sendWaitingReceipts, REFUSED_PAUSE_MS)

  return {
    reportPlaybookApplication,
    /** Never fails: what the cloud doesn't accept now is told it later. */
    sendWaitingReceipts,

    /** Settles when the receipt can't be lost any more. */
    async schedulePlaybookApplicationReport(
      { id }: Pick<PlaybookRecord, 'id'>,
      { localEpoch }: { localEpoch: string | null },
    ): Promise<void> {
      await order([id], localEpoch)
      void sendWaitingReceipts()
    },
  }
}
