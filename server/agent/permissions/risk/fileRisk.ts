/*
 * Judges a file tool by where its target lies, and consults the preset only for writes to ordinary
 * places within the allowed folders. Protected and external targets get the same answer under
 * every preset.
 */
import type { ApprovalPreset } from '../approval/approvalPresets.ts'
import type { ToolInput } from '../approval/toolInput.ts'
import { WORKSPACE_WRITE_TOOLS } from '../approval/toolLists.ts'
import type { ScopeOfTarget, ToolPlace } from '../paths/fileTarget.ts'
import { filePathOf, resolveToolPath, searchedFolder } from '../paths/pathScope.ts'
import { byPreset, hardDeny, type ToolRiskDecision } from './toolRiskDecision.ts'

export function classifyFileTool(
  toolName: string,
  input: ToolInput,
  preset: ApprovalPreset,
  place: ToolPlace,
  scopeOfTarget: ScopeOfTarget,
): ToolRiskDecision {
  const writes = WORKSPACE_WRITE_TOOLS.includes(toolName)
  // Glob has no single file to check, so the folder that it would search stands for the target.
  const target = toolName === 'Glob' ? searchedFolder(input) : filePathOf(input)
  const scope = scopeOfTarget(resolveToolPath(target, place.workingDir), place, writes)
  // Access isn't checked again here, so scopeOfTarget, which is told about writes, must keep
  // 'asset' for reads.
  if (scope === 'asset') return byPreset('allow', 'low', '技能资产目录允许只读访问。')
  if (scope === 'protected') return hardDeny('目标路径命中受保护位置，必须由宿主或网关硬保护拦截。')
  if (scope === 'external') {
    return byPreset('ask', 'high', '工具目标位于工作区和附加目录之外，需要用户确认。', 'external-path')
  }
  if (!writes) return byPreset('allow', 'safe', '低风险只读工具位于允许范围内。')
  if (preset === 'auto') return byPreset('allow', 'low', '替我审批档位允许工作区内普通文件写入。')
  if (preset === 'full_access') return byPreset('allow', 'medium', '完全访问档位允许非保护路径内的文件写入。')
  return byPreset('ask', 'medium', '请求批准档位要求写入前确认。', 'workspace-write')
}
