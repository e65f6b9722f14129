/*
 * Sends the description of an asset to a memory service and keeps a receipt on disk that prevents
 * a second request for the same description and identity. A call takes the lock of the asset,
 * compares the old receipt, inspects the asset again, writes 'submitting', sends, and writes the
 * outcome over it. The receipt is the only memory between calls, so it must be read and written
 * under the lock. A failing service ends in the status 'unknown', while a changed asset or an
 * unexpected kind of file throws.
 */
import { lstat, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import { writeJsonFileAtomic } from '../../../../base/files/atomicFile.ts'
import { acquireProcessDirectoryLock } from '../../../../base/files/directoryLock.ts'
import type { StateFiles } from '../../../../base/files/stateFiles.ts'
import type { Log } from '../../../../base/log.ts'
import type { AssetInspection } from './checkMasterDataAsset.ts'
import { invalidPackage, masterDataHash } from './packageFile.ts'

/**
 * 'disabled', 'auth-revoked' and 'skipped' leave the way open for another attempt; the other three
 * block it for the same description and identity.
 */
type DiscoveryStatus = 'disabled' | 'submitting' | 'unknown' | 'accepted' | 'auth-revoked' | 'skipped'

/** What became of the description of an asset. Kept, so that nothing is sent twice. */
interface DiscoveryReceipt {
  schema: string
  asset_id: string
  description_hash: string
  /** The memory service to which it was sent, and as whose. */
  memory_identity: string
  at: string
  status: DiscoveryStatus
  /**
   * True only when the service accepted the description. A duplicate is answered with false,
   * whatever the stored receipt says.
   */
  submitted: boolean
  reason?: string
  session_ref?: string | null
  task_id?: string | null
}

type PublishResult =
  (DiscoveryReceipt & { duplicate?: true }) | { status: 'busy'; submitted: false; description_hash: string }

interface MemoryAnswer {
  saved?: boolean
  skipped?: boolean
  status?: string | null
  reason?: string | null
  sessionRef?: string | null
  taskId?: string | null
}

export interface MemoryService {
  isEnabled(): boolean
  createOrUpdateMemory(memory: {
    title: string
    summary: string
    content: string
    memoryType: string
    tags: string[]
    confidence: number
  }): Promise<MemoryAnswer>
}

interface PublishRequest {
  inspection: AssetInspection
  masterRoot: string
  memoryService: MemoryService
  memoryIdentity: string
  /** Inspects the asset again, just before it is described to anybody. */
  recheck(): Promise<AssetInspection>
}

/** Tells the memory service that an asset exists, once for each description. */
export type PublishMasterDataDiscovery = (request: PublishRequest) => Promise<PublishResult>

/** These were sent, or may have been. */
const SETTLED = ['accepted', 'unknown', 'submitting']

export function createPublishMasterDataDiscovery(
  log: Log,
  stateFiles: StateFiles,
): PublishMasterDataDiscovery {
  return async (request) => {
    const { inspection, masterRoot } = request
    const folder = join(masterRoot, 'memory')
    // With recursive, mkdir is also content with a link to a folder, so what stands there has to
    // be looked at afterwards.
    await mkdir(folder, { recursive: true })
    if ((await kindOf(folder)) !== 'folder') throw invalidPackage('Invalid discovery receipt directory')
    // The hash turns an id such as hr:main into a plain file name. There is one receipt for each
    // asset, and a later outcome replaces it.
    const path = join(folder, `${masterDataHash(inspection.assetId)}.json`)
    const lockPath = `${path}.lock`
    // A missing lock is the normal case, and a folder may be the lock of another call; acquiring
    // it decides that.
    if (!['folder', 'missing'].includes(await kindOf(lockPath))) {
      throw invalidPackage('Invalid discovery lock')
    }

    let release: () => void
    try {
      release = acquireProcessDirectoryLock(lockPath)
    } catch (error) {
      // Only this code means that somebody else holds the lock. Other failures, such as a lack of
      // permission, must not pass for 'busy'.
      if (codeOf(error) !== 'PLAN_STALE') throw error
      return { status: 'busy', submitted: false, description_hash: inspection.descriptionHash }
    }
    try {
      // The await is needed: without it, finally would release the lock while publish is still
      // running.
      return await publish(path, request)
    } finally {
      release()
    }
  }

  async function publish(path: string, request: PublishRequest): Promise<PublishResult> {
    const { inspection, memoryService, memoryIdentity } = request
    if ((await kindOf(path)) === 'link') throw invalidPackage('Invalid discovery receipt path')
    const previous = (await stateFiles.read(path)) as DiscoveryReceipt | undefined
    // All three must agree. As only the last receipt is kept, sending d1, then d2, then d1 again
    // makes three requests.
    if (
      previous?.description_hash === inspection.descriptionHash &&
      previous.memory_identity === memoryIdentity &&
      SETTLED.includes(previous.status)
    ) {
      return { ...previous, duplicate: true, submitted: false }
    }

    // Comes after the check for duplicates, so a repeated call is spared the full inspection, and
    // before any write, so a changed asset leaves the old receipt in place.
    const current = await request.recheck()
    if (current.descriptionHash !== inspection.descriptionHash) {
      throw invalidPackage('Asset changed after preview; refresh discovery request')
    }
    // Built once for each call, so 'submitting' and the final outcome carry the same time, taken
    // before the request.
    const head = {
      schema: `${inspection.namespace}/discovery-receipt.v1`,
      asset_id: inspection.assetId,
      description_hash: inspection.descriptionHash,
      memory_identity: memoryIdentity,
      at: new Date().toISOString(),
    }
    const keep = async (outcome: Omit<DiscoveryReceipt, keyof typeof head>) => {
      const receipt = { ...head, ...outcome }
      await writeJsonFileAtomic(path, receipt, { mode: 0o600 })
      return receipt
    }

    // Leaves a receipt although nothing was sent; once memory is on, the next call goes ahead.
    if (!memoryService.isEnabled()) return keep({ status: 'disabled', submitted: false })
    // Written first: when the answer is lost, nobody knows whether a second request would be the first.
    await keep({ status: 'submitting', submitted: false })
    // Sends the text of the second inspection. It can differ from the first at equal hashes,
    // because the labels of the datasets are not part of the hash.
    return keep(await submit(memoryService, current.text))
  }

  // Answers the outcome instead of throwing, so that publish can replace 'submitting' in any case.
  // After an error the request may still have arrived, hence 'unknown' and not 'skipped'.
  async function submit(memoryService: MemoryService, content: string) {
    try {
      const answer = await memoryService.createOrUpdateMemory({
        title: '主数据资产发现说明',
        summary: '',
        content,
        memoryType: 'workspace_background',
        tags: ['master-data-discovery'],
        confidence: 1,
      })
      const status = statusOf(answer)
      return {
        status,
        submitted: status === 'accepted',
        session_ref: answer.sessionRef ?? null,
        task_id: answer.taskId ?? null,
      }
    } catch (error) {
      log.warn('[MasterDataDiscovery] the memory service did not answer:', messageOf(error))
      const reason = 'Remote submission outcome unknown; inspect before retrying.'
      return { status: 'unknown' as const, submitted: false, reason }
    }
  }
}

/**
 * The order matters: an answer with the reason 'auth-revoked' may also have skipped set, and must
 * not end as 'skipped'. Whatever fits no case is 'unknown', for example saved with the status
 * 'pending', and is not sent again.
 */
function statusOf({ saved, skipped, status, reason }: MemoryAnswer): DiscoveryStatus {
  if (saved && status === 'accepted') return 'accepted'
  if (reason === 'auth-revoked') return 'auth-revoked'
  return skipped || status === 'skipped' ? 'skipped' : 'unknown'
}

/** What stands at a path itself, wherever a link may lead. */
async function kindOf(path: string): Promise<'folder' | 'link' | 'other' | 'missing'> {
  try {
    // lstat describes the link itself, where stat would follow it and report its target.
    const entry = await lstat(path)
    if (entry.isSymbolicLink()) return 'link'
    return entry.isDirectory() ? 'folder' : 'other'
  } catch (error) {
    // Only a missing entry is an ordinary answer; any other error goes to the caller, so an
    // unreadable path is never taken for a free one.
    if (codeOf(error) === 'ENOENT') return 'missing'
    throw error
  }
}
