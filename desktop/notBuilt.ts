/*
 * Gives fixed answers where moving the data folder is asked for, and touches no file, so callers
 * get an ordinary result to show instead of an exception.
 */
import type { BootstrapNeeds } from './startUp/bootstrap.ts'
import type { BridgeNeeds } from './window/bridgeHandlers.ts'

/**
 * One object serves both the bridge and the start-up.
 */
export type Relocation = BridgeNeeds['relocation'] & BootstrapNeeds['relocation']

const NOT_AVAILABLE = '此版本还不能切换数据位置。'

/** Moving the data folder doesn't exist yet. These are its honest answers. */
export function createRelocation(): Relocation {
  return {
    inspectWorkspaceTarget: async (targetPath) => ({
      ok: false,
      path: targetPath,
      code: 'not-available',
      message: NOT_AVAILABLE,
      warnings: [],
    }),
    relocateWorkspace: async () => ({ success: false, error: NOT_AVAILABLE }),
    repairWorkspaceRootDrift: () => null,
  }
}
