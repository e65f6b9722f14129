import { relative, resolve, sep } from 'node:path'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { resolveLinksSync } from '../../../base/files/resolveLinksSync.ts'
import { toToolInput } from '../approval/toolInput.ts'
import { isUntrustedExternalChannel, type ToolDenial } from './untrustedChannel.ts'

/** Which files the words of an outsider may lead to. */
export interface OutsiderPlace {
  workspace: string
  /** The outsider's own folder, the only hidden one that is open. */
  ownFolder?: string | null | undefined
  /** Folders in the workspace that are others'. */
  closed?: readonly string[] | null | undefined
}

const OBEYED = ['claude.md', 'claude.local.md', 'agents.md', 'memory.md']

/** Whether agents obey what stands in a file of this name, wherever it lies. Some disks take several names for the same. */
export const isObeyedByAgents = (name: string): boolean =>
  OBEYED.includes(
    name
      .normalize('NFKC')
      .toLowerCase()
      .replace(/:.*$|[. ]+$/g, ''),
  )

/** Judged by where the path really leads: what people see of the workspace, and the outsider's own folder. */
export function isOpenToOutsider(place: OutsiderPlace, path: string, writes: boolean): boolean {
  const [workspace, target] = [place.workspace, path].map(resolveLinksSync) as [string, string]
  if (!isPathInside(workspace, target) || target === workspace) return false
  const way = relative(workspace, target).split(sep)
  if (writes && isObeyedByAgents(way.at(-1)!)) return false
  if (place.ownFolder && isPathInside(resolveLinksSync(place.ownFolder), target)) return true
  if (way.some((name) => name.startsWith('.'))) return false
  return !place.closed?.some((folder) => isPathInside(resolveLinksSync(folder), target))
}

const PATH_FIELDS = ['file_path', 'filePath', 'path', 'notebook_path']

/** The agent program begins such a path somewhere else than it says: at home, or after its blanks. */
const leadsElsewhere = (path: string) => path.startsWith('~') || path !== path.trim()

/** Holds a run from an untrusted channel to these files, whatever tools it has. */
export function outsiderFileDenial(call: {
  run: { outsiderFiles?: Omit<OutsiderPlace, 'workspace'> | null | undefined }
  workingDir: string
  toolName: string
  input: unknown
}): ToolDenial | null {
  const { run, workingDir, toolName } = call
  if (!isUntrustedExternalChannel(run)) return null
  const input = toToolInput(call.input)
  const place = { workspace: workingDir, ...run.outsiderFiles }
  const isOpen = PATH_FIELDS.map((field) => input[field])
    .filter((path) => path !== undefined)
    .every(
      (path) =>
        typeof path === 'string' &&
        !leadsElsewhere(path) &&
        isOpenToOutsider(place, resolve(workingDir, path), toolName !== 'Read'),
    )
  if (isOpen) return null
  const reason = '这次运行由外部渠道触发，只能使用工作空间里看得到的文件和发件人自己的附件。'
  return {
    behavior: 'deny',
    message: JSON.stringify({ executed: false, code: 'UNTRUSTED_CHANNEL', tool: toolName, reason }),
  }
}
