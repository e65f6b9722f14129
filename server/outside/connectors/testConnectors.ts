import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours } from '../../base/testNeighbours.ts'
import { createOwnership } from '../../host/identity/ownership.ts'
import { createFileSecretStore } from '../../host/settings/secretStores.ts'
import { createCloudSecrets } from '../cloud/cloudSecrets.ts'
import { createSecretStore } from '../cloud/secretStore.ts'
import { type ConnectorsNeeds, createConnectors } from './index.ts'

/** Connectors on a temporary installation; `held` is what their neighbours know. */
export function createTestConnectors(variables: Variables = {}) {
  const env = createTestEnvironment(variables)
  const held = { orgId: null as string | null, archived: '', isMigrating: false }
  const ownership = createOwnership({
    // There is no binding until a test sets held.orgId. From then on, binding and settled owner
    // name the same organisation and the same sub.
    getBinding: () => (held.orgId ? ({ org_id: held.orgId, sub: 's' } as never) : null),
    getSettledOwner: () => ({ org_id: held.orgId, sub: 's' }),
  })
  // Makes a test fail loudly when it reaches a neighbour it wasn't meant to need, instead of going
  // on with a made-up answer.
  const nothing = () => {
    throw new Error('Not in this test')
  }
  const connectors = createConnectors(
    env,
    asNeighbours<ConnectorsNeeds>({
      settings: { createFileSecretStore: (path) => createFileSecretStore(env, path) },
      cloud: {
        ...createSecretStore(env, createCloudSecrets(env.variables)),
        listTembryConnectors: nothing,
        requestTembryAccessToken: nothing,
        decryptKavroSecret: nothing,
        resolveInstanceCredentials: () => null,
        requireMutableEntry: nothing,
        assertBindingMutable: nothing,
      },
      identity: {
        ...ownership,
        isMigrationPending: () => held.isMigrating,
        kavroDb: { getBinding: () => null },
        isOwner: nothing,
      },
      accounts: { userDb: { getUserRefreshTokenById: () => null, listKavroCloudUsers: () => [] } },
      playbooks: {
        // Setting held.archived to a workspace's key makes every check that includes this key
        // fail.
        assertWorkspaceAvailable(keys) {
          if (keys.some((key) => key === held.archived)) throw new Error('WORKSPACE_ARCHIVED')
        },
      },
      catalogue: {
        getProjectByName: nothing,
        listProjectsMetadata: nothing,
        resolveAuthorizedProjectPath: nothing,
      },
      artifacts: { findDataReferences: () => new Map() },
      mail: { applyEmailRuntimeConfig: async () => {}, followOwnMailbox: async () => {} },
      tools: { buildWorkspaceCapabilitySnapshot: nothing, renderWorkspaceCapabilityPrompt: nothing },
      skills: { listInstalledSkills: nothing, readMountedSkillNamesSync: nothing },
      mcp: {
        listRegisteredMcpServers: nothing,
        listMcpHealthSnapshotsSync: nothing,
        findHealthSnapshot: nothing,
      },
      plugins: { initialize: nothing, getAllPlugins: nothing },
    }),
  )
  return { env, held, connectors, end: env.end }
}
