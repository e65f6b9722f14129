import type { SettingSource } from '../../agentSdk.ts'
import { isUnattendedChannel, type RunChannel } from '../../request/channels/runChannel.ts'

/**
 * The settings files that the agent program may read for a run: the workspace's own always, the person's only
 * where no outsider's words drive the run.
 */
export function resolveSettingSources({
  channel,
  untrustedChannel,
}: {
  channel?: RunChannel | null | undefined
  untrustedChannel?: boolean | null | undefined
}): SettingSource[] {
  if (untrustedChannel === true || channel === 'email') return ['project']
  return isUnattendedChannel(channel) ? ['project', 'user'] : ['project', 'local']
}
