/*
 * Turns a loosely typed payload, together with the stored record if there is one, into a complete
 * `Routine`, or throws a `RoutineServiceError`. `normalizeRoutine` puts the record together, and
 * the helpers below check or convert single parts. A schedule or an action replaces the stored one
 * whole, whereas execution settings are merged one by one. Nothing is written here, and the caller
 * has to supply the id and the version.
 */
import { isTimeZone } from '../../../../contracts/isTimeZone.ts'
import {
  DEFAULT_TIMEZONE,
  type ExecutionSettings,
  type Routine,
  type RoutineAction,
  type Schedule,
} from '../../../../contracts/routines/routine.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { RoutineServiceError } from '../errors.ts'
import { toCronExpression, validateCronExpression } from '../schedule/cronExpression.ts'

/** A definition as a page, an agent or a file writes it. */
export type RoutinePayload = { [Field in keyof Routine]?: unknown } & Record<string, unknown>

/**
 * The type demands an entry for each field of `Routine`. One that were missing would pass for a
 * field of a newer release, and its stored value would overwrite the new one at the end of
 * `normalizeRoutine`.
 */
const FIELDS: Record<keyof Routine, true> = {
  id: true,
  name: true,
  description: true,
  version: true,
  owner: true,
  enabled: true,
  priority: true,
  retry: true,
  timeoutSec: true,
  alert: true,
  archive: true,
  notify: true,
  schedule: true,
  execution: true,
  action: true,
  output: true,
  provenance: true,
}

/**
 * One record of a payload and what is stored already, checked and in its fixed order. A field that isn't given, or is
 * given as nothing, keeps its value; so does one that only a newer release knows.
 */
export function normalizeRoutine(payload: RoutinePayload, stored?: Routine): Routine {
  // Null, 0 and '' fall back to what is stored, but an empty object doesn't: `notify: {}` replaces
  // the stored one.
  const given = <Field extends keyof Routine>(field: Field) =>
    (payload[field] || stored?.[field] || null) as Routine[Field] | null
  // Only `undefined` keeps the stored schedule; null goes on and is refused. A stored one is
  // checked again as well, so a record without a schedule can't pass, whatever else is changed.
  const schedule = normalizeSchedule(payload.schedule === undefined ? stored?.schedule : payload.schedule)
  const action = normalizeAction(payload.action === undefined ? stored?.action : payload.action)
  const owner = ownerOf(payload.owner) ?? stored?.owner
  const execution = normalizeExecution(stored?.execution, payload.execution)
  // An empty string counts as given and removes the description; null leaves the stored one.
  const description = typeof payload.description === 'string' ? payload.description : stored?.description
  const notify = given('notify')
  const provenance = given('provenance')
  // `id` and `version` are not looked up in `stored`. Once given, `enabled` is off for `false`
  // alone: null switches on.
  return {
    id: String(payload.id),
    name: String(payload.name || stored?.name),
    ...(description && { description }),
    version: Number(payload.version),
    ...(owner && { owner }),
    enabled: payload.enabled === undefined ? (stored?.enabled ?? true) : payload.enabled !== false,
    priority: Number(payload.priority ?? stored?.priority) || 0,
    retry: given('retry'),
    timeoutSec: secondsOf(payload.timeoutSec ?? stored?.timeoutSec),
    alert: given('alert'),
    archive: given('archive'),
    ...(notify && { notify }),
    schedule,
    ...(Object.keys(execution).length > 0 && { execution }),
    action,
    output: (isJsonObject(payload.output) ? payload.output : stored?.output) ?? {},
    ...(provenance && Object.keys(provenance).length > 0 && { provenance }),
    ...Object.fromEntries(Object.entries(stored ?? {}).filter(([field]) => !Object.hasOwn(FIELDS, field))),
  }
}

function normalizeSchedule(given: unknown): Schedule {
  if (!given) throw new RoutineServiceError('Task schedule is required')
  // An object is copied, so that filling in the time zone doesn't change the caller's payload.
  const schedule: Schedule =
    typeof given === 'string' ? { type: 'cron', expression: given } : { ...(isJsonObject(given) && given) }
  schedule.timezone ||= DEFAULT_TIMEZONE
  if (!isTimeZone(schedule.timezone)) {
    throw new RoutineServiceError(`没有「${schedule.timezone}」这个时区，要写成 Asia/Shanghai 这样的名字`)
  }
  // The expression serves only as a check. The schedule is returned in the form it was given, so a
  // daily one stays daily.
  const expression = toCronExpression(schedule)
  if (!expression) {
    throw new RoutineServiceError(
      `无法从 schedule 推导 cron 表达式（type=${schedule.type || 'unknown'}），请检查 time / dayOfWeek / dayOfMonth / expression`,
    )
  }
  const check = validateCronExpression(expression, schedule.timezone)
  if (!check.ok) throw new RoutineServiceError(`cron 表达式非法：${check.error}`)
  return schedule
}

function normalizeAction(given: unknown): RoutineAction {
  const action = isJsonObject(given) ? given : {}
  const { type, prompt } = action
  if (typeof prompt !== 'string' || prompt.trim() === '') {
    throw new RoutineServiceError('Task prompt is required')
  }
  // Other keys, such as `context`, are kept, and the prompt isn't trimmed.
  return { ...action, type: typeof type === 'string' && type ? type : 'claude-prompt', prompt }
}

function ownerOf(given: unknown): Routine['owner'] | null {
  if (!isJsonObject(given) || !given.id) return null
  return { type: String(given.type || 'employee'), id: String(given.id) }
}

/** Field by field: null takes a stored one away. */
function normalizeExecution(stored: ExecutionSettings | undefined, given: unknown): ExecutionSettings {
  // What is given overrides what is stored, null included, and the checks below then leave a null
  // out. Settings other than these six are dropped.
  const { timeoutSec, retry, maxTurns, catchUpWindowSec, overlapPolicy, approvalPreset } = {
    ...stored,
    ...(isJsonObject(given) && given),
  } as Record<keyof ExecutionSettings, unknown>
  // `Number(null)` is 0, so without `isGiven` below a window that was taken away would come back
  // as 0. A real 0 is kept.
  const window = Number(catchUpWindowSec)
  return {
    ...(isGiven(timeoutSec) && { timeoutSec: secondsOf(timeoutSec) || null }),
    ...(isJsonObject(retry) && { retry }),
    ...(Number.isInteger(maxTurns) && Number(maxTurns) > 0 && { maxTurns: Number(maxTurns) }),
    ...(isGiven(catchUpWindowSec) && Number.isFinite(window) && { catchUpWindowSec: window }),
    ...(Boolean(overlapPolicy) && { overlapPolicy: overlapPolicy === 'queue' ? 'queue' : 'skip' }),
    ...(Boolean(approvalPreset) && { approvalPreset: String(approvalPreset) }),
  }
}

const isGiven = (value: unknown) => value !== undefined && value !== null

/**
 * Numbers written as text count: '90' gives 90, 'soon' gives null. Zero passes here; for execution
 * settings the caller turns it into null.
 */
function secondsOf(value: unknown): number | null {
  return isGiven(value) && Number.isFinite(Number(value)) ? Number(value) : null
}
