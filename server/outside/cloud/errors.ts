import { AppError } from '../../base/errors.ts'

export const cloudUnavailable = () =>
  new AppError('KAVRO_CLOUD_UNAVAILABLE', '本实例没有连接企业云服务', { statusCode: 503 })

export const secretUnreadable = () =>
  new AppError('KAVRO_SECRET_UNREADABLE', 'The stored secret has an unknown form')

export const keyMissing = () =>
  new AppError('KAVRO_ENC_KEY_MISSING', 'KAVRO_ENC_KEY is required when Kavro Cloud OAuth is configured')

export const keyInvalid = () =>
  new AppError('KAVRO_ENC_KEY_INVALID', 'KAVRO_ENC_KEY must be 32 bytes or 64 hex characters')
