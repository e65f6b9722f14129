import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, readlink, realpath, stat } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import { scalarText } from '../frontmatter/yaml.ts'
import { MANAGED_COPY_MARKER, type ManagedCopy, readManagedCopyMarker, readMarker } from './markers.ts'
import { replaceSkillFolder, type SkillCopy } from './replaceSkillFolder.ts'

/**
 * "skipped": nothing of the platform's, or copied from elsewhere, or from another's skill of that name. "current": its
 * source hasn't changed.
 */
type Refreshed =
  { outcome: 'missing' | 'skipped' | 'current' | 'refreshed' } | { outcome: 'failed'; error: string }

/** A copy that the platform will renew when its source changes. */
export async function managedCopyOf(
  { paths }: Pick<Environment, 'paths'>,
  source: string,
  facts: Record<string, unknown> = { createdAt: new Date().toISOString() },
): Promise<SkillCopy> {
  const sourceFingerprint = await resolveManagedCopySourceFingerprint(source)
  // The data folder can be moved, and the workspaces with it.
  const named = relative(paths.getAppHomeDir(), source)
  return {
    source,
    marker: { file: MANAGED_COPY_MARKER, facts: { ...facts, source: named, sourceFingerprint } },
  }
}

/** Where a copy's source lies now. Marks of earlier releases have its whole path, as it was when the copy was made. */
function sourceOf({ paths }: Pick<Environment, 'paths'>, { source }: ManagedCopy): string {
  const pool = paths.getSystemSkillsDir()
  const placeInPool = join(relative(paths.getAppHomeDir(), pool), basename(source))
  const isOfPool = join('/', source).endsWith(join('/', placeInPool))
  return isOfPool ? join(pool, basename(source)) : resolve(paths.getAppHomeDir(), source)
}

type FingerprintOf = (source: string) => Promise<string | null>

/** Changes with any file of the skill, or as the cloud says that has provided it. Null when nobody can tell. */
export const resolveManagedCopySourceFingerprint: FingerprintOf = async (source) => {
  const manifest = await readMarker(source, CLOUD_MANIFEST_FILE)
  const said = [manifest?.fingerprint, manifest?.checksum, manifest?.version].map(scalarText).find(Boolean)
  if (said) return `cloud:${said}`
  try {
    const digest = createHash('sha256')
    for (const name of (await readdir(source, { recursive: true })).sort()) {
      const path = join(source, name)
      const entry = await stat(path).catch(() => null)
      digest.update(`${name}\0${entry?.isFile() ? entry.size : ''}\0`)
      if (entry?.isFile()) for await (const chunk of createReadStream(path)) digest.update(chunk as Buffer)
    }
    return `files:${digest.digest('hex')}`
  } catch {
    return null
  }
}

/** What copies of earlier releases know of their source. Theirs may have been changed since, so only this counts. */
async function fingerprintOfText(source: string): Promise<string | null> {
  const text = await readSmallFile(join(source, 'SKILL.md'), { encoding: 'latin1' }).catch(() => null)
  return text === null ? null : `skill-md:${createHash('sha256').update(text, 'latin1').digest('hex')}`
}

/**
 * Renews the platform's copy of a skill. `hasChanged` spares the look at the fingerprint, `isSuccessor` the one at who
 * has given the skill: it has just taken the place of the one that was copied.
 */
export async function refreshManagedSkillCopy(
  env: Environment,
  target: string,
  source: string,
  {
    hasChanged = false,
    isSuccessor = false,
    fingerprintOf = resolveManagedCopySourceFingerprint,
  }: { hasChanged?: boolean; isSuccessor?: boolean; fingerprintOf?: FingerprintOf } = {},
): Promise<Refreshed> {
  let outcome: 'missing' | 'skipped' | 'current' | 'refreshed' = 'refreshed'
  try {
    await replaceSkillFolder(env, target, async () => {
      const present = await entryAt(target)
      const marker = present?.isDirectory() ? await readManagedCopyMarker(target) : null
      const isFromThere =
        marker !== null && (await realFolder(sourceOf(env, marker))) === (await realFolder(source))
      if (!isFromThere || !(isSuccessor || (await isOfSameGiver(target, source)))) {
        outcome = present ? 'skipped' : 'missing'
        return null
      }
      const known = scalarText(marker.sourceFingerprint)
      const digest = known.startsWith('skill-md:') ? fingerprintOfText : fingerprintOf
      const isCurrent =
        !hasChanged &&
        known !== '' &&
        known === (await digest(source)) &&
        (await pathExists(join(target, 'SKILL.md')))
      if (isCurrent) {
        outcome = 'current'
        return null
      }
      const copy = await managedCopyOf(env, source, { ...marker, updatedAt: new Date().toISOString() })
      return { ...copy, keepsOrigin: true }
    })
    return { outcome }
  } catch (error) {
    return { outcome: 'failed', error: messageOf(error) }
  }
}

/** The pool's own entry where a folder is a link to it, or the platform's copy; else the folder itself. */
export async function originOf(env: Pick<Environment, 'paths'>, folder: string): Promise<string> {
  const link = await readlink(folder).catch(() => null)
  const marker = link === null ? await readManagedCopyMarker(folder) : null
  const source = link === null ? marker && sourceOf(env, marker) : resolve(dirname(folder), link)
  const isOfPool = source && dirname(source) === resolve(env.paths.getSystemSkillsDir())
  return isOfPool && (await pathExists(join(source, 'SKILL.md'))) ? source : folder
}

/**
 * What an organisation gives under the name of a skill that people had here is no new version of theirs, nor the other
 * way round, nor what the next organisation gives. Copies have the mark that their source had.
 */
async function isOfSameGiver(copy: string, source: string): Promise<boolean> {
  const [before, now] = await Promise.all([copy, source].map((each) => readMarker(each, CLOUD_MANIFEST_FILE)))
  if (!before || !now) return before === now
  return !before.orgId || !now.orgId || before.orgId === now.orgId
}

async function realFolder(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path))
}
