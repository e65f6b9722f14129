import type { Variables } from '../../base/processes.ts'
import { toEndpointModel } from './messagesApi.ts'

const SLOT_VARIABLES: Record<string, string> = {
  default: 'ANTHROPIC_MODEL',
  sonnet: 'ANTHROPIC_DEFAULT_SONNET_MODEL',
  opus: 'ANTHROPIC_DEFAULT_OPUS_MODEL',
  haiku: 'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  fable: 'ANTHROPIC_DEFAULT_FABLE_MODEL',
}

/** The model behind a name of the page, which may be a slot such as `opus[1m]`; empty for an unset slot. */
export function resolveProbeModelName(name: string | null | undefined, env: Variables): string {
  const model = toEndpointModel(name ?? '')
  const slot = model.toLowerCase()
  return Object.hasOwn(SLOT_VARIABLES, slot) ? toEndpointModel(env[SLOT_VARIABLES[slot]!] ?? '') : model
}
