/*
 * Puts the query tool and the stamping tool together for one run, and wraps both so that they
 * share one switch and one default error code. The tools get a common session made from the run.
 * Only stamping is logged through `calls` here, with how it began and how it ended.
 */
import type { Environment } from '../../../../base/environment.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { sessionIdOf } from '../frame/sessionIdOf.ts'
import { createToolCallLog } from '../frame/toolCallLog.ts'
import { answering } from './answering.ts'
import { LEDGER_MCP_SERVER_NAME, type LedgerServerNeeds, type LedgerSession } from './ledger/ledgerSession.ts'
import { createQueryLedgerTool } from './ledger/queryLedgerTool.ts'
import { createRecordFactTool } from './ledger/recordFactTool.ts'

/** Lets a workspace agent read what the organisation has confirmed, and stamp facts that its skills declare. */
export function createLedgerServer({ log }: Pick<Environment, 'log'>, needs: LedgerServerNeeds): MakeTools {
  return (run) => {
    const { actor, scope, turnRef } = run
    // The conversation is looked up at each call, because the turn ref is updated while the tools
    // live on.
    const session: LedgerSession = { log, needs, actor, scope, sessionId: () => sessionIdOf(turnRef) }
    const frame = { isOn: () => needs.ledger.isLedgerEnabled(), defaultCode: 'LEDGER_TOOL_ERROR' }
    const calls = createToolCallLog(log, LEDGER_MCP_SERVER_NAME, run)
    return [
      answering(createQueryLedgerTool(session), frame),
      answering(createRecordFactTool(session), {
        ...frame,
        whileOff: { recorded: false },
        // Logs whether references were given, not their text.
        begin: ({ factType, actorKind, confirmationRef, ruleRef }) =>
          calls.begin('record_fact', {
            factType,
            actorKind,
            hasConfirmationRef: Boolean(confirmationRef),
            hasRuleRef: Boolean(ruleRef),
          }),
        endOf: ({ data }) => ({
          outcome: (data as { duplicate: boolean }).duplicate ? 'duplicate' : 'recorded',
        }),
      }),
    ]
  }
}
