import { defineIntent } from '../defineIntent.ts'

/** A lesson may be finished in any later session, so each can report it. */
export const academyIntent = defineIntent({
  key: 'academy',
  exposure: {
    mcpServer: 'academy',
    toolPack: 'academy',
    tools: ({ actorType }, { tools }) =>
      tools.listSystemMcpToolNames({
        toolPack: 'academy',
        actor: actorType === 'mivo' ? 'mivo' : 'workspace_agent',
      }),
  },
  sources: { actor: '*' },
  legacy: {
    reasons: { actor: 'every session keeps academy progress reporting resident' },
    projection: { exposureToolsKey: false },
  },
})
