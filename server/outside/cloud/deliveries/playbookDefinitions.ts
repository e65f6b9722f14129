import { createHash } from 'node:crypto'
import { cp, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPlainName } from '../../../base/files/pathInside.ts'
import { removeFolder, replaceFolder, withStaging } from '../../../base/files/replaceFolder.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { TargetEvidence } from '../instanceEvents.ts'
import { readBundle, withBundle } from './bundles.ts'
import type { Channel } from './channel.ts'
import type { Delivery } from './deliveryLists.ts'

/** What the cloud's mark in a definition says. */
export interface PlaybookMark extends Record<string, unknown> {
  id: string
  orgId: string
  manifestHash: string
}

/** A fact for the assistant, which becomes true when it is committed. */
interface SyncFact {
  key: string
}

export interface PlaybookDefinitionsNeeds {
  identity: Pick<Identity, 'currentEpoch'>
  playbooks: {
    getCloudPlaybooksDir(): string
    /** By the names of their folders. */
    listManagedPlaybooks(): Map<string, { dir: string; manifest: PlaybookMark }>
    /** Fails for what is no playbook. */
    validatePlaybookManifest(raw: unknown): { meta: { id: string } }
    fingerprintManifest(manifest: { meta: { id: string } }): string
    /** Null when nobody is there whom it would concern. */
    syncFact(
      entry: Record<string, unknown>,
      action: 'installed' | 'updated' | 'failed' | 'removed',
      options: {
        manifestHash?: string
        code?: string
        targetEvidenceByCatalog?: Record<string, TargetEvidence>
      },
    ): SyncFact | null
    commitFact(fact: SyncFact | null): unknown
    /** Commits what a journal file holds, as soon as it is true. */
    flushFactJournal(file: string): unknown
  }
}

/** Definitions of playbooks: whether and when one is applied is decided here, by people. */
export function createPlaybookDefinitions(
  env: Environment,
  needs: PlaybookDefinitionsNeeds,
  findEvidence: () => Record<string, TargetEvidence>,
): Channel {
  const { log, paths } = env
  const { playbooks } = needs

  async function readDefinition({ key, entry }: Delivery, folder: string): Promise<string> {
    const raw: unknown = JSON.parse(await readFile(join(folder, 'playbook.json'), 'utf8'))
    const manifest = playbooks.validatePlaybookManifest(raw)
    const hash = playbooks.fingerprintManifest(manifest)
    const isMeant = manifest.meta.id === key && (!entry.manifest_hash || entry.manifest_hash === hash)
    if (!isMeant) throw new AppError('MANIFEST_HASH_MISMATCH', `蓝图内容与企业登记的不一致（${key}）`)
    return hash
  }

  /** The fact is on disk before what it tells, and is committed when that has happened. */
  async function journal(fact: SyncFact | null, more: object, act: () => Promise<unknown>): Promise<void> {
    const name = createHash('sha256')
      .update(fact?.key ?? '')
      .digest('hex')
    const file = join(paths.getLocalPlaybooksStateDir(), 'sync-facts', `${name}.json`)
    if (fact) await writeJsonFileAtomic(file, { pendingFact: fact, ...more }, { mode: 0o600 })
    await act()
    if (fact) playbooks.flushFactJournal(file)
  }

  async function tellFailure(entry: Record<string, unknown>, code: string): Promise<void> {
    try {
      const options = { code, targetEvidenceByCatalog: findEvidence() }
      await journal(playbooks.syncFact(entry, 'failed', options), {}, async () => {})
    } catch (error) {
      log.warn('[KavroCloud] The assistant does not hear that a playbook has failed:', messageOf(error))
    }
  }

  return {
    async install(delivery, { owner, putInPlace, signal }) {
      const { key, name, version, entry } = delivery
      const folder = playbooks.getCloudPlaybooksDir()
      if (!isPlainName(key) || key === 'state') throw new AppError('INVALID_KEY', `蓝图标识无效：${key}`)
      const target = join(folder, key)
      const bundle = readBundle(entry)
      const place = (source: string, manifestHash: string) =>
        putInPlace(async () => {
          const action = (await pathExists(target)) ? 'updated' : 'installed'
          const targetEvidenceByCatalog = findEvidence()
          const fact = playbooks.syncFact(entry, action, { manifestHash, targetEvidenceByCatalog })
          const checksum = bundle.sum && `sha256:${bundle.sum}`
          await replaceFolder(target, async (staging) => {
            await cp(source, staging, { recursive: true })
            await writeJsonFileAtomic(join(staging, CLOUD_MANIFEST_FILE), {
              managedBy: 'kavro-cloud',
              localEpoch: needs.identity.currentEpoch()?.localEpoch ?? null,
              pendingFact: fact,
              orgId: owner.orgId,
              id: key,
              catalog_id: entry.catalog_id ?? null,
              owner_company_id: entry.owner_company_id ?? null,
              name,
              version,
              checksum,
              manifestHash,
              bundleUri: entry.bundle_uri ?? null,
              fingerprint: checksum ?? version,
              locked: entry.locked === true,
              installedAt: new Date().toISOString(),
            })
          })
          playbooks.commitFact(fact)
        })
      try {
        await withBundle(env, bundle, signal, (archive) =>
          withStaging(join(paths.getCacheDir(), 'playbook'), async (unpacked) => {
            const { extractArchiveTo } = await import('../../../base/archives/extractArchiveTo.ts')
            await extractArchiveTo(archive, unpacked)
            const source = await findRoot(unpacked)
            await place(source, await readDefinition(delivery, source))
          }),
        )
      } catch (error) {
        if (!signal.aborted) await tellFailure(entry, factCodeOf(error))
        throw error
      }
    },

    async withdraw(key, owner) {
      const found = playbooks.listManagedPlaybooks().get(key)
      if (found?.manifest.orgId !== owner.orgId) return
      const { dir, manifest } = found
      const entry = { ...manifest, manifest_hash: manifest.manifestHash }
      const fact = playbooks.syncFact(entry, 'removed', { targetEvidenceByCatalog: findEvidence() })
      try {
        await journal(fact, { removalDirectory: dir }, () => removeFolder(dir))
      } catch (error) {
        await tellFailure(entry, 'REMOVE_FAILED')
        throw error
      }
    },

    // Nothing is told: the facts of the former organisation have ended with it.
    async leaveOthers(presentOrgId) {
      for (const { dir, manifest } of playbooks.listManagedPlaybooks().values()) {
        if (manifest.orgId !== presentOrgId) await removeFolder(dir)
      }
    },
  }
}

/** Whoever packs a folder may pack it as one. */
async function findRoot(unpacked: string): Promise<string> {
  const folders = (await readdir(unpacked)).map((name) => join(unpacked, name))
  for (const folder of [unpacked, ...folders]) {
    if (await pathExists(join(folder, 'playbook.json'))) return folder
  }
  throw new AppError('PLAYBOOK_JSON_NOT_FOUND', '安装包里没有 playbook.json')
}

/** As the organisation reads it: capital letters, digits and underscores. */
const factCodeOf = (error: unknown) => {
  const code = codeOf(error) ?? ''
  return /^[A-Z][A-Z0-9_]{0,79}$/.test(code) ? code : 'SYNC_FAILED'
}
