import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import jwt from 'jsonwebtoken'
import type { RunningServer } from './startServer.ts'

/**
 * The session of another member of the organisation, for a server that was started with `JWT_SECRET`. The cloud lets one
 * member at a time sign in here; who did so before has a session for some days more.
 */
export function addColleague({ workspaceRoot, variables }: RunningServer): string {
  const accounts = new Sqlite(join(workspaceRoot, '.sorvane/auth.db'))
  const [username, authMode, sub, orgId] = ['ben@example.com', 'kavro-cloud', 'm-2', 'org-1']
  const { lastInsertRowid } = accounts
    .prepare(
      `INSERT INTO users (username, password_hash, auth_mode, kavro_sub, kavro_org_id) VALUES (?, '', ?, ?, ?)`,
    )
    .run(username, authMode, sub, orgId)
  accounts.close()
  return jwt.sign({ userId: Number(lastInsertRowid), username, authMode, sub, orgId }, variables.JWT_SECRET!)
}
