/** The signed-in account as every route sees it: its row without secrets. */
export interface RequestUser {
  id: number
  username: string
  created_at: string | null
  last_login: string | null
  auth_mode: 'local' | 'kavro-cloud'
  kavro_org_id: string | null
  kavro_sub: string | null
  display_name: string | null
}

declare module 'fastify' {
  interface FastifyRequest {
    /** Set on every route that is mounted behind the session check. */
    user: RequestUser
  }
}
