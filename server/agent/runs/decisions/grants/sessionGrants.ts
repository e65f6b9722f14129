import { mcpServerOfToolName } from '../../../../base/tools/toolNames.ts'
import type { PermissionGrant } from './permissionGrant.ts'

const SESSION_PERMISSION_GRANT_LIMIT = 50
const KEY_LIMIT = 1000

/**
 * What users have allowed for the rest of their sessions, newest first, under every id of the conversation.
 * It ends with the server process.
 */
export interface SessionGrants {
  getPermissionGrantsForKeys(keys: readonly string[]): PermissionGrant[]
  addPermissionGrantForKeys(keys: readonly string[], grant: PermissionGrant): void
  /** Carries the grants over to a further id of the conversation. */
  aliasPermissionGrants(fromKey: string, toKey: string): void
  /** For a tool server that is gone: the next one of its name is another program. */
  forgetGrantsOfToolServer(server: string): void
}

export function createSessionGrants(): SessionGrants {
  const sessionPermissionGrants = new Map<string, readonly PermissionGrant[]>()
  const grantsOf = (key: string) => sessionPermissionGrants.get(key) ?? []

  function write(key: string, grants: readonly PermissionGrant[]): void {
    sessionPermissionGrants.delete(key)
    if (grants.length === 0) return
    sessionPermissionGrants.set(key, grants.slice(0, SESSION_PERMISSION_GRANT_LIMIT))
    const [oldest] = sessionPermissionGrants.keys()
    if (sessionPermissionGrants.size > KEY_LIMIT) sessionPermissionGrants.delete(oldest!)
  }

  return {
    getPermissionGrantsForKeys: (keys) => unique(keys.flatMap(grantsOf)),
    addPermissionGrantForKeys(keys, grant) {
      for (const key of keys) write(key, unique([grant, ...grantsOf(key)]))
    },
    aliasPermissionGrants(fromKey, toKey) {
      if (fromKey !== toKey && grantsOf(fromKey).length > 0) {
        write(toKey, unique([...grantsOf(fromKey), ...grantsOf(toKey)]))
      }
    },
    forgetGrantsOfToolServer(server) {
      for (const [key, grants] of [...sessionPermissionGrants]) {
        const kept = grants.filter(({ toolName }) => mcpServerOfToolName(toolName) !== server)
        if (kept.length < grants.length) write(key, kept)
      }
    },
  }
}

const unique = (grants: readonly PermissionGrant[]) => [
  ...new Map(grants.map((grant) => [grant.id, grant])).values(),
]
