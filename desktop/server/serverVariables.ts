import type { Variables } from '../../server/base/processes.ts'
import type { ShellEnvironment } from '../environment.ts'
import { buildDesktopProcessPath, type ManagedRuntime } from '../runtimes/managedRuntime.ts'
import {
  getDesktopCloudOAuthEnv,
  type PackagedConfiguration,
  resolveDesktopRuntimeFlagEnv,
} from '../settings/packagedConfiguration.ts'

/** Everything that the server learns from the shell, laid over the shell's own environment. */
export function serverVariables(
  { variables, platform, logs }: Pick<ShellEnvironment, 'variables' | 'platform' | 'logs'>,
  start: {
    port: number
    workspacePath: string
    managedRuntime: ManagedRuntime | null
    config: PackagedConfiguration | null
  },
): Variables {
  const { managedRuntime, config } = start
  return {
    ...variables,
    // Some shells export the machine's name under this one; the server is for this machine alone.
    HOST: '127.0.0.1',
    PORT: String(start.port),
    WORKSPACE_PATH: start.workspacePath,
    KAVRO_DESKTOP_USER_DATA_DIR: platform.folders.userData,
    ...(managedRuntime && {
      KAVRO_DESKTOP_RUNTIME_DIR: managedRuntime.runtimeDir,
      KAVRO_NODE_PATH: managedRuntime.nodePath ?? undefined,
      KAVRO_PYTHON_PATH: managedRuntime.pythonPath ?? undefined,
    }),
    KAVRO_DESKTOP_LOG_DIR: logs.folder,
    KAVRO_DESKTOP_MAIN_LOG_PATH: logs.mainLogPath,
    KAVRO_DESKTOP_SERVER_LOG_PATH: logs.serverLogPath,
    PATH: buildDesktopProcessPath(variables.PATH, managedRuntime, platform.folders.home),
    ...getDesktopCloudOAuthEnv(config),
    ...resolveDesktopRuntimeFlagEnv(config, variables),
  }
}
