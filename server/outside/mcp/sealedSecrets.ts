import { createCipheriv, createDecipheriv, createHmac } from 'node:crypto'
import { join, relative, sep } from 'node:path'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { ownSecret } from '../../base/installation/ownSecret.ts'
import { isSecretName, redact, redactUrlSecrets } from '../../base/text/redaction.ts'
import type { StoredServer } from './serverEntry.ts'

const PREFIX = 'kavro-sealed:'
const ALGORITHM = 'aes-256-gcm'
const IV_BYTES = 12
const TAG_BYTES = 16
/** Anything shorter is a switch or a number. */
const SHORTEST_SECRET = 6
/** They move along with the installation. */
const IS_PATH = /^(~|\/|[a-z]:[\\/])/i

export interface SealedSecrets {
  /** The server as the file at this path may hold it. */
  seal(configPath: string, server: StoredServer): StoredServer
  /** The same with what people have typed in. What was sealed elsewhere stays as it is. */
  open(configPath: string, server: StoredServer): StoredServer
}

/**
 * The files in which tool servers stand lie where agents work, in their homes and in workspaces, and go along with a
 * folder that somebody sends. So what people have typed in for a server is enciphered there.
 */
export function createSealedSecrets({ paths }: Pick<Environment, 'paths'>): SealedSecrets {
  let known: Buffer | undefined
  const key = () => {
    known ??= Buffer.from(ownSecret(join(paths.getSorvaneDir(), '.tool-server-key')), 'hex')
    return known
  }

  /** Nobody gets to see the secrets of another user by copying them into a file of theirs. */
  function purposeOf(configPath: string): string {
    const system = paths.getSystemDir()
    return isPathInside(system, configPath) ? relative(system, configPath).split(sep).join('/') : 'workspace'
  }

  function encipher(text: string, purpose: string): string {
    if (text.startsWith(PREFIX)) return text
    // The same text looks the same each time, so that a file changes only where somebody has changed something.
    const iv = createHmac('sha256', key()).update(`${purpose}\0${text}`).digest().subarray(0, IV_BYTES)
    const cipher = createCipheriv(ALGORITHM, key(), iv).setAAD(Buffer.from(purpose))
    const bytes = [iv, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]
    return PREFIX + Buffer.concat(bytes).toString('base64url')
  }

  function decipher(text: string, purpose: string): string {
    if (!text.startsWith(PREFIX)) return text
    const bytes = Buffer.from(text.slice(PREFIX.length), 'base64url')
    try {
      const decipher = createDecipheriv(ALGORITHM, key(), bytes.subarray(0, IV_BYTES))
      decipher.setAAD(Buffer.from(purpose)).setAuthTag(bytes.subarray(-TAG_BYTES))
      const opened = decipher.update(bytes.subarray(IV_BYTES, -TAG_BYTES))
      return Buffer.concat([opened, decipher.final()]).toString('utf8')
    } catch {
      return text
    }
  }

  return {
    seal(configPath, server) {
      const purpose = purposeOf(configPath)
      return changeTexts(server, (text, isSecret) => (isSecret ? encipher(text, purpose) : text))
    },
    open(configPath, server) {
      const purpose = purposeOf(configPath)
      return changeTexts(server, (text) => decipher(text, purpose))
    },
  }
}

/** Goes through the texts of a server in which a secret can stand. */
function changeTexts(
  server: StoredServer,
  change: (text: string, isSecret: boolean) => string,
): StoredServer {
  const { env, headers, url, args } = server
  const inside = (values: unknown) => {
    if (!isJsonObject(values)) return values
    const changed = Object.entries(values).map(([name, value]) => [
      name,
      typeof value === 'string' ? change(value, isTypedIn(value)) : value,
    ])
    return Object.fromEntries(changed)
  }
  return {
    ...server,
    ...(env !== undefined && { env: inside(env) }),
    ...(headers !== undefined && { headers: inside(headers) }),
    ...(typeof url === 'string' && { url: change(url, opensSomething(url)) }),
    ...(Array.isArray(args) && {
      args: args.map((each, at) =>
        typeof each === 'string' ? change(each, isSecretFlag(args[at - 1]) || redact(each) !== each) : each,
      ),
    }),
  }
}

/** Placeholders hold no secret. */
const isTypedIn = (value: string) =>
  value.length >= SHORTEST_SECRET && !value.includes('${') && !IS_PATH.test(value)

/** Some services give each person an address of their own, and ask for nothing else. */
const opensSomething = (url: string) =>
  redactUrlSecrets(url) !== url || /[\w-]{16,}/.test(URL.canParse(url) ? new URL(url).pathname : '')

/** Such as `--api-key`, which the key follows. */
export const isSecretFlag = (argument: unknown) =>
  /^--?[\w-]+$/.test(String(argument)) && isSecretName(String(argument))
