import type { Options, Settings } from '../../agentSdk.ts'

/**
 * Hooks are programs, and skills and helpers of a folder that somebody sent bring some along. Those of the host run
 * all the same.
 */
export const START_SETTINGS = { disableAllHooks: true } satisfies Settings

/** What of them a process can still be told when it runs; null for nothing. */
export function changeableSettings(settings: Options['settings']): Settings | null {
  if (typeof settings !== 'object') return null
  const changeable = Object.entries(settings).filter(([name]) => !(name in START_SETTINGS))
  return changeable.length > 0 ? Object.fromEntries(changeable) : null
}
