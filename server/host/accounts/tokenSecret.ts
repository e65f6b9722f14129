import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { isUnderDesktopShell } from '../../base/installation/desktopShell.ts'
import { ownSecret } from '../../base/installation/ownSecret.ts'
import { tokenSecretRefused } from './errors.ts'

const SHORTEST_SECRET = 32

/**
 * The secret that signs session tokens. Every installation has one of its own: with a secret that stands in the
 * source, any web page could sign itself in. Who serves others has to name theirs; the desktop's own lies in the
 * data folder, which is closed to agents: they could sign themselves in as well.
 */
export function resolveTokenSecret({ variables, paths }: Pick<Environment, 'variables' | 'paths'>): string {
  const secret = variables.JWT_SECRET?.trim() ?? ''
  const isProduction = variables.NODE_ENV === 'production'
  if (secret === '' && (!isProduction || isUnderDesktopShell(variables))) {
    return ownSecret(join(paths.getSorvaneDir(), '.token-secret'))
  }
  if (!isProduction) return secret
  if (secret === '')
    throw tokenSecretRefused('生产环境必须设置 JWT_SECRET 环境变量(建议 32 字节以上强随机值)。')
  if (secret.length < SHORTEST_SECRET) {
    throw tokenSecretRefused('JWT_SECRET 长度不足 32 字符,强度不够,生产环境拒绝启动。')
  }
  return secret
}
