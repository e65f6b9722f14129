/**
 * The address under which the main window takes over a sign-in that has just ended; empty for any other.
 * Compared as plain text: only the server's own origin may hand over a token, and only on its two pages.
 */
export function normalizeKavroCallbackAppUrl(url: string, serverBaseUrl: string): string {
  if (url.startsWith(`${serverBaseUrl}/?token=`)) return `${serverBaseUrl}/app${url.slice(url.indexOf('?'))}`
  return url.startsWith(`${serverBaseUrl}/app?token=`) ? url : ''
}
