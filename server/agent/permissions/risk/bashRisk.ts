/*
 * Turns one shell command into an allow, ask or deny decision for a given approval preset. The
 * danger analysis runs first, and its deny holds under every preset. The escalations follow where
 * the profile applies them, then the read-only check, then the profile's default. The order
 * matters, because each step returns and the later ones see only what the earlier ones let pass.
 */
import { APPROVAL_PROFILES, type ApprovalPreset } from '../approval/approvalPresets.ts'
import { gitEffect, isPackageInstall, isReadOnlyStatus } from '../shell/commandKinds.ts'
import { readShellCommands } from '../shell/shellCommands.ts'
import type { AnalyzeBashCommandDanger } from '../shell/shellDanger.ts'
import { byPreset, hardDeny, type ToolRiskDecision } from './toolRiskDecision.ts'

export function classifyBash(
  command: string,
  preset: ApprovalPreset,
  workingDir: string,
  analyzeBashCommandDanger: AnalyzeBashCommandDanger,
): ToolRiskDecision {
  const profile = APPROVAL_PROFILES[preset]
  if (command === '') return byPreset('ask', 'medium', 'Bash 命令为空或无法识别，需要确认。', 'bash-unknown')
  const danger = analyzeBashCommandDanger(command, { workingDir })
  if (danger.level === 'deny') {
    return hardDeny(danger.reason ?? '命令包含提权、出圈递归修改或远程脚本管道执行。')
  }
  const { commands } = readShellCommands(command, workingDir)
  // With escalationsApply off, an 'ask' from the danger analysis has no effect, and the command
  // goes on to the read-only check and the default.
  if (profile.escalationsApply) {
    if (danger.level === 'ask') {
      const reason = danger.reason ?? '批量删除或修改工作区文件，需要确认。'
      return byPreset('ask', 'high', reason, 'bash-destructive')
    }
    if (commands.some(isPackageInstall)) {
      return byPreset('ask', 'high', '包安装会改变运行环境，需要用户确认。', 'package-install')
    }
    const effects = commands.map(gitEffect)
    if (
      profile.bashGitEscalation === 'all-write' &&
      effects.some((it) => it === 'write' || it === 'outbound')
    ) {
      return byPreset('ask', 'high', 'Git 写操作需要用户确认。', 'git-write')
    }
    if (profile.bashGitEscalation === 'outbound' && effects.includes('outbound')) {
      const reason = 'Git 推送、硬重置等外发或破坏性操作需要用户确认。'
      return byPreset('ask', 'high', reason, 'git-outbound')
    }
  }
  // every() is true for an empty list, so the length check keeps a command that yielded no parts
  // from counting as read-only.
  if (commands.length > 0 && commands.every(isReadOnlyStatus)) {
    return byPreset(profile.bashSafeReadOnly, 'low', '识别为常见只读状态命令。')
  }
  if (profile.bashDefault === 'ask') {
    return byPreset('ask', 'medium', '未知 Bash 命令需要用户确认。', 'bash-unknown')
  }
  return preset === 'full_access'
    ? byPreset('allow', 'medium', '完全访问档位允许未命中硬保护的命令。')
    : byPreset('allow', 'low', '替我审批档位放行常规命令，仅对包安装、Git 外发与危险操作上升。')
}
