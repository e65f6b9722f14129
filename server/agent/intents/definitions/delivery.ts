import { defineIntent } from '../defineIntent.ts'

export const DELIVERY_ENTRY_TOOL = 'mcp__artifact__create_artifact'

/** Handing over a finished file must not depend on how it was asked for. The assistant has the whole pack anyway. */
export const deliveryIntent = defineIntent({
  key: 'delivery',
  exposure: { mcpServer: 'artifact', toolPack: 'artifact', tools: () => [DELIVERY_ENTRY_TOOL] },
  sources: { actor: { except: ['mivo'] } },
  trust: { untrustedChannel: 'deny' },
  legacy: { reasons: { actor: 'formal delivery entry stays reachable in trusted workspace sessions' } },
})
