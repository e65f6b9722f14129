import type { BodyAction } from '../../../../contracts/body/bodyProtocol.ts'
import { type BodyDeclaration, notStrongerThan } from '../../../../contracts/body/declaration.ts'
import type { OrgPolicy } from './orgPolicy.ts'

interface Requirement {
  ceiling: BodyDeclaration['ceiling']
  identity: BodyDeclaration['identity']
  density?: BodyDeclaration['density']
  venue?: BodyDeclaration['venue']
  seenSignals?: readonly BodyDeclaration['seenSignal'][]
  contentStays?: true
  /** With this switch off, a body may only be told things. */
  orgSwitch?: keyof OrgPolicy
}

const REQUIREMENTS: Record<BodyAction, Requirement> = {
  presence: { ceiling: 'notify', identity: 'weak' },
  seen: { ceiling: 'notify', identity: 'medium', seenSignals: ['explicit', 'inferred'] },
  ack: { ceiling: 'light_reply', identity: 'medium' },
  brake: { ceiling: 'light_reply', identity: 'medium' },
  say: { ceiling: 'handoff', identity: 'medium' },
  fetch: {
    ceiling: 'summary',
    identity: 'strong',
    density: 'page',
    venue: 'private',
    contentStays: true,
    orgSwitch: 'filesToPhone',
  },
}

export type GateAnswer = { ok: true } | { ok: false; code: 'capability_denied' | 'identity_weak' }

const DENIED = { ok: false, code: 'capability_denied' } as const

/** Every action of a body passes here. Only what it was granted counts, never its kind. */
export function allow(
  action: BodyAction,
  effective: BodyDeclaration,
  { org = null }: { org?: OrgPolicy | null } = {},
): GateAnswer {
  const needed = REQUIREMENTS[action]
  const isSwitchedOff = needed.orgSwitch !== undefined && org?.[needed.orgSwitch] === false
  const ceiling = isSwitchedOff ? 'notify' : effective.ceiling
  try {
    if (!notStrongerThan('identity', needed.identity, effective.identity)) {
      return { ok: false, code: 'identity_weak' }
    }
    if (!notStrongerThan('ceiling', needed.ceiling, ceiling)) return DENIED
    if (needed.density && !notStrongerThan('density', needed.density, effective.density)) return DENIED
  } catch {
    // A later version has stored a grade that this one doesn't know.
    return DENIED
  }
  if (needed.venue && needed.venue !== effective.venue) return DENIED
  if (needed.contentStays && effective.contentLeavesInstance !== false) return DENIED
  if (needed.seenSignals && !needed.seenSignals.includes(effective.seenSignal)) return DENIED
  return { ok: true }
}

/** A body that others can look at, or that only shows a state, learns nothing of what there is to do. */
export function canReadContent({ venue, density }: BodyDeclaration): boolean {
  return venue === 'private' && Boolean(density) && density !== 'state'
}
