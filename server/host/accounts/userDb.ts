import { randomUUID } from 'node:crypto'
import type { Prepare } from '../../base/data/preparedStatements.ts'
import { messageOf } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Log } from '../../base/log.ts'

/** What a session token says of an account. */
export type AccountIdentity = Pick<
  RequestUser,
  'id' | 'username' | 'auth_mode' | 'kavro_org_id' | 'kavro_sub'
>

/** An account with its secrets, for the checks at sign-in only. */
export interface StoredAccount extends RequestUser {
  password_hash: string
  kavro_refresh_token: string | null
}

export interface CloudIdentity {
  sub: string
  org_id: string | null
  email?: string | null
  /** The employee's name as the organisation writes it. */
  display_name?: string | null
}

const IDENTITY = `id, username, COALESCE(NULLIF(auth_mode, ''), 'local') AS auth_mode, kavro_org_id, kavro_sub`
const PROFILE = `${IDENTITY}, created_at, last_login, display_name`

export type UserDb = ReturnType<typeof createUserDb>

/** The accounts of this installation. Except for `hasUsers`, a deactivated account doesn't exist. */
export function createUserDb(prepare: Prepare, log: Log) {
  return {
    /** True also when the only account is deactivated or the cloud's: nobody may then claim the installation. */
    hasUsers: (): boolean => prepare('SELECT 1 FROM users LIMIT 1').get() !== undefined,

    createUser(username: string, passwordHash: string): AccountIdentity {
      const { lastInsertRowid } = prepare('INSERT INTO users (username, password_hash) VALUES (?, ?)').run(
        username,
        passwordHash,
      )
      return {
        id: Number(lastInsertRowid),
        username,
        auth_mode: 'local',
        kavro_org_id: null,
        kavro_sub: null,
      }
    },

    getUserByUsername: (username: string): StoredAccount | undefined =>
      prepare<StoredAccount>(
        `SELECT ${PROFILE}, password_hash, kavro_refresh_token FROM users WHERE username = ? AND is_active = 1`,
      ).get(username),

    getUserById: (id: number): RequestUser | undefined =>
      prepare<RequestUser>(`SELECT ${PROFILE} FROM users WHERE id = ? AND is_active = 1`).get(id),

    /** Whoever has this installation to themselves; there is at most one. */
    getLocalAccount: (): AccountIdentity | undefined =>
      prepare<AccountIdentity>(
        `SELECT ${IDENTITY} FROM users
         WHERE COALESCE(NULLIF(auth_mode, ''), 'local') = 'local' AND is_active = 1 ORDER BY id LIMIT 1`,
      ).get(),

    /** Never fails: on a full disk, who can't sign in can't make room either. */
    updateLastLogin(id: number): void {
      try {
        prepare('UPDATE users SET last_login = CURRENT_TIMESTAMP WHERE id = ?').run(id)
      } catch (error) {
        log.warn('The time of a sign-in could not be noted:', messageOf(error))
      }
    },

    updatePassword(id: number, passwordHash: string): true {
      prepare('UPDATE users SET password_hash = ? WHERE id = ? AND is_active = 1').run(passwordHash, id)
      return true
    },

    /** The enciphered token with which the cloud recognises a member. */
    getUserRefreshTokenById: (id: number) =>
      prepare<AccountIdentity & Pick<StoredAccount, 'kavro_refresh_token'>>(
        `SELECT ${IDENTITY}, kavro_refresh_token FROM users WHERE id = ? AND is_active = 1`,
      ).get(id) ?? null,

    updateKavroRefreshToken(id: number, encryptedToken: string | null): true {
      prepare('UPDATE users SET kavro_refresh_token = ? WHERE id = ? AND is_active = 1').run(
        encryptedToken || null,
        id,
      )
      return true
    },

    /** The members who signed in here, the latest first. */
    listKavroCloudUsers(): AccountIdentity[] {
      try {
        return prepare<AccountIdentity>(
          `SELECT ${IDENTITY} FROM users WHERE auth_mode = 'kavro-cloud' AND is_active = 1
           ORDER BY last_login DESC NULLS LAST, id`,
        ).all()
      } catch (error) {
        log.error('Listing the cloud accounts failed:', messageOf(error))
        return []
      }
    },

    /**
     * Stores a member as the cloud describes them. A new token means that they have just signed in, which
     * also brings back a deactivated account; without one the stored token and the account's state stay.
     */
    upsertKavroUser(identity: CloudIdentity, encryptedToken: string | null): RequestUser {
      const known = prepare<{ id: number; username: string }>(
        'SELECT id, username FROM users WHERE kavro_sub = ?',
      ).get(identity.sub)
      return prepare<RequestUser>(
        `INSERT INTO users
           (username, password_hash, auth_mode, kavro_sub, kavro_org_id, kavro_refresh_token, display_name)
         VALUES (@username, @password, 'kavro-cloud', @sub, @org, @token, @name)
         ON CONFLICT (kavro_sub) WHERE kavro_sub IS NOT NULL DO UPDATE SET
           username = excluded.username,
           auth_mode = excluded.auth_mode,
           kavro_org_id = excluded.kavro_org_id,
           kavro_refresh_token = COALESCE(excluded.kavro_refresh_token, kavro_refresh_token),
           display_name = COALESCE(excluded.display_name, display_name),
           is_active = CASE WHEN excluded.kavro_refresh_token IS NULL THEN is_active ELSE 1 END
         RETURNING ${PROFILE}`,
      ).get({
        username: usernameFor(identity, known),
        // No password hashes to this, so that a member never signs in with one.
        password: `kavro-cloud:${randomUUID()}`,
        sub: identity.sub,
        org: identity.org_id,
        token: encryptedToken || null,
        name: identity.display_name || null,
      })!
    },
  }

  /** The e-mail address, unless it already names another account: the cloud may give it to a successor. */
  function usernameFor({ email, sub }: CloudIdentity, known?: { id: number; username: string }): string {
    if (!email) return known?.username ?? sub
    const owner = prepare<{ id: number }>('SELECT id FROM users WHERE username = ?').get(email)
    return owner === undefined || owner.id === known?.id ? email : `${email} (${sub})`
  }
}
