/*
 * Keeps the sign-in data of git remotes in one SQLite table, a row for each pair of project and
 * remote name. Saving enciphers the token or password before it is written; the two lookups of a
 * single entry pass their row through `reveal`, which deciphers it. The listing never deciphers
 * and tells only whether a secret is there. All methods share one prepared-statement helper and
 * one cipher, which is made when first needed.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from '../../../base/data/databases.ts'
import { prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { withoutLogin } from '../gitRemotes.ts'
import { type CredentialCipher, createCredentialCipher } from './credentialCipher.ts'

/** How git signs in to a remote: "none", "token", "userpass" or "ssh", and with what. */
export interface RemoteCredential {
  authType: string
  username: string | null
  /** The token or password. */
  credential: string | null
}

interface RemoteRecord {
  id: number
  project: string
  remoteName: string
  remoteUrl: string
  authType: string
  username: string | null
  createdAt: string
  updatedAt: string
}

export type SavedCredential = RemoteRecord & RemoteCredential
type ListedCredential = RemoteRecord & { hasCredential: boolean }
/**
 * A row as `COLUMNS` names its fields. `secret` is the enciphered text, and both ways out of here
 * take it off before a record is handed on.
 */
type Row = RemoteRecord & { secret: string | null }

/** The repositories of a workspace share what is saved: one entry for each name of a remote. */
export interface RemoteCredentials {
  saveRemoteCredential(
    project: string,
    remoteName: string,
    remoteUrl: string,
    credential: RemoteCredential,
  ): Promise<void>
  getRemoteCredential(project: string, remoteName: string): Promise<SavedCredential | null>
  /** Also finds an address that differs only in its case or a final ".git". */
  getCredentialByUrl(project: string, url: string): Promise<SavedCredential | null>
  getProjectCredentials(project: string): Promise<ListedCredential[]>
  deleteRemoteCredential(project: string, remoteName: string): Promise<void>
  /** Of one workspace, or of all: the next person on this machine must not sign in as the last one. */
  forgetRemoteCredentials(project?: string): void
}

/**
 * The aliases must match the field names of `Row`: the type given to `prepare` is not checked
 * against the query, so a column forgotten here would be undefined at run time.
 */
const COLUMNS = `id, project, remote_name AS remoteName, remote_url AS remoteUrl, auth_type AS authType, username,
  encrypted_credential AS secret, created_at AS createdAt, updated_at AS updatedAt`

export function createRemoteCredentials(env: Environment): RemoteCredentials {
  const path = () => join(env.paths.getSorvaneDir(), 'git-credentials.db')
  const prepare = prepareOnce(() => env.databases.open(path(), createSchema))
  let cipher: Promise<CredentialCipher> | undefined
  const getCipher = () => {
    // The promise is kept, not its result, so calls that come while the cipher is still being made
    // wait for the same one.
    cipher ??= createCredentialCipher(env)
    return cipher
  }

  async function reveal(row: Row | undefined): Promise<SavedCredential | null> {
    if (!row) return null
    const { secret, ...record } = row
    return { ...record, credential: (await getCipher()).decipher(secret) }
  }

  return {
    async saveRemoteCredential(project, remoteName, remoteUrl, { authType, username, credential }) {
      const secret = (await getCipher()).encipher(credential)
      // The conflict clause leans on the table's UNIQUE (project, remote_name). A second save
      // replaces address, kind, name and secret together, while `id` and `created_at` stay, so the
      // entry keeps its place in both orderings below.
      prepare(`INSERT INTO remote_credentials
          (project, remote_name, remote_url, auth_type, username, encrypted_credential)
        VALUES (?, ?, ?, ?, ?, ?)
        ON CONFLICT (project, remote_name) DO UPDATE SET
          remote_url = excluded.remote_url, auth_type = excluded.auth_type, username = excluded.username,
          encrypted_credential = excluded.encrypted_credential, updated_at = CURRENT_TIMESTAMP`).run(
        project,
        remoteName,
        remoteUrl,
        authType,
        username,
        secret,
      )
    },

    async getRemoteCredential(project, remoteName) {
      const select = `SELECT ${COLUMNS} FROM remote_credentials WHERE project = ? AND remote_name = ?`
      return reveal(prepare<Row>(select).get(project, remoteName))
    },

    async getCredentialByUrl(project, url) {
      const select = `SELECT ${COLUMNS} FROM remote_credentials WHERE project = ? ORDER BY id`
      const rows = prepare<Row>(select).all(project)
      const isSame = (row: Row) => normalizeUrl(row.remoteUrl) === normalizeUrl(url)
      // An exact match wins over a loose one, even if the loose one was saved earlier. Among
      // equals the lowest `id` wins, since the rows come ordered by it.
      return reveal(rows.find((row) => row.remoteUrl === url) ?? rows.find(isSame))
    },

    async getProjectCredentials(project) {
      // CURRENT_TIMESTAMP counts whole seconds, so `id` decides between entries made within the
      // same one.
      const select = `SELECT ${COLUMNS} FROM remote_credentials WHERE project = ? ORDER BY created_at DESC, id DESC`
      return prepare<Row>(select)
        .all(project)
        .map(({ secret, ...record }) => ({
          ...record,
          remoteUrl: withoutLogin(record.remoteUrl),
          hasCredential: secret !== null,
        }))
    },

    async deleteRemoteCredential(project, remoteName) {
      prepare('DELETE FROM remote_credentials WHERE project = ? AND remote_name = ?').run(project, remoteName)
    },

    forgetRemoteCredentials(project) {
      // Without the file nothing was ever saved, and returning here spares opening a database just
      // to empty it.
      if (!existsSync(path())) return
      // Compared with undefined on purpose: an empty project name deletes the rows of that name,
      // not those of all workspaces.
      if (project === undefined) prepare('DELETE FROM remote_credentials').run()
      else prepare('DELETE FROM remote_credentials WHERE project = ?').run(project)
    },
  }
}

function normalizeUrl(url: string): string {
  return url
    .replace(/\.git$/, '')
    .replace(/\/$/, '')
    .toLowerCase()
}

function createSchema(database: Database): void {
  // A copy of the data folder has all of it in this one file.
  database.pragma('journal_mode = DELETE')
  // Can run again on a file that has the table already. It leaves such a table as it is, so a
  // column added here doesn't reach existing files.
  database.exec(`
    CREATE TABLE IF NOT EXISTS remote_credentials (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      project TEXT NOT NULL,
      remote_name TEXT NOT NULL,
      remote_url TEXT NOT NULL,
      auth_type TEXT NOT NULL,
      username TEXT,
      encrypted_credential TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (project, remote_name)
    );
    CREATE INDEX IF NOT EXISTS idx_project_remote ON remote_credentials (project, remote_name);
  `)
}
