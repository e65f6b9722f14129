/*
 * Puts the playbooks that an organisation delivers into the folder of cloud playbooks, and takes
 * them out again, as one channel among the deliveries. An install unpacks the bundle into the
 * cache, compares it with what the cloud registered, and only then copies it to its place together
 * with a manifest. That manifest carries the organisation's id, by which the later removals decide
 * what is theirs. Each install or withdrawal also yields a fact for the assistant, which is
 * written to disk before the change it tells of and handed over after it.
 */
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
import type { Assistant, PlaybookFact } from '../../../office/assistant/index.ts'
import type { Playbooks } from '../../../office/playbooks/index.ts'
import type { TargetEvidence } from '../instanceEvents.ts'
import { readBundle, withBundle } from './bundles.ts'
import type { Channel } from './channel.ts'
import type { Delivery } from './deliveryLists.ts'

export interface PlaybookDefinitionsNeeds {
  identity: Pick<Identity, 'currentEpoch'>
  playbooks: Pick<Playbooks, 'fingerprintPlaybook' | 'listManagedPlaybooks' | 'settleOrganisation'>
  /** A fact becomes true when it is committed. */
  assistant: Pick<Assistant, 'commitFact' | 'flushFactJournal' | 'syncFact'>
}

/** Definitions of playbooks: whether and when one is applied is decided here, by people. */
export function createPlaybookDefinitions(
  env: Environment,
  needs: PlaybookDefinitionsNeeds,
  findEvidence: () => Record<string, TargetEvidence>,
): Channel {
  const { log, paths } = env
  const { assistant, playbooks } = needs

  // The id within the definition must be the key of the delivery. The hash is compared only if the
  // entry has a manifest_hash; without one, the id alone decides. The hash returned is the
  // computed one, which goes into the manifest.
  async function readDefinition({ key, entry }: Delivery, folder: string): Promise<string> {
    const hash = await playbooks.fingerprintPlaybook(folder)
    const { meta } = JSON.parse(await readFile(join(folder, 'playbook.json'), 'utf8'))
    const isMeant = meta.id === key && (!entry.manifest_hash || entry.manifest_hash === hash)
    if (!isMeant) throw new AppError('MANIFEST_HASH_MISMATCH', `蓝图内容与企业登记的不一致（${key}）`)
    return hash
  }

  /** The fact is on disk before what it tells, and is committed when that has happened. */
  async function journal(
    fact: PlaybookFact | null,
    more: object,
    act: () => Promise<unknown>,
  ): Promise<void> {
    // Hashing makes a plain file name of whatever characters a key has, and a later fact with the
    // same key overwrites the earlier file. Without a fact only the act itself is done.
    const name = createHash('sha256')
      .update(fact?.key ?? '')
      .digest('hex')
    const file = join(paths.getLocalPlaybooksStateDir(), 'sync-facts', `${name}.json`)
    if (fact) await writeJsonFileAtomic(file, { pendingFact: fact, ...more }, { mode: 0o600 })
    await act()
    if (fact) await assistant.flushFactJournal(file)
  }

  // There is no act here, as the failure has already happened. Errors are caught, so that the
  // caller can still throw the one that matters.
  async function tellFailure(entry: { id: string }, code: string): Promise<void> {
    try {
      const options = { code, targetEvidenceByCatalog: findEvidence() }
      await journal(assistant.syncFact(entry, 'failed', options), {}, async () => {})
    } catch (error) {
      log.warn('[KavroCloud] The assistant does not hear that a playbook has failed:', messageOf(error))
    }
  }

  return {
    async install(delivery, { owner, putInPlace, signal }) {
      const { key, name, version } = delivery
      const folder = paths.getCloudPlaybooksDir()
      // The key becomes the name of a folder, so it is checked before any path is built from it.
      // What is thrown here comes before the try below, and so reaches the caller without a fact.
      if (!isPlainName(key) || key === 'state') throw new AppError('INVALID_KEY', `蓝图标识无效：${key}`)
      const target = join(folder, key)
      const bundle = readBundle(delivery.entry)
      // The key may have come from another field than id: an entry with key "a" and id "7" is told
      // to the assistant as "a".
      const entry = { ...delivery.entry, id: key } as Record<string, unknown> & { id: string }
      const place = (source: string, manifestHash: string, sum: string) =>
        putInPlace(async () => {
          // Has to be asked before the folder is replaced; afterwards the target is there in
          // either case, and each install would look like an update.
          const action = (await pathExists(target)) ? 'updated' : 'installed'
          const targetEvidenceByCatalog = findEvidence()
          const fact = assistant.syncFact({ ...entry, checksum: sum }, action, {
            manifestHash,
            targetEvidenceByCatalog,
          })
          const checksum = `sha256:${sum}`
          // The manifest goes into the staging folder, so that the definition and its pending fact
          // arrive together. If the replacing throws, the commit below isn't reached.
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
              fingerprint: checksum,
              locked: entry.locked === true,
              installedAt: new Date().toISOString(),
            })
          })
          assistant.commitFact(fact)
        })
      try {
        // Unpacking and checking work in the cache, outside putInPlace, so a bundle that doesn't
        // match leaves the present playbook as it is. The placing is awaited in here because its
        // source lies in the staging folder.
        await withBundle(env, bundle, signal, (archive, sum) =>
          withStaging(join(paths.getCacheDir(), 'playbook'), async (unpacked) => {
            const { extractArchiveTo } = await import('../../../base/archives/extractArchiveTo.ts')
            await extractArchiveTo(archive, unpacked)
            const source = await findRoot(unpacked)
            await place(source, await readDefinition(delivery, source), sum)
          }),
        )
      } catch (error) {
        // Whoever has the installation by now has nothing to do with it.
        await putInPlace(() => tellFailure(entry, factCodeOf(error))).catch(() => {})
        throw error
      }
    },

    async withdraw(key, owner) {
      const found = (await playbooks.listManagedPlaybooks()).get(key)
      // Covers both a playbook that is no longer there and one that bears another organisation's
      // id: neither is touched.
      if (found?.manifest.orgId !== owner.orgId) return
      const { dir, manifest } = found
      // The manifest stands in for the cloud's entry, with the catalog_id and owner_company_id
      // that the install kept in it.
      const entry = { ...manifest, id: key }
      const fact = assistant.syncFact(entry, 'removed', { targetEvidenceByCatalog: findEvidence() })
      try {
        // The manifest goes with the folder, so here the pending fact needs a journal file of its
        // own, which also names the folder to be removed.
        await journal(fact, { removalDirectory: dir }, () => removeFolder(dir))
      } catch (error) {
        await tellFailure(entry, 'REMOVE_FAILED')
        throw error
      }
    },

    // Nothing is told: the facts of the former organisation have ended with it.
    async leaveOthers(presentOrgId) {
      // With null, as after a change of person within the same organisation, the playbooks of the
      // present organisation go too, and nothing is settled below.
      for (const { dir, manifest } of (await playbooks.listManagedPlaybooks()).values()) {
        if (manifest.orgId !== presentOrgId) await removeFolder(dir)
      }
      if (presentOrgId) await playbooks.settleOrganisation(presentOrgId)
    },
  }
}

/** Whoever packs a folder may pack it as one. */
async function findRoot(unpacked: string): Promise<string> {
  // The unpacked folder itself comes first, then what lies directly in it; a playbook.json further
  // down isn't found.
  const folders = (await readdir(unpacked)).map((name) => join(unpacked, name))
  for (const folder of [unpacked, ...folders]) {
    if (await pathExists(join(folder, 'playbook.json'))) return folder
  }
  throw new AppError('PLAYBOOK_JSON_NOT_FOUND', '安装包里没有 playbook.json')
}

/** As the organisation reads it: capital letters, digits and underscores. */
const factCodeOf = (error: unknown) => {
  // MANIFEST_HASH_MISMATCH or ENOENT passes as it is; an error without a code, or one with small
  // letters or more than 80 characters, becomes SYNC_FAILED.
  const code = codeOf(error) ?? ''
  return /^[A-Z][A-Z0-9_]{0,79}$/.test(code) ? code : 'SYNC_FAILED'
}
