import { constants, existsSync } from 'node:fs'
import { access, readdir, stat, statfs } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isPathInside, resolveLinks } from '../../server/base/files/pathInside.ts'
import { UNSUITABLE_CHARACTERS } from '../../server/workspaces/place/buildReplacements.ts'
import type { ShellEnvironment } from '../environment.ts'
import type { DesktopSettings } from '../settings/index.ts'
import { formatBytesForHuman, measureDirectorySizeBytes } from './folderSize.ts'
import { isForbiddenWorkspaceRoot } from './forbiddenRoots.ts'
import { IGNORABLE_TARGET_ENTRIES } from './move/atomicPrepareWorkspaceMove.ts'

/** Take the data along, go to a folder that has data, or begin in a new one. */
export type RelocationMode = 'move' | 'open' | 'new'

export interface TargetInspection {
  ok: boolean
  /** The folder that will be used. */
  path: string
  /** Why not, for the page and in words; both empty when nothing speaks against it. */
  code: string
  message: string
  /** What the user should know before agreeing. */
  warnings: string[]
}

export interface InspectionNeeds {
  settings: Pick<DesktopSettings, 'getWorkspacePath' | 'normalizeWorkspacePath'>
}

export const isRelocationMode = (mode: string): mode is RelocationMode =>
  ['move', 'open', 'new'].includes(mode)

/** Finds what speaks against a new data folder while nothing has been touched yet. */
export async function inspectWorkspaceTarget(
  { platform, processes }: ShellEnvironment,
  { settings }: InspectionNeeds,
  targetPath: string,
  mode: string,
): Promise<TargetInspection> {
  const typed = settings.normalizeWorkspacePath(targetPath)
  // A link is followed here: beside it, the copy would be made on the wrong disk.
  const path = typed && (await resolveLinks(typed))
  const current = await resolveLinks(await settings.getWorkspacePath())
  const refuse = (code: string, message: string) => ({ ok: false, path, code, message, warnings: [] })
  const accept = (...warnings: string[]) => ({ ok: true, path, code: '', message: '', warnings })

  if (!isRelocationMode(mode)) return refuse('unknown-mode', '未知的切换方式。')
  if (path === '') return refuse('no-target', '请先选择一个文件夹。')
  if (await isForbiddenWorkspaceRoot(platform.folders, path)) {
    return refuse('forbidden-root', '这里存放着系统或其他个人文件，请选择或新建一个单独的文件夹。')
  }
  if (UNSUITABLE_CHARACTERS.test(path)) {
    return refuse('unsuitable-name', '文件夹的路径里不能有引号、反斜杠或控制字符。')
  }
  if (path === current) return refuse('current-folder', '这已经是当前的数据位置。')
  if (mode !== 'open' && isPathInside(current, path)) {
    return refuse('inside-current-folder', '新位置不能在当前的数据文件夹里面。')
  }

  const target = await stat(path).catch(() => null)
  if (target && !target.isDirectory()) return refuse('not-a-folder', '这不是一个文件夹。')
  if (!target && mode === 'open') return refuse('missing-folder', '这个文件夹不存在。')
  // A moved folder is prepared beside the target.
  const written = mode === 'move' ? [path, dirname(path)] : [path]
  for (const folder of written.map(nearestFolder)) {
    if (!(await canWrite(folder))) return refuse('not-writable', `没有写入权限：${folder}`)
  }

  const names = target ? await readdir(path) : []
  const isEmpty = names.every((name) => IGNORABLE_TARGET_ENTRIES.has(name))
  const hasData = existsSync(join(path, '.sorvane'))
  if (mode === 'open') return hasData ? accept() : accept('这个文件夹里还没有数据，将从头开始。')
  if (mode === 'new') {
    if (hasData) return refuse('has-data', '这个文件夹里已经有数据，请改用“打开”。')
    return isEmpty ? accept() : accept('这个文件夹不是空的，其中的文件夹会显示为工作空间。')
  }

  if (!isEmpty) return refuse('target-not-empty', '搬家目标目录不为空')
  if (target && target.dev !== (await stat(dirname(path))).dev) {
    return refuse('whole-disk', '请在这个磁盘里新建一个文件夹，不能直接使用磁盘本身。')
  }
  const size = await measureDirectorySizeBytes(processes, current)
  const { bavail, bsize } = await statfs(nearestFolder(path))
  const [needed, free] = [formatBytesForHuman(size), formatBytesForHuman(bavail * bsize)]
  if (size !== null && size > bavail * bsize) {
    return refuse('not-enough-space', `磁盘空间不足：需要 ${needed}，可用 ${free}。`)
  }
  return accept(`将复制 ${needed} 数据（可用空间 ${free}），其间无法使用。`, `原来的数据会留在 ${current}。`)
}

function nearestFolder(path: string): string {
  return existsSync(path) ? path : nearestFolder(dirname(path))
}

async function canWrite(folder: string): Promise<boolean> {
  return access(folder, constants.W_OK | constants.X_OK).then(
    () => true,
    () => false,
  )
}
