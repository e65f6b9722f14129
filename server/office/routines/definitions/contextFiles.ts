import { resolve } from 'node:path'
import { isPathInside, resolveLinks } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import type { Skills } from '../../skills/index.ts'
import { RoutineServiceError } from '../errors.ts'

/** No prompt has room for more. */
const MOST_BYTES = 16 * 1024 * 1024

export interface ContextFilesNeeds {
  skills: Pick<Skills, 'listInstalledSkills'>
}

/** Files that a routine reads into its prompt. They lie in the workspace, or in the folder of an installed skill. */
export interface ContextFiles {
  /** Refuses a file that couldn't be read at the routine's time. */
  assertRoutineContextFiles(workspacePath: string, files: unknown): Promise<void>
  readContextFile(workspacePath: string, file: unknown): Promise<string>
}

export function createContextFiles(needs: ContextFilesNeeds): ContextFiles {
  /** Where a path really leads decides, whatever links are on the way. */
  async function isReadable(workspacePath: string, target: string): Promise<boolean> {
    if (isPathInside(await resolveLinks(workspacePath), target)) return true
    for (const { baseDir } of await needs.skills.listInstalledSkills(workspacePath)) {
      if (isPathInside(await resolveLinks(baseDir), target)) return true
    }
    return false
  }

  async function readContextFile(workspacePath: string, file: unknown): Promise<string> {
    const path = typeof file === 'string' ? file : ''
    const refuse = (reason: string) => new RoutineServiceError(`要读入的文件「${String(file)}」${reason}`)
    if (!path.trim()) throw refuse('没有写明路径')
    const target = await resolveLinks(resolve(workspacePath, path)).catch(() => null)
    if (!target || !(await isReadable(workspacePath, target))) throw refuse('不在工作空间内')
    return readSmallFile(target, { mostBytes: MOST_BYTES }).catch(() => {
      throw refuse('不存在或读不了')
    })
  }

  return {
    readContextFile,
    async assertRoutineContextFiles(workspacePath, files) {
      if (!Array.isArray(files)) return
      for (const file of files) await readContextFile(workspacePath, file)
    },
  }
}
