/*
 * Reads the organisation's playbook folder anew on each call and maps the names of the subfolders
 * that carry a cloud marker to their path and that marker. What is called manifest here is the
 * marker, not the content of playbook.json.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { readFolderEntries } from '../../../base/files/readFolder.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import { readMarker } from '../../skills/copies/markers.ts'

/** The playbooks that the organisation has provided, by their folders, each with what the cloud has noted in it. */
export type ListManagedPlaybooks = () => Promise<
  Map<string, { dir: string; manifest: Record<string, unknown> }>
>

export function createListManagedPlaybooks({ paths }: Pick<Environment, 'paths'>): ListManagedPlaybooks {
  return async () => {
    const folder = paths.getCloudPlaybooksDir()
    const entries = await readFolderEntries(folder)
    const playbooks: Awaited<ReturnType<ListManagedPlaybooks>> = new Map()
    for (const entry of entries) {
      // Loose files and dot folders such as `.new` don't count as playbooks.
      if (!entry.isDirectory() || entry.name.startsWith('.')) continue
      const dir = join(folder, entry.name)
      const manifest = await readMarker(dir, CLOUD_MANIFEST_FILE)
      if (manifest) playbooks.set(entry.name, { dir, manifest })
    }
    return playbooks
  }
}
