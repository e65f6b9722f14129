import { join, resolve } from 'node:path'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { commandOf, firstText, toToolInput } from '../approval/toolInput.ts'
import { SHELL_TOOLS } from '../approval/toolLists.ts'
import { resolveLinksSync, resolveToolPath, type ScopeOfTarget, searchedFolder } from '../paths/pathScope.ts'
import { readShellCommands } from '../shell/shellCommands.ts'
import type { AnalyzeBashCommandDanger } from '../shell/shellDanger.ts'

export interface HostDecision {
  decision: 'allow' | 'deny'
  source: 'host-enforcement'
  reason: string
  /** The path or the command that was refused. */
  target?: string
}

interface HostToolUse {
  toolName: string
  input?: unknown
  workingDir?: string
  /** Whose agent it is; the folders of other users are closed to it. */
  user?: string | null
  additionalDirectories?: readonly string[] | null
  /** Of the run's preflight: which runtimes are there. */
  runtimeChecks?: readonly { name: string; status: string }[] | null
}

/** The tools that work on one file or folder, each with whether it writes. */
const FILE_TOOLS: Readonly<Record<string, boolean>> = {
  Read: false,
  LS: false,
  Glob: false,
  Grep: false,
  Write: true,
  Edit: true,
  MultiEdit: true,
  NotebookEdit: true,
}

const PATH_FIELDS = ['file_path', 'filePath', 'path', 'notebook_path']

export type EnforceLocalToolUse = (use: HostToolUse) => HostDecision

/** The floor below every approval preset: it only refuses what is never allowed. */
export function createEnforceLocalToolUse(parts: {
  analyzeBashCommandDanger: AnalyzeBashCommandDanger
  scopeOfTarget: ScopeOfTarget
  /** One folder a user, with the transcripts of their conversations. */
  userFolders: string
}): EnforceLocalToolUse {
  const isOfAnotherUser = (path: string, user: string | null | undefined) => {
    if (!user) return false
    const isForeign = (folders: string, target: string) =>
      isPathInside(folders, target) && !isPathInside(join(folders, user), target)
    return (
      isForeign(parts.userFolders, path) ||
      isForeign(resolveLinksSync(parts.userFolders), resolveLinksSync(path))
    )
  }

  return ({
    toolName,
    input: given,
    workingDir = process.cwd(),
    user,
    additionalDirectories,
    runtimeChecks,
  }) => {
    const input = toToolInput(given)
    const place = { workingDir: resolve(workingDir), additionalDirectories: additionalDirectories ?? [] }

    if (Object.hasOwn(FILE_TOOLS, toolName)) {
      const named =
        toolName === 'Glob'
          ? searchedFolder(input)
          : firstText(input, PATH_FIELDS) || (toolName === 'LS' ? '.' : '')
      const path = resolveToolPath(named, place.workingDir)
      const isProtected = parts.scopeOfTarget(path, place, FILE_TOOLS[toolName]!) === 'protected'
      if (path && (isProtected || isOfAnotherUser(path, user)))
        return deny('宿主层阻止访问受保护路径。', path)
    }

    const command = SHELL_TOOLS.includes(toolName) ? commandOf(input) : ''
    if (command !== '') {
      if (parts.analyzeBashCommandDanger(command, { ...place, user: user ?? null }).level === 'deny') {
        return deny('宿主层阻止危险命令。', command)
      }
      const [first] = readShellCommands(command, place.workingDir).commands
      const program = first?.name ?? ''
      // Whoever names its folder has found one, or has just installed it.
      const isSearched = first?.source.split(/\s+/).includes(program)
      const missing = runtimeChecks?.find(
        ({ name, status }) => status === 'missing' && isSearched && program.replace(/[\d.]+$/, '') === name,
      )
      if (missing) return deny(`宿主层阻止执行缺失运行时：${missing.name}`, command)
    }
    return { decision: 'allow', source: 'host-enforcement', reason: '宿主硬保护检查通过。' }
  }
}

const deny = (reason: string, target: string): HostDecision => ({
  decision: 'deny',
  source: 'host-enforcement',
  reason,
  target,
})
