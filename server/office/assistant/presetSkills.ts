/*
 * Copies the skills that come with the release into the assistant's runtime folder and keeps them
 * current without overwriting what a user has changed. A marker file in each copy holds the
 * fingerprint of the source it was made from. On each call the source, the copy and that marker
 * are compared, and the outcome decides between installing, updating and leaving alone. The skills
 * are handled one after another, and a failure with one becomes its result instead of ending the
 * call.
 */
import { createHash, type Hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { cp, mkdir, readdir, readFile, readlink, writeFile } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { entryAt } from '../../base/files/pathExists.ts'
import { replaceFolder } from '../../base/files/replaceFolder.ts'
import { readMarker } from '../skills/copies/markers.ts'
import type { Skills } from '../skills/index.ts'
import { resourceFolders } from './implementationDir.ts'

export interface PresetSkillsNeeds {
  skills: Pick<Skills, 'parseSkillMd' | 'resolveSkillVersion'>
}

/** With these the assistant manages the organisation; each release brings its own form of them. */
const MIVO_PRESET_SKILLS = ['org-playbook-designer']
const MIVO_PRESET_MARKER = '.kavro-preset.json'
const MANAGED_BY = 'kavro-tembry'
const FOLDER = join('docs', 'mivo', 'skills')
/**
 * The locale is fixed so that the order of the entries, and with it the fingerprint, doesn't
 * depend on the machine's language.
 */
const { compare } = new Intl.Collator('en')

/** Whatever others leave in a folder by themselves changes no skill. */
const isLitter = (name: string) => name === '.DS_Store' || name === '__pycache__' || /\.py[co]$/.test(name)

interface PresetResult {
  skill: string
  action:
    | 'missing-source'
    | 'skipped-unmanaged'
    | 'skipped-modified'
    | 'unchanged'
    | 'installed'
    | 'updated'
    | 'failed'
  /**
   * Of the source, not of the copy; null when there is no source or the attempt failed.
   */
  version: string | null
  /**
   * Of the copy, as its marker tells it; given only with "skipped-modified".
   */
  installedVersion?: string | null
  error?: string
}

/**
 * Lays the assistant's own skills where only it finds them. One that its user has put there or changed stays as it is.
 * Answers what became of each, without a path.
 */
export type EnsurePresetSkills = () => Promise<PresetResult[]>

export function createEnsurePresetSkills(
  { paths, variables }: Pick<Environment, 'paths' | 'variables'>,
  needs: PresetSkillsNeeds,
): EnsurePresetSkills {
  // A SKILL.md that can't be parsed is passed on as null, and where no version comes back it is
  // "0.0.0".
  const versionOf = (folder: string) =>
    needs.skills.resolveSkillVersion(needs.skills.parseSkillMd(folder)?.frontmatter ?? null) ?? '0.0.0'

  async function ensure(skill: string, sourceRoot: string | null): Promise<PresetResult> {
    const source = sourceRoot && join(sourceRoot, skill)
    // A folder without SKILL.md is no skill. Leaving here keeps an existing copy as it is when the
    // source is gone.
    if (!source || !existsSync(join(source, 'SKILL.md'))) {
      return { skill, action: 'missing-source', version: null }
    }
    const target = join(paths.getMivoRuntimeSkillsDir(), skill)
    const [contentHash, version] = [await fingerprintSkillDirectory(source), versionOf(source)]
    const isThere = (await entryAt(target)) !== null
    if (isThere) {
      const marker = await readMarker(target, MIVO_PRESET_MARKER)
      // No marker, or one with another manager, means that somebody else put the folder there.
      // This must be settled before anything is replaced.
      if (marker?.managedBy !== MANAGED_BY) return { skill, action: 'skipped-unmanaged', version }
      const present = await fingerprintSkillDirectory(target)
      // The copy is held against the marker, not the source, to tell a user's change from a new
      // release. With A in the marker and B in the source, a copy that still gives A is updated,
      // and one that gives C is left alone.
      if (present !== marker.contentHash) {
        const installedVersion = stringOf(marker.version) || null
        return { skill, action: 'skipped-modified', version, installedVersion }
      }
      // The copy is known to be as it was installed, so a difference now can only come from the
      // source.
      if (present === contentHash) return { skill, action: 'unchanged', version }
    }
    const installedAt = new Date().toISOString()
    const marker = { managedBy: MANAGED_BY, scope: 'mivo', skill, version, contentHash, installedAt }
    await replaceFolder(target, async (staging) => {
      // cp asks the filter about the source folder too, and a no there would copy nothing, so that
      // folder passes whatever its name.
      const filter = (path: string) => path === source || !isLitter(basename(path))
      await cp(source, staging, { recursive: true, dereference: true, filter })
      // Written into the staging folder after the skill's files, so that the marker arrives
      // together with the copy it describes and wins over a file of that name in the source.
      await writeFile(join(staging, MIVO_PRESET_MARKER), `${JSON.stringify(marker, null, 2)}\n`)
    })
    return { skill, action: isThere ? 'updated' : 'installed', version }
  }

  return async () => {
    // Looked up anew on each call, so a source that appears later is found without a restart.
    const sourceRoot = findPresetSkills(variables.MIVO_PRESET_SKILLS_SOURCE_DIR)
    if (sourceRoot) await mkdir(paths.getMivoRuntimeSkillsDir(), { recursive: true })
    const results: PresetResult[] = []
    for (const skill of MIVO_PRESET_SKILLS) {
      const failed = (error: unknown) => {
        return { skill, action: 'failed' as const, version: null, error: messageOf(error) }
      }
      // ensure is async, so whatever it throws arrives here as a rejection and the loop goes on
      // with the next skill.
      results.push(await ensure(skill, sourceRoot).catch(failed))
    }
    return results
  }
}

/** Who names a folder means that one. */
export function findPresetSkills(given?: string): string | null {
  // A blank name counts as none. A named folder that has no preset skill gives null; the release's
  // own folders aren't tried instead.
  const folders = given?.trim() ? [given.trim()] : resourceFolders(FOLDER)
  // One of the skills is enough to make a folder the source; any other it lacks is answered with
  // "missing-source".
  const hasSkill = (folder: string) =>
    MIVO_PRESET_SKILLS.some((skill) => existsSync(join(folder, skill, 'SKILL.md')))
  return folders.find(hasSkill) ?? null
}

/** Without the marker, which stands in the copy alone. */
async function fingerprintSkillDirectory(folder: string): Promise<string> {
  const hash = createHash('sha256')
  await addEntries(hash, folder, folder)
  return hash.digest('hex')
}

/**
 * Feeds a folder's contents into the shared hash, going down into subfolders. Only files and links
 * add something, so an empty folder leaves the fingerprint as it was.
 */
async function addEntries(hash: Hash, root: string, folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true })
  // readdir promises no order, and the same files in another order would give another hash.
  for (const entry of entries.sort((one, other) => compare(one.name, other.name))) {
    // The marker holds the fingerprint itself and so can't be part of it.
    if (entry.name === MIVO_PRESET_MARKER || isLitter(entry.name)) continue
    const path = join(folder, entry.name)
    if (entry.isDirectory()) await addEntries(hash, root, path)
    const type = entry.isSymbolicLink() ? 'link' : entry.isFile() ? 'file' : null
    if (!type) continue
    const contents = type === 'link' ? await readlink(path) : await readFile(path)
    // The path counts as well as the contents, so renaming a file is a change. The zero bytes keep
    // the parts from running together: "a" with "bc" differs from "ab" with "c". Slashes are made
    // alike for all platforms.
    hash
      .update(`${type}\0${relative(root, path).replaceAll('\\', '/')}\0`)
      .update(contents)
      .update('\0')
  }
}
