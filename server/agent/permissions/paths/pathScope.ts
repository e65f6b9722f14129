import { lstatSync, readlinkSync } from 'node:fs'
import { isAbsolute, join, parse, relative, resolve, sep } from 'node:path'
import { isPathInside } from '../../../base/files/pathInside.ts'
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

const segmentsOf = (path: string) => path.slice(parse(path).root.length).split(sep).filter(Boolean)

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

type ClassifyPathScope = (
  path: string | null,
  workingDir: string,
  additionalDirectories?: readonly string[],
) => PathScope

/** `workspacesRoot` is where the installation keeps its workspaces: the way there is never held against them. */
export function createClassifyPathScope(workspacesRoot: () => string): ClassifyPathScope {
  return (path, workingDir, additionalDirectories = []) => {
    if (!path) return 'unknown'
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
}

/** Whether a path in a protected place may be read all the same: a skill's files, or a long answer of a tool. */
export function isSkillAssetReadPath(path: string): boolean {
  const segments = segmentsOf(path)
  const skills = segments.findIndex(
    (segment, at) => SKILL_PARENT.test(segment) && SKILL_FOLDER.test(segments[at + 1] ?? ''),
  )
  return skills >= 0 && !segments.slice(skills + 2).some(isProtectedSegment)
}

/** Answers too long for the conversation are left in a file, and the agent is told to read them there. */
const isStoredToolResult = (path: string) =>
  /^\.claude\/projects\/[^/]+\/[^/]+\/tool-results\/[^/]+$/.test(segmentsOf(path).slice(-6).join('/'))

export interface ToolPlace {
  workingDir: string
  additionalDirectories?: readonly string[]
}

/** What a workspace does by itself: the routine tools change it, once the user has agreed. */
const isRoutineFile = (path: string) => /^\.task\/tasks\.json$/i.test(segmentsOf(path).slice(-2).join('/'))

/** "asset": in a protected place, and open to readers all the same. */
type TargetScope = PathScope | 'asset'

export type ScopeOfTarget = (path: string | null, place: ToolPlace, writes: boolean) => TargetScope

/** Judges a file tool's target by its path and by where links lead, so that no link opens a protected place. */
export function createScopeOfTarget(classifyPathScope: ClassifyPathScope): ScopeOfTarget {
  const scopeOf = (path: string, place: ToolPlace, writes: boolean): TargetScope => {
    if (writes && isRoutineFile(path)) return 'protected'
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

/** As many as the system itself follows in one path. */
const LINK_LIMIT = 40

/**
 * Resolves the links of the part of a path that exists. A link whose target is missing still decides where a new file
 * would be written. It goes down from the root and ends with what is there, however long the path is.
 */
export function resolveLinksSync(path: string): string {
  let { root: real } = parse(path)
  let steps = segmentsOf(path)
  let links = 0
  for (let at = 0; at < steps.length; at++) {
    const entry = join(real, steps[at]!)
    const target = targetOf(entry)
    if (target === null || links > LINK_LIMIT) return join(real, steps.slice(at).join(sep))
    if (target === entry) {
      real = entry
      continue
    }
    links++
    const led = resolve(real, target)
    steps = [...segmentsOf(led), ...steps.slice(at + 1)]
    real = parse(led).root
    at = -1
  }
  return real
}

/** Where a link leads, the entry itself when it is none, and null when there is nothing to be seen. */
function targetOf(entry: string): string | null {
  try {
    const status = lstatSync(entry, { throwIfNoEntry: false })
    return status?.isSymbolicLink() ? readlinkSync(entry) : status ? entry : null
  } catch {
    return null
  }
}
