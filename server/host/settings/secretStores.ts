import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { type JsonRecord, recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import type { ProcessResult } from '../../base/processes/processes.ts'
import { keychainFailed, secretRefRequired } from './errors.ts'

/** Keeps secrets apart from every document that is shown or copied, each under a text reference. */
export interface SecretStore {
  readonly type: 'file' | 'keychain'
  getSecret(secretRef: string): Promise<string | null>
  /** Answers the reference. */
  setSecret(secretRef: string, value: string): Promise<string>
  /** A reference that isn't there is no error. */
  deleteSecret(secretRef: string): Promise<void>
  /** Whether a value that isn't empty is stored. */
  hasSecret(secretRef: string): Promise<boolean>
  /** Empty for a keychain, which only answers for names that one knows. */
  listSecretRefs(): Promise<string[]>
}

/** Secrets in one JSON file that only its owner may read. */
export function createFileSecretStore(
  { stateFiles, log }: Pick<Environment, 'stateFiles' | 'log'>,
  path: string,
): SecretStore {
  /** A file that can't be read holds nothing for a reader; a writer is never told so. */
  async function readAll(): Promise<JsonRecord> {
    try {
      return recordOf(await stateFiles.read(path))
    } catch (error) {
      log.warn('[Secrets] The stored secrets could not be read:', messageOf(error))
      return {}
    }
  }

  async function change(apply: (secrets: JsonRecord) => JsonRecord | undefined): Promise<void> {
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    await stateFiles.update(path, (stored) => apply(recordOf(stored)), { damaged: 'setAside', mode: 0o600 })
  }

  async function getSecret(secretRef: string): Promise<string | null> {
    const value = (await readAll())[secretRef]
    return typeof value === 'string' ? value : null
  }

  return {
    type: 'file',
    getSecret,
    async setSecret(secretRef, value) {
      await change((secrets) => ({ ...secrets, [secretRef]: value }))
      return secretRef
    },
    async deleteSecret(secretRef) {
      await change((secrets) => {
        if (!Object.hasOwn(secrets, secretRef)) return undefined
        const { [secretRef]: _, ...others } = secrets
        return others
      })
    },
    hasSecret: async (secretRef) => Boolean(await getSecret(secretRef)),
    listSecretRefs: async () => Object.keys(await readAll()),
  }
}

/** Secrets as generic passwords in the user's macOS keychain, through the system's own tool. */
export function createKeychainSecretStore(
  { processes, variables }: Pick<Environment, 'processes' | 'variables'>,
  options: { serviceName?: string } = {},
): SecretStore {
  const service = options.serviceName || variables.KAVRO_KEYCHAIN_SERVICE_NAME || 'KavroTembry'

  /** Answers the tool's output, or null for an item that isn't there. */
  async function security(args: string[], input = '', secret = ''): Promise<string | null> {
    let result: ProcessResult
    try {
      result = await processes.run('security', args, { input })
    } catch (error) {
      const code = codeOf(error) ?? '原因不明'
      throw keychainFailed(
        `无法启动 security（${code}）；没有系统钥匙串时，请将 KAVRO_SECRET_STORE 设为 file`,
      )
    }
    if (result.code === 0) return result.stdout.toString('utf8').trim()
    const reason = result.stderr.toString('utf8').trim()
    if (reason.includes('could not be found')) return null
    const shown = secret ? reason.replaceAll(secret, '***') : reason
    throw keychainFailed(`${shown}（退出码 ${result.code ?? '无'}）`)
  }

  const item = (secretRef: string) => ['-a', secretRef.trim(), '-s', service]

  async function getSecret(secretRef: string): Promise<string | null> {
    if (!secretRef.trim()) return null
    return (await security(['find-generic-password', ...item(secretRef), '-w'])) || null
  }

  return {
    type: 'keychain',
    getSecret,
    async setSecret(secretRef, value) {
      if (!secretRef.trim()) throw secretRefRequired()
      // As a line of its input: everybody on the machine can read the arguments of a program.
      const command = ['add-generic-password', '-U', ...item(secretRef), '-w', value]
      await security(['-i'], `${command.map(quoted).join(' ')}\n`, value)
      // It may end well although a line of its input has failed.
      if (((await getSecret(secretRef)) ?? '') !== value.trim()) {
        throw keychainFailed('找不到可用的钥匙串，密钥没有保存')
      }
      return secretRef
    },
    async deleteSecret(secretRef) {
      if (secretRef.trim()) await security(['delete-generic-password', ...item(secretRef)])
    },
    hasSecret: async (secretRef) => Boolean(await getSecret(secretRef)),
    listSecretRefs: async () => [],
  }
}

/** One word of a line for the tool. A line break would begin another command. */
function quoted(word: string): string {
  if (/[\r\n]/.test(word)) throw keychainFailed('密钥或名称中不能有换行')
  return `"${word.replace(/["\\]/g, '\\$&')}"`
}
