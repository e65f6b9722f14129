/*
 * Holds the errors of the settings code, each an `AppError` with a fixed code and, nearly always,
 * an HTTP status. The config resolver recognises `KavroAiConfigurationError` by `instanceof`, and
 * either shows it to the page or turns it into `AiServiceNotConfiguredError` before a run. The
 * functions only build an error; the caller has to throw it.
 */
import { AppError } from '../../base/errors.ts'

/** The organisation's provider can't be used. Carries no cause: it could tell of keys. */
export class KavroAiConfigurationError extends AppError {
  readonly clientMessage: string

  constructor(code: 'KAVRO_AI_CONFIG_MISSING' | 'KAVRO_AI_CONFIG_INVALID') {
    // The code serves as the message too, so logs and callers see no user wording; that is kept in
    // `clientMessage`.
    super(code, code, { statusCode: 409 })
    this.name = 'KavroAiConfigurationError'
    this.clientMessage =
      code === 'KAVRO_AI_CONFIG_MISSING'
        ? '企业 AI 配置尚未就绪，请由管理员在 Kavro Cloud 配置后重新同步企业配置。'
        : '企业 AI 配置无法读取，请重新同步企业配置；若仍未恢复，请联系管理员。'
  }
}

/** No run can start; the message tells the user what to do about it. */
export class AiServiceNotConfiguredError extends AppError {
  readonly clientMessage: string

  /**
   * The resolver puts the code of the organisation's error into `details.reason`, so the cause
   * stays readable behind the common code.
   */
  constructor(clientMessage: string, details: Record<string, unknown> = {}) {
    super('AI_SERVICE_NOT_CONFIGURED', clientMessage, { statusCode: 409, details })
    this.clientMessage = clientMessage
  }
}

export const settingsChanged = () =>
  new AppError('SETTINGS_CHANGED', '设置已在别处改过，这次没有保存。请刷新页面后再改', { statusCode: 409 })

export const rootForbidden = () =>
  new AppError('ROOT_FORBIDDEN', '这里存放着系统或其他个人文件，请选择或新建一个单独的文件夹。', {
    statusCode: 400,
  })

export const envProviderMissing = () =>
  new AppError('ENV_PROVIDER_MISSING', '未检测到可导入的环境变量 Provider 配置', { statusCode: 400 })

export const providerUnknown = () =>
  new AppError('PROVIDER_UNKNOWN', '设置中没有这个服务商，请刷新页面后重新选择', { statusCode: 404 })

export const providerSwitchedOff = (label: string) =>
  new AppError('PROVIDER_SWITCHED_OFF', `“${label}”尚未启用，请先在设置中启用它`, { statusCode: 409 })

export const providerIncomplete = (label: string) =>
  new AppError('PROVIDER_INCOMPLETE', `“${label}”还缺少 API Key 或服务地址，请先填写并保存`, {
    statusCode: 409,
  })

export const providerUnsupported = () =>
  new AppError(
    'PROVIDER_UNSUPPORTED',
    '初始化流程仅支持 Kavro Cloud、智谱 GLM、火山引擎、MiniMax 或 DeepSeek',
    { statusCode: 400 },
  )

/**
 * The connection test throws this before it looks at the token, once the default address of the
 * provider's type has failed to fill the gap.
 */
export const baseUrlRequired = () =>
  new AppError('BASE_URL_REQUIRED', 'Base URL 不能为空', { statusCode: 400 })

export const tokenRequired = () => new AppError('TOKEN_REQUIRED', 'Token 不能为空', { statusCode: 400 })

export const secretRefRequired = () => new AppError('SECRET_REF_REQUIRED', 'secretRef is required')

/**
 * The reason appears in the message word for word.
 */
export const keychainFailed = (reason: string) =>
  new AppError('KEYCHAIN_FAILED', `系统钥匙串操作失败：${reason}`)
