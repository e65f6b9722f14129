/*
 * Copies the draft library, the helpers' folder and the registry to a user's mirror folder, or
 * back from it. A sync picks its steps from the direction, runs them one after another and
 * collects the names of what was copied; then it records the time in the registry and writes an
 * audit note. Folders are replaced as a whole and never merged, so the order of push and pull
 * decides which side wins in a sync both ways.
 */
import { cp, mkdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPlainName } from '../../../base/files/pathInside.ts'
import { replaceFolder } from '../../../base/files/replaceFolder.ts'
import type { MivoAuditLogger } from '../organisation/mivoAuditLogger.ts'
import type { MivoStore } from '../organisation/mivoStore.ts'
import { normalizeRegistry, ownEntry, type Registry } from '../organisation/registry.ts'
import { draftRefusal } from './skillDocument.ts'
import type { By } from './skillDrafts.ts'

interface SyncRequest {
  userId?: string | undefined
  direction?: string | undefined
  strategy?: string | undefined
}

interface Synced {
  userId: string
  direction: string
  strategy: string
  /** What was copied, in order. */
  actions: string[]
  syncedAt: string
}

/** Copies of what the assistant has made, its drafts, helpers and registry, in a folder for each user. */
export interface MivoCloudService {
  sync(request: SyncRequest, by?: By): Promise<Synced>
  getStatus(userId?: string): Promise<{
    cloudDir: string
    userId: string
    lastSyncAt: string | null
    lastDirection: string | null
  }>
}

/**
 * Each of these needs an entry in the `steps` table of `sync`, where the lookup relies on this
 * list having been checked.
 */
const DIRECTIONS = ['push', 'pull', 'bidirectional']
/** The folder in which replacements are prepared belongs to nobody's work. */
const isWork = (path: string) => basename(path) !== '.replacing'

export function createMivoCloudService(
  { paths, stateFiles, variables }: Pick<Environment, 'paths' | 'stateFiles' | 'variables'>,
  store: MivoStore,
  auditLogger: Pick<MivoAuditLogger, 'note'>,
): MivoCloudService {
  // With `||` an empty id falls through to the configured user just as a missing one does.
  const nameOf = (userId: string | undefined) => userId || variables.MIVO_CLOUD_DEFAULT_USER || 'default'

  /** In their order: the name on both sides, and where it lies here. */
  const folders = (): [name: string, path: string][] => [
    ['skills-repo', paths.getMivoSkillsRepoDir()],
    ['agents', paths.getClaudeAgentsDir()],
  ]

  /** Nothing is merged: afterwards the target holds what the source holds. */
  async function copyFolder(source: string, target: string): Promise<boolean> {
    // A missing source leaves the target alone: pulling from a mirror without `agents` does not
    // delete the local helpers.
    if (!(await pathExists(source))) return false
    // verbatimSymlinks keeps the text of a link as it is, so a relative link stays relative in the
    // copy.
    await replaceFolder(target, (staging) =>
      cp(source, staging, { recursive: true, verbatimSymlinks: true, filter: isWork }),
    )
    return true
  }

  async function push(mirror: string): Promise<string[]> {
    const actions: string[] = []
    for (const [name, path] of folders()) {
      if (await copyFolder(path, join(mirror, name))) actions.push(`push:${name}`)
    }
    // Without a registry file there is nothing to copy, and the action is left out so that
    // `actions` lists what really happened.
    if (await pathExists(variables.MIVO_REGISTRY_PATH || paths.getMivoRegistryPath())) {
      await writeFileAtomic(join(mirror, 'registry.json'), JSON.stringify(await store.load(), null, 2))
      actions.push('push:registry')
    }
    return actions
  }

  /** Before anything is replaced: a damaged one would leave the organisation without its employees. */
  async function readMirroredRegistry(mirror: string): Promise<Registry | null> {
    const registry = await stateFiles.read(join(mirror, 'registry.json'))
    // A mirror that has no registry yet is no error; the folders are still pulled.
    if (registry === undefined) return null
    if (!isJsonObject(registry)) throw draftRefusal('云端镜像里的组织登记表已损坏，没有同步')
    return normalizeRegistry(registry)
  }

  async function pull(mirror: string): Promise<string[]> {
    const mirrored = await readMirroredRegistry(mirror)
    const actions: string[] = []
    for (const [name, path] of folders()) {
      if (await copyFolder(join(mirror, name), path)) actions.push(`pull:${name}`)
    }
    if (mirrored) {
      // Replaces the top-level parts of the registry in place. A helper known only here is gone
      // once the mirrored `agents` takes over.
      await store.update((registry) => Object.assign(registry, mirrored))
      actions.push('pull:registry')
    }
    return actions
  }

  return {
    async sync({ userId: given, direction = 'push', strategy = 'prefer-local' }, { actor = 'system' } = {}) {
      const userId = nameOf(given)
      if (!DIRECTIONS.includes(direction)) {
        throw draftRefusal('direction 必须是 push/pull/bidirectional')
      }
      // The id becomes a folder name in the path below, so it is checked before anything is
      // created there.
      if (!isPlainName(userId)) throw draftRefusal('userId 不合法')
      const mirror = join(paths.getMivoCloudDir(), userId)
      await mkdir(mirror, { recursive: true })
      // Matters for a sync both ways. Pushing first overwrites the mirror, and the pull then
      // brings back the same content, plus a folder that was missing here. Pulling first lets the
      // mirror win. A strategy other than 'prefer-remote' counts as local first.
      const pullsFirst = strategy === 'prefer-remote'
      const steps = {
        push: [push],
        pull: [pull],
        bidirectional: pullsFirst ? [pull, push] : [push, pull],
      }[direction]!
      const actions: string[] = []
      for (const step of steps) actions.push(...(await step(mirror)))
      const syncedAt = new Date().toISOString()
      // After the steps, because a pull replaces `cloud` with the mirrored one and would wipe out
      // a mark set earlier.
      await store.update(({ cloud }) => {
        cloud[userId] = { lastSyncAt: syncedAt, lastDirection: direction, strategy }
      })
      await auditLogger.note({
        action: 'cloud_sync',
        actor,
        scope: 'mivo',
        summary: `云端同步(${direction})`,
        metadata: { userId, actions },
      })
      return { userId, direction, strategy, actions, syncedAt }
    },

    async getStatus(given) {
      const userId = nameOf(given)
      // A user who has not synced yet has no entry, and both marks are then reported as null.
      const marks = ownEntry((await store.load()).cloud, userId)
      const { lastSyncAt = null, lastDirection = null } = marks ?? {}
      return { cloudDir: paths.getMivoCloudDir(), userId, lastSyncAt, lastDirection }
    },
  }
}
