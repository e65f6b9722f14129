/*
 * Turns operator variables and caller options into the settings of the intent judge: backend,
 * timeout, model, and the variable that switched it off. The general INTENT_JUDGE names are read
 * before the older names of a profile. Both exported functions share one search for off switches,
 * so the whole judge and a single question are silenced by the same spellings. Nothing is cached;
 * the variables are read on each call.
 */
import type { Variables } from '../../../base/processes.ts'
import type { JudgeSwitch } from '../vocabulary.ts'

export type BackendName = 'oneshot' | 'typesafe' | 'disabled'

export interface JudgeConfig {
  backend: BackendName
  requestedBackend: string | null
  /**
   * True only when a name was given and isn't in BACKENDS; the backend is then oneshot unless a
   * switch turns it off.
   */
  unknownBackend: boolean
  /** The variable that switches the judge off. */
  disabledBy: string | null
  timeoutMs: number
  /** Null: the channel chooses. */
  model: string | null
  legacyProfile: JudgeSwitch | 'all'
}

const DEFAULT_TIMEOUT_MS = 4000
const BACKENDS: readonly string[] = ['oneshot', 'typesafe', 'disabled'] satisfies BackendName[]

/** The variables that governed the two judges before there was one; operators still set them. */
const PROFILES = {
  'artifact-arbiter': {
    disable: ['ARTIFACT_INTENT_ARBITER_DISABLED'],
    timeout: ['ARTIFACT_INTENT_ARBITER_TIMEOUT_MS'],
    model: ['ARTIFACT_INTENT_ARBITER_MODEL'],
  },
  'email-arbiter': {
    disable: ['EMAIL_INTENT_ARBITER_DISABLED'],
    timeout: ['EMAIL_INTENT_ARBITER_TIMEOUT_MS'],
    model: ['EMAIL_INTENT_ARBITER_MODEL', 'ARTIFACT_INTENT_ARBITER_MODEL'],
  },
  all: {
    disable: ['ARTIFACT_INTENT_ARBITER_DISABLED', 'EMAIL_INTENT_ARBITER_DISABLED'],
    timeout: ['ARTIFACT_INTENT_ARBITER_TIMEOUT_MS', 'EMAIL_INTENT_ARBITER_TIMEOUT_MS'],
    model: ['ARTIFACT_INTENT_ARBITER_MODEL', 'EMAIL_INTENT_ARBITER_MODEL'],
  },
}

export function resolveIntentJudgeConfig(
  variables: Variables,
  options: { backend?: string | undefined; legacyProfile?: string | null | undefined } = {},
): JudgeConfig {
  const isProfile = (name: unknown): name is keyof typeof PROFILES => Object.hasOwn(PROFILES, String(name))
  // A missing or unknown profile falls back to all, which reads the switches of both judges.
  const legacyProfile = isProfile(options.legacyProfile) ? options.legacyProfile : 'all'
  const profile = PROFILES[legacyProfile]
  const requested = (options.backend || variables.INTENT_JUDGE_BACKEND || '').trim().toLowerCase()
  const isKnown = BACKENDS.includes(requested)
  const disabledBy = findDisableVariable(variables, profile.disable, requested)
  // Number gives NaN for an unset variable and 0 for an empty one; both fail the check below, so
  // the next name is tried. With '2.5' and then '3000' the result is 3000, with nothing usable
  // 4000.
  const timeouts = ['INTENT_JUDGE_TIMEOUT_MS', ...profile.timeout].map((name) => Number(variables[name]))
  return {
    backend: disabledBy ? 'disabled' : isKnown ? (requested as BackendName) : 'oneshot',
    requestedBackend: requested || null,
    unknownBackend: requested !== '' && !isKnown,
    disabledBy,
    timeoutMs: timeouts.find((value) => Number.isInteger(value) && value > 0) ?? DEFAULT_TIMEOUT_MS,
    model:
      ['INTENT_JUDGE_MODEL', ...profile.model].map((name) => variables[name]?.trim()).find(Boolean) ?? null,
    legacyProfile,
  }
}

/** Whether an operator silenced these questions: all of them, or only those under their own switch. */
export function isQuestionSwitchedOff(variables: Variables, judgeSwitch: JudgeSwitch | null): boolean {
  // Without a switch of its own a question answers only to the general variables.
  const own = judgeSwitch ? PROFILES[judgeSwitch].disable : []
  return findDisableVariable(variables, own, variables.INTENT_JUDGE_BACKEND) !== null
}

function findDisableVariable(
  variables: Variables,
  own: readonly string[],
  requestedBackend: string | undefined,
): string | null {
  const isOn = (name: string) => /^(1|true|on|yes)$/i.test(variables[name]?.trim() ?? '')
  // The general switch is looked at first, so its name is the one reported when several are on.
  const flag = ['INTENT_JUDGE_DISABLED', ...own].find(isOn)
  if (flag) return flag
  return requestedBackend?.trim().toLowerCase() === 'disabled' ? 'INTENT_JUDGE_BACKEND' : null
}
