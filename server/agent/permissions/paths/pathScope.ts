import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import type { AppPaths } from '../../../base/appPaths.ts'
import { findOwnPlaces } from '../../../base/files/openPlaces.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { resolveLinksSync, segmentsOf } from '../../../base/files/resolveLinksSync.ts'
import { isControlPlane } from '../../../base/files/systemPaths.ts'
import type { ToolInput } from '../approval/toolInput.ts'

/** Where a file tool's target lies; "unknown" when the call names none. */
type PathScope = 'protected' | 'workspace' | 'additional-directory' | 'external' | 'unknown'

/** Names of files and folders that hold keys, histories, or the system's own settings, wherever they lie. */
const PROTECTED_SEGMENT =
  /^\.(git|git-credentials|ssh|gnupg|aws|azure|kube|netrc|pgpass|env(\..*)?|claude|claude\.json|agent|system|sorvane)$/i

/** Parts of the operating system that no task of a workspace needs. */
const PROTECTED_ROOTS = [
  ...['/etc', '/private/etc', '/boot', '/dev', '/proc', '/sys', '/System', '/Library/Keychains'],
  ...['C:\\Windows', 'C:\\ProgramData'],
].filter((root) => root.startsWith('/') !== (process.platform === 'win32'))

/** Skills are installed inside protected folders, and the agent has to read what they bring along. */
const SKILL_PARENT = /^\.(claude|system|agent)$/
const SKILL_FOLDER = /^(skills|agents)$/

export const isProtectedSegment = (segment: string) => PROTECTED_SEGMENT.test(segment)

/** The absolute target of a file tool, or null when the call names none. */
export function resolveToolPath(targetPath: unknown, workingDir: string): string | null {
  return typeof targetPath === 'string' && targetPath !== '' ? resolve(workingDir, targetPath) : null
}

export const filePathOf = ({ file_path, filePath, path }: ToolInput) => file_path || filePath || path

/** Where a pattern of file names begins to search: it may lead out of the folder that the call names. */
export function searchedFolder({ path, pattern }: ToolInput): unknown {
  const folder = typeof path === 'string' ? path : ''
  const steps = typeof pattern === 'string' ? pattern.split(/[\\/]/) : []
  const firstOpen = steps.findIndex((step) => /[*?[{(]/.test(step))
  const fixed = steps.slice(0, firstOpen < 0 ? steps.length : firstOpen).join('/')
  const isAbsolutePattern = steps.length > 1 && steps[0] === ''
  return isAbsolutePattern || isAbsolute(fixed)
    ? fixed || '/'
    : folder && fixed
      ? join(folder, fixed)
      : folder || fixed
}

/** Whether a path in a protected place may be read all the same: a skill's files. */
export function isSkillAssetReadPath(path: string): boolean {
  const segments = segmentsOf(path)
  const skills = segments.findIndex(
    (segment, at) => SKILL_PARENT.test(segment) && SKILL_FOLDER.test(segments[at + 1] ?? ''),
  )
  return skills >= 0 && !segments.slice(skills + 2).some(isProtectedSegment)
}

export interface ToolPlace {
  workingDir: string
  additionalDirectories?: readonly string[]
  /** Whose agent it is, where that is known. */
  user?: string | null
}

/**
 * What people have agreed to: what a workspace does by itself, by which codes strangers may write mails to it, and
 * whether other programs may use it. There are tools that change it, once the user has said yes.
 */
export const isAgreedFile = (path: string) =>
  /(^|\/)(\.task\/tasks\.json|\.workspace(\/service\.json)?)$/i.test(segmentsOf(path).join('/'))

/** "asset": in a protected place, and open to readers all the same. */
type TargetScope = PathScope | 'asset'

export type ScopeOfTarget = (path: string | null, place: ToolPlace, writes: boolean) => TargetScope

/**
 * Judges a file tool's target by its path and by where links lead, so that no link opens a protected place.
 * The way to where the installation keeps its workspaces is never held against them.
 */
export function createScopeOfTarget({
  getAppHomeDir: workspacesRoot,
  getMivoDir,
}: Pick<AppPaths, 'getAppHomeDir' | 'getMivoDir'>): ScopeOfTarget {
  function scopeOf(path: string, place: ToolPlace, writes: boolean): TargetScope {
    if (writes && (isAgreedFile(path) || isInControlPlane(path))) return 'protected'
    const opening = findOwnPlaces(workspacesRoot(), place.user).openingAt(path)
    if (opening) {
      const isOpen = !writes && opening.tools === true && !opening.below.some(isProtectedSegment)
      return isOpen ? 'asset' : 'protected'
    }
    const scope = classifyPath(path, place)
    return scope === 'protected' && !writes && isSkillAssetReadPath(path) ? 'asset' : scope
  }

  const isInControlPlane = (path: string) =>
    [getMivoDir(), resolveLinksSync(getMivoDir())].some((folder) => isControlPlane(folder, path))

  function classifyPath(path: string, { workingDir, additionalDirectories = [] }: ToolPlace): PathScope {
    if (PROTECTED_ROOTS.some((root) => isPathInside(root, path))) return 'protected'
    if (isPathInside(workingDir, path)) {
      const root = workspacesRoot()
      const ownWay = isPathInside(root, workingDir)
        ? relative(root, workingDir).split(sep)
        : segmentsOf(workingDir)
      const below = relative(workingDir, path).split(sep)
      return [...ownWay, ...below].some(isProtectedSegment) ? 'protected' : 'workspace'
    }
    if (segmentsOf(path).some(isProtectedSegment)) return 'protected'
    const isAdditional = additionalDirectories.some((folder) => isPathInside(folder, path))
    return isAdditional ? 'additional-directory' : 'external'
  }

  return (path, place, writes) => {
    if (!path) return 'unknown'
    const asWritten = scopeOf(path, place, writes)
    const real = resolveLinksSync(path)
    if (asWritten === 'protected') return asWritten
    const realPlace = {
      ...place,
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
