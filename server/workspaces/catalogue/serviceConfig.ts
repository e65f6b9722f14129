import { basename, join } from 'node:path'
import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { refusal } from './errors.ts'

/** Which outside services a workspace offers. Other members of the file and of its sections are kept. */
export interface ServiceConfig {
  workspaceId: string
  workspaceName: string
  services: {
    email: Record<string, unknown>
    client: Record<string, unknown>
    [service: string]: unknown
  }
  [member: string]: unknown
}

export interface ServiceConfigs {
  /** The folder of a workspace id, which is the folder's own name. It doesn't touch the disk. */
  resolveWorkspacePath(workspaceId: unknown): string
  /** Complete also where the file is missing or damaged; reading writes nothing. */
  loadServiceConfig(workspacePath: string): Promise<ServiceConfig>
  saveServiceConfig(workspacePath: string, config: unknown): Promise<ServiceConfig>
  /** For whoever changes a part of it: the change gets the latest contents and alters them in place. */
  updateServiceConfig(workspacePath: string, change: (config: ServiceConfig) => void): Promise<ServiceConfig>
  setClientServiceEnabled(workspacePath: string, enabled: unknown): Promise<ServiceConfig>
  isClientServiceEnabled(workspacePath: string): Promise<boolean>
}

export function createServiceConfigs(env: Environment): ServiceConfigs {
  const pathOf = (workspacePath: string) => join(workspacePath, '.workspace', 'service.json')

  async function loadServiceConfig(workspacePath: string): Promise<ServiceConfig> {
    return complete(workspacePath, await env.stateFiles.read(pathOf(workspacePath)).catch(() => undefined))
  }

  // A damaged file holds authorisation codes that people rely on: writing over it is refused.
  async function updateServiceConfig(
    workspacePath: string,
    change: (config: ServiceConfig) => void,
  ): Promise<ServiceConfig> {
    const apply = (current: unknown) => {
      const config = complete(workspacePath, current)
      change(config)
      return config
    }
    return env.stateFiles.update(pathOf(workspacePath), apply, { within: workspacePath })
  }

  env.arrivals.workspace.add(async ({ folder, formerly }) => {
    if (!formerly || !(await pathExists(pathOf(folder)))) return
    const [before, now] = [formerly.folder, folder].map((path) => basename(path)) as [string, string]
    await updateServiceConfig(folder, (config) => {
      // That of a copy names the folder from which it was made.
      if (config.workspaceId === before) config.workspaceId = now
      if (config.workspaceName === before) config.workspaceName = now
    })
  })

  return {
    resolveWorkspacePath(workspaceId) {
      if (typeof workspaceId !== 'string' || workspaceId === '') {
        throw refusal('WORKSPACE_ID_REQUIRED')
      }
      // A leading dot would reach the system's own folders.
      if (workspaceId.startsWith('.') || /[/\\\0]|\.\./.test(workspaceId)) {
        throw refusal('INVALID_WORKSPACE_ID')
      }
      return join(env.paths.getAppHomeDir(), workspaceId)
    },
    loadServiceConfig,
    updateServiceConfig,
    saveServiceConfig: (workspacePath, config) =>
      env.stateFiles.update(pathOf(workspacePath), () => complete(workspacePath, config)),
    setClientServiceEnabled: (workspacePath, enabled) =>
      updateServiceConfig(workspacePath, ({ services }) => {
        services.client = { ...services.client, enabled: Boolean(enabled) }
      }),
    async isClientServiceEnabled(workspacePath) {
      return (await loadServiceConfig(workspacePath)).services.client.enabled === true
    },
  }
}

function complete(workspacePath: string, value: unknown): ServiceConfig {
  const config = isJsonObject(value) ? value : {}
  const workspaceId = textOf(config.workspaceId) || basename(workspacePath)
  const services = isJsonObject(config.services) ? config.services : {}
  return {
    ...config,
    workspaceId,
    workspaceName: textOf(config.workspaceName) || workspaceId,
    services: {
      ...services,
      email: isJsonObject(services.email) ? services.email : { enabled: false, authCodes: [] },
      client: isJsonObject(services.client) ? services.client : { enabled: false },
    },
  }
}
