import { opendir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isLegacyMivoWorkspaceDisplayName } from '../../../contracts/assistantName.ts'
import type { Environment } from '../../base/environment.ts'
import { textOf } from '../../base/jsonValues.ts'
import { pathExists } from '../../base/pathExists.ts'
import { isPathInside } from '../../base/pathInside.ts'
import { OS_JUNK_FILES } from '../../base/systemPaths.ts'
import { generateDisplayName } from './displayName.ts'
import type { EnsureMivoOutputStyles } from './outputStyles.ts'
import { isConfigured, type ProjectConfig, type ProjectEntry, stringOf } from './projectEntry.ts'
import { encodeProjectKey, isSystemFolder } from './projectKey.ts'
import { type UserId, userIdText, type Workspace } from './workspace.ts'
import { bannerOf, buildWorkspaceMetadata } from './workspaceMetadata.ts'

/** What a folder may hold without anybody having worked in it. Hidden names say nothing either, but these two do. */
const NO_WORK = new Set([...OS_JUNK_FILES, 'desktop.ini', 'node_modules'])
const HIDDEN_WORK = new Set(['.git', '.workspace'])

export interface WorkspaceRecordsNeeds {
  sessions: {
    /** The folders that may hold the agent's transcripts of a workspace; none for a key that is no plain name. */
    getProjectDirCandidates(projectName: string, userId: string | null): string[] | Promise<string[]>
  }
}

export interface BuildOptions {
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
): WorkspaceRecords {
  /** Whether a folder that nobody configured holds earlier work: transcripts, or anything of its own. */
  async function hasLegacyWorkspaceData(key: string, folder: string, userId: UserId): Promise<boolean> {
    const isSessionFile = (name: string) => name.endsWith('.jsonl') || name === 'session-meta.json'
    for (const transcripts of await needs.sessions.getProjectDirCandidates(key, userIdText(userId))) {
      if (await holdsEntry(transcripts, isSessionFile)) return true
    }
    return holdsEntry(folder, (name) => HIDDEN_WORK.has(name) || !(name.startsWith('.') || NO_WORK.has(name)))
  }

  return {
    async buildScannedProject(folderName, { config, userId, sideEffects }) {
      const folder = join(env.paths.getAppHomeDir(), folderName)
      const key = encodeProjectKey(folder)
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
      if (entry.deleted) return null
      if (!isConfigured(entry) && !(await hasLegacyWorkspaceData(key, folder, userId))) return null
      return toRecord(key, folder, entry, generatedName)
    },

    async buildManualProject(key, entry, { sideEffects }) {
      const folder = stringOf(entry.originalPath)
      if (!(await pathExists(folder))) return null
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
  const workspace = buildWorkspaceMetadata(entry)
  return {
    id: basename(folder),
    name: key,
    path: folder,
    fullPath: folder,
    displayName: displayName || generatedName,
    isCustomName: displayName !== '',
    type: textOf(entry.type) || (isMivoFolder(folder) ? 'mivo' : 'custom'),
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
