import type { RunPermissionLedger } from '../../request/sessionTurnRef.ts'

const NAMED_TOOLS_LIMIT = 16

/** Counts a refused call; the end of the turn looks at what was refused. */
export function recordPermissionDenial(ledger: RunPermissionLedger | null, toolName: string): void {
  if (!ledger) return
  ledger.denied += 1
  const { deniedTools } = ledger
  const name = toolName || 'unknown'
  if (deniedTools.length < NAMED_TOOLS_LIMIT && !deniedTools.includes(name)) deniedTools.push(name)
}
