/*
 * Runs the runtime tools with a played computer: the variable computer says whether it is managed,
 * whether the office runtime is there, and which installations were asked for. The functions given
 * to the server read that variable at each call, so a test can change or replace it while the
 * server runs. What the tools say of the run itself comes from given.tools and the turnRef.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { asNeighbours } from '../../../../base/testNeighbours.ts'
import { applyTurnRefUpdate } from '../../../runs/request/sessionTurnRef.ts'
import { createTestTools } from '../../testTools.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createRuntimeServer, type RuntimeServerNeeds } from './runtimeServer.ts'

let given: ReturnType<typeof createTestTools>
let server: Awaited<ReturnType<typeof startTestToolServer>>
/** The computer on which the server runs. */
let computer: { managed: boolean; ready: boolean | null; installs: object[] }

beforeEach(async () => {
  given = createTestTools()
  computer = { managed: false, ready: false, installs: [] }
  const makeTools = createRuntimeServer(
    given.env.log,
    asNeighbours<RuntimeServerNeeds>({
      tools: given.tools,
      live: { getRuntimeEnvironmentSnapshot: () => computer },
      onboarding: {
        async getOnboardingRuntimeCheck({ id }) {
          // null makes the check fail, whereas false means that the runtime is missing.
          if (computer.ready === null) throw new Error(`No settings of ${id}`)
          return { ready: computer.ready }
        },
        runtimeInstallManager: {
          start(install) {
            computer.installs.push(install)
            // The first push makes the length 1 and answers started; from the second on it is
            // running, with the same id.
            return { status: computer.installs.length > 1 ? 'running' : 'started', installId: 'i1' }
          },
          // Without an id this is about i1; any other id is unknown.
          getStatus: (installId = 'i1') => ({ status: installId === 'i1' ? 'running' : 'unknown' }),
        },
      },
    }),
  )
  server = await startTestToolServer('runtime', makeTools, { workspacePath: '/sales' })
})
afterEach(async () => {
  await server.end()
  await given.end()
})

it('describes the turn that runs now', async () => {
  const projection = given.tools.createRuntimeToolProjection({})
  const turn = (...mountedMcpServers: string[]) =>
    applyTurnRefUpdate(server.turnRef, { runtimeGatewayContext: { projection, mountedMcpServers } })
  turn('workspace', 'git')
  const mounted = async () => (await server.call('describe_runtime_state')).data.mountedMcpServers
  expect(await mounted()).toEqual(['workspace', 'git'])
  // The server is not restarted in between, so a context kept from the first turn would still list
  // git.
  turn('workspace')
  expect(await mounted()).toEqual(['workspace'])
  expect(given.env.logged.at(-1)).toMatch(/describe_runtime_state.*resultSize: 1/)
  expect(await server.call('get_mcp_server_status', { serverId: 'workspace' })).toMatchObject({
    data: { servers: [{ id: 'workspace', mounted: true }] },
  })
  expect(given.env.logged.at(-1)).toMatch(
    /serverId: 'workspace', includeHiddenToolPacks: null.*resultSize: 1/,
  )
  // This comes from given.tools, which knows nothing of computer; there, managed is false.
  expect(await server.call('show_agent_config_summary')).toMatchObject({
    data: { runtime: { managed: true } },
  })
})

it('has the office runtime installed where it is missing, and once', async () => {
  const request = (args = {}) => server.call('request_runtime_install', args)
  computer.ready = true
  expect(await request()).toMatchObject({ status: 'ready', component: 'office' })
  // ready is still true, so this shows that managed is looked at first.
  computer.managed = true
  expect(await request()).toMatchObject({ status: 'managed_ready', component: 'office' })
  expect(await server.call('get_runtime_install_status')).toEqual({
    status: 'managed_ready',
    message: expect.stringContaining('无需安装'),
  })
  expect(computer.installs).toEqual([])

  // Now the check throws. That must end up in the log and lead to an installation, not to an error
  // for the agent.
  computer = { managed: false, ready: null, installs: [] }
  expect(await request()).toMatchObject({ status: 'started', installId: 'i1' })
  expect(given.env.logged.join()).toContain('No settings of 7')
  expect(await request({ component: 'office' })).toMatchObject({ status: 'running', installId: 'i1' })
  // The first request named no component, so office is the default; the folder is that of the run.
  expect(computer.installs[0]).toEqual({ component: 'office', workspacePath: '/sales' })
  expect(await request({ component: 'games' })).toMatchObject({ isError: true })
  expect(await server.call('get_runtime_install_status')).toEqual({ status: 'running' })
  expect(await server.call('get_runtime_install_status', { installId: 'x' })).toEqual({ status: 'unknown' })
})
