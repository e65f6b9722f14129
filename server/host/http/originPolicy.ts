import type { IncomingHttpHeaders } from 'node:http'
import type { Variables } from '../../base/processes.ts'

/** The origins from which pages may call across origins, besides the server's own. */
export function readAllowedOrigins(variables: Variables): string[] {
  return (variables.ALLOWED_ORIGINS ?? '')
    .split(',')
    .map((origin) => origin.trim())
    .filter((origin) => origin !== '')
}

export function isRequestOriginAllowed(
  { headers }: { headers: IncomingHttpHeaders },
  allowedOrigins: readonly string[],
): boolean {
  return isOriginAllowed({
    origin: headers.origin,
    host: headers.host,
    secFetchSite: headers['sec-fetch-site'],
    secFetchMode: headers['sec-fetch-mode'],
    allowedOrigins,
  })
}

export function isOriginAllowed({
  origin,
  host,
  secFetchSite,
  secFetchMode,
  allowedOrigins = [],
}: {
  origin?: string | undefined
  host?: string | undefined
  secFetchSite?: string | string[] | undefined
  secFetchMode?: string | string[] | undefined
  allowedOrigins?: readonly string[]
}): boolean {
  if (!origin || allowedOrigins.includes(origin)) return true
  // Browsers name the origin of a same-origin POST too.
  if (host && URL.parse(origin)?.host === host) return true
  // A form of our own page: its referrer policy blanks the origin. Scripts can't set the other two headers.
  return origin === 'null' && secFetchSite === 'same-origin' && secFetchMode === 'navigate'
}
