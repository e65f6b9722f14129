import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Variables } from '../../../base/processes/processes.ts'

const DEFAULT_SAME_CALL_FAILURE_LIMIT = 4
const DEFAULT_TOOL_FAILURE_LIMIT = 8

/** How many failures in a row make a loop; 0 for any number. */
export interface ToolLoopLimits {
  /** Of one tool with the same input. */
  sameCallLimit: number
  toolFailureLimit: number
}

export interface ToolLoopTrip {
  kind: 'same_call' | 'tool_failures'
  toolName: string
  count: number
}

export function resolveToolLoopLimits(variables: Variables): ToolLoopLimits {
  const { TASK_LOOP_SAME_CALL_FAILURES: sameCall, TASK_LOOP_TOOL_FAILURES: toolFailures } = variables
  return {
    sameCallLimit: wholeNumberOf(sameCall) ?? DEFAULT_SAME_CALL_FAILURE_LIMIT,
    toolFailureLimit: wholeNumberOf(toolFailures) ?? DEFAULT_TOOL_FAILURE_LIMIT,
  }
}

/** Null for anything but a whole number of 0 or more. */
export function wholeNumberOf(value: string | undefined): number | null {
  return /^\s*\d+\s*$/.test(value ?? '') ? Number(value) : null
}

/**
 * Watches the tool calls of one run, whatever sessions it goes through, for an agent that tries the same thing again
 * and again. Only results that call themselves failed count: it may miss a loop, but never stops a run that works.
 */
export class ToolLoopDetector {
  readonly enabled: boolean
  #trip: ToolLoopTrip | null = null
  readonly #limits: ToolLoopLimits
  /** Calls without a result so far. */
  readonly #pending = new Map<string, { toolName: string; signature: string }>()
  readonly #streaks = new Map<string, { failures: number; signature: string; sameCalls: number }>()

  constructor(limits: ToolLoopLimits) {
    this.#limits = limits
    this.enabled = limits.sameCallLimit > 0 || limits.toolFailureLimit > 0
  }

  /** The trip, once, with the message that makes it. */
  observe(message: unknown): ToolLoopTrip | null {
    if (!this.enabled || this.#trip) return null
    for (const part of partsOf(message)) {
      const { type, id, name, input, tool_use_id: toolUseId, is_error: isError } = part
      if (type === 'tool_use' && typeof id === 'string' && typeof name === 'string') {
        this.#pending.set(id, { toolName: name, signature: canonicalJson(input ?? null) })
      }
      if (type !== 'tool_result' || typeof toolUseId !== 'string') continue
      const trip = this.recordResult(toolUseId, isError === true)
      if (trip) return trip
    }
    return null
  }

  recordResult(toolUseId: string, isError: boolean): ToolLoopTrip | null {
    const call = this.#pending.get(toolUseId)
    if (!call || this.#trip) return null
    this.#pending.delete(toolUseId)
    const { toolName, signature } = call
    if (!isError) {
      this.#streaks.delete(toolName)
      return null
    }
    const before = this.#streaks.get(toolName)
    const failures = (before?.failures ?? 0) + 1
    const sameCalls = before?.signature === signature ? before.sameCalls + 1 : 1
    this.#streaks.set(toolName, { failures, signature, sameCalls })
    const { sameCallLimit, toolFailureLimit } = this.#limits
    if (sameCallLimit > 0 && sameCalls >= sameCallLimit) {
      this.#trip = { kind: 'same_call', toolName, count: sameCalls }
    } else if (toolFailureLimit > 0 && failures >= toolFailureLimit) {
      this.#trip = { kind: 'tool_failures', toolName, count: failures }
    }
    return this.#trip
  }
}

export function describeToolLoop({ kind, toolName, count }: ToolLoopTrip): string {
  const name = /^mcp__.+?__(.+)$/s.exec(toolName)?.[1] ?? (toolName || '未知工具')
  const detail =
    kind === 'same_call'
      ? `用同样的参数调用工具「${name}」连续失败 ${count} 次`
      : `工具「${name}」连续调用失败 ${count} 次`
  return `履职陷入重复失败：${detail}，已自动停止，工作没有做完。请检查该工具的连接、权限或职责说明`
}

function partsOf(message: unknown): Record<string, unknown>[] {
  const fields = isJsonObject(message) ? message : {}
  const content = (isJsonObject(fields.message) ? fields.message.content : undefined) ?? fields.content
  return Array.isArray(content) ? content.filter(isJsonObject) : []
}
