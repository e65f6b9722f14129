/*
 * Issues, finds, lists and revokes the keys by which programs reach a workspace. A lookup hashes
 * the given key again and searches for an equal hash. Revoking changes the status and leaves the
 * row, so lookups and lists go on returning it. Scopes pass through normalizeScopes both before
 * they are stored and after they are read.
 */
import { createHash, randomBytes } from 'node:crypto'
import { listOf, parseJson, textOf } from '../../../base/data/jsonValues.ts'
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import { commaSeparated } from '../../../base/text/commaSeparated.ts'
import { toIso } from './times.ts'

/** Lets a program into one workspace, in the name of whoever has made it. */
export interface ClientKey {
  id: number
  /** The workspace key. */
  workspaceId: string
  userId: number | null
  keyPrefix: string
  label: string | null
  scopes: string[]
  status: string
  /** What programs with this key have called the workspace, each time rightly. */
  knownAs: string[]
}

/** Of one workspace and one user; nobody sees or revokes somebody else's. */
export interface ListedKey extends Omit<ClientKey, 'knownAs'> {
  createdAt: string | null
  lastUsedAt: string | null
  revokedAt: string | null
}

interface Place {
  workspaceId: string
  userId: number
}

interface Row {
  id: number
  workspace_id: string
  user_id: number | null
  key_prefix: string
  label: string | null
  scopes: string | null
  status: string
  known_as: string | null
  created_at: string | null
  last_used_at: string | null
  revoked_at: string | null
}

/**
 * Counts the 'sk-' too, so five random digits remain by which a list can tell keys apart.
 */
const PREFIX_CHARS = 8

export type ClientKeys = ReturnType<typeof createClientKeys>

/** Only their hashes are kept: a key is shown once, to whoever makes it. */
export function createClientKeys(prepare: Prepare) {
  return {
    createClientApiKey({
      workspaceId,
      userId,
      label = '',
      scopes,
    }: Place & { label?: string; scopes?: unknown }) {
      // 24 bytes give 48 hex digits, so a key has 51 characters.
      const key = `sk-${randomBytes(24).toString('hex')}`
      const keyPrefix = key.slice(0, PREFIX_CHARS)
      const names = normalizeScopes(scopes)
      // An empty label and an empty list of scopes are both stored as NULL. The returned object
      // still has '' for the label, whereas a later lookup gives null.
      const { lastInsertRowid } = prepare(
        `INSERT INTO client_api_keys (workspace_id, user_id, key_hash, key_prefix, label, scopes, status)
         VALUES (?, ?, ?, ?, ?, ?, 'active')`,
      ).run(
        workspaceId,
        userId,
        hashOf(key),
        keyPrefix,
        label || null,
        names.length > 0 ? JSON.stringify(names) : null,
      )
      // Taken from this process, not read back from the row, so it may differ slightly from what a
      // list shows later.
      const createdAt = new Date().toISOString()
      const keyId = Number(lastInsertRowid)
      return { key, keyId, keyPrefix, workspaceId, label, scopes: names, status: 'active', createdAt }
    },

    /** A revoked one, too: the caller looks at its status. */
    getClientApiKeyByRawKey(key: string): ClientKey | null {
      // An empty key ends as null without a query.
      const row = key && prepare<Row>('SELECT * FROM client_api_keys WHERE key_hash = ?').get(hashOf(key))
      return row ? { ...keyOf(row), knownAs: listOf(parseJson(row.known_as ?? '')).map(textOf) } : null
    },

    // Replaces the whole list, so earlier names must be passed along with a new one.
    keepKnownAs: (keyId: number, names: readonly string[]): void =>
      void prepare('UPDATE client_api_keys SET known_as = ? WHERE id = ?').run(JSON.stringify(names), keyId),

    markClientApiKeyUsed: (keyId: number): void =>
      void prepare('UPDATE client_api_keys SET last_used_at = CURRENT_TIMESTAMP WHERE id = ?').run(keyId),

    // A key whose user_id is NULL appears in no list, as SQL's = doesn't hold for NULL;
    // revokeClientApiKey misses it for the same reason.
    listClientApiKeys: ({ workspaceId, userId }: Place): ListedKey[] =>
      prepare<Row>('SELECT * FROM client_api_keys WHERE workspace_id = ? AND user_id = ? ORDER BY id DESC')
        .all(workspaceId, userId)
        .map((row) => ({
          ...keyOf(row),
          createdAt: toIso(row.created_at),
          lastUsedAt: toIso(row.last_used_at),
          revokedAt: toIso(row.revoked_at),
        })),

    // True only for the call that makes the change. A repeated one finds no row, returns false and
    // leaves the first revoked_at as it was; an unknown id or somebody else's key gives false too.
    revokeClientApiKey: ({ workspaceId, userId }: Place, keyId: number): boolean =>
      prepare(
        `UPDATE client_api_keys SET status = 'revoked', revoked_at = CURRENT_TIMESTAMP
         WHERE id = ? AND workspace_id = ? AND user_id = ? AND status <> 'revoked'`,
      ).run(keyId, workspaceId, userId).changes > 0,

    /** When the installation changes hands. */
    revokeAllClientApiKeys: (): void =>
      void prepare(
        `UPDATE client_api_keys SET status = 'revoked', revoked_at = CURRENT_TIMESTAMP WHERE status <> 'revoked'`,
      ).run(),
  }
}

/**
 * Text is split at its commas; anything else is taken as a list, from which empty entries are
 * dropped.
 */
export function normalizeScopes(scopes: unknown): string[] {
  if (typeof scopes === 'string') return commaSeparated(scopes)
  return listOf(scopes).map(textOf).filter(Boolean)
}

/**
 * Stored hashes are compared for equality, so another algorithm or encoding would make every key
 * issued before unfindable.
 */
const hashOf = (key: string) => createHash('sha256').update(key).digest('hex')

const keyOf = (row: Row): Omit<ClientKey, 'knownAs'> => ({
  id: row.id,
  workspaceId: row.workspace_id,
  userId: row.user_id,
  keyPrefix: row.key_prefix,
  label: row.label,
  scopes: normalizeScopes(parseJson(row.scopes ?? '')),
  status: row.status,
})
