import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { encodeProjectKey } from './projectKey.ts'
import { folderIdOf } from './renamedArchives.ts'

/** Tells the house of a workspace that is new, or back. Never fails: the workspace is there all the same. */
export type Welcome = (folder: string) => Promise<void>

/** Remembers a workspace, and answers where its folder lay before people renamed it. */
export type RecogniseFolder = (folder: string) => Promise<string | null>

export function createWelcome({ log, arrivals }: Pick<Environment, 'log' | 'arrivals'>): {
  welcome: Welcome
  recogniseFolder: RecogniseFolder
} {
  /** Where the workspaces lie, by what their folders keep under another name. */
  const places = new Map<string, string>()

  async function recogniseFolder(folder: string): Promise<string | null> {
    const id = await folderIdOf(folder)
    const before = id && places.get(id)
    // Where both are there, one is a link to the other.
    if (!id || before === folder || (before && (await pathExists(before)))) return null
    places.set(id, folder)
    return before || null
  }

  async function welcome(folder: string): Promise<void> {
    try {
      const before = await recogniseFolder(folder)
      await arrivals.workspace.tell({ ...placeOf(folder), ...(before && { formerly: placeOf(before) }) })
    } catch (error) {
      log.warn(`Something in ${folder} waits for the next start:`, messageOf(error))
    }
  }

  return { welcome, recogniseFolder }
}

const placeOf = (folder: string) => ({ projectName: encodeProjectKey(folder), folder })
