/*
 * Decides whether this server may run routines, from the kind of environment it is in and a
 * variable that can allow them on a desktop. The verdict is worked out anew at each call; the
 * other two functions reduce it to a yes or no, or throw.
 */
import type { RuntimeEnvironment, RuntimeEnvironmentKind } from '../../agent/live/index.ts'
import type { Environment } from '../../base/environment.ts'
import { isUnderDesktopShell } from '../../base/installation/desktopShell.ts'
import { RoutineHostingUnavailableError } from './errors.ts'

export interface RoutineHostingNeeds {
  live: Pick<RuntimeEnvironment, 'detectRuntimeEnvironment'>
}

export interface HostingVerdict {
  available: boolean
  /**
   * True only on a desktop where the variable allows it, never on other servers.
   */
  environment: RuntimeEnvironmentKind
  /** Somebody develops the routines on their own machine. */
  override: boolean
}

/** The desktop program has nobody who could. */
const WAY_OUT =
  '如果这是一台一直开着的服务器，管理它的人可以设置 KAVRO_LOCAL_ROUTINES=1，例行工作就会在这里运行。'

/** Whether routines run here: only where the server is always on, or a duty would silently not be done. */
export interface RoutineHosting {
  resolveRoutineHosting(): HostingVerdict
  isRoutineHostingAvailable(): boolean
  assertRoutineHostingAvailable(): void
}

export function createRoutineHosting(
  { variables }: Pick<Environment, 'variables'>,
  needs: RoutineHostingNeeds,
): RoutineHosting {
  function detect(): RuntimeEnvironmentKind {
    try {
      return needs.live.detectRuntimeEnvironment()
    } catch {
      // If the environment can't be told, the stricter kind counts, and routines need the
      // variable.
      return 'desktop_local'
    }
  }

  function resolveRoutineHosting(): HostingVerdict {
    const environment = detect()
    if (environment !== 'desktop_local') return { available: true, environment, override: false }
    // Spaces and case don't matter: ` True ` counts as `true`.
    const chosen = variables.KAVRO_LOCAL_ROUTINES?.trim().toLowerCase() ?? ''
    const override = ['1', 'true', 'on', 'yes'].includes(chosen)
    return { available: override, environment, override }
  }

  const isRoutineHostingAvailable = () => resolveRoutineHosting().available
  return {
    resolveRoutineHosting,
    isRoutineHostingAvailable,
    assertRoutineHostingAvailable() {
      if (isRoutineHostingAvailable()) return
      // Under the desktop shell the hint is left empty.
      throw new RoutineHostingUnavailableError(isUnderDesktopShell(variables) ? '' : WAY_OUT)
    },
  }
}
