import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import { collectDatasetDeclarations } from './collectDatasetDeclarations.ts'
import type {
  DeclarationRegistry,
  NoCatalogue,
  RegistrationResult,
  UnownedUsage,
} from './declarationRegistry.ts'
import type { Frontmatter } from './skillDeclarations.ts'

export interface InstanceScanNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  skills: {
    listInstalledSkills(
      workspacePath: string,
      options: { scope: 'all'; includeContent: false; userId: 'default' },
    ): Promise<readonly { name: string; frontmatter?: Frontmatter | null }[]>
  }
}

interface SkippedScan {
  scanned: 0
  registered: 0
  unownedUsage: UnownedUsage[]
  skipped: NoCatalogue | 'projects_unavailable' | 'skill_registry_unavailable'
}

/** How many workspaces were visited, how many skills they have, and what became of their declarations. */
type InstanceScanResult = (RegistrationResult & { scanned: number; skills: number }) | SkippedScan

/** Registers the datasets of every skill that any workspace has. It only reads, and it never fails. */
export type ScanInstanceDatasetDeclarations = () => Promise<InstanceScanResult>

export function createInstanceScan(
  log: Log,
  needs: InstanceScanNeeds,
  { registerDeclaredDatasets, whyNoCatalogue, declarerOf }: DeclarationRegistry,
): ScanInstanceDatasetDeclarations {
  const skip = (skipped: SkippedScan['skipped']): SkippedScan => ({
    scanned: 0,
    registered: 0,
    unownedUsage: [],
    skipped,
  })

  async function listWorkspaceFolders(): Promise<string[] | null> {
    try {
      const workspaces = await needs.catalogue.listProjectsMetadata()
      return workspaces.flatMap(({ fullPath, path }) => fullPath || path || [])
    } catch (error) {
      log.warn('[DatasetCatalog] the workspaces can’t be listed:', messageOf(error))
      return null
    }
  }

  return async () => {
    const reason = whyNoCatalogue()
    if (reason) return skip(reason)
    const folders = await listWorkspaceFolders()
    if (!folders) return skip('projects_unavailable')

    const skills = new Map<string, { name: string; frontmatter: Frontmatter }>()
    let unread = 0
    for (const folder of folders) {
      try {
        const options = { scope: 'all', includeContent: false, userId: 'default' } as const
        for (const { name: given, frontmatter } of await needs.skills.listInstalledSkills(folder, options)) {
          const name = given.trim()
          if (name && !skills.has(name)) skills.set(name, { name, frontmatter: frontmatter ?? {} })
        }
      } catch (error) {
        unread++
        log.warn(`[DatasetCatalog] the skills of ${folder} can’t be listed:`, messageOf(error))
      }
    }
    if (unread > 0 && unread === folders.length) return skip('skill_registry_unavailable')

    const registration = await registerDeclaredDatasets({
      // Only the owner's own declaration can still change, so a newcomer with an earlier name mustn't hide it.
      ...collectDatasetDeclarations([...skills.values()], declarerOf),
      // Skills that couldn't be read this time still use their datasets.
      consumersMode: unread > 0 ? 'merge' : 'rewrite',
    })
    return { scanned: folders.length, skills: skills.size, ...registration }
  }
}
