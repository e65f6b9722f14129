import type { Routine } from '../../../../contracts/routines/routine.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { isExternalToolName } from '../../../base/tools/toolNames.ts'
import type { SessionMessage } from '../service/openVikingClient.ts'
import {
  type Attempt,
  extractAttemptEvents,
  isFailedToolCall,
  keyPathsOf,
  type ToolCall,
} from './attemptEvents.ts'
import {
  buildOutcomeFact,
  buildTaskDefinitionText,
  caseSpecMessage,
  outcomeEvaluationMessage,
  type RunOutcome,
  type RunStats,
  textMessage,
} from './routineCase.ts'
import { toolPart } from './toolPart.ts'

/** "declaration" tells the service which case it is; "observation" is for a service that refuses that. */
export type ArchiveMode = 'declaration' | 'observation'

export interface FinishedRun {
  task: Routine
  /** Under which the memory service knows the routine. */
  caseName: string
  outcome: RunOutcome
  attempts: readonly Attempt[]
  mode: ArchiveMode
  /** Where the experiences lie that the run has read, by their handles. */
  readExperiences: ReadonlyMap<string, string>
}

/** Which external tools a run has called, and with which arguments they worked. It stays here. */
export interface ToolEvidence {
  called: string[]
  successKeyPaths: Record<string, string[]>
}

const LIMITS = { maxToolCalls: 200, maxChars: 120_000, userWordsChars: 500 }

/**
 * A finished run as the memory service gets to know it: the definition, what people have said into it, the shape of
 * every tool call and how it has ended. What the run has handled stays here: no document, no answer of the agent, no
 * value of an argument, no result, no name of a file.
 */
export function buildRoutineArchiveMessages(
  { task, caseName, outcome, attempts, mode, readExperiences }: FinishedRun,
  limits = LIMITS,
): { messages: SessionMessage[]; stats: RunStats; evidence: ToolEvidence } {
  const events = attempts.map(({ entries }, index) => extractAttemptEvents(entries, index + 1))
  const calls = events.flat().filter((event) => event.kind === 'tool')
  const parts = new Map(calls.map((call) => [call, toolPart(call, readExperiences)]))
  const kept = keepEnds(
    calls,
    limits.maxToolCalls,
    limits.maxChars,
    (call) => JSON.stringify(parts.get(call)).length,
  )
  const failed = calls.filter(isFailedToolCall)
  const omittedToolCalls = calls.length - kept.size
  const stats: RunStats = {
    attempts: attempts.length,
    toolCalls: calls.length,
    failedToolCalls: failed.length,
    failedExternalToolCalls: failed.filter(({ name }) => isExternalToolName(name)).length,
    corrections: calls.filter(({ correction }) => correction).length,
    omittedToolCalls,
    traceComplete: omittedToolCalls === 0 && attempts.every(({ isWhole }) => isWhole),
  }

  const definition = textMessage('user', buildTaskDefinitionText(task))
  const messages = mode === 'declaration' ? [caseSpecMessage(task, caseName), definition] : [definition]
  let hasToldOfOmission = false
  events.forEach((attempt, index) => {
    messages.push(textMessage('user', `第 ${index + 1} 次尝试`))
    for (const event of attempt) {
      if (event.kind === 'user_words') {
        const words = firstCharacters(event.text, limits.userWordsChars)
        messages.push(textMessage('user', `[员工插话] ${words}`))
      } else if (kept.has(event)) {
        messages.push({ role: 'assistant', parts: [parts.get(event)!] })
      } else if (!hasToldOfOmission) {
        hasToldOfOmission = true
        messages.push(textMessage('user', `中段省略 ${omittedToolCalls} 次工具调用`))
      }
    }
  })
  messages.push(
    mode === 'declaration'
      ? outcomeEvaluationMessage(outcome, stats)
      : textMessage('user', buildOutcomeFact(outcome, stats)),
  )
  return { messages, stats, evidence: evidenceOf(calls) }
}

/** How a long run began and how it ended tells more than its middle. */
function keepEnds(
  calls: readonly ToolCall[],
  maxCalls: number,
  maxChars: number,
  sizeOf: (call: ToolCall) => number,
): Set<ToolCall> {
  let allowed = maxCalls
  for (;;) {
    const half = Math.ceil(allowed / 2)
    const kept =
      calls.length <= allowed
        ? calls
        : [...calls.slice(0, half), ...calls.slice(calls.length + half - allowed)]
    if (allowed <= 2 || kept.reduce((sum, call) => sum + sizeOf(call), 0) <= maxChars) return new Set(kept)
    allowed = Math.floor(Math.min(allowed, calls.length) / 2)
  }
}

function evidenceOf(calls: readonly ToolCall[]): ToolEvidence {
  const external = calls.filter(({ name }) => isExternalToolName(name))
  const called = [...new Set(external.map(({ name }) => name))].sort()
  const worked = external.filter((call) => !isFailedToolCall(call))
  const pathsOf = (tool: string) =>
    [...new Set(worked.filter(({ name }) => name === tool).flatMap(keyPathsOf))].sort()
  const paths = called.map((tool) => [tool, pathsOf(tool)] as const)
  return { called, successKeyPaths: Object.fromEntries(paths.filter(([, found]) => found.length > 0)) }
}
