import { realpathSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { isPathInside } from '../../../base/files/pathInside.ts'
import {
  changesWhatIsAgreed,
  type HostFolders,
  namesClosedPlace,
  reachesPastGuard,
  readsOtherEnvironments,
} from './hostFolders.ts'
import { runsGivenText, runsStandardInput } from './nestedCommands.ts'
import { readShellCommands, resolveFrom, type ShellCommand } from './shellCommands.ts'
import type { ShellWord } from './shellWords.ts'

/** What no preset may run ("deny"), what a person confirms ("ask"), and everything else. */
interface ShellDanger {
  level: 'deny' | 'ask' | 'none'
  reason: string | null
}

interface ShellGuardOptions extends HostFolders {
  /** The system itself keeps agents away from what is the server's, whatever their commands say. */
  isWalled(): boolean
  isInsideRunScratchDir(path: string): boolean
}

export type AnalyzeBashCommandDanger = (
  command: string,
  /**
   * `user` is whose agent wants to run it, where that is known, and `directory` where its shell stands by now when that
   * isn't the workspace itself.
   */
  place: { workingDir: string; directory?: string | undefined; user?: string | null },
) => ShellDanger

const HARMLESS: ShellDanger = { level: 'none', reason: null }
const deny = (reason: string): ShellDanger => ({ level: 'deny', reason })
const ask = (reason: string): ShellDanger => ({ level: 'ask', reason })

export function createAnalyzeBashCommandDanger(options: ShellGuardOptions): AnalyzeBashCommandDanger {
  return (command, place) => {
    if (command.trim() === '') return HARMLESS
    const workingDir = resolve(place.workingDir)
    const { commands, isComplete } = readShellCommands(command, place.directory ?? workingDir)
    if (namesClosedPlace(command, commands, place.user)) {
      return deny('命令涉及系统自身的数据目录，任何档位不放行。')
    }
    if (readsOtherEnvironments(command, commands, options.homeOf(place.user ?? undefined))) {
      return deny('命令会读出其他程序的环境变量，任何档位不放行。')
    }
    if (commands.some((part) => changesWhatIsAgreed(options, part, place.user))) {
      return deny(
        '命令会改动组织的员工、准则和操作记录，或工作空间的例行工作和对外服务，任何档位不放行。请改用对应的工具，由用户确认。',
      )
    }
    if (!options.isWalled()) {
      const reason = reachesPastGuard(command, commands, options, place.user)
      if (reason) return deny(reason)
    }
    const verdicts = commands.map((part) =>
      dangerOf(part, { workingDir, directory: part.directory, ...options }),
    )
    return (
      verdicts.find(({ level }) => level === 'deny') ??
      verdicts.find(({ level }) => level === 'ask') ??
      (isComplete || !GUARDED_WORD.test(command)
        ? HARMLESS
        : ask('命令没有写完整，无法判断会改动什么，需要确认。'))
    )
  }
}

/** What a text that can't be read to its end may still hide. */
const GUARDED_WORD = /\b(sudo|doas|mkfs|dd|rm|chmod|chown|launchctl|curl|wget)\b/i

const READING_LAUNCHCTL = new Set([
  ...['list', 'print', 'print-cache', 'print-disabled', 'plist', 'procinfo', 'hostinfo', 'resolveport'],
  ...['blame', 'dumpstate', 'dumpjpcategory', 'managerpid', 'manageruid', 'managername', 'getenv'],
  ...['error', 'variant', 'version', 'help'],
])

function dangerOf(command: ShellCommand, place: DangerPlace): ShellDanger {
  const { name, args } = command
  if (name === null) return HARMLESS
  const systemDanger = systemReason(name, args)
  if (systemDanger) {
    return deny(command.isSubstituted ? '命令替换中包裹提权或磁盘级命令，任何档位不放行。' : systemDanger)
  }
  if (name === 'launchctl') {
    const subcommand = args.find((word) => !word.text.startsWith('-'))?.text.toLowerCase()
    const reads = subcommand === undefined || READING_LAUNCHCTL.has(subcommand)
    return reads ? HARMLESS : deny('launchctl 写操作会改动系统服务，任何档位不放行。')
  }
  if (runsGivenText(command) && command.substituted.some(isDownload)) {
    return deny('远程脚本直接进入 shell 执行，任何档位不放行。')
  }
  if (runsStandardInput(command) && command.upstream.some(isDownload)) {
    return deny('远程脚本管道执行任何档位不放行。')
  }
  return analyzeDestructiveFileCommand(command, place)
}

function systemReason(name: string, args: readonly ShellWord[]): string | null {
  if (name === 'sudo' || name === 'doas') return '提权命令任何档位不放行。'
  if (name.startsWith('mkfs')) return '磁盘格式化命令任何档位不放行。'
  const readsDisk = name === 'dd' && args.some((word) => word.text.startsWith('if='))
  return readsDisk ? '磁盘级 dd 命令任何档位不放行。' : null
}

const isDownload = ({ name }: ShellCommand) => name === 'curl' || name === 'wget'

/** Recursive deletion and changes of permissions or owners. */
function analyzeDestructiveFileCommand(command: ShellCommand, place: DangerPlace): ShellDanger {
  const { flags, operands } = splitArguments(command)
  const isForced = flags.has('f') || flags.has('--force')
  // A program that only the shell knows, called the way `rm -rf` is called.
  const name = command.isNameDynamic && isForced ? 'rm' : command.name
  if (name !== 'rm' && name !== 'chmod' && name !== 'chown') return HARMLESS
  const isRecursive = flags.has('R') || flags.has('--recursive') || (name === 'rm' && flags.has('r'))
  if (!isRecursive) return HARMLESS

  const namesReference = [...flags].some((flag) => flag.startsWith('--ref'))
  const targets = name === 'rm' || namesReference ? operands : operands.slice(1)
  const scopes = targets.map((target) => classifyDangerTarget(target, place))
  const outside = targets[scopes.indexOf('outside')]
  if (outside) {
    return deny(`${name} 递归操作目标在工作区之外（${outside.source}），任何档位不放行。`)
  }
  // Without a terminal `rm -r` asks nobody either, but inside the workspace it is everyday work.
  if (name === 'rm' && !isForced) return HARMLESS
  if (targets.length === 0) return ask(`${name} 递归强制操作未给出明确目标，需要确认。`)
  if (scopes.includes('unresolvable')) return ask(`${name} 递归操作目标含变量，无法静态确认范围，需要确认。`)
  if (scopes.every((scope) => scope === 'scratch')) return HARMLESS
  return ask(`${name} 会递归删除或修改工作区内文件（有保护点可恢复），需要确认。`)
}

/** Short flags one by one, long ones whole, also where only their beginning is written. */
function splitArguments({ name, args }: ShellCommand): { flags: Set<string>; operands: ShellWord[] } {
  const flags = new Set<string>()
  const operands: ShellWord[] = []
  let takesFlags = true
  for (const word of args) {
    // In `chmod -x` the dash belongs to the mode.
    const isMode = name === 'chmod' && /^-[rwxXstugo,+=-]+$/.test(word.text) && operands.length === 0
    if (takesFlags && word.text === '--') takesFlags = false
    else if (!takesFlags || isMode || !/^-./.test(word.text)) operands.push(word)
    else if (!word.text.startsWith('--')) for (const letter of word.text.slice(1)) flags.add(letter)
    else {
      const [flag = ''] = word.text.toLowerCase().split('=')
      flags.add(['--recursive', '--force'].find((whole) => flag.length > 2 && whole.startsWith(flag)) ?? flag)
    }
  }
  return { flags, operands }
}

/** Where a recursive change would strike, seen from the workspace. */
type DangerTargetScope = 'unresolvable' | 'outside' | 'scratch' | 'inside'

interface DangerPlace {
  workingDir: string
  /** Where the command runs, which `cd` may have changed; null when that is unknown. */
  directory: string | null
  /** Whether a path lies in the run's own temporary folder, whose contents nobody misses. */
  isInsideRunScratchDir(path: string): boolean
}

function classifyDangerTarget(target: ShellWord, place: DangerPlace): DangerTargetScope {
  const text = target.text.trim()
  // Whatever an unknown rest turns out to be, this is somebody's home folder.
  if (text.startsWith('~')) return 'outside'
  const path = text === '' || target.isDynamic ? null : resolveFrom(place.directory, text)
  if (path === null) return 'unresolvable'
  // The whole workspace at once counts as out of bounds too.
  if (path === place.workingDir) return 'outside'
  if (!isPathInside(place.workingDir, path)) return place.isInsideRunScratchDir(path) ? 'scratch' : 'outside'

  // `link/*` strikes where the link leads.
  const [folder, workspace] = [realPath(dirname(path)), realPath(place.workingDir)]
  if (folder === null || workspace === null || isPathInside(workspace, folder)) return 'inside'
  return place.isInsideRunScratchDir(folder) ? 'scratch' : 'outside'
}

function realPath(path: string): string | null {
  try {
    return realpathSync(path)
  } catch {
    return null
  }
}
