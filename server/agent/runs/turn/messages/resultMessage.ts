import type { Log } from '../../../../base/log.ts'
import type { Telemetry } from '../../../progress/telemetry/index.ts'
import type { SDKResultMessage } from '../../agentSdk.ts'
import { extractStructuredOutput, validateStructuredOutput } from '../../options/native/structuredOutput.ts'
import { normalizeStructuredTaskSpec } from '../../options/native/structuredTask.ts'
import { isResumed } from '../../request/runRequest.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'
import { formatResultSummary } from './messageTexts.ts'

export interface ResultNeeds {
  progress: { telemetry: Pick<Telemetry, 'recordSdkSessionCost'> }
  models: {
    /** So that calls which name no model can use one that this provider takes. */
    rememberGatewayModels(baseUrl: string | null | undefined, models: readonly (string | null)[]): void
  }
}

/** Takes the message that ends a reply. The run may go on: with another try, or with work in the background. */
export type TakeResult = (turn: Turn, message: SDKResultMessage) => void

export function createTakeResult(log: Log, needs: ResultNeeds, reports: RunReports): TakeResult {
  function checkStructuredOutput(turn: Turn, message: SDKResultMessage): void {
    const task = normalizeStructuredTaskSpec(turn.request.structuredTask)
    if (!task) return
    const output = extractStructuredOutput(message)
    const { valid, errors } = validateStructuredOutput(output, task.outputFormat.schema ?? {})
    turn.marks.structuredOutputStatus = { present: output !== undefined, valid, errors }
    turn.runtime30.structuredOutput = output
    turn.runtime30.structuredOutputValid = valid
    if (!valid)
      log.warn('[AgentDiag] A structured answer is not as it was asked for:', { task: task.id, errors })
  }

  return (turn, message) => {
    const { userId, runId, projectName, built, request, marks, overflow, handle } = turn
    const run_cost_usd = needs.progress.telemetry.recordSdkSessionCost({
      ...{ userId, runId, workspaceId: projectName ?? built.workingDir },
      sessionId: message.session_id || turn.latestProviderConversationRef,
      totalCostUsd: message.total_cost_usd,
      isNewSession: !isResumed(request),
    })
    marks.lastRunCostUsd = run_cost_usd
    const result = Object.assign(message, { run_cost_usd })
    turn.finalResult = result
    checkStructuredOutput(turn, result)
    if (!result.is_error) {
      const models = [marks.sessionInitModel, ...Object.keys(result.modelUsage ?? {})]
      needs.models.rememberGatewayModels(built.options.env?.ANTHROPIC_BASE_URL, models)
    }
    // A stop, an error that is held back and the tidying up are no end of a reply that anybody waits for.
    if (handle.isAborted() || overflow.held || overflow.compacting) return
    reports.dropLiveStatus(turn)
    reports.emitStatus(turn, { message: formatResultSummary(result)!, can_interrupt: true })
  }
}
