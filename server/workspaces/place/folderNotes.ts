import { join } from 'node:path'
import { listOf, recordOf, stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'

/** One name that gives way to another, in all that is stored. */
export interface FolderStep {
  from: string
  to: string
  /** What the folder itself keeps; null for one of which only the records are left. */
  id: string | null
}

/** Where the workspaces lie, and what is being done about those that people have renamed. */
export interface FolderNotes {
  /** The paths, by what each folder keeps under another name. */
  folders: Record<string, string>
  /** Begun, and to be carried out in this order: whatever a kill leaves halfway is done once more. */
  steps: FolderStep[]
  /** Those with a new name of whom not every room has heard yet. */
  arrivals: { id: string; from: string; to: string }[]
  /** Links in the place of renamed folders, for whoever is still at work there. */
  standIns: string[]
  /** To which names the links have led: whoever has begun there since is known by them. */
  between: { id: string; path: string }[]
}

export const folderNotesPath = (dataFolder: string) => join(dataFolder, '.sorvane', 'workspace-folders.json')

export interface FolderNotesFile {
  read(): Promise<FolderNotes>
  change(change: (notes: FolderNotes) => void): Promise<FolderNotes>
}

export function createFolderNotes({ paths, stateFiles }: Pick<Environment, 'paths' | 'stateFiles'>) {
  const path = () => folderNotesPath(paths.getAppHomeDir())
  const file: FolderNotesFile = {
    // Without them no folder is known again, and everything else goes on.
    read: async () => understand(await stateFiles.read(path()).catch(() => null)),
    async change(change) {
      let notes = understand(null)
      const apply = (stored: unknown) => {
        notes = understand(stored)
        const before = JSON.stringify(notes)
        change(notes)
        return JSON.stringify(notes) === before ? undefined : notes
      }
      await stateFiles.update(path(), apply, { damaged: 'setAside' })
      return notes
    },
  }
  return file
}

function understand(stored: unknown): FolderNotes {
  const { folders, steps, arrivals, standIns, between } = recordOf(stored)
  const known = Object.entries(recordOf(folders)).map(([id, path]) => [id, stringOf(path)])
  return {
    folders: Object.fromEntries(known.filter(([, path]) => path)),
    steps: listOf(steps)
      .map(recordOf)
      .map(({ from, to, id }) => ({ from: stringOf(from), to: stringOf(to), id: stringOf(id) || null }))
      .filter(({ from, to }) => from && to),
    arrivals: listOf(arrivals)
      .map(recordOf)
      .map(({ id, from, to }) => ({ id: stringOf(id), from: stringOf(from), to: stringOf(to) })),
    standIns: listOf(standIns).map(stringOf).filter(Boolean),
    between: listOf(between)
      .map(recordOf)
      .map(({ id, path }) => ({ id: stringOf(id), path: stringOf(path) }))
      .filter(({ id, path }) => id && path),
  }
}
