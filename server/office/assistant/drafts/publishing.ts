/*
 * Moves a draft into the pool and brings an earlier pool copy back. Publishing takes the draft's
 * lock, validates the skill, refuses a locked one, keeps a snapshot of the copy in the pool,
 * installs the new one and finally updates the registry and the audit log. Rollback picks one of
 * those snapshots under the same lock and installs it again. A hash over the folder's names and
 * contents ties a publication to what was previewed: with it, a verified copy is published instead
 * of the live draft.
 */
import { createHash, type Hash } from 'node:crypto'
import { cp, lstat, open, readdir, realpath, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { WITHOUT_WAITING } from '../../../base/files/openMode.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { withStaging } from '../../../base/files/replaceFolder.ts'
import { scalarText } from '../../skills/frontmatter/yaml.ts'
import { ownEntry } from '../organisation/registry.ts'
import { assertDraftName } from './draftFiles.ts'
import { requireValid, type SkillEvaluation } from './evaluation.ts'
import { draftRefusal, staleDraft } from './skillDocument.ts'
import type { By, DraftNeeds, DraftParts } from './skillDrafts.ts'

interface Publication {
  name: string
  /** A folder of the draft library; the draft's own unless given. */
  sourcePath?: string | undefined
  confirm: boolean
  reason?: string | undefined
}

interface Publisher extends By {
  userId?: string
}

interface Published {
  name: string
  globalPath: string
  /** Of the copy that was replaced; null when there was none. */
  snapshotId: string | null
  publishedAt: string
}

/**
 * Split by `success`, so a result can be read only where the publication worked and an error only
 * where it failed.
 */
type Outcome =
  { name: string; success: true; result: Published } | { name: string; success: false; error: string }

/** How drafts reach the pool, from which every workspace can install them, and how the copy before comes back. */
export interface SkillPublishing {
  /** Names exactly these files with exactly these contents. Fails where a link leads anywhere. */
  draftTreeRevision(name: string): Promise<string>
  publishSkill(
    publication: Publication,
    options?: Publisher & { expectedTreeHash?: string | undefined },
  ): Promise<Published>
  publishBatch(
    batch: { names: readonly string[]; confirm: boolean; skipErrors?: boolean | undefined },
    by?: Publisher,
  ): Promise<{ success: boolean; results: Outcome[] }>
  rollbackSkill(
    which: {
      name: string
      snapshotId?: string | undefined
      version?: string | undefined
      confirm: boolean
    },
    by?: Publisher,
  ): Promise<{ name: string; snapshotId: string; rolledBackAt: string }>
}

/**
 * Taken from the folder name and the snapshot's meta file; `version` is that of the kept copy,
 * null if none was noted.
 */
interface PoolSnapshot {
  snapshotId: string
  path: string
  version: string | null
}

const META_FILE = 'snapshot.json'

export function createSkillPublishing(
  { paths }: Pick<Environment, 'paths'>,
  needs: DraftNeeds,
  parts: DraftParts & Pick<SkillEvaluation, 'validateSkill'>,
): SkillPublishing {
  const { files, store, auditLogger } = parts
  const poolFolder = (name: string) => join(paths.getSystemSkillsDir(), name)
  // The skill's name, a dot and the id, as in `weekly-report.1700000000000`. listPoolSnapshots
  // takes the id back out of this form, so the two must change together.
  const folderOfSnapshot = (name: string, id: string) => join(files.snapshots('pool'), `${name}.${id}`)

  /** Also a draft's folder may be a link that an agent has left there. */
  async function assertInLibrary(source: string): Promise<void> {
    if (await isRealPathInside(files.library(), source)) return
    throw draftRefusal('sourcePath 必须位于 Oza skills-repo 目录内')
  }

  function assertUnlocked(name: string): void {
    // A skill that is not in the pool cannot be locked, so a first publication passes.
    const skill = needs.skills.getGlobalSkillInfo(name)
    if (!skill.exists || !skill.cloudLocked) return
    const message = `技能「${name}」由企业下发并锁定，不能被本地发布覆盖；请在管理台调整授权`
    throw new AppError('CLOUD_MANAGED_SKILL_LOCKED', message, { statusCode: 400 })
  }

  /** Keeps what is in the pool before it is replaced. */
  async function keepPoolCopy(name: string, reason: string, actor: string): Promise<string> {
    // The time in milliseconds serves as the id; rollback compares these ids as numbers to find
    // the newest snapshot.
    const snapshotId = String(Date.now())
    const sourceDir = poolFolder(name)
    const skill = needs.skills.getGlobalSkillInfo(name)
    const meta = {
      snapshotId,
      name,
      sourceDir,
      type: 'pre-publish',
      actor,
      reason,
      version: skill.exists ? skill.version : null,
      createdAt: new Date().toISOString(),
    }
    const target = folderOfSnapshot(name, snapshotId)
    // Files and meta file are completed in the staging folder before the rename, so a snapshot
    // does not show up under its final name half written.
    await withStaging(target, async (staging) => {
      // If the pool folder is itself a link, cp would copy that link; resolving it first makes the
      // snapshot hold the files.
      await cp(await realpath(sourceDir), staging, { recursive: true, verbatimSymlinks: true })
      await writeFile(join(staging, META_FILE), JSON.stringify(meta, null, 2))
      await rename(staging, target)
    })
    return snapshotId
  }

  async function listPoolSnapshots(name: string): Promise<PoolSnapshot[]> {
    // No snapshot folder yet means no snapshots, which rollback reports as nothing found.
    const entries = await readdir(files.snapshots('pool')).catch(() => [])
    const ids = entries
      .filter((entry) => entry.startsWith(`${name}.`))
      .map((entry) => entry.slice(name.length + 1))
    const snapshots = ids.sort().map(async (snapshotId) => {
      const path = folderOfSnapshot(name, snapshotId)
      // A meta file that cannot be read counts as empty text, so one bad snapshot does not fail
      // the whole list.
      const text = await readSmallFile(join(path, META_FILE)).catch(() => '')
      const meta = recordOf(parseJson(text))
      // The prefix alone is not enough: for the name `a`, a folder `a.b.17` belonging to `a.b`
      // would pass too and give the id `b.17`. The name in the meta file settles whose snapshot it
      // is.
      return meta.name === name ? [{ snapshotId, path, version: stringOf(meta.version) || null }] : []
    })
    return (await Promise.all(snapshots)).flat()
  }

  /** For whoever holds the draft's lock. */
  async function publish(
    { name, sourcePath, confirm, reason }: Publication,
    content: string,
    { actor = 'system', userId = 'default' }: Publisher,
  ): Promise<Published> {
    if (!confirm) throw draftRefusal('发布需要 confirm=true')
    assertDraftName(name)
    // Two folders play a part here. `source` is where the draft lies, which must be inside the
    // library and is recorded as repoPath; `content` is what gets validated and installed. They
    // are the same unless a verified copy is being published.
    const source = sourcePath ?? files.folderOf(name)
    await assertInLibrary(source)
    if (!(await pathExists(source))) throw draftRefusal(`本地技能不存在：${source}`)
    const validation = await parts.validateSkill({ name, skillPath: content })
    requireValid(validation)
    // Stands before the snapshot, so a refused publication neither leaves one behind nor touches
    // the pool.
    assertUnlocked(name)
    // Has to be asked before installFolder, after which the pool folder exists in either case.
    const isReplaced = await pathExists(poolFolder(name))
    const snapshotId = isReplaced ? await keepPoolCopy(name, reason || 'publish', actor) : null
    const { path: globalPath } = await needs.skills.installFolder(name, content, { force: true, userId })

    const publishedAt = new Date().toISOString()
    const { description, version } = validation.frontmatter
    await store.update(({ skills }) => {
      const known = ownEntry(skills, name)
      // The order of the spread decides. Values above `...known` are defaults for a skill without
      // a record, so an existing title, tags, history and creation time survive; values below it
      // are overwritten by this publication.
      skills[name] = {
        title: name,
        tags: [],
        triggers: [],
        repoPath: source,
        createdAt: publishedAt,
        history: [],
        ...known,
        name,
        description: scalarText(description) || known?.description || '',
        version: scalarText(version) || known?.version || '0.0.0',
        publishState: 'published',
        publishedAt,
        updatedAt: publishedAt,
        lastPublishSnapshot: snapshotId,
      }
    })
    await auditLogger.note({
      action: 'publish_skill',
      actor,
      scope: 'global',
      summary: `发布技能 ${name}`,
      metadata: { name, snapshotId },
    })
    return { name, globalPath, snapshotId, publishedAt }
  }

  // The lock covers comparing, copying and installing, so another holder of the same draft's lock
  // cannot step in between them.
  const publishSkill: SkillPublishing['publishSkill'] = (publication, { expectedTreeHash, ...by } = {}) =>
    files.withDraftLock(publication.name, async () => {
      const source = publication.sourcePath ?? files.folderOf(publication.name)
      // Without an expected hash nothing was previewed, and the draft's folder itself is
      // installed.
      if (!expectedTreeHash) return publish(publication, source, by)
      const assertSame = async (folder: string) => {
        if ((await treeRevision(folder)) !== expectedTreeHash) throw staleDraft('发布源已变化，请重新预览')
      }
      // Compared twice: here to refuse a changed source before copying it, and again on the copy,
      // because files may still change while cp is running.
      await assertSame(source)
      // What was agreed to is what goes into the pool, whatever happens to the draft from here on.
      return withStaging(join(files.snapshots('pool'), 'publish-source'), async (staging) => {
        await cp(source, staging, { recursive: true, verbatimSymlinks: true })
        await assertSame(staging)
        return publish(publication, staging, by)
      })
    })

  return {
    publishSkill,

    async draftTreeRevision(name) {
      assertDraftName(name)
      // Turns a missing draft into a refusal that names it, where treeRevision would fail with a
      // bare file system error.
      if (!(await pathExists(files.folderOf(name)))) throw draftRefusal(`本地技能不存在：${name}`)
      return treeRevision(files.folderOf(name))
    },

    async publishBatch({ names, confirm, skipErrors = false }, by) {
      if (names.length === 0) throw draftRefusal('skillNames 不能为空')
      const results: Outcome[] = []
      // One after another, with a lock per name. A failure becomes an entry in the results and is
      // not thrown, and what was published before it stays published.
      for (const name of names) {
        try {
          results.push({ name, success: true, result: await publishSkill({ name, confirm }, by) })
        } catch (error) {
          results.push({ name, success: false, error: messageOf(error) })
          // Names after the failed one are then absent from the results, so a caller has to match
          // by name and not by position or count.
          if (!skipErrors) break
        }
      }
      return { success: results.every(({ success }) => success), results }
    },

    async rollbackSkill(
      { name, snapshotId, version, confirm },
      { actor = 'system', userId = 'default' } = {},
    ) {
      if (!confirm) throw draftRefusal('回滚需要 confirm=true')
      assertDraftName(name)
      return files.withDraftLock(name, async () => {
        const snapshots = await listPoolSnapshots(name)
        // A snapshot id takes precedence over a version; with neither, the newest is taken. The
        // list is in id order, so when several snapshots carry the wanted version, the first of
        // them is used.
        const found = snapshotId
          ? snapshots.find((snapshot) => snapshot.snapshotId === snapshotId)
          : version
            ? snapshots.find((snapshot) => snapshot.version === version)
            : snapshots.toSorted((a, b) => Number(b.snapshotId) - Number(a.snapshotId))[0]
        if (!found) throw draftRefusal('未找到可用快照')
        // Applies to a rollback as well, since it too replaces what is in the pool.
        assertUnlocked(name)
        // Unlike a publication, this keeps the marks that lie in the snapshot, so a copy that was
        // managed by the cloud is so again.
        await needs.skills.installFolder(name, found.path, { force: true, userId, keepsMarks: true })
        const rolledBackAt = new Date().toISOString()
        await store.update(({ skills }) => {
          const record = ownEntry(skills, name)
          // Without a registry record the pool is still rolled back; there is just nothing to
          // mark.
          if (!record) return
          const lastRollbackSnapshot = found.snapshotId
          Object.assign(record, { publishState: 'published', updatedAt: rolledBackAt, lastRollbackSnapshot })
        })
        await auditLogger.note({
          action: 'rollback_skill',
          actor,
          scope: 'global',
          summary: `回滚技能 ${name}`,
          metadata: { name, snapshotId: found.snapshotId },
        })
        return { name, snapshotId: found.snapshotId, rolledBackAt }
      })
    },
  }
}

/** Empty folders say nothing; a moved file or a changed byte makes another revision. */
async function treeRevision(folder: string): Promise<string> {
  // addFolder looks at the entries inside a folder, and readdir follows a link given as the folder
  // itself, so the root needs its own check.
  if ((await lstat(folder)).isSymbolicLink()) throw noLinks()
  const hash = createHash('sha256')
  await addFolder(hash, folder, '')
  return hash.digest('hex')
}

async function addFolder(hash: Hash, folder: string, key: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true })
  // readdir promises no order, and the hash depends on it; sorting makes equal folders give equal
  // hashes.
  for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
    // `name` is the path from the root of the tree, such as `/docs/a.md`, and not the one on disk.
    // That is why a draft and its staging copy get the same hash.
    const [path, name] = [join(folder, entry.name), `${key}/${entry.name}`]
    // A link is refused and not followed, as its target could change without changing the
    // revision.
    if (entry.isSymbolicLink()) throw noLinks()
    if (entry.isDirectory()) await addFolder(hash, path, name)
    // By its own hash: no file can hold what looks like the end of it and the next one.
    else if (entry.isFile()) hash.update(`${JSON.stringify(name)}${await hashOf(path)}`)
    else throw draftRefusal('发布源必须是普通文件')
  }
}

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  const file = await open(path, WITHOUT_WAITING)
  // Read piece by piece, so a large file need not fit in memory. The stream closes the file when
  // it ends or fails.
  for await (const piece of file.createReadStream()) hash.update(piece)
  return hash.digest('hex')
}

const noLinks = () => draftRefusal('发布源不能包含符号链接')
