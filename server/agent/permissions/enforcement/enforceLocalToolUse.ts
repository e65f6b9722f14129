import { resolve } from 'node:path'
import { commandOf, firstText, toToolInput } from '../approval/toolInput.ts'
import { SHELL_TOOLS } from '../approval/toolLists.ts'
import { resolveToolPath, type ScopeOfTarget, searchedFolder } from '../paths/pathScope.ts'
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
  /** Where the agent's shell stands by now: one command may have left it elsewhere for the next. */
  shellDirectory?: string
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
}): EnforceLocalToolUse {
  return ({
    toolName,
    input: given,
    workingDir = process.cwd(),
    shellDirectory,
    user,
    additionalDirectories,
    runtimeChecks,
  }) => {
    const input = toToolInput(given)
    const place = { workingDir: resolve(workingDir), additionalDirectories: additionalDirectories ?? [] }
    const person = user ?? null

    if (Object.hasOwn(FILE_TOOLS, toolName)) {
      const named =
        toolName === 'Glob'
          ? searchedFolder(input)
          : firstText(input, PATH_FIELDS) || (toolName === 'LS' ? '.' : '')
      const path = resolveToolPath(named, place.workingDir)
      const scope = parts.scopeOfTarget(path, { ...place, user: person }, FILE_TOOLS[toolName]!)
      if (path && scope === 'protected') return deny('宿主层阻止访问受保护路径。', path)
    }

    const command = SHELL_TOOLS.includes(toolName) ? commandOf(input) : ''
    if (command !== '') {
      const shell = { ...place, directory: shellDirectory, user: person }
      if (parts.analyzeBashCommandDanger(command, shell).level === 'deny') {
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
