/** Who an agent run acts for. Both spellings are there for code that reads account rows or socket users. */
export interface RuntimeUserContext {
  id: number | null
  userId: number | null
  username: string | null
  auth_mode: string
  authMode: string
  kavro_org_id: string | null
  orgId: string | null
  kavro_sub: string | null
}

type Maybe<T> = T | null | undefined

interface KnownUser {
  id?: Maybe<number>
  userId?: Maybe<number>
  username?: Maybe<string>
  auth_mode?: Maybe<string>
  authMode?: Maybe<string>
  kavro_org_id?: Maybe<string>
  orgId?: Maybe<string>
  kavro_sub?: Maybe<string>
  kavroSub?: Maybe<string>
}

/** Takes an account row or a socket's user, and never passes on a password hash or a token. */
export function buildRuntimeUserContext(user: KnownUser): RuntimeUserContext
export function buildRuntimeUserContext(user: Maybe<KnownUser>): RuntimeUserContext | null
export function buildRuntimeUserContext(user: Maybe<KnownUser>): RuntimeUserContext | null {
  if (!user) return null
  return {
    id: user.id || user.userId || null,
    userId: user.userId || user.id || null,
    username: user.username || null,
    auth_mode: user.auth_mode || user.authMode || 'local',
    authMode: user.authMode || user.auth_mode || 'local',
    kavro_org_id: user.kavro_org_id || user.orgId || null,
    orgId: user.orgId || user.kavro_org_id || null,
    kavro_sub: user.kavro_sub || user.kavroSub || null,
  }
}
