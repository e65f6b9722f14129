import { afterEach, beforeEach, expect, it } from 'vitest'
import type { RuntimeGatewayContext } from './runtimeState.ts'
import { createTestTools } from './testTools.ts'

let test: ReturnType<typeof createTestTools>
beforeEach(() => {
  test = createTestTools()
})
afterEach(() => test.end())

function contextOfRun(): RuntimeGatewayContext {
  const projection = test.tools.createRuntimeToolProjection({})
  Object.assign(projection.mcpServers, { excel: true, email: true, git: false })
  projection.hiddenToolPacks = ['git']
  return {
    projection,
    mountedMcpServers: ['workspace', 'mail', 'my-search'],
    runtimeHints: {
      document: { availableNextRun: true, matchedBy: 'x', evidence: { matchedFiles: ['工资.pdf'] } },
    },
    agentConfig: { model: 'm', baseUrl: 'https://user:s3cret@models.test/v1?key=s3cret' },
  }
}

it('tells which tool servers a run has, and which it lacks', async () => {
  const context = contextOfRun()
  const serversOf = async (serverId?: string) => {
    const answer = await test.tools.getMcpServerStatus(context, serverId ? { serverId } : {})
    return answer.ok ? answer.data.servers : answer
  }
  expect(await serversOf()).toMatchObject([
    { id: 'workspace', projected: true, mounted: true },
    { id: 'excel', projected: true, mounted: false, commandReady: false },
    { id: 'mail', projected: true, mounted: true },
    { id: 'git', projected: false, mounted: false },
    { id: 'my-search', projected: false, mounted: true },
  ])
  test.held.commands.add('excel-server')
  expect(await serversOf('excel')).toMatchObject([{ id: 'excel', commandReady: true }])
  expect(await serversOf('nobody')).toEqual([])
})

it('describes a run without file names and secrets', async () => {
  const context = contextOfRun()
  const state = await test.tools.describeRuntimeState(context)
  expect(state).toMatchObject({ ok: true, data: { mountedMcpServers: context.mountedMcpServers } })
  expect(state).not.toHaveProperty('data.hiddenToolPacks')
  expect(await test.tools.describeRuntimeState(context, { includeHiddenToolPacks: true })).toHaveProperty(
    'data.hiddenToolPacks',
    ['git'],
  )
  const config = await test.tools.showAgentConfigSummary(context)
  expect(config).toMatchObject({ data: { provider: { host: 'models.test' } } })
  expect(JSON.stringify([state, config])).not.toMatch(/s3cret|工资/)
})

it('says so when there is no run to describe', async () => {
  expect(await test.tools.describeRuntimeState({})).toMatchObject({ ok: false })
})
