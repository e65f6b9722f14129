/*
 * Registers workspaces in the organisation's registry, changes their status and counts them by
 * status. Both writes take the same path: check the arguments, change the registry inside
 * store.update, and only then note it in the audit log, so a refused or failed change leaves no
 * entry there. Nothing is cached here; reads load the registry from the store each time.
 */
import { AppError } from '../../../base/errors.ts'
import type { MivoAuditLogger } from './mivoAuditLogger.ts'
import type { MivoStore } from './mivoStore.ts'
import { ownEntry, type WorkspaceRecord } from './registry.ts'

export interface WorkspaceRegistration {
  id?: string | null | undefined
  name?: string | null | undefined
  path?: string | null | undefined
  /**
   * An empty string clears the known description, whereas an empty path keeps the known path.
   */
  description?: string | null | undefined
  profile?: Record<string, unknown> | null | undefined
  /**
   * An empty list replaces the known capabilities.
   */
  capabilities?: unknown[] | null | undefined
  /**
   * An empty list keeps the known owners, so registering again can't clear them; collaborators
   * work the same way.
   */
  owners?: unknown[] | null | undefined
  collaborators?: unknown[] | null | undefined
  status?: string | null | undefined
}

interface By {
  actor?: string
}

/** What the organisation knows about its workspaces. */
export interface MivoGovernanceService {
  registerWorkspace(registration: WorkspaceRegistration, by?: By): Promise<WorkspaceRecord>
  listWorkspaces(): Promise<WorkspaceRecord[]>
  updateWorkspaceStatus(id: string, status: string, by?: By): Promise<{ id: string; status: string }>
  getGovernanceSummary(): Promise<{ total: number; byStatus: Record<string, number> }>
}

export function createMivoGovernanceService(
  store: MivoStore,
  auditLogger: MivoAuditLogger,
): MivoGovernanceService {
  const listWorkspaces = async () => Object.values((await store.load()).workspaces)
  const refusal = (code: string, message: string) => new AppError(code, message, { statusCode: 400 })

  return {
    listWorkspaces,

    async registerWorkspace(registration, { actor = 'system' } = {}) {
      const { id, name, path, description, profile, capabilities, owners, collaborators } = registration
      if (!id || !name) throw refusal('WORKSPACE_INCOMPLETE', 'workspace id 和 name 必填')
      const { workspaces } = await store.update((registry) => {
        // Looked up inside the update, because updates wait for each other: two registrations of
        // one id merge instead of the later one working on a stale record.
        const known = ownEntry(registry.workspaces, id)
        const now = new Date().toISOString()
        const record: WorkspaceRecord = {
          ...known,
          id,
          name,
          path: path || known?.path || '',
          description: description ?? known?.description ?? '',
          profile: profile ?? known?.profile ?? {},
          capabilities: capabilities ?? known?.capabilities ?? [],
          owners: owners?.length ? owners : (known?.owners ?? []),
          collaborators: collaborators?.length ? collaborators : (known?.collaborators ?? []),
          // Who names no status brings an archived workspace back; who names an empty one keeps what it has.
          status:
            registration.status === undefined ? 'active' : registration.status || known?.status || 'active',
          createdAt: known?.createdAt ?? now,
          updatedAt: now,
        }
        // The computed key makes an own property even of an id like "__proto__", where a plain
        // assignment would set the prototype and lose the record.
        registry.workspaces = { ...registry.workspaces, [id]: record }
      })
      // Taken from the registry as written, so the caller gets the normalized record and not the
      // draft.
      const record = ownEntry(workspaces, id)!
      await auditLogger.note({
        action: 'register_workspace',
        actor,
        scope: 'mivo',
        summary: `登记 workspace ${id}`,
        metadata: { id, name, path: path || '', status: record.status },
      })
      return record
    },

    async updateWorkspaceStatus(id, status, { actor = 'system' } = {}) {
      if (!id || !status) throw refusal('WORKSPACE_INCOMPLETE', 'workspace id 与 status 必填')
      await store.update(({ workspaces }) => {
        const record = ownEntry(workspaces, id)
        // Throwing inside the change keeps the store from writing, and the rejection skips the
        // audit note below.
        if (!record) throw refusal('WORKSPACE_NOT_REGISTERED', 'workspace 不存在')
        Object.assign(record, { status, updatedAt: new Date().toISOString() })
      })
      await auditLogger.note({
        action: 'update_workspace_status',
        actor,
        scope: 'mivo',
        summary: `更新 workspace ${id} 状态为 ${status}`,
        metadata: { id, status },
      })
      return { id, status }
    },

    async getGovernanceSummary() {
      const workspaces = await listWorkspaces()
      // Only statuses that occur get a key: two active workspaces and one paused give a total of 3
      // and { active: 2, paused: 1 }.
      const byStatus = Object.groupBy(workspaces, ({ status }) => status)
      const counts = Object.entries(byStatus).map(([status, records]) => [status, records!.length])
      return { total: workspaces.length, byStatus: Object.fromEntries(counts) }
    },
  }
}
