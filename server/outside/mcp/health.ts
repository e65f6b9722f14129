import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { redact } from '../../base/text/redaction.ts'

/** How the last test of a server went. */
export interface HealthSnapshot {
  name: string
  scope: 'user' | 'project'
  workspacePath: string
  transport: string
  success: boolean
  status: 'healthy' | 'failed'
  details: string[]
  latencyMs: number | null
  toolCount: number | null
  checkedAt: string
}

type Key = Pick<HealthSnapshot, 'name' | 'scope' | 'workspacePath'>
type TestResult = Omit<HealthSnapshot, 'checkedAt' | 'status'>

/** People try servers that they never add. */
const MOST_SNAPSHOTS = 500

export interface McpHealth {
  recordMcpTestResult(result: TestResult): Promise<HealthSnapshot>
  listMcpHealthSnapshotsSync(): HealthSnapshot[]
  /** A server of the user is the same in every workspace. */
  findHealthSnapshot(
    snapshots: readonly HealthSnapshot[],
    server: { name: string; scope: string; workspacePath: string },
  ): HealthSnapshot | null
  /** A later server of the same name has not been tested yet. */
  forgetMcpTestResult(server: Key): Promise<void>
}

export function createMcpHealth({ paths, stateFiles }: Environment): McpHealth {
  const file = () => join(paths.getSorvaneDir(), 'mcp-health.json')
  const snapshotsOf = (stored: unknown) =>
    (Array.isArray(stored) ? stored.filter(isJsonObject) : []) as unknown as HealthSnapshot[]

  const isOf = (snapshot: Key, { name, scope, workspacePath }: Key) =>
    snapshot.name === name &&
    snapshot.scope === scope &&
    (scope === 'user' || snapshot.workspacePath === workspacePath)

  return {
    async recordMcpTestResult(result) {
      const snapshot: HealthSnapshot = {
        ...result,
        // A server may repeat what it was sent.
        details: result.details.map((detail) => String(redact(detail))),
        latencyMs: result.latencyMs === null ? null : Math.round(result.latencyMs),
        status: result.success ? 'healthy' : 'failed',
        checkedAt: new Date().toISOString(),
      }
      await stateFiles.update(
        file(),
        (stored) =>
          [snapshot, ...snapshotsOf(stored).filter((each) => !isOf(each, snapshot))].slice(0, MOST_SNAPSHOTS),
        { damaged: 'setAside' },
      )
      return snapshot
    },

    listMcpHealthSnapshotsSync() {
      try {
        return snapshotsOf(parseJson(readFileSync(file(), 'utf8')))
      } catch {
        return []
      }
    },

    findHealthSnapshot(snapshots, { name, scope, workspacePath }) {
      const key = { name, scope: scope === 'project' ? 'project' : 'user', workspacePath } as const
      return snapshots.find((each) => isOf(each, key)) ?? null
    },

    async forgetMcpTestResult(server) {
      const change = (stored: unknown) => {
        const kept = snapshotsOf(stored).filter((each) => !isOf(each, server))
        return kept.length === snapshotsOf(stored).length ? undefined : kept
      }
      await stateFiles.update(file(), change, { damaged: 'setAside' })
    },
  }
}
