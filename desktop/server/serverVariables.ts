import type { Variables } from '../../server/base/processes/processes.ts'
import type { ShellEnvironment } from '../environment.ts'
import { getForbiddenWorkspaceRoots } from '../relocation/forbiddenRoots.ts'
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
  const withoutProxy = [variables.no_proxy || variables.NO_PROXY, 'localhost', '127.0.0.1', '::1']
  const noProxy = withoutProxy.filter((name) => name).join(',')
  return {
    ...variables,
    // Otherwise every website that the user visits could ask the server.
    NODE_ENV: 'production',
    // Where a proxy is the only way out, the server takes it as its agents do, but not to reach this machine.
    NODE_USE_ENV_PROXY: '1',
    no_proxy: noProxy,
    NO_PROXY: noProxy,
    // Some shells export the machine's name under this one; the server is for this machine alone.
    HOST: '127.0.0.1',
    // On the way to a window of this machine, packing takes longer than it saves.
    ENABLE_COMPRESSION: 'false',
    PORT: String(start.port),
    WORKSPACE_PATH: start.workspacePath,
    KAVRO_DESKTOP_USER_DATA_DIR: platform.folders.userData,
    // Somebody may choose the data folder on the server's page, too.
    KAVRO_DESKTOP_FORBIDDEN_ROOTS: JSON.stringify(getForbiddenWorkspaceRoots(platform.folders)),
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
