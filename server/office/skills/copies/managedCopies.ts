import { createHash } from 'node:crypto'
import { readlink, realpath } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import { scalarText } from '../frontmatter/yaml.ts'
import { MANAGED_COPY_MARKER, readManagedCopyMarker, readMarker } from './markers.ts'
import { replaceSkillFolder, type SkillCopy } from './replaceSkillFolder.ts'

/**
 * "skipped": nothing of the platform's, or copied from elsewhere. "current": its source hasn't changed.
 */
type Refreshed =
  { outcome: 'missing' | 'skipped' | 'current' | 'refreshed' } | { outcome: 'failed'; error: string }

/** A copy that the platform will renew when its source changes. */
export async function managedCopyOf(
  source: string,
  facts: Record<string, unknown> = { createdAt: new Date().toISOString() },
): Promise<SkillCopy> {
  const sourceFingerprint = await resolveManagedCopySourceFingerprint(source)
  return { source, marker: { file: MANAGED_COPY_MARKER, facts: { ...facts, source, sourceFingerprint } } }
}

/** Changes when the skill does; of one that no cloud has provided only the `SKILL.md` counts. Null when nobody can tell. */
export async function resolveManagedCopySourceFingerprint(source: string): Promise<string | null> {
  const manifest = await readMarker(source, CLOUD_MANIFEST_FILE)
  const said = [manifest?.fingerprint, manifest?.checksum, manifest?.version].map(scalarText).find(Boolean)
  if (said) return `cloud:${said}`
  try {
    const text = await readSmallFile(join(source, 'SKILL.md'), { encoding: 'latin1' })
    return `skill-md:${createHash('sha256').update(text, 'latin1').digest('hex')}`
  } catch {
    return null
  }
}

/** Renews the platform's copy of a skill; `hasChanged` spares the look at the fingerprint. */
export async function refreshManagedSkillCopy(
  env: Environment,
  target: string,
  source: string,
  { hasChanged = false } = {},
): Promise<Refreshed> {
  let outcome: 'missing' | 'skipped' | 'current' | 'refreshed' = 'refreshed'
  try {
    await replaceSkillFolder(env, target, async () => {
      const present = await entryAt(target)
      const marker = present?.isDirectory() ? await readManagedCopyMarker(target) : null
      if (!marker || (await realFolder(marker.source)) !== (await realFolder(source))) {
        outcome = present ? 'skipped' : 'missing'
        return null
      }
      const isCurrent =
        !hasChanged &&
        marker.sourceFingerprint &&
        marker.sourceFingerprint === (await resolveManagedCopySourceFingerprint(source)) &&
        (await pathExists(join(target, 'SKILL.md')))
      if (isCurrent) {
        outcome = 'current'
        return null
      }
      const copy = await managedCopyOf(source, { ...marker, updatedAt: new Date().toISOString() })
      return { ...copy, keepsOrigin: true }
    })
    return { outcome }
  } catch (error) {
    return { outcome: 'failed', error: messageOf(error) }
  }
}

/** The pool's own entry where a folder is a link to it, or the platform's copy; else the folder itself. */
export async function originOf(pool: string, folder: string): Promise<string> {
  const link = await readlink(folder).catch(() => null)
  const source =
    link === null ? (await readManagedCopyMarker(folder))?.source : resolve(dirname(folder), link)
  const isOfPool = source && dirname(resolve(source)) === resolve(pool)
  return isOfPool && (await pathExists(join(source, 'SKILL.md'))) ? source : folder
}

async function realFolder(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path))
}
