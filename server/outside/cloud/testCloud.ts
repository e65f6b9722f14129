import type { AddressInfo } from 'node:net'
import Fastify from 'fastify'
import { openBrowser, signInThroughCloud } from '../../../test/kit/browser.ts'
import { type CloudMember, startScriptedCloud } from '../../../test/kit/scriptedCloud.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import { acceptBodies } from '../../host/http/bodyParsers.ts'
import { createTestIdentity } from '../../host/identity/testIdentity.ts'
import { type CloudNeeds, createCloud } from './index.ts'

type Neighbours = Omit<CloudNeeds, 'accounts' | 'identity'>

/** An installation on real tables, beside an organisation's cloud on loopback. */
export async function createTestCloud(
  variables: Variables = {},
  configuration = {},
  /** Neighbours that do more than say that there is nothing. */
  helpers: Partial<Neighbours> = {},
) {
  const scripted = await startScriptedCloud(configuration)
  // Variables of the caller come last and replace those that lead to the scripted cloud.
  const { env, accounts, identity } = await createTestIdentity({ ...scripted.variables, ...variables })
  env.closing.add('the scripted cloud', scripted.close)
  const { kavroDb } = identity
  // Begins without instance credentials, so the first sign-in has to obtain them.
  kavroDb.clearInstanceCredentials()
  const released: unknown[] = []
  env.departures.owner.add((owner) => released.push(owner))
  // Throws instead of answering with nothing, so that a call on which no test has counted shows up
  // as an error. Neighbours that may be asked along the way get an empty answer instead.
  const notHere = () => {
    throw new Error('Not in this test')
  }
  const neighbours = asNeighbours<Neighbours>({
    assistant: {
      recordIdentityBlock() {},
      resolveIdentityBlock() {},
      changesetOwned: () => false,
      adviceOwned: () => false,
      syncFact: () => null,
      commitFact: () => null,
      flushFactJournal: notHere,
    },
    connectors: {
      clearCloudAccessState() {},
      syncConnectorAvailability: async () => [],
      listInstances: async () => [],
      capabilityBindings: { listBindings: async () => [], upsertBinding: notHere, deleteBinding: notHere },
      buildConnectorKavroMetadata: notHere,
      createDatabaseInstance: notHere,
      quarantineInstance: notHere,
      stampInstanceProvenance: notHere,
      testDatabaseConnection: notHere,
      updateDatabaseInstance: notHere,
    },
    mcp: {
      listRegisteredMcpServers: async () => [],
      listQuarantinedMcpEntries: async () => [],
      buildRemoteMcpServerConfig: notHere,
      buildServerConfigFromDefinition: notHere,
      getRegisteredMcpServer: notHere,
      installPresetRuntime: notHere,
      quarantineMcpEntry: notHere,
      removeRegisteredMcpServer: notHere,
      restoreMcpEntry: notHere,
      upsertRegisteredMcpServer: notHere,
    },
    skills: {
      scanDirectory: () => [],
      getGlobalSkillInfo: notHere,
      importFromFile: notHere,
      uninstall: notHere,
    },
    employees: {
      listEmployees: notHere,
      retireDefaultEmployeeIfPresent: async () => ({ retired: false, employeeId: null }),
      revokeSkills: notHere,
    },
    mail: { followOwnMailbox: async () => {}, provisionMailTemplate: notHere },
    catalogue: { listProjectsMetadata: async () => [] },
    routines: {
      cancelTaskRun: notHere,
      getRunStore: notHere,
      hasRunStore: notHere,
      listRoutines: notHere,
      reloadWorkspaceTasks: notHere,
      toggleRoutine: notHere,
    },
    playbooks: {
      fingerprintPlaybook: notHere,
      listManagedPlaybooks: async () => new Map(),
      settleOrganisation: async () => {},
      loadPlaybook: notHere,
      loadPlaybookState: notHere,
      readApplicationJournal: notHere,
    },
    memory: { invalidateOpenVikingServices() {} },
    sockets: { connectedClients: [] },
    runs: { stopRuns: async () => {} },
    live: { shutdownLiveSessionRuntimes: async () => 0, spareProcessPool: { discardForUser: () => 0 } },
  })
  // A helper replaces its whole neighbour, not single methods: whoever passes `connectors` has to
  // bring every method that the test will reach. Accounts and identity come last and can't be
  // replaced.
  const cloud = createCloud(env, { ...neighbours, ...helpers, accounts, identity })
  const app = Fastify()
  // Before the routes, because a Fastify plugin inherits the body parsers that its parent has when
  // it is registered. The release reads its ticket from a posted form.
  acceptBodies(app)
  await app.register(cloud.openRoutes)
  await app.listen({ host: '127.0.0.1', port: 0 })
  env.closing.add('the sign-in routes', () => app.close())
  const url = `http://127.0.0.1:${(app.server.address() as AddressInfo).port}`

  return {
    env,
    cloud,
    scripted,
    kavroDb,
    accounts,
    identity,
    url,
    /** To whom the installation has belonged. */
    released,
    /** Whoever is signed in at the cloud; answers the account. */
    async signIn() {
      await signInThroughCloud(url)
      // The first cloud account in the list, which is the one that has just signed in as long as
      // there is no other.
      return accounts.userDb.listKavroCloudUsers()[0]!
    },
    /** Somebody else takes the installation over, and signs in. */
    async takeOver(member: CloudMember) {
      // Set before the browser opens the login, since the refusal with the ticket comes from the
      // cloud seeing another member. The installation must already belong to somebody; otherwise
      // the page has no ticket and this throws. After the release, the route redirects to the
      // login, and the browser goes through it as the new member.
      scripted.member = member
      const browser = openBrowser()
      const refusal = await browser.open(`${url}/api/auth/kavro/login`)
      const ticket = /name="ticket" value="([^"]+)"/.exec(refusal.text)![1]!
      await browser.open(`${url}/api/auth/kavro/rebind`, { ticket })
    },
  }
}

export type TestCloud = Awaited<ReturnType<typeof createTestCloud>>

/** As after a backup that was made before the last sign-in. */
export async function restoreOlderBackup(cloud: TestCloud): Promise<void> {
  // Read before the next sign-in and written back after it, so the installation holds credentials
  // that the cloud has since replaced. Needs an earlier sign-in, as there is no row to read
  // without one. The token goes back encrypted, just as it was stored.
  const { instance_id: instanceId, instance_token: encryptedToken } = cloud.kavroDb.getInstanceCredentials()!
  await cloud.signIn()
  cloud.kavroDb.saveInstanceCredentials({ instanceId, encryptedToken })
}
