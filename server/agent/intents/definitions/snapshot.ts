import { defineIntent, toolsOf } from '../defineIntent.ts'

/** Protection points. The assistant's own workspace spans all others and has none. */
export const snapshotIntent = defineIntent({
  key: 'snapshot',
  exposure: { mcpServer: 'snapshot', toolPack: 'snapshot', tools: toolsOf({ toolPack: 'snapshot' }) },
  sources: { actor: { except: ['mivo'] } },
  legacy: { reasons: { actor: 'workspace sessions keep protection points resident' } },
})
