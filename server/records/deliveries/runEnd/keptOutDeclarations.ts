import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import type { Snapshots } from '../../../workspaces/snapshots/index.ts'
import { getDeliveryBudgets } from '../content/limits.ts'
import type { Places, Workspace } from '../content/places.ts'
import { lastSegment } from '../declaration/declaration.ts'
import { DELIVERY_MANIFEST_NAME } from '../declaration/manifest.ts'
import { foldersAbove, isBelow, isSameOrBelow, isSystemMemberPath } from '../paths.ts'
import type { RunReads } from '../reads/runReads.ts'

export interface KeptOutNeeds {
  snapshots: Pick<Snapshots, 'listSnapshotIgnoredUnder'>
}

interface RunAtWork extends Workspace {
  runId: string
  startedAt: number
}

/**
 * The folders that a run has declared as deliveries, and that the ignore rules keep out of protection points, whole or
 * in part: what a run leaves is delivered from such a point, and there is no half delivery. What the run has delivered
 * expressly is no matter.
 */
export type FindKeptOutDeclarations = (run: RunAtWork) => Promise<KeptOutDeclaration[]>

export interface KeptOutDeclaration {
  /** The declared folder. */
  root: string
  /** What the rules name: something in it, or a folder in which it lies. */
  ignored: string
}

/** Installed packages and what a program keeps for itself; they are large, and nobody's results. */
const NOT_LOOKED_INTO = ['.venv', '__pycache__']

export function createFindKeptOutDeclarations(
  { variables }: Pick<Environment, 'variables'>,
  needs: KeptOutNeeds,
  { pointsOf, systemPrefixesFor }: Places,
  { listRunDeliveryRefs }: Pick<RunReads, 'listRunDeliveryRefs'>,
): FindKeptOutDeclarations {
  return async ({ projectName, workspacePath, runId, startedAt }) => {
    const { maxEntries } = getDeliveryBudgets(variables)
    const extraSystemPrefixes = systemPrefixesFor(workspacePath)
    const isOfPlatform = (path: string) =>
      isSystemMemberPath(path.endsWith('/') ? `${path}_` : path, { extraSystemPrefixes })
    const ignored = (
      await needs.snapshots.listSnapshotIgnoredUnder(workspacePath, '', pointsOf(projectName))
    ).filter((path) => !isOfPlatform(path))
    const manifests = new Set(
      ignored.flatMap(foldersAbove).map((folder) => `${folder}/${DELIVERY_MANIFEST_NAME}`),
    )
    const folders = ignored.filter((path) => path.endsWith('/')).map(withoutSlash)
    let entries = 0
    for (const folder of folders) {
      if (entries > maxEntries) break
      if (NOT_LOOKED_INTO.includes(lastSegment(folder)) || isOfPlatform(`${folder}/`)) continue
      for (const entry of await readdir(join(workspacePath, folder), { withFileTypes: true }).catch(
        () => [],
      )) {
        if (++entries > maxEntries) break
        if (entry.isDirectory()) folders.push(`${folder}/${entry.name}`)
        else if (entry.name === DELIVERY_MANIFEST_NAME) manifests.add(`${folder}/${entry.name}`)
      }
    }

    const delivered = listRunDeliveryRefs(projectName, runId)
    const found: KeptOutDeclaration[] = []
    for (const manifest of manifests) {
      const root = manifest.slice(0, -DELIVERY_MANIFEST_NAME.length - 1)
      if (delivered.some(({ path }) => isSameOrBelow(root, path))) continue
      // A copy may carry the time of its original.
      const { ctimeMs = 0 } = (await stat(join(workspacePath, manifest)).catch(() => null)) ?? {}
      if (ctimeMs < startedAt) continue
      const named = ignored.map(withoutSlash).find((path) => isSameOrBelow(root, path) || isBelow(path, root))
      found.push({ root, ignored: named! })
    }
    return found.sort((a, b) => (a.root < b.root ? -1 : 1))
  }
}

const withoutSlash = (path: string) => path.replace(/\/$/, '')
