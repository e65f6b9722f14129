import { decodeName } from './askpass.ts'
import type { RemoteCredential } from './remoteCredentials.ts'

/**
 * People paste addresses that hold a password. It would stand on git's command line, in the settings of the
 * repository and on the page; beside the address it is kept like any other. One that is given there counts more.
 */
export function takeLoginOut(
  url: string,
  given: RemoteCredential | null,
): { address: string; credential: RemoteCredential | null } {
  // Git is helped to sign in over HTTPS alone: elsewhere the password has to stay where it is.
  const [start, name, password] = /^https:\/\/([^\s/?#:@]*):([^\s/?#]*)@/.exec(url) ?? []
  if (start === undefined || name === undefined || password === undefined)
    return { address: url, credential: given }
  const address = `https://${url.slice(start.length)}`
  if (given && given.authType !== 'none') return { address, credential: given }
  // So some hosts take a token in place of the name.
  const isToken = password === '' || password === 'x-oauth-basic'
  const credential = isToken
    ? { authType: 'token', username: null, credential: decodeName(name) }
    : { authType: 'userpass', username: decodeName(name), credential: decodeName(password) }
  return { address, credential }
}
