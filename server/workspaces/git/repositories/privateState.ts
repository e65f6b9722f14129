import { SYSTEM_STATE_DIRS, SYSTEM_STATE_FILES } from '../../../base/systemPaths.ts'

/**
 * What the system and the agent program keep in a workspace can hold secrets, and a repository gets around.
 * Skills and agents in `.claude` may well be shared.
 */
const PRIVATE_STATE = [
  ...SYSTEM_STATE_FILES,
  ...SYSTEM_STATE_DIRS.filter((name) => name !== '.claude'),
  ...['.workspace', '.claude/settings.local.json'],
]

/** A repository's own list of what git is to overlook, with that added. */
export function hidePrivateState(rules = ''): string {
  const known = rules.trimEnd().split('\n')
  return [...known, ...PRIVATE_STATE.filter((name) => !known.includes(name)), ''].join('\n').trimStart()
}
