import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import type { ProcessResult } from '../../base/processes.ts'
import { keychainFailed, secretRefRequired } from './errors.ts'
import type { SecretStore } from './secretStore.ts'

/** Secrets as generic passwords in the user's macOS keychain, through the system's own tool. */
export function createKeychainSecretStore(
  { processes, variables }: Pick<Environment, 'processes' | 'variables'>,
  options: { serviceName?: string } = {},
): SecretStore {
  const service = options.serviceName || variables.KAVRO_KEYCHAIN_SERVICE_NAME || 'KavroTembry'

  /** Answers the tool's output, or null for an item that isn't there. */
  async function security(args: string[], secret = ''): Promise<string | null> {
    let result: ProcessResult
    try {
      result = await processes.run('security', args)
    } catch (error) {
      // The starter's own error lists the arguments, and with them the secret.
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
      const added = await security(['add-generic-password', '-U', ...item(secretRef), '-w', value], value)
      // What could not be found is then the keychain itself.
      if (added === null) throw keychainFailed('找不到可用的钥匙串，密钥没有保存')
      return secretRef
    },
    async deleteSecret(secretRef) {
      if (secretRef.trim()) await security(['delete-generic-password', ...item(secretRef)])
    },
    hasSecret: async (secretRef) => Boolean(await getSecret(secretRef)),
  }
}
