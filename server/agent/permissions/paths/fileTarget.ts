import { readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import {
  type ClassifyPathScope,
  isSkillAssetReadPath,
  isStoredToolResult,
  type PathScope,
} from './pathScope.ts'

export interface ToolPlace {
  workingDir: string
  additionalDirectories?: readonly string[]
}

/** "asset": in a protected place, and open to readers all the same. */
export type TargetScope = PathScope | 'asset'

export type ScopeOfTarget = (path: string | null, place: ToolPlace, writes: boolean) => TargetScope

/** Judges a file tool's target by its path and by where links lead, so that no link opens a protected place. */
export function createScopeOfTarget(classifyPathScope: ClassifyPathScope): ScopeOfTarget {
  const scopeOf = (path: string, place: ToolPlace, writes: boolean): TargetScope => {
    const scope = classifyPathScope(path, place.workingDir, place.additionalDirectories)
    const isOpen = !writes && (isSkillAssetReadPath(path) || isStoredToolResult(path))
    return scope === 'protected' && isOpen ? 'asset' : scope
  }
  return (path, place, writes) => {
    if (!path) return 'unknown'
    const asWritten = scopeOf(path, place, writes)
    const real = resolveLinksSync(path)
    if (asWritten === 'protected') return asWritten
    const realPlace = {
      workingDir: resolveLinksSync(place.workingDir),
      additionalDirectories: place.additionalDirectories?.map(resolveLinksSync) ?? [],
    }
    const led = scopeOf(real, realPlace, writes)
    // The agent names files by their real paths, also where the workspace itself is reached through a link.
    if (real === path) return led
    // People link folders of theirs into a workspace to have them read; a change through a link is asked about.
    return led === 'protected' || (led === 'external' && writes) ? led : asWritten
  }
}

/** Resolves the links of the part of a path that exists. */
export function resolveLinksSync(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    const parent = dirname(path)
    if (parent === path) return path
    const entry = join(resolveLinksSync(parent), basename(path))
    // A link whose target is missing still decides where a new file would be written.
    const target = linkTarget(entry)
    return target === null ? entry : resolveLinksSync(resolve(dirname(entry), target))
  }
}

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path)
  } catch {
    return null
  }
}
