/*
 * Decides the one channel of a run by asking in a fixed order, where the first answer wins.
 */
import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { CapableRequest, RunCapabilities } from './runCapabilities.ts'
import { type RunChannel, unattendedChannelOf } from './runChannel.ts'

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
  // Must stay ahead of the request's own field: a proactive run whose request says "email" is
  // still "proactive".
  if (capabilities.getProactiveRun(request)) return 'proactive'
  if (capabilities.getTakeoverRun(request)) return 'takeover'
  if (request.channel) return request.channel
  if (isUntrustedExternalChannel(request)) return 'email'
  // Reached only when nothing above applied; a request without an unattended channel counts as
  // interactive.
  return unattendedChannelOf(request) ?? 'interactive'
}
