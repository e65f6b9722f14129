import type { FastifyPluginAsync } from 'fastify'
import type { Runs } from '../../agent/runs/index.ts'
import { atFirstUse } from '../../base/async/atFirstUse.ts'
import type { Database } from '../../base/data/databases.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { AccountIdentity, UserDb } from '../../host/accounts/index.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Assistant } from '../../office/assistant/index.ts'
import type { Employees } from '../../office/employees/index.ts'
import type { Memory } from '../../records/memory/index.ts'
import type { Connectors } from '../connectors/index.ts'
import type { ApplicationReceiptsNeeds, createApplicationReceipts } from './applicationReceipts.ts'
import { createBlueprints } from './blueprints.ts'
import { type CloudClient, createCloudClient } from './cloudClient.ts'
import { type CloudSecrets, createCloudSecrets } from './cloudSecrets.ts'
import { createConfigAdvisor } from './configAdvisor.ts'
import type { AppliedConfigChange } from './configChanges.ts'
import { createConfigLook } from './configLook.ts'
import { createConfigProbe, type ProbeStart } from './configProbe.ts'
import { splitConnectorsByKind, stripEmailConnectorSecrets } from './connectorEntries.ts'
import type { ChannelsNeeds } from './deliveries/channels.ts'
import { createDeliveries, type Deliveries } from './deliveries/index.ts'
import { createEntitlementStore } from './entitlementStore.ts'
import type { KavroEntitlements } from './entitlements.ts'
import { createInstallation, type Installation } from './installation.ts'
import { createInstanceEvents } from './instanceEvents.ts'
import { createLocks, type Locks } from './locks.ts'
import { createMemberStanding } from './memberStanding.ts'
import { createPublishConnectors } from './publishedConnectors.ts'
import { createSecretStore, type SecretStore } from './secretStore.ts'
import { createSessionRefresh } from './sessionRefresh.ts'
import { createPassAccountNumber } from './signIn/accountNumber.ts'
import { createMemberSignIn } from './signIn/memberSignIn.ts'
import { createRebinding } from './signIn/rebinding.ts'
import { createSignInRoutes } from './signIn/routes.ts'

export type { Locks } from './locks.ts'

export type CloudNeeds = ApplicationReceiptsNeeds & ChannelsNeeds & SignInNeeds

interface SignInNeeds {
  accounts: {
    readonly db: Database
    userDb: Pick<
      UserDb,
      'getUserById' | 'getUserRefreshTokenById' | 'hasUsers' | 'updateLastLogin' | 'upsertKavroUser'
    >
    generateToken(user: AccountIdentity): string
  }
  identity: Pick<
    Identity,
    | 'boundUserFor'
    | 'currentEpoch'
    | 'isMigrationPending'
    | 'kavroDb'
    | 'reconcileLocalEpoch'
    | 'resolveBoundIdentity'
  >
  assistant: Pick<
    Assistant,
    'adviceOwned' | 'changesetOwned' | 'recordIdentityBlock' | 'resolveIdentityBlock'
  >
  connectors: Pick<Connectors, 'clearCloudAccessState' | 'syncConnectorAvailability'>
  employees: Pick<Employees, 'retireDefaultEmployeeIfPresent'>
  memory: Pick<Memory, 'invalidateOpenVikingServices'>
  sockets: { connectedClients: Iterable<{ close(code: number, reason: string): void }> }
  runs: Pick<Runs, 'stopRuns'>
  live: {
    shutdownLiveSessionRuntimes(reason: string): Promise<unknown>
    spareProcessPool: { discardForUser(userId: number, reason: string): number }
  }
}

/**
 * The organisation's cloud: its members sign in through it, and it configures their workspace. Nothing is
 * sent anywhere while `KAVRO_CLOUD_URL` is empty.
 */
export interface Cloud
  extends Pick<
      CloudClient,
      | 'deleteOzaWakeAddress'
      | 'getKavroCloudUrl'
      | 'listTembryConnectors'
      | 'putMailBinding'
      | 'putOzaWakeAddress'
      | 'requestTembryAccessToken'
      | 'sendOzaWake'
    >,
    Pick<CloudSecrets, 'decryptKavroSecret'>,
    Pick<Installation, 'resolveInstanceCredentials'>,
    Pick<ReturnType<typeof createMemberSignIn>, 'exchangeCloudHandoff' | 'onSignedIn'>,
    Omit<SecretStore, 'forgetOrganisationSecrets' | 'forgetSecrets' | 'replaceServerSecrets'>,
    Pick<Deliveries, 'getProvisionState' | 'runOrgMigrationBackfill' | 'settleOwner'>,
    Pick<
      ReturnType<typeof createApplicationReceipts>,
      'reportPlaybookApplication' | 'schedulePlaybookApplicationReport'
    >,
    ReturnType<typeof createBlueprints>,
    ReturnType<typeof createConfigAdvisor>,
    Omit<ReturnType<typeof createInstanceEvents>, 'findEvidence'>,
    Locks {
  /** True when people sign in through the cloud; local accounts are then out of use. */
  isKavroOAuthConfigured(): boolean
  /** Fails when people sign in through the cloud and nothing can be enciphered for it. */
  assertKavroEncryptionReady(): void
  /** Leaves the conversations with whoever had them, when people sign in in another way than before. */
  passAccountNumber(): void
  /** Lets the connectors know what the organisation publishes, also after a start. */
  publishConnectors(): Promise<void>
  /** The way to the cloud and back, for people without a session. */
  openRoutes: FastifyPluginAsync
  /** Whether a session that has ended may go on; fails when the cloud can't be asked. */
  refreshKavroSessionForUser: ReturnType<typeof createSessionRefresh>['refreshKavroSessionForUser']
  /**
   * Whether the organisation has dismissed somebody. Asked at most every few minutes; while the cloud can't be asked,
   * its last answer holds.
   */
  isMemberRefused(userId: number): Promise<boolean>
  /** For whoever would take something from them for good: an installation that has to sign in anew is no reason for that. */
  isMemberDismissed(userId: number): Promise<boolean>
  /** Ends a member's session with the entitlements behind it, but leaves it a minute. All in seconds. */
  capKavroSessionExp(times: { ttlExp: number; entitlementsExp?: number | null; nowSec: number }): number

  /** The company's name for a member account, or null. */
  resolveOrgDisplayName(user: { auth_mode?: string | null; kavro_org_id?: string | null }): string | null
  splitConnectorsByKind: typeof splitConnectorsByKind
  stripEmailConnectorSecrets: typeof stripEmailConnectorSecrets

  /** The playbooks that the organisation grants at this moment. Null without credentials; fails while it can't be asked. */
  listGrantedPlaybooks(): Promise<NonNullable<KavroEntitlements['playbooks']> | null>

  /** Until the server ends. */
  startConfigProbe(): ProbeStart
  /** Answers how to stop listening. */
  onConfigChangeApplied(listener: (change: AppliedConfigChange) => void): () => void
}

const KAVRO_SESSION_FLOOR_SECONDS = 60

export function createCloud(env: Environment, needs: CloudNeeds): Cloud {
  const { variables, log } = env
  const secrets = createCloudSecrets(variables)
  const client = createCloudClient(env)
  const publishConnectors = createPublishConnectors(env, needs)
  const store = createEntitlementStore(env, needs, secrets, publishConnectors)
  const isKavroOAuthConfigured = () => Boolean(variables.KAVRO_CLOUD_URL?.trim())
  const installation = createInstallation(variables, needs, secrets)
  const secretStore = createSecretStore(env, secrets)
  const passAccountNumber = createPassAccountNumber(needs, isKavroOAuthConfigured)
  const loadReceipts = atFirstUse(async () => {
    const { createApplicationReceipts } = await import('./applicationReceipts.ts')
    return createApplicationReceipts(env, needs, { client, installation })
  })
  function sendWaitingReceipts(): void {
    loadReceipts()
      .then((receipts) => receipts.sendWaitingReceipts())
      .catch((error) => log.warn('[KavroCloud] Some receipts are left:', messageOf(error)))
  }
  const deliveries = createDeliveries(env, needs, {
    secrets,
    installation,
    secretStore,
    findEvidence: () => events.findEvidence(),
    askAgain: () => configLook.look(),
    tellChanges: store.tellChanges,
  })
  const parts = {
    client,
    secrets,
    store,
    installation,
    secretStore,
    deliveries,
    isKavroOAuthConfigured,
    passAccountNumber,
    publishConnectors,
  }
  const configLook = createConfigLook(env, needs, { ...parts, sendWaitingReceipts })
  const blueprints = createBlueprints(env, needs, configLook)
  const events = createInstanceEvents(env, needs, { ...parts, ...blueprints })
  const sessionRefresh = createSessionRefresh(env, needs, parts)
  const { signIn, exchangeCloudHandoff, onSignedIn } = createMemberSignIn(needs, {
    ...parts,
    ...configLook,
  })
  onSignedIn(sendWaitingReceipts)

  return {
    isKavroOAuthConfigured,
    assertKavroEncryptionReady() {
      if (isKavroOAuthConfigured()) secrets.assertKey()
    },
    passAccountNumber,
    publishConnectors,
    openRoutes: createSignInRoutes(env, {
      ...parts,
      rebinding: createRebinding(env, needs, parts),
      signIn,
    }),
    ...sessionRefresh,
    ...createMemberStanding(env, needs, { ...parts, ...sessionRefresh }),
    capKavroSessionExp({ ttlExp, entitlementsExp, nowSec }) {
      if (!Number.isFinite(entitlementsExp)) return ttlExp
      return Math.max(Math.min(ttlExp, entitlementsExp!), nowSec + KAVRO_SESSION_FLOOR_SECONDS)
    },
    decryptKavroSecret: secrets.decryptKavroSecret,
    resolveInstanceCredentials: installation.resolveInstanceCredentials,
    exchangeCloudHandoff,
    onSignedIn,
    ...secretStore,
    ...createLocks(variables),

    resolveOrgDisplayName(user) {
      if (user.auth_mode !== 'kavro-cloud' || !user.kavro_org_id) return null
      try {
        const name = needs.identity.kavroDb.getOrg(user.kavro_org_id)?.name?.trim()
        return name && name !== user.kavro_org_id ? name : null
      } catch (error) {
        log.warn('Resolve org display name failed:', messageOf(error))
        return null
      }
    },
    splitConnectorsByKind,
    stripEmailConnectorSecrets,

    getKavroCloudUrl: client.getKavroCloudUrl,
    listTembryConnectors: client.listTembryConnectors,
    requestTembryAccessToken: client.requestTembryAccessToken,
    putOzaWakeAddress: client.putOzaWakeAddress,
    deleteOzaWakeAddress: client.deleteOzaWakeAddress,
    sendOzaWake: client.sendOzaWake,
    putMailBinding: client.putMailBinding,

    getProvisionState: deliveries.getProvisionState,
    settleOwner: deliveries.settleOwner,
    runOrgMigrationBackfill: deliveries.runOrgMigrationBackfill,
    reportPlaybookApplication: async (record) => (await loadReceipts()).reportPlaybookApplication(record),
    schedulePlaybookApplicationReport: async (record, when) =>
      (await loadReceipts()).schedulePlaybookApplicationReport(record, when),
    async listGrantedPlaybooks() {
      const credentials = installation.resolveInstanceCredentials()
      return credentials && ((await client.refreshEntitlements(credentials)).playbooks ?? [])
    },
    ...blueprints,
    receiveInstanceEvents: events.receiveInstanceEvents,
    processInstanceEvents: events.processInstanceEvents,
    stopInstanceEvents: events.stopInstanceEvents,
    instanceEventStatus: events.instanceEventStatus,

    ...createConfigProbe(env, { ...configLook, isKavroOAuthConfigured }),
    onConfigChangeApplied: store.onConfigChangeApplied,
    ...createConfigAdvisor(env, needs, store),
  }
}
