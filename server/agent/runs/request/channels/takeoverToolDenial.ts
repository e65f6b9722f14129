import { codeOf, messageOf } from '../../../../base/errors.ts'
import type { ToolDenial } from '../../../permissions/actors/untrustedChannel.ts'
import type { TakeoverRun } from './runCapabilities.ts'

const TAKEOVER_TOOL_PREFIX = 'mcp__mivo-takeover__'

/** Beside every tool of the takeover server. */
export const TAKEOVER_ALLOWED_TOOLS: ReadonlySet<string> = new Set([
  ...['Read', 'Glob', 'Grep', 'LS'],
  ...['mcp__mivo-work__get_work', 'mcp__mivo-work__list_work_targets', 'mcp__mivo-work__supply_work'],
])

/** Holds a room takeover to looking and to its own tools; null when nothing speaks against the call. */
export function takeoverToolDenial(
  run: TakeoverRun | null | undefined,
  toolName: string,
  assertEpoch: (epoch: string) => unknown,
): ToolDenial | null {
  if (!run) return null
  if (run.revoked) return denial('TAKEOVER_STOPPED', toolName)
  try {
    assertEpoch(run.localEpoch)
  } catch (error) {
    return denial(codeOf(error) ?? messageOf(error), toolName)
  }
  const isAllowed = TAKEOVER_ALLOWED_TOOLS.has(toolName) || toolName.startsWith(TAKEOVER_TOOL_PREFIX)
  return isAllowed ? null : denial('TAKEOVER_TOOL_NOT_ALLOWED', toolName)
}

const denial = (code: string, tool: string): ToolDenial => ({
  behavior: 'deny',
  message: JSON.stringify({ executed: false, code, tool }),
})
