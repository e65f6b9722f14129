import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createAppPaths } from '../../server/base/appPaths.ts'
import { writeJsonFileAtomic } from '../../server/base/files/atomicFile.ts'
import type { ShellEnvironment } from '../environment.ts'
import { copyDirectoryContents, copyRuntimeSeed } from './copySeed.ts'
import { type ManagedRuntime, resolveManagedRuntime } from './managedRuntime.ts'
import {
  getPresetMcpSeedIdentity,
  getRuntimeSeedIdentity,
  presetServersOf,
  presetServersRootOf,
  readSeedManifest,
} from './seedManifest.ts'

/**
 * The script runtime, the Python interpreter and the tool servers that come with the application on macOS.
 * They are copied out of the package, and again when an update brings others.
 */
export interface Runtimes {
  /** What the start-up found; null before, and where the application brings none. */
  readonly managedRuntimeCache: ManagedRuntime | null
  restoreDesktopRuntimeSeed(): ManagedRuntime | null
  /** Brings the tool servers of a data folder up to date. To be called before a server starts on it. */
  restorePresetMcpRuntimes(workspacePath: string): Promise<void>
}

const STAMP_NAME = '.desktop-mcp-seed.json'

export function createRuntimes({ platform, runtimeDir, logs }: ShellEnvironment): Runtimes {
  let managedRuntimeCache: ManagedRuntime | null = null

  function restoreDesktopRuntimeSeed(): ManagedRuntime | null {
    if (platform.os !== 'darwin') return null
    const seed = join(platform.folders.resources, 'runtime-seed')
    if (!existsSync(join(seed, 'manifest.json'))) {
      logs.logMain('WARN', `Desktop runtime seed not found: ${seed}`)
      return null
    }
    const identity = getRuntimeSeedIdentity(readSeedManifest(seed))
    if (identity === '' || identity !== getRuntimeSeedIdentity(readSeedManifest(runtimeDir))) {
      logs.logMain('INFO', `Restoring desktop runtime seed | source=${seed} | target=${runtimeDir}`)
      copyRuntimeSeed(seed, runtimeDir)
    } else {
      logs.logMain('INFO', `Desktop runtime seed already restored | target=${runtimeDir}`)
    }
    managedRuntimeCache = resolveManagedRuntime(runtimeDir)
    return managedRuntimeCache
  }

  async function restorePresetMcpRuntimes(workspacePath: string): Promise<void> {
    if (!workspacePath || !managedRuntimeCache) return
    const seed = managedRuntimeCache.runtimeDir
    const manifest = readSeedManifest(seed)
    const identity = getPresetMcpSeedIdentity(manifest)
    if (identity === '') {
      logs.logMain('INFO', 'Preset MCP runtime seed is not available; skipping restore')
      return
    }
    const source = join(seed, presetServersRootOf(manifest))
    if (!existsSync(source)) {
      logs.logMain('WARN', `Preset MCP runtime seed directory not found: ${source}`)
      return
    }
    const target = createAppPaths({ WORKSPACE_PATH: workspacePath }).getSystemMcpServersDir()
    const stamp = join(target, STAMP_NAME)
    if (readIdentity(stamp) === identity) {
      logs.logMain('INFO', `Preset MCP runtimes already restored | target=${target}`)
      return
    }
    logs.logMain('INFO', `Restoring preset MCP runtimes | source=${source} | target=${target}`)
    // It may only speak of a copy that was finished.
    rmSync(stamp, { force: true })
    copyDirectoryContents(source, target)
    await writeJsonFileAtomic(stamp, {
      identity,
      restoredAt: new Date().toISOString(),
      sourceSeed: seed,
      servers: presetServersOf(manifest),
    })
  }

  return {
    get managedRuntimeCache() {
      return managedRuntimeCache
    },
    restoreDesktopRuntimeSeed,
    restorePresetMcpRuntimes,
  }
}

function readIdentity(stamp: string): unknown {
  try {
    return JSON.parse(readFileSync(stamp, 'utf8'))?.identity
  } catch {
    return null
  }
}
