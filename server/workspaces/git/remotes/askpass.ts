import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import type { Variables } from '../../../base/processes/processes.ts'

export interface RemoteLogin {
  /** The remote that is meant to see it. */
  url: string
  username: string
  /** Empty where a token stands in for the name. */
  password: string
}

/** Answers the variables with which one git process finds its questions answered. */
export type AnswerQuestions = (login: RemoteLogin) => Promise<Variables>

/**
 * Git asks, for instance, "Password for 'https://name@host': ". Only the questions of the remote itself are
 * answered: a redirect or a submodule makes git ask for other hosts.
 */
const PROGRAM = `#!/bin/sh
case "$1" in
  "$LOGIN_ASKS_NAME'"* | "$LOGIN_ASKS_NAME/"*)
    printf '%s\\n' "$LOGIN_NAME" ;;
  "$LOGIN_ASKS_PASSWORD'"* | "$LOGIN_ASKS_PASSWORD/"* | "$LOGIN_ASKS_PASSWORD_ENCODED'"* | "$LOGIN_ASKS_PASSWORD_ENCODED/"*)
    printf '%s\\n' "$LOGIN_PASSWORD" ;;
  *) exit 1 ;;
esac
`

export const secretOf = ({ username, password }: RemoteLogin) => password || username

export function createAskpass({ paths }: Pick<Environment, 'paths'>): AnswerQuestions {
  return async (login) => {
    // It holds no secret: the answers are variables of the git process.
    const program = join(paths.getSystemCacheDir(), 'git-askpass')
    await writeFileAtomic(program, PROGRAM, { mode: 0o700 })

    const [, nameInUrl = '', host = ''] = /^https:\/\/(?:([^/@:]*)[^/@]*@)?([^/?#]+)/.exec(login.url) ?? []
    const name = nameInUrl ? decodeName(nameInUrl) : login.username
    const asksPassword = (shown: string) => `Password for 'https://${shown}@${host}`
    return {
      GIT_ASKPASS: program,
      LOGIN_ASKS_NAME: `Username for 'https://${host}`,
      LOGIN_NAME: name,
      LOGIN_ASKS_PASSWORD: asksPassword(name),
      // Newer versions of git write the name as it stands in an address.
      LOGIN_ASKS_PASSWORD_ENCODED: asksPassword(encodeName(name)),
      // Where the address has a name, git asks for nothing but the password, which then has to be the token.
      LOGIN_PASSWORD: nameInUrl ? secretOf(login) : login.password,
    }
  }
}

function encodeName(name: string): string {
  return encodeURIComponent(name).replace(
    /[!'()*]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  )
}

/** A name or password as it is meant; in an address it stands in codes. */
export function decodeName(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}
