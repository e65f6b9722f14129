import type { Log } from '../../base/log.ts'
import type { Variables } from '../../base/processes.ts'
import development from './development.json' with { type: 'json' }
import { tokenSecretRefused } from './errors.ts'

const SHORTEST_SECRET = 32

/** The secret that signs session tokens. Fails in production rather than sign with one that others may know. */
export function resolveTokenSecret(variables: Variables, log: Log): string {
  const secret = variables.JWT_SECRET?.trim() ?? ''
  if (variables.NODE_ENV !== 'production') {
    if (secret !== '') return secret
    log.warn('[WARN] 未设置 JWT_SECRET,正在使用开发期默认密钥。生产部署前务必配置。')
    return development.tokenSecret
  }
  if (secret === '')
    throw tokenSecretRefused('生产环境必须设置 JWT_SECRET 环境变量(建议 32 字节以上强随机值)。')
  if (secret === development.tokenSecret) {
    throw tokenSecretRefused('JWT_SECRET 仍为开发期默认值,该值在源码中公开可读,生产环境禁止使用。')
  }
  if (secret.length < SHORTEST_SECRET) {
    throw tokenSecretRefused('JWT_SECRET 长度不足 32 字符,强度不够,生产环境拒绝启动。')
  }
  return secret
}
