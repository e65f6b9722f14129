import type { Triage } from '../academyState.ts'

/** Whoever has left it halfway hears of their organisation's playbooks like everybody else. */
const LONGEST_MS = 2 * 60 * 60_000

/** Whether the voyage builds a team with this playbook at the moment, or may be about to. */
export function isBuilding(
  { status, choice, focus, at, scriptPlayed, scriptPlaybookId }: Triage,
  playbookId: string | null,
  now: number,
): boolean {
  const isUnderWay = status === 'done' && choice === 'fresh' && focus === 'active'
  // Without a valid time it isn't known to be recent.
  if (!isUnderWay || !(now - Date.parse(at ?? '') < LONGEST_MS)) return false
  return !scriptPlayed || (Boolean(scriptPlaybookId) && scriptPlaybookId === playbookId)
}
