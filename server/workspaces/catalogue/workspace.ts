import { opendir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { ASSISTANT_NAME, isLegacyMivoWorkspaceDisplayName } from '../../../contracts/assistantName.ts'
import { isJsonObject, stringOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { readSmallFile } from '../../base/files/readSmallFile.ts'
import { OS_JUNK_FILES } from '../../base/files/systemPaths.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Sessions } from '../sessions/index.ts'
import type { FollowFolders } from './followFolders.ts'
import type { EnsureMivoOutputStyles } from './outputStyles.ts'
import { isConfigured, type ProjectConfig, type ProjectEntry, textsOf } from './projectConfig.ts'
import { encodeProjectKey, isSystemFolder, leadsToSystemFolder } from './projectKey.ts'
import { isRenamedArchive } from './renamedArchives.ts'

/** A workspace as the list shows it, and as every look-up answers it. */
export interface Workspace {
  /** The folder's own name. */
  id: string
  /** The workspace key. */
  name: string
  path: string
  fullPath: string
  displayName: string
  isCustomName: boolean
  type: string
  description: string
  banner: string
  workspace?: WorkspaceMetadata
  /** Registered by its path instead of found below the root. */
  isManuallyAdded?: true
  sessions: unknown[]
  sessionMeta?: SessionMeta
}

interface SessionMeta {
  hasMore: boolean
  total: number
  isLightweight: boolean
  hasArchived: boolean
}

/** What a folder may hold without anybody having worked in it. Hidden names say nothing either, but these two do. */
const NO_WORK = new Set([...OS_JUNK_FILES, 'desktop.ini', 'node_modules'])
const HIDDEN_WORK = new Set(['.git', '.workspace'])

export interface WorkspaceRecordsNeeds {
  sessions: Pick<Sessions, 'getProjectDirCandidates'>
}

interface BuildOptions {
  config: ProjectConfig
  userId: UserId
  /** Whether the assistant's workspace may be prepared on the way. */
  sideEffects: boolean
}

/** Turns a folder into what the list and every look-up show of it; null when it is no workspace. */
export interface WorkspaceRecords {
  buildScannedProject(folderName: string, options: BuildOptions): Promise<Workspace | null>
  buildManualProject(key: string, entry: ProjectEntry, options: BuildOptions): Promise<Workspace | null>
}

export function createWorkspaceRecords(
  env: Environment,
  needs: WorkspaceRecordsNeeds,
  ensureMivoOutputStyles: EnsureMivoOutputStyles,
  { isSettled, followRenamed }: Pick<FollowFolders, 'followRenamed' | 'isSettled'>,
): WorkspaceRecords {
  /** Whether a folder that nobody configured holds earlier work: transcripts, or anything of its own. */
  async function hasLegacyWorkspaceData(key: string, folder: string, userId: UserId): Promise<boolean> {
    const isSessionFile = (name: string) => name.endsWith('.jsonl') || name === 'session-meta.json'
    for (const transcripts of await needs.sessions.getProjectDirCandidates(key, userId)) {
      if (await holdsEntry(transcripts, isSessionFile)) return true
    }
    return holdsEntry(folder, (name) => HIDDEN_WORK.has(name) || !(name.startsWith('.') || NO_WORK.has(name)))
  }

  return {
    async buildScannedProject(folderName, { config, userId, sideEffects }) {
      const folder = join(env.paths.getAppHomeDir(), folderName)
      const key = encodeProjectKey(folder)
      if (!(await isSettled(folder))) return null
      const entry = config[key] ?? {}
      // A look-up of a workspace that has a name needn't read its package.
      const ownName = textOf(entry.displayName)
      const generatedName = ownName && !sideEffects ? ownName : await generateDisplayName(folder)
      const isAssistants =
        entry.type === 'mivo' ||
        isMivoFolder(folder) ||
        isLegacyMivoWorkspaceDisplayName(entry.displayName) ||
        isLegacyMivoWorkspaceDisplayName(generatedName)
      if (sideEffects && isAssistants) await ensureMivoOutputStyles(folder)
      if (entry.deleted || (!config[key] && (await isRenamedArchive(folder, config)))) return null
      if (!isConfigured(entry) && !(await hasLegacyWorkspaceData(key, folder, userId))) return null
      return toRecord(key, folder, entry, generatedName)
    },

    async buildManualProject(key, entry, { sideEffects }) {
      const folder = stringOf(entry.originalPath)
      if (!(await pathExists(folder))) {
        // Nobody sees it when it is renamed where it lies. The list is told once it is found.
        followRenamed().catch((error) => env.log.warn(`${folder} was not looked for:`, messageOf(error)))
        return null
      }
      if (await leadsToSystemFolder(env, folder)) return null
      if (sideEffects && (entry.type === 'mivo' || isMivoFolder(folder))) await ensureMivoOutputStyles(folder)
      return { ...toRecord(key, folder, entry, await generateDisplayName(folder)), isManuallyAdded: true }
    },
  }
}

/** Whether an entry stands for a workspace by the path under which it was registered. */
export function isManualProjectEntry(root: string, entry: ProjectEntry): boolean {
  const folder = stringOf(entry.originalPath)
  if (!entry.manuallyAdded || entry.deleted || folder === '') return false
  return isPathInside(root, folder) && !isSystemFolder(root, folder)
}

function toRecord(key: string, folder: string, entry: ProjectEntry, generatedName: string): Workspace {
  const displayName = textOf(entry.displayName)
  const type = textOf(entry.type) || (isMivoFolder(folder) ? 'mivo' : 'custom')
  const workspace = buildWorkspaceMetadata(entry)
  return {
    id: basename(folder),
    name: key,
    path: folder,
    fullPath: folder,
    displayName: displayName || (type === 'mivo' ? ASSISTANT_NAME : generatedName),
    isCustomName: displayName !== '',
    type,
    description: stringOf(entry.description),
    banner: bannerOf(entry),
    ...(workspace && { workspace }),
    sessions: [],
  }
}

/** The assistant's own workspace is the folder `mivo`, in any case. */
function isMivoFolder(folder: string): boolean {
  return basename(folder).toLowerCase() === 'mivo'
}

async function holdsEntry(folder: string, counts: (name: string) => boolean): Promise<boolean> {
  try {
    // Entry by entry: the first one that counts ends the reading of a folder of thousands.
    for await (const { name } of await opendir(folder)) {
      if (counts(name)) return true
    }
  } catch {}
  return false
}

/** How a workspace presents itself, as far as somebody has said so. */
interface WorkspaceMetadata {
  category?: string
  template?: string
  banner?: string
  icon?: WorkspaceIcon
  tags: string[]
  capabilities: { enabled: string[]; config: Record<string, unknown> }
  capabilityOnboarding?: Record<string, unknown>
}

interface WorkspaceIcon {
  abbr?: string
  color?: string
}

export function buildWorkspaceMetadata(entry: ProjectEntry): WorkspaceMetadata | undefined {
  const category = textOf(entry.category)
  const template = textOf(entry.template)
  const banner = bannerOf(entry)
  const icon = normalizeWorkspaceIcon(entry.icon ?? nestedOf(entry).icon)
  const onboarding = isJsonObject(entry.capabilityOnboarding) ? entry.capabilityOnboarding : undefined
  const tags = textsOf(entry.tags)
  const enabled = textsOf(entry.capabilities)
  const said = [category, template, banner, icon, onboarding, tags.length, enabled.length]
  if (!said.some(Boolean)) return undefined
  return {
    ...(category && { category }),
    ...(template && { template }),
    ...(banner && { banner }),
    ...(icon && { icon }),
    tags,
    capabilities: { enabled, config: {} },
    ...(onboarding && { capabilityOnboarding: onboarding }),
  }
}

/** At most two characters and one colour, each kept only when it can be shown. */
export function normalizeWorkspaceIcon(icon: unknown): WorkspaceIcon | undefined {
  if (!isJsonObject(icon)) return undefined
  // By code points, so that an emoji is one character.
  const abbr = [...textOf(icon.abbr)].slice(0, 2).join('')
  const color = /^#[0-9a-f]{6}$/.exec(textOf(icon.color).toLowerCase())?.[0]
  if (!abbr && !color) return undefined
  return { ...(abbr && { abbr }), ...(color && { color }) }
}

function bannerOf(entry: ProjectEntry): string {
  return textOf(entry.banner) || textOf(nestedOf(entry).banner)
}

function nestedOf(entry: ProjectEntry): Record<string, unknown> {
  return isJsonObject(entry.workspace) ? entry.workspace : {}
}

/** No package has a longer one. */
const LONGEST_NAME = 214

/** The name of a workspace that nobody has named: its package's, or the end of its path. */
export async function generateDisplayName(folder: string): Promise<string> {
  const name = await packageNameIn(folder)
  if (name) return name
  const segments = folder.split('/').filter(Boolean)
  return segments.length > 3 ? `.../${segments.slice(-2).join('/')}` : folder
}

async function packageNameIn(folder: string): Promise<string | null> {
  try {
    const { name } = JSON.parse(await readSmallFile(join(folder, 'package.json'))) as { name?: unknown }
    return typeof name === 'string' && name !== '' && name.length <= LONGEST_NAME ? name : null
  } catch {
    return null
  }
}
