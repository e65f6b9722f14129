/*
 * Keeps one row per routine, tool and argument path, plus a row with an empty path that stands for
 * the call itself. Recording writes both kinds in one transaction; one reader then takes only the
 * argument paths, the other only the call rows.
 */
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import type { Scope } from './experienceVersions.ts'
import type { SuccessPaths } from './successContradictions.ts'

/** With which tools, and which of their arguments, the runs of each routine have worked. */
export interface ToolObservations {
  /** The same run again changes nothing. */
  recordRoutineToolObservations(
    seen: Scope & {
      runId: string
      called: readonly string[]
      successKeyPaths: Readonly<Record<string, readonly string[]>>
    },
  ): void
  getRoutineToolSuccessPaths(scope: Scope): SuccessPaths
  /** The latest first. */
  listRoutineTools(scope: Scope & { since: number }): string[]
}

/** In place of an argument: the tool was called. */
const CALLED = ''

export function createToolObservations(
  log: Log,
  { exists, prepare, transaction }: GovernanceDatabase,
  now: () => number,
): ToolObservations {
  return {
    recordRoutineToolObservations({ workspaceId, routineId, runId, called, successKeyPaths }) {
      // A call of `a` with the paths `x` and `y` gives three rows: the marker, `x` and `y`. Paths
      // of a tool that isn't in `called` are ignored.
      const rows = called.flatMap((tool) =>
        [CALLED, ...(successKeyPaths[tool] ?? [])].map((path) => [tool, path] as const),
      )
      if (rows.length === 0) return
      transaction(() => {
        for (const [tool, path] of rows) {
          // The right-hand sides see the row as it was before the update, so `runs` grows only
          // when the stored run id differs from the new one. A tool listed twice in `called`
          // therefore counts once. `MAX` keeps the time from going back.
          prepare(`
            INSERT INTO routine_tool_observations
              (workspace_id, routine_id, tool_name, key_path, runs, last_run_id, last_seen_at)
            VALUES (?, ?, ?, ?, 1, ?, ?)
            ON CONFLICT (workspace_id, routine_id, tool_name, key_path) DO UPDATE SET
              runs = runs + (last_run_id IS NOT excluded.last_run_id),
              last_run_id = excluded.last_run_id, last_seen_at = MAX(last_seen_at, excluded.last_seen_at)
          `).run(workspaceId, routineId, tool, path, runId, now())
        }
      })
    },

    // A tool that was called without any recorded path is missing from the map. A failed read
    // reaches the caller.
    getRoutineToolSuccessPaths({ workspaceId, routineId }) {
      const rows = prepare<{ tool: string; path: string }>(`
        SELECT tool_name AS tool, key_path AS path FROM routine_tool_observations
        WHERE workspace_id = ? AND routine_id = ? AND key_path <> '' ORDER BY tool_name, key_path
      `).all(workspaceId, routineId)
      const byTool = Map.groupBy(rows, ({ tool }) => tool)
      return new Map([...byTool].map(([tool, found]) => [tool, new Set(found.map(({ path }) => path))]))
    },

    listRoutineTools({ workspaceId, routineId, since }) {
      try {
        if (!exists()) return []
        // The marker row is unique for a tool, so each tool comes up once however many paths it
        // has.
        return prepare<{ tool: string }>(`
          SELECT tool_name AS tool FROM routine_tool_observations
          WHERE workspace_id = ? AND routine_id = ? AND key_path = '' AND last_seen_at >= ?
          ORDER BY last_seen_at DESC, tool_name
        `)
          .all(workspaceId, routineId, since)
          .map(({ tool }) => tool)
      } catch (error) {
        log.warn('[MemoryGovernance] 例行工具读取失败:', messageOf(error))
        return []
      }
    },
  }
}
