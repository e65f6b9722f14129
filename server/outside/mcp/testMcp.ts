/*
 * Builds the real tool server module on a temporary environment for tests, with small fakes for
 * most of its neighbours. The fakes read the shared held object and the list of workspaces when
 * they are called, so a test can change either after setup and see the effect in the next call.
 * Audit events collect in held.events, and read and write give direct access to the configuration
 * files.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createAgentProcesses } from '../../agent/live/processes/index.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createOwnership, type Provenance } from '../../host/identity/ownership.ts'
import type { Workspace } from '../../workspaces/catalogue/workspace.ts'
import { createMcp, type McpNeeds } from './index.ts'

/** Tool servers on a temporary workspace root, in a workspace or two. */
export function createTestMcp(variables: Variables = {}) {
  const env = createTestEnvironment(variables)
  const held = {
    orgId: 'org-1',
    isMigrating: false,
    ownerId: 1,
    /** The secrets by their references; each is for one address or program. */
    secrets: {} as Record<string, { value: string; place: string }>,
    events: [] as Record<string, unknown>[],
  }
  const workspaces: Workspace[] = []
  const addWorkspace = (name: string) => {
    const fullPath = join(env.root, name)
    mkdirSync(fullPath, { recursive: true })
    // The id and the name differ on purpose of lookup: addWorkspace("shop") is found by name only
    // as "key-shop", while its folder is "shop" under the root.
    workspaces.push({ id: name, name: `key-${name}`, fullPath } as Workspace)
    return fullPath
  }
  const find = async (isMeant: (workspace: Workspace) => boolean) => workspaces.find(isMeant) ?? null
  const ownership = createOwnership({
    // Read anew at each call, so setting held.orgId moves the installation to another organisation
    // in the middle of a test.
    getBinding: () => ({ org_id: held.orgId }) as never,
    getSettledOwner: () => ({ org_id: held.orgId, sub: null }),
  })
  const needs: McpNeeds = {
    catalogue: {
      findProjectByName: (name) => find((each) => each.name === name),
      findProjectByWorkspacePath: (path) => find((each) => each.fullPath === path),
      listProjectsMetadata: async () => workspaces,
    },
    identity: {
      ...ownership,
      isMigrationPending: () => held.isMigrating,
      isOwner: ({ id }) => id === held.ownerId,
    },
    accounts: { userDb: { getLocalAccount: () => undefined } },
    cloud: {
      isKavroOAuthConfigured: () => false,
      requireMutableEntry: async () => undefined,
      requireLocalConfigMutable: async () => undefined,
      resolveKavroSecretPlaceholders(values, { server }) {
        // Plain texts pass unchanged. A text starting with "${" is replaced only if its secret is
        // known and meant for this server; otherwise its whole entry is dropped, not left as a
        // placeholder.
        const resolved = Object.entries(values).map(([name, text]) => {
          const secret = held.secrets[/^\$\{kavro-secret:(.+)\}$/.exec(text)?.[1] ?? '']
          if (!text.startsWith('${')) return [name, text]
          // The secret's place must equal the server's URL, or its command when there is no URL,
          // and the server must be delivered by the organisation.
          const isFor = server.cloudManaged === true && secret?.place === (server.url || server.command)
          return secret && isFor ? [name, secret.value] : []
        })
        return Object.fromEntries(resolved.filter((pair) => pair.length > 0))
      },
    },
    live: {
      ...createAgentProcesses(env, { stripServerSecretsFromEnv: () => ({}) }),
      plainVariables: () => ({ PATH: env.variables.PATH! }),
      sessionRuntimeRegistry: { closeWithToolServer() {} },
      spareProcessPool: { discardForUser: () => 0 },
    },
    runs: { forgetGrantsOfToolServer() {} },
    connectors: { appendAuditEvent: async (event) => held.events.push(event) },
    plugins: { forgetServer: async () => {} },
  }
  // Stamped once, during setup, so a later change of held.orgId does not alter what delivered
  // carries.
  const provenance: Provenance = ownership.stampProvenance({ orgId: 'org-1' })
  const userFile = (userId = 'default') => env.paths.getUserClaudeConfigPath(userId)
  return {
    env,
    held,
    addWorkspace,
    userFile,
    mcp: createMcp(env, needs),
    /** As the organisation delivers a server. */
    delivered: { cloudManaged: true, kavro: { provenance }, allowCloudManaged: true },
    read: (path: string) => JSON.parse(readFileSync(path, 'utf8')),
    write(path: string, document: unknown) {
      // Creates the parent folder first, since writeFileSync fails when it is missing.
      mkdirSync(join(path, '..'), { recursive: true })
      writeFileSync(path, JSON.stringify(document))
    },
  }
}

export type TestMcp = ReturnType<typeof createTestMcp>
