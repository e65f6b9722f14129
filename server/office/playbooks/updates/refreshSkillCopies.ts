/*
 * Brings the skill copies in a workspace's `.claude/skills` up to the versions that the shipped
 * playbooks carry, provided that a copy's fingerprint is that of a shipped version. The lineages
 * are loaded first, from the playbooks' folders and the history, and then serve for each
 * workspace. For a single copy `refreshCopy` decides what happens, asks `pickLineage` when several
 * playbooks could be meant, and leaves the copying to `replaceWithBackup`. What becomes of the
 * copies is gathered in one outcome object, so that one failure doesn't stop the rest.
 */
import { randomBytes } from 'node:crypto'
import { cp, mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { replaceFolder } from '../../../base/files/replaceFolder.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { EMPLOYEE_PROJECTION_MARKER, isMarker, MANAGED_COPY_MARKER } from '../../skills/copies/markers.ts'
import {
  compareSkillVersions,
  resolveSkillVersion,
  splitFrontmatter,
} from '../../skills/frontmatter/skillFrontmatter.ts'
import { parseYamlMapping } from '../../skills/frontmatter/yaml.ts'
import type { Skills } from '../../skills/index.ts'
import { BUILTIN_PLAYBOOKS_DIR } from '../manifest/playbookLibrary.ts'
import { directoryHash } from '../release/directoryHash.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'

/** The fingerprints of every version of each skill that playbooks of this system have ever carried. */
const BUNDLED_SKILL_HISTORY_FILENAME = 'bundled-skill-history.json'

/** A skill that a playbook of this release carries. */
interface Lineage {
  /** The playbook's id, "/" and the skill's name. */
  key: string
  playbookId: string
  name: string
  dir: string
  /**
   * Null when it can't be read from SKILL.md; the skill is still a lineage then.
   */
  version: string | null
  /**
   * Of the folder as this release ships it. A replaced copy has to end up with exactly this one.
   */
  hash: string
  /** With those of earlier versions: a copy with one of them is as it was shipped. */
  knownHashes: ReadonlySet<string>
}

/**
 * Copies that are already current, that carry a mark, or that are unchanged but not older than the
 * release appear in none of these lists.
 */
interface RefreshedCopies {
  refreshed: { name: string; lineage: string; from: string | null; to: string | null; backup: string }[]
  /** Changed by their users, who keep them. */
  keptModified: { name: string; available: { version: string | null; lineage: string }[] }[]
  /** Of several playbooks that have gone different ways since. */
  ambiguous: { name: string; lineages: string[] }[]
  failed: { name: string; error: string }[]
}

export interface RefreshSkillCopiesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  skills: Pick<Skills, 'syncWorkspaceSkillAgents'>
}

/**
 * Workspaces have copies of the skills that came with their playbook. A new release of this system brings new versions
 * to those that nobody has changed, and keeps the old ones.
 */
export function createRefreshSkillCopies(
  { log, paths, stateFiles }: Pick<Environment, 'log' | 'paths' | 'stateFiles'>,
  needs: RefreshSkillCopiesNeeds,
  { readPlaybookMarker }: Pick<WorkspaceMarkers, 'readPlaybookMarker'>,
) {
  // A history that can't be read doesn't stop the refresh. Only the present fingerprints are known
  // then, so an untouched copy of an earlier version counts as modified and is kept.
  async function readHistory(file: string): Promise<Record<string, unknown>> {
    try {
      return recordOf(recordOf(JSON.parse(await readSmallFile(file))).skills)
    } catch (error) {
      log.warn('历史指纹账本不可读，本轮只认当前版：', file, messageOf(error))
      return {}
    }
  }

  async function loadBundledSkillLineages(playbooksDir = BUILTIN_PLAYBOOKS_DIR): Promise<Lineage[]> {
    const history = await readHistory(join(playbooksDir, BUNDLED_SKILL_HISTORY_FILENAME))
    const lineages: Lineage[] = []
    for (const playbookId of await listFolders(playbooksDir)) {
      if (playbookId === 'state') continue
      const folder = join(playbooksDir, playbookId, 'skills')
      for (const name of (await listFolders(folder)).filter(isSkillName)) {
        const dir = join(folder, name)
        // False without a SKILL.md. Such a folder is no skill and must not become a lineage.
        const hash = (await pathExists(join(dir, 'SKILL.md'))) && (await directoryHash(dir))
        if (!hash) continue
        const key = `${playbookId}/${name}`
        // An entry without a hash becomes an empty list, which `flatMap` drops.
        const known = listOf(history[key]).flatMap((entry) => stringOf(recordOf(entry).hash) || [])
        const version = await readSkillDirVersion(dir)
        lineages.push({ key, playbookId, name, dir, version, hash, knownHashes: new Set([hash, ...known]) })
      }
    }
    return lineages
  }

  /** Which of several it is doesn't matter while they are the same; else the workspace's playbook decides. */
  async function pickLineage(workspacePath: string, candidates: Lineage[]): Promise<Lineage | null> {
    // Also false for an empty list, whose set has size 0. That is why `own[0]` below is there
    // whenever it is taken.
    const isOne = (lineages: Lineage[]) => new Set(lineages.map(({ hash }) => hash)).size === 1
    if (isOne(candidates)) return candidates[0]!
    const marker = await readPlaybookMarker(workspacePath)
    // Without a marker this is a list with only undefined in it, which matches no playbook, so the
    // result is null.
    const applied = [marker, ...(marker?.appliedPlaybooks ?? [])].map((each) => each?.playbookId)
    const own = candidates.filter(({ playbookId }) => applied.includes(playbookId))
    return isOne(own) ? own[0]! : null
  }

  async function replaceWithBackup(
    workspacePath: string,
    { key, name, dir, version, hash }: Lineage,
    copy: { path: string; hash: string; version: string | null },
    backupRoot: string,
  ): Promise<string> {
    const at = new Date().toISOString()
    // Colons and dots are replaced to give a plain folder name: `10:20:30.123Z` becomes
    // `10-20-30-123Z`. The six random hex digits keep apart two backups made in the same
    // millisecond.
    const backup = join(backupRoot, `${at.replace(/[:.]/g, '-')}-${randomBytes(3).toString('hex')}`)
    await mkdir(backup, { recursive: true })
    // Links are copied as they are written, instead of being resolved to absolute paths.
    await cp(copy.path, join(backup, name), { recursive: true, verbatimSymlinks: true })
    // Nothing in the workspace has been touched yet. This also catches a copy that was changed
    // after `refreshCopy` had hashed it.
    if ((await directoryHash(join(backup, name))) !== copy.hash) {
      throw new Error('备份核验失败：备份内容与原副本指纹不一致，未替换')
    }
    const facts = {
      reason: 'bundled_skill_refresh',
      workspacePath,
      skill: name,
      lineage: key,
      fromVersion: copy.version,
      fromHash: copy.hash,
      toVersion: version,
      toHash: hash,
      at,
    }
    // It lies beside the skill's folder and not in it, so the backup keeps the fingerprint just
    // checked.
    await writeFile(join(backup, 'backup.json'), `${JSON.stringify(facts, null, 2)}\n`)
    await replaceFolder(copy.path, async (staging) => {
      await cp(dir, staging, { recursive: true })
      // They tell where this copy came from, and not the skill.
      for (const mark of (await readdir(copy.path)).filter(isMarker)) {
        await cp(join(copy.path, mark), join(staging, mark), { recursive: true, verbatimSymlinks: true })
      }
      // The marks are already in `staging` here, so this relies on `directoryHash` not counting
      // them.
      if ((await directoryHash(staging)) !== hash) throw new Error('替换后指纹与包内当前版不一致')
      // Somebody may have worked on it meanwhile.
      if ((await directoryHash(copy.path)) !== copy.hash) throw new Error('副本在替换期间发生变化，未替换')
    })
    return backup
  }

  async function refreshCopy(
    workspacePath: string,
    path: string,
    namesakes: Lineage[],
    { outcome, backupRoot }: { outcome: RefreshedCopies; backupRoot: string },
  ): Promise<void> {
    // The caller passes over names without a lineage, so there is a first one, and all of them
    // share its name.
    const [{ name }] = namesakes as [Lineage]
    // What can't be looked through, with links in it for instance, was not shipped so.
    const hash = await directoryHash(path).catch(() => null)
    // It is enough to match the present version of one of the playbooks, even if another one
    // carries a different version.
    if (namesakes.some((lineage) => lineage.hash === hash)) return
    // From here on the copy is none of the present versions, so a match means an earlier one.
    const candidates = namesakes.filter(({ knownHashes }) => hash && knownHashes.has(hash))
    if (!hash || candidates.length === 0) {
      const available = namesakes.map(({ version, key }) => ({ version, lineage: key }))
      outcome.keptModified.push({ name, available })
      return
    }
    const lineage = await pickLineage(workspacePath, candidates)
    if (!lineage) {
      outcome.ambiguous.push({ name, lineages: candidates.map(({ key }) => key) })
      return
    }
    const version = await readSkillDirVersion(path)
    // Only a strictly older copy is replaced. With 0.6.0 in the workspace and 0.5.0 in the
    // release, the copy stays and isn't reported.
    if (compareSkillVersions(version, lineage.version) !== -1) return
    // The hash is the one that the decision was based on; both later checks of the copy compare
    // with it.
    const backup = await replaceWithBackup(workspacePath, lineage, { path, hash, version }, backupRoot)
    outcome.refreshed.push({ name, lineage: lineage.key, from: version, to: lineage.version, backup })
  }

  async function refreshBundledWorkspaceSkills(
    workspacePath: string,
    {
      lineages,
      backupRoot = join(paths.getMivoSnapshotsDir(), 'playbook-skills'),
    }: { lineages: readonly Lineage[]; backupRoot?: string },
  ): Promise<RefreshedCopies> {
    const outcome: RefreshedCopies = { refreshed: [], keptModified: [], ambiguous: [], failed: [] }
    const folder = join(workspacePath, '.claude', 'skills')
    // Links and whatever else is no folder belong to others.
    for (const name of await listFolders(folder)) {
      const namesakes = lineages.filter((lineage) => lineage.name === name)
      const path = join(folder, name)
      const marks = [EMPLOYEE_PROJECTION_MARKER, MANAGED_COPY_MARKER].map((mark) => join(path, mark))
      // Marked copies are left out before any hashing, and so are skills that no playbook carries.
      if (namesakes.length === 0 || (await Promise.all(marks.map(pathExists))).includes(true)) continue
      // Work on one copy waits its turn under the copy's path. The error is caught for each copy,
      // so the loop goes on with the next name.
      await stateFiles
        .inTurn(path, () => refreshCopy(workspacePath, path, namesakes, { outcome, backupRoot }))
        .catch((error) => outcome.failed.push({ name, error: messageOf(error) }))
    }
    // Once after all copies, and only when at least one was replaced.
    if (outcome.refreshed.length > 0) needs.skills.syncWorkspaceSkillAgents(workspacePath, 'refresh')
    return outcome
  }

  return {
    loadBundledSkillLineages,
    refreshBundledWorkspaceSkills,

    async refreshAllBundledWorkspaceSkills() {
      const counts = { workspaces: 0, refreshed: 0, keptModified: 0, failed: 0 }
      const lineages = await loadBundledSkillLineages()
      // Nothing could be refreshed, so the workspaces aren't even listed.
      if (lineages.length === 0) return counts
      for (const { fullPath } of await needs.catalogue.listProjectsMetadata('default')) {
        const { refreshed, keptModified, ambiguous, failed } = await refreshBundledWorkspaceSkills(fullPath, {
          lineages,
        })
        counts.workspaces += 1
        counts.refreshed += refreshed.length
        counts.keptModified += keptModified.length
        // There is no count of its own for ambiguous copies: one failed and two ambiguous make 3.
        counts.failed += failed.length + ambiguous.length
        if (refreshed.length > 0) log.info('[Playbook] Skills brought up to date:', fullPath, refreshed)
        if (failed.length > 0) log.warn('[Playbook] Skills not brought up to date:', fullPath, failed)
      }
      return counts
    },
  }
}

/**
 * Null also when the file is missing or its YAML is broken, so a bad head costs the version and
 * not the whole run.
 */
async function readSkillDirVersion(dir: string): Promise<string | null> {
  try {
    const head = splitFrontmatter(await readSmallFile(join(dir, 'SKILL.md')))
    return resolveSkillVersion(head && parseYamlMapping(head.yamlSource))
  } catch {
    return null
  }
}

/**
 * A folder that can't be read counts as empty, as with a playbook without skills. `isDirectory` is
 * false for symbolic links, so linked skills are left out, like names that start with a dot.
 */
async function listFolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.')).map(({ name }) => name)
}
