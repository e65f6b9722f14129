import { createHash, randomBytes } from 'node:crypto'

/** How long a person may take on the cloud's pages. */
export const LIFE_SEC = 600
const PATH = '/api/auth/kavro/handoff'
const RECONNECTION = '.reconnection'

export interface SignInBeginning {
  /** Travels to the cloud and back. */
  state: string
  setCookie: string
}

/**
 * A sign-in ends only in the browser that began it. That browser keeps a secret, the cloud gets its digest
 * and hands a code out for it, and the code can be exchanged only with the secret. The secret names its own
 * time, so nothing has to be kept here: a sign-in survives a restart.
 */
export function beginSignIn(isSecure: boolean, now = Date.now(), purpose = ''): SignInBeginning {
  const secret = `${now}.${randomBytes(32).toString('base64url')}${purpose}`
  const state = digest(secret)
  return { state, setCookie: cookie(state, secret, LIFE_SEC, isSecure) }
}

/** One with which the installation is to be enrolled anew; the secret says so. */
export const beginReconnection = (isSecure: boolean) => beginSignIn(isSecure, Date.now(), RECONNECTION)
export const isReconnection = (secret: string): boolean => secret.endsWith(RECONNECTION)

/** The browser's secret for this state; null when it has none, or has taken too long. */
export function findSignInSecret(state: string, cookies = '', now = Date.now()): string | null {
  const start = `${cookieName(state)}=`
  const found = cookies.split(/; */).find((each) => each.startsWith(start))
  const secret = found?.slice(start.length) ?? ''
  const isInTime = now - Number.parseInt(secret, 10) < LIFE_SEC * 1000
  return isInTime && digest(secret) === state ? secret : null
}

/** Takes the secret from the browser, so that it serves once. */
export const endSignIn = (state: string): string => cookie(state, '', 0, false)

function cookie(state: string, value: string, maxAge: number, isSecure: boolean): string {
  // Lax, since the browser comes back from another site.
  const attributes = `Path=${PATH}; Max-Age=${maxAge}; HttpOnly; SameSite=Lax${isSecure ? '; Secure' : ''}`
  return `${cookieName(state)}=${value}; ${attributes}`
}

/** Each sign-in has its own: people begin in two tabs, and cookies don't tell ports apart. */
const cookieName = (state: string) => `kavro-sign-in-${state.slice(0, 12)}`
const digest = (secret: string) => createHash('sha256').update(secret).digest('base64url')
