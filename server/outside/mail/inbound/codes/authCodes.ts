import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { isJsonObject, listOf, recordOf, textOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'

/** By which a workspace can be written to. Its keys stand in this order in `service.json`. */
export interface AuthCode {
  code: string
  status: 'active' | 'disabled'
  createdAt: string
  /** The id of the account that asked for it, or "api". */
  createdBy: string
  description: string
  usageCount: number
  lastUsedAt: string | null
  expiresAt: string | null
  disabledAt?: string
}

/** The workspace to which a code leads. */
export interface OpenedWorkspace {
  valid: true
  /** The folder's own name. */
  workspaceId: string
  /** The workspace key. */
  projectName: string
  workspacePath: string
  workspaceName: string
  /** The folder's name when its service was set up. */
  formerId: string
  authCode: AuthCode
}

export type CodeCheck =
  | OpenedWorkspace
  | { valid: false; reason: 'AUTH_CODE_EXPIRED' | 'AUTH_CODE_NOT_FOUND'; code: string }
  | { valid: false; reason: 'VALIDATION_ERROR'; error: string }

export interface AuthCodesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata' | 'loadServiceConfig' | 'updateServiceConfig'>
}

const DAY_MS = 86_400_000
const DEFAULT_DAYS = 90

export type AuthCodes = ReturnType<typeof createAuthCodes>

/** The codes with which people write to workspaces; each stands in the folder of its workspace. */
export function createAuthCodes(
  { log, paths, stateFiles, variables }: Pick<Environment, 'log' | 'paths' | 'stateFiles' | 'variables'>,
  { catalogue }: AuthCodesNeeds,
) {
  const releaseFile = () => join(paths.getSystemEmailDir(), 'release.json')

  /** When the installation last changed hands. Codes come back with folders, and must not come back to life. */
  async function releasedAt(): Promise<string> {
    return textOf(recordOf(await stateFiles.read(releaseFile())).releasedAt)
  }

  async function codesOf(workspacePath: string) {
    const { workspaceId, workspaceName, services } = await catalogue.loadServiceConfig(workspacePath)
    const { enabled, authCodes } = services.email
    return {
      workspaceId,
      workspaceName,
      isEnabled: enabled === true,
      codes: listOf(authCodes).filter(isAuthCode),
    }
  }

  async function findCode(code: string): Promise<CodeCheck> {
    const release = await releasedAt()
    let inCopy: CodeCheck | null = null
    for (const { id, name, fullPath } of await catalogue.listProjectsMetadata()) {
      const { isEnabled, codes, workspaceId, workspaceName } = await codesOf(fullPath)
      const authCode = codes.find((each) => each.code === code && each.status === 'active')
      if (!isEnabled || !authCode || authCode.createdAt <= release) continue
      const isExpired = authCode.expiresAt !== null && Date.parse(authCode.expiresAt) < Date.now()
      const check: CodeCheck = isExpired
        ? { valid: false, reason: 'AUTH_CODE_EXPIRED', code }
        : {
            valid: true,
            workspaceId: id,
            projectName: name,
            workspacePath: fullPath,
            workspaceName,
            formerId: workspaceId,
            authCode,
          }
      if (workspaceId === id) return check
      // The folder was renamed, or it is a copy and the code is meant for the other one.
      inCopy ??= check
    }
    return inCopy ?? { valid: false, reason: 'AUTH_CODE_NOT_FOUND', code }
  }

  /** Null for codes that don't expire. */
  function defaultExpiry(): string | null {
    const given = Number.parseInt(variables.EMAIL_AUTH_CODE_TTL_DAYS ?? '', 10)
    const days = given >= 0 ? given : DEFAULT_DAYS
    return days === 0 ? null : new Date(Date.now() + days * DAY_MS).toISOString()
  }

  /** Changes the code where it is known; false when the file can't be changed. */
  async function changeCode(workspacePath: string, code: string, change: (found: AuthCode) => void) {
    try {
      await catalogue.updateServiceConfig(workspacePath, ({ services: { email } }) => {
        const found = listOf(email.authCodes)
          .filter(isAuthCode)
          .find((each) => each.code === code)
        if (found) change(found)
      })
      return true
    } catch (error) {
      log.warn('[Mail] A code could not be changed:', messageOf(error))
      return false
    }
  }

  const hasMailSection = async (workspacePath: string) => {
    const stored = await stateFiles.read(join(workspacePath, '.workspace', 'service.json'))
    return isJsonObject(recordOf(recordOf(stored).services).email)
  }

  async function setService(workspacePath: string, enabled: boolean): Promise<boolean> {
    try {
      if (!enabled && !(await hasMailSection(workspacePath))) return true
      await catalogue.updateServiceConfig(workspacePath, ({ services }) => {
        services.email = { authCodes: [], ...services.email, enabled }
      })
      return true
    } catch (error) {
      log.warn('[Mail] The mail service of a workspace could not be switched:', messageOf(error))
      return false
    }
  }

  const disable = (found: AuthCode) => {
    found.status = 'disabled'
    found.disabledAt = new Date().toISOString()
  }

  return {
    loadServiceConfig: catalogue.loadServiceConfig,

    /** Never fails, and changes nothing. */
    validateAuthCode: (code: string): Promise<CodeCheck> =>
      findCode(code).catch((error) => ({
        valid: false,
        reason: 'VALIDATION_ERROR',
        error: messageOf(error),
      })),

    /** For a mail that was let in. Never fails. */
    async updateUsageStats(workspacePath: string, code: string): Promise<void> {
      await changeCode(workspacePath, code, (found) => {
        found.usageCount = (Number(found.usageCount) || 0) + 1
        found.lastUsedAt = new Date().toISOString()
      })
    },

    async createAuthCode(
      workspacePath: string,
      given: { createdBy: string; description: string; expiresAt: string | null | undefined },
    ): Promise<AuthCode> {
      const { createdBy, description, expiresAt = defaultExpiry() } = given
      const made: AuthCode = {
        code: `AUTH-${randomBytes(16).toString('hex').toUpperCase()}`,
        status: 'active',
        createdAt: new Date().toISOString(),
        createdBy,
        description,
        usageCount: 0,
        lastUsedAt: null,
        expiresAt,
      }
      await catalogue.updateServiceConfig(workspacePath, ({ services }) => {
        const { email } = services
        const known = listOf(email.authCodes)
        // Whoever makes the first code wants mails; a section without one may only have come along with another service.
        const enabled = known.length === 0 || email.enabled === true
        services.email = { ...email, enabled, authCodes: [...known, made] }
      })
      return made
    },

    disableAuthCode: (workspacePath: string, code: string) => changeCode(workspacePath, code, disable),

    /** False also for one that was made before the installation changed hands: it opens nothing any more. */
    async enableAuthCode(workspacePath: string, code: string): Promise<boolean> {
      const release = await releasedAt().catch(() => null)
      const { codes } = await codesOf(workspacePath)
      const known = codes.find((each) => each.code === code)
      if (release === null || (known && known.createdAt <= release)) return false
      return changeCode(workspacePath, code, (found) => {
        found.status = 'active'
        delete found.disabledAt
      })
    },

    getAuthCodes: async (workspacePath: string) => (await codesOf(workspacePath)).codes,
    enableEmailService: (workspacePath: string) => setService(workspacePath, true),
    disableEmailService: (workspacePath: string) => setService(workspacePath, false),

    /** Nobody writes any more to who has left. */
    async forgetCodes(): Promise<void> {
      await stateFiles.update(releaseFile(), () => ({ releasedAt: new Date().toISOString() }))
      for (const { fullPath } of await catalogue.listProjectsMetadata()) {
        for (const { code, status } of (await codesOf(fullPath)).codes) {
          if (status === 'active') await changeCode(fullPath, code, disable)
        }
      }
    },
  }
}

const isAuthCode = (value: unknown): value is AuthCode =>
  isJsonObject(value) && typeof value.code === 'string' && typeof value.createdAt === 'string'
