import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isJsonObject, parseJson, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import type { CloudSecrets } from './cloudSecrets.ts'
import { secretStoreDamaged } from './errors.ts'

/** A tool server that the organisation has delivered, as far as it decides who gets to see its secrets. */
export interface DeliveredServer {
  cloudManaged?: boolean
  url?: string
  command?: string
  args?: readonly string[]
}

/** What a secret belongs to; `field` tells several secrets of one thing apart. */
interface SecretOwner {
  orgId: string
  /** What sort of thing it is: "mcp", for instance. */
  kind: string
  id: string
  field?: string
}

/** The sealed secrets by their references. */
type Stored = Record<string, unknown>

export type SecretStore = ReturnType<typeof createSecretStore>

const PLACEHOLDER = /^\$\{kavro-secret:([\w.:-]+)\}$/

/**
 * Passwords and tokens of tool servers and mailboxes, enciphered in a file of their own. Configuration files
 * hold placeholders, which give way to the secret only when a server is started or connected.
 */
export function createSecretStore({ paths, stateFiles, log }: Environment, secrets: CloudSecrets) {
  const file = () => join(paths.getSorvaneDir(), 'kavro-secrets.json')

  async function change(work: (stored: Stored) => Stored | undefined): Promise<void> {
    await stateFiles.update(file(), (stored = {}) => work(understand(stored)), { mode: 0o600 })
  }

  /** At once, since tool servers are mounted in one go. */
  function read(reference: string): string {
    let text: string
    try {
      text = readFileSync(file(), 'utf8')
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return ''
      throw error
    }
    return textOf(understand(parseJson(text))[reference])
  }

  /** Where the secrets of a server go. Its program stays the same when the whole installation moves. */
  function destinationOf({ url, command = '', args = [] }: DeliveredServer): string {
    if (url) return new URL(url).href
    return JSON.stringify([command, ...args].map((part) => part.replaceAll(paths.getAppHomeDir(), '{root}')))
  }

  return {
    /** Without a key nothing can be kept here, and passwords have to go elsewhere. */
    canUseEncryptedSecretStore(): boolean {
      try {
        secrets.assertKey()
        return true
      } catch {
        return false
      }
    },

    buildKavroSecretRef({ orgId, kind, id, field = 'value' }: SecretOwner): string {
      const parts = [orgId, kind, id, field].map((part) => part.trim())
      if (parts.includes('')) throw new TypeError('Kavro secret ref requires orgId / kind / id / field')
      return ['kavro', ...parts.map(plainPart)].join(':')
    },

    /** Stands for the whole of a header or variable, never for a piece of it. */
    buildKavroSecretPlaceholder(reference: string): string {
      const placeholder = `\${kavro-secret:${reference}}`
      if (!PLACEHOLDER.test(placeholder)) throw new TypeError(`Invalid Kavro secret ref: ${reference}`)
      return placeholder
    },

    /**
     * A secret that came with a tool server is sealed for its address, or for its program: placeholders of any
     * other server don't get it. One without a server is never put in place of a placeholder.
     */
    async setKavroSecret(reference: string, value: string, server?: DeliveredServer): Promise<void> {
      const sealed = secrets.encryptKavroSecret(value, server && destinationOf(server))
      await change((stored) => ({ ...stored, [reference]: sealed }))
    },

    /** Null when there is none; fails for one that was sealed for a tool server, or with another key. */
    async getKavroSecret(reference: string): Promise<string | null> {
      return secrets.decryptKavroSecret(read(reference)) || null
    },

    async deleteKavroSecret(reference: string): Promise<void> {
      await change(({ [reference]: found, ...others }) => (found === undefined ? undefined : others))
    },

    /** Headers or variables as the server gets them; without those whose secret it may not have. */
    resolveKavroSecretPlaceholders(
      values: Readonly<Record<string, string>>,
      { mcpServer, server }: { mcpServer: string; server: DeliveredServer },
    ): Record<string, string> {
      const resolved: Record<string, string> = {}
      for (const [name, value] of Object.entries(values)) {
        const reference = PLACEHOLDER.exec(String(value).trim())?.[1]
        if (reference === undefined) {
          resolved[name] = value
          continue
        }
        try {
          if (server.cloudManaged !== true) throw new Error('Only delivered servers have secrets')
          const secret = secrets.decryptKavroSecret(read(reference), destinationOf(server))
          if (secret === '') throw new Error('There is no such secret')
          resolved[name] = secret
        } catch (error) {
          log.warn(`[KavroSecrets] ${mcpServer} goes without its ${name}:`, messageOf(error))
        }
      }
      return resolved
    },

    /** All that a delivered server has, in one go. */
    async replaceServerSecrets(
      { orgId, id }: Pick<SecretOwner, 'orgId' | 'id'>,
      values: Readonly<Record<string, string>>,
      server: DeliveredServer,
    ): Promise<void> {
      const start = `${['kavro', ...[orgId, 'mcp', id].map((part) => plainPart(part.trim()))].join(':')}:`
      await change((stored) => {
        const others = Object.entries(stored).filter(([reference]) => !reference.startsWith(start))
        const isSame = others.length === Object.keys(stored).length && Object.keys(values).length === 0
        if (isSame) return undefined
        const sealed = Object.entries(values).map(([reference, value]) => [
          reference,
          secrets.encryptKavroSecret(value, destinationOf(server)),
        ])
        return Object.fromEntries([...others, ...sealed])
      })
    },

    /** What an organisation has delivered goes with it. */
    async forgetOrganisationSecrets(orgId: string): Promise<void> {
      const start = `kavro:${plainPart(orgId.trim())}:`
      await change((stored) => {
        const kept = Object.entries(stored).filter(([reference]) => !reference.startsWith(start))
        return kept.length === Object.keys(stored).length ? undefined : Object.fromEntries(kept)
      })
    },

    /** All of them, also from a damaged file. */
    forgetSecrets: (): Promise<void> => stateFiles.inTurn(file(), () => rm(file(), { force: true })),
  }
}

function understand(stored: unknown): Stored {
  if (!isJsonObject(stored)) throw secretStoreDamaged()
  return stored
}

/** Names of other scripts lose all their letters, so a digest tells them apart. */
function plainPart(part: string): string {
  const plain = part.replace(/[^\w.-]/g, '-')
  if (plain === part) return part
  return `${plain}-${createHash('sha256').update(part).digest('hex').slice(0, 12)}`
}
