/*
 * Decides from variables, the application's home and the disk whether the server runs on a user's
 * desktop or in a managed container, and derives from that how runtimes are provided. The snapshot
 * builds on the detection, and looks for desktop runtimes only when the place is not managed.
 * Everything is read anew at each call, so a changed variable or a newly unpacked runtime shows at
 * once.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { isUnderDesktopShell } from '../../../base/installation/desktopShell.ts'

export type RuntimeEnvironmentKind = 'desktop_local' | 'container_managed'

export interface RuntimeEnvironmentSnapshot {
  environment: RuntimeEnvironmentKind
  /** The platform supplies the runtimes; the user has nothing to install. */
  managed: boolean
  /** The runtimes that come with the desktop application are there. */
  desktopRuntimeReady: boolean
  /**
   * True in a container without looking at the disk; on a desktop only when both runtimes were
   * found.
   */
  platformPresetReady: boolean
  bootstrapMode: 'auto' | 'seeded' | 'manual'
}

/** Tells the user's own computer from a server that the organisation runs. Nothing is remembered. */
export interface RuntimeEnvironment {
  detectRuntimeEnvironment(): RuntimeEnvironmentKind
  getRuntimeEnvironmentSnapshot(): RuntimeEnvironmentSnapshot
}

/** Where the organisation's containers keep the workspaces. */
const CONTAINER_ROOT = '/workspace'

export function createRuntimeEnvironment(
  { variables, paths }: Pick<Environment, 'variables' | 'paths'>,
  { containerMarker = '/.dockerenv' } = {},
): RuntimeEnvironment {
  // One sign is enough. Another value of `KAVRO_RUNTIME_ENV` does not settle the matter: the
  // remaining signs are still looked at.
  const isContainer = () =>
    variables.KAVRO_RUNTIME_ENV?.trim() === 'container_managed' ||
    !!(variables.KUBERNETES_SERVICE_HOST || variables.CONTAINER || variables.DOCKER_CONTAINER) ||
    existsSync(containerMarker) ||
    isPathInside(CONTAINER_ROOT, paths.getAppHomeDir())

  // The desktop shell is asked first and outweighs each sign of a container, even a home below
  // `/workspace`.
  const detectRuntimeEnvironment = () =>
    !isUnderDesktopShell(variables) && isContainer() ? 'container_managed' : 'desktop_local'

  // Without the runtime folder the answer is no, even if both paths are set on their own. With it,
  // `KAVRO_NODE_PATH` and `KAVRO_PYTHON_PATH` each replace just their own default below the
  // folder.
  function hasDesktopRuntimes(): boolean {
    const folder = variables.KAVRO_DESKTOP_RUNTIME_DIR?.trim()
    if (!folder) return false
    const node = variables.KAVRO_NODE_PATH || join(folder, 'node', 'bin', 'node')
    const python = variables.KAVRO_PYTHON_PATH || join(folder, 'python', 'bin', 'python3')
    return existsSync(node) && existsSync(python)
  }

  return {
    detectRuntimeEnvironment,
    getRuntimeEnvironmentSnapshot() {
      const environment = detectRuntimeEnvironment()
      const managed = environment === 'container_managed'
      const desktopRuntimeReady = !managed && hasDesktopRuntimes()
      return {
        environment,
        managed,
        desktopRuntimeReady,
        platformPresetReady: managed || desktopRuntimeReady,
        bootstrapMode: managed ? 'auto' : desktopRuntimeReady ? 'seeded' : 'manual',
      }
    },
  }
}
