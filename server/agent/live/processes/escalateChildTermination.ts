import type { SpawnedProcess } from '../agentSdk.ts'

export const FORCE_KILL_DELAY_MS = 5000

/**
 * Asks a child to end, and ends it when it hasn't in time. Only its exit proves that it is gone: a child that
 * caught the signal counts as killed too. Answers the pending timer, or null when there is nothing to end.
 */
export function escalateChildTermination(
  child: SpawnedProcess | null | undefined,
  options: { forceKillDelayMs?: number; onForceKill?: () => void } = {},
): NodeJS.Timeout | null {
  if (!child || child.exitCode !== null || (child.signalCode ?? null) !== null) return null
  const { forceKillDelayMs = FORCE_KILL_DELAY_MS, onForceKill } = options
  const timer = setTimeout(() => {
    attempt(() => onForceKill?.())
    attempt(() => child.kill('SIGKILL'))
  }, forceKillDelayMs)
  timer.unref()
  child.once('exit', () => clearTimeout(timer))
  attempt(() => child.kill('SIGTERM'))
  return timer
}

/** The child may end at any moment, also between two of our steps. */
function attempt(step: () => unknown): void {
  try {
    step()
  } catch {
    // Then it is gone, which is what was asked for.
  }
}
