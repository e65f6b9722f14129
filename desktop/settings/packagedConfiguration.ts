import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../contracts/isRecord.ts'
import { codeOf, messageOf } from '../../server/base/errors.ts'
import type { Variables } from '../../server/base/processes/processes.ts'

/** What the package says about the organisation's cloud, the server's port and a few product switches. */
export type PackagedConfiguration = Record<string, unknown>

/** Keys of earlier sign-in schemes aren't here: other programs can read the server's environment. */
const CLOUD_VARIABLES = {
  jwtSecret: 'JWT_SECRET',
  encKey: 'KAVRO_ENC_KEY',
  cloudUrl: 'KAVRO_CLOUD_URL',
  apiBaseUrl: 'KAVRO_API_BASE_URL',
  entitlementsPath: 'KAVRO_ENTITLEMENTS_PATH',
  sessionTtl: 'KAVRO_SESSION_TTL',
  provisionOnRefresh: 'KAVRO_PROVISION_ON_REFRESH',
  aiBaseUrl: 'KAVRO_AI_BASE_URL',
  aiModel: 'KAVRO_AI_MODEL',
}

/** Switches of the product's behaviour, never credentials. */
const DESKTOP_RUNTIME_FLAG_KEYS = {
  mcpToolDefer: 'KAVRO_MCP_TOOL_DEFER',
  mcpDeferThreshold: 'KAVRO_MCP_DEFER_THRESHOLD',
  mivoProactiveReconcileInterval: 'MIVO_PROACTIVE_RECONCILE_INTERVAL',
}

/** No configuration when there is no file or it is switched off; fails when it can't be read. */
export async function readDesktopCloudOAuthConfig(
  resources: string,
): Promise<{ config: PackagedConfiguration | null; path: string }> {
  const path = join(resources, 'config', 'desktop-cloud-oauth.json')
  let config: unknown
  try {
    config = JSON.parse(await readFile(path, 'utf8'))
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return { config: null, path }
    throw new Error(`Failed to read desktop cloud OAuth config at ${path}: ${messageOf(error)}`, {
      cause: error,
    })
  }
  return { config: isRecord(config) && config.enabled !== false ? config : null, path }
}

export function getDesktopCloudOAuthEnv(config: PackagedConfiguration | null): Record<string, string> {
  return variablesOf(config, CLOUD_VARIABLES)
}

/** What the shell was started with wins, so that a switch can be tried without changing the package. */
export function resolveDesktopRuntimeFlagEnv(
  config: PackagedConfiguration | null,
  processEnv: Variables,
): Record<string, string> {
  const flags = Object.entries(DESKTOP_RUNTIME_FLAG_KEYS).filter(([, name]) => !processEnv[name]?.trim())
  return variablesOf(config, Object.fromEntries(flags))
}

/** Null for no fixed port. */
export function normalizeConfiguredPort(value: unknown): number | null {
  if (value === undefined || value === null || value === '') return null
  const port = typeof value === 'string' || typeof value === 'number' ? Number(value) : Number.NaN
  if (Number.isInteger(port) && port >= 1024 && port <= 65535) return port
  throw new Error(
    `desktop-cloud-oauth.json desktopPort must be an integer from 1024 to 65535, got: ${String(value)}`,
  )
}

/** Zero and "false" are values; only blanks stand for nothing. */
function variablesOf(
  config: PackagedConfiguration | null,
  names: Record<string, string>,
): Record<string, string> {
  const variables: Record<string, string> = {}
  for (const [key, name] of Object.entries(names)) {
    const text = String(config?.[key] ?? '').trim()
    if (text !== '') variables[name] = text
  }
  return variables
}
