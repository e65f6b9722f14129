/** How much an administrator lets the organisation's routes do, from least to most. */
const MODES = ['assist', 'manage', 'admin']
const DEFAULT_MODE = 'manage'

interface ActionRule {
  lowestMode?: 'assist'
  needsConfirmation?: true
}

/** Whatever isn't listed wants "manage" and no confirmation. */
const ACTION_RULES: Record<string, ActionRule> = {
  create_skill: { lowestMode: 'assist' },
  create_subagent: { lowestMode: 'assist' },
  publish_skill: { needsConfirmation: true },
  rollback_skill: { needsConfirmation: true },
  delete_skill: { needsConfirmation: true },
  retire_employee: { needsConfirmation: true },
}

export type PermissionVerdict = { allowed: true } | { allowed: false; requiresConfirm?: true; error: string }

/** The mode that counts: the one asked for, else the installation's. */
export function resolvePermissionMode(asked: unknown, installed: string | undefined): string {
  const known = [asked, installed].map((mode) => String(mode ?? '').toLowerCase())
  return known.find((mode) => MODES.includes(mode)) ?? DEFAULT_MODE
}

export function checkPermission(action: string, mode: string, confirm = false): PermissionVerdict {
  const { lowestMode = DEFAULT_MODE, needsConfirmation = false } = Object.hasOwn(ACTION_RULES, action)
    ? ACTION_RULES[action]!
    : {}
  const level = MODES.indexOf(MODES.includes(mode) ? mode : DEFAULT_MODE)
  if (level < MODES.indexOf(lowestMode)) {
    return { allowed: false, error: `当前权限模式(${mode})不允许执行 ${action}` }
  }
  if (needsConfirmation && !confirm) {
    return { allowed: false, requiresConfirm: true, error: `${action} 需要显式确认(confirm=true)` }
  }
  return { allowed: true }
}
