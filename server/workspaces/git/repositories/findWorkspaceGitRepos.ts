import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

const FOLDERS_AT_ONCE = 32

/** The folders of a workspace, itself included, that are repositories; not those in hidden folders. */
export async function findWorkspaceGitRepos(workspacePath: string): Promise<string[]> {
  const found: string[] = []
  const toVisit = [workspacePath]
  while (toVisit.length > 0) {
    const folders = toVisit.splice(-FOLDERS_AT_ONCE)
    const listings = await Promise.all(
      folders.map(async (folder) => ({
        folder,
        entries: await readdir(folder, { withFileTypes: true }).catch(() => []),
      })),
    )
    for (const { folder, entries } of listings) {
      for (const entry of entries) {
        if (entry.name === '.git') found.push(folder)
        // A link is no directory here.
        else if (entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules')
          toVisit.push(join(folder, entry.name))
      }
    }
  }
  return found
}
