import { isUntrustedExternalChannel } from '../../permissions/actors/untrustedChannel.ts'
import type { CapableRequest, RunCapabilities } from './runCapabilities.ts'

/** Who is present in a run and how far its words may be trusted. It only marks the run and grants nothing. */
export type RunChannel = 'interactive' | 'routine' | 'delegated' | 'email' | 'proactive' | 'takeover'

export const UNATTENDED_TRIGGER_TYPES = Object.freeze(['routine', 'delegated'] as const)
export type UnattendedTriggerType = (typeof UNATTENDED_TRIGGER_TYPES)[number]

/** A client that names one of these gets an interactive run. */
export const HOST_ONLY_TRIGGER_TYPES = Object.freeze([
  'proactive',
  'takeover',
  ...UNATTENDED_TRIGGER_TYPES,
] as const)

interface Triggered {
  triggerType?: string | null | undefined
}

/** Nobody follows such a run, though a user may open its session and speak into it. */
export function isUnattendedTriggerType(triggerType: unknown): triggerType is UnattendedTriggerType {
  return UNATTENDED_TRIGGER_TYPES.some((known) => known === triggerType)
}

export function unattendedChannelOf({ triggerType }: Triggered): UnattendedTriggerType | null {
  return isUnattendedTriggerType(triggerType) ? triggerType : null
}

/** For a channel that has been resolved. */
export function isUnattendedChannel(
  channel: RunChannel | null | undefined,
): channel is UnattendedTriggerType {
  return isUnattendedTriggerType(channel)
}

/** A delegated run is unattended too, but has no part in what routines learn. */
export const isRoutineRun = ({ triggerType }: Triggered) => triggerType === 'routine'

export function sanitizeClientTriggerType<Trigger>(triggerType: Trigger): Trigger | 'interactive' {
  return HOST_ONLY_TRIGGER_TYPES.some((known) => known === triggerType) ? 'interactive' : triggerType
}

export interface ChannelRequest extends CapableRequest {
  channel?: RunChannel | null | undefined
  triggerType?: string | null | undefined
  externalChannel?: string | null | undefined
  untrustedChannel?: boolean | null | undefined
}

/** What the host holds in memory counts before what travels with the request. */
export function resolveRunChannel(
  request: ChannelRequest,
  capabilities: Pick<RunCapabilities, 'getProactiveRun' | 'getTakeoverRun'>,
): RunChannel {
  if (capabilities.getProactiveRun(request)) return 'proactive'
  if (capabilities.getTakeoverRun(request)) return 'takeover'
  if (request.channel) return request.channel
  if (isUntrustedExternalChannel(request)) return 'email'
  return unattendedChannelOf(request) ?? 'interactive'
}
