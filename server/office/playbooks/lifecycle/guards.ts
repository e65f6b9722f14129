import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { createTurns } from '../../../base/async/createTurns.ts'
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { readFolder } from '../../../base/files/readFolder.ts'

/**
 * What keeps everybody out of a workspace that is archived or on its way out: a file for each name under which somebody
 * may ask for it. The name stands in the file, too, since in a data folder that was moved it is another one.
 */
export interface LifecycleGuards {
  /** Asked before every turn, assignment and activation. */
  assertWorkspaceAvailable(keys: readonly (string | null | undefined)[]): void
  block(keys: readonly string[]): Promise<void>
  lift(keys: readonly string[]): Promise<void>
  /** The file in which is kept what becomes of the workspace in this folder. */
  journalPath(workspacePath: string): string
  /** For a start: whatever is called by its former place gets its present name. */
  renameAfterMove(): Promise<void>
  listJournals(): Promise<string[]>
}

const hashOf = (key: string) => createHash('sha256').update(JSON.stringify(key)).digest('hex')

export function createLifecycleGuards({ paths }: Pick<Environment, 'paths'>): LifecycleGuards {
  const inTurn = createTurns()
  const folder = () => paths.getWorkspaceLifecycleDir()
  const guardPath = (key: string) => join(folder(), 'blocked', `${hashOf(key)}.json`)
  const journalPath = (workspacePath: string) => join(folder(), `${hashOf(workspacePath)}.json`)

  async function renameIn(parent: string, pathOf: (contents: Record<string, unknown>) => string | null) {
    const moved: [from: string, to: string][] = []
    for (const file of await jsonFilesIn(parent)) {
      const path = pathOf(recordOf(parseJson(await readFile(file, 'utf8'))))
      if (!path || basename(path) === basename(file)) continue
      // Its new name may still be that of another one.
      const aside = join(parent, `moving-${basename(path)}`)
      await rename(file, aside)
      moved.push([aside, path])
    }
    for (const [from, to] of moved) await rename(from, to)
  }

  return {
    journalPath,

    assertWorkspaceAvailable(keys) {
      if (!keys.some((key) => key && existsSync(guardPath(key)))) return
      const message = 'WORKSPACE_ARCHIVED: 工作空间已归档或正在注销，请先恢复空间'
      throw new AppError('WORKSPACE_ARCHIVED', message, { statusCode: 409 })
    },

    async block(keys) {
      for (const key of keys) await writeJsonFileAtomic(guardPath(key), { key }, { mode: 0o600 })
    },

    async lift(keys) {
      for (const key of keys) await rm(guardPath(key), { force: true })
    },

    renameAfterMove: () =>
      inTurn(async () => {
        await renameIn(join(folder(), 'blocked'), ({ key }) =>
          stringOf(key) ? guardPath(stringOf(key)) : null,
        )
        await renameIn(folder(), ({ workspacePath }) =>
          stringOf(workspacePath) ? journalPath(stringOf(workspacePath)) : null,
        )
      }),

    listJournals: () => jsonFilesIn(folder()),
  }
}

async function jsonFilesIn(folder: string): Promise<string[]> {
  const names = await readFolder(folder)
  return names.filter((name) => name.endsWith('.json')).map((name) => join(folder, name))
}
