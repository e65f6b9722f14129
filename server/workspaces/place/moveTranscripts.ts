import { readdir } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { pathExists } from '../../base/files/pathExists.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { agentFolderName } from '../sessions/transcriptFolders.ts'
import { listFolders, listProjectNameParents } from './dataFolderLayout.ts'
import { mergePath } from './mergePath.ts'
import { startFolderOf } from './startFolderOf.ts'

/** What the agent program's names of folders have in common with those of the folders below. */
const COMMON_LENGTH = 200

/**
 * Files the conversations of one folder where the agent program looks for them under its new name. Whole folders can't
 * be renamed for that: it gives `a-b` and `a_b` the same one, and 销售 and 采购.
 */
export async function moveTranscripts(
  dataFolder: string,
  { before, now }: { before: readonly string[]; now: string },
  conflicts: string[],
): Promise<void> {
  const starts = before.map((folder) => agentFolderName(folder).slice(0, COMMON_LENGTH))

  function placeNow(startedIn: string): string | null {
    // A kill may have come between the text and its place.
    const former = [...before, now].find((folder) => isPathInside(folder, startedIn))
    return former === undefined ? null : join(now, relative(former, startedIn))
  }

  for (const parent of await listProjectNameParents(dataFolder)) {
    const names = await listFolders(parent)
    for (const name of names.filter((name) => starts.some((start) => name.startsWith(start)))) {
      const folder = join(parent, name)
      for (const file of (await readdir(folder)).filter((each) => each.endsWith('.jsonl'))) {
        const startedIn = await startFolderOf(join(folder, file))
        const place = startedIn && placeNow(startedIn)
        if (!place || agentFolderName(place) === name) continue
        // What its helpers did lies beside it.
        for (const part of [basename(file, '.jsonl'), file]) {
          const source = join(folder, part)
          if (await pathExists(source)) {
            await mergePath(source, join(parent, agentFolderName(place), part), conflicts)
          }
        }
      }
    }
  }
}
