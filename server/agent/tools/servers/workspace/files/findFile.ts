import type { ToolServerRun } from '../../../../runs/mcp/toolServers/toolServerRun.ts'
import {
  INVALID_ID,
  INVALID_PATH,
  NO_WORKSPACE,
  NOT_FOUND,
  NOTHING_NAMED,
  REFUSALS,
  REGISTRATION_FAILED,
} from './refusals.ts'

/** A file with an identity of its own, whatever becomes of its name and contents. */
export interface RegisteredFile {
  id: string
  /** The key of the workspace in which it lies. */
  workspaceId: string
  /** Relative to the workspace, with "/". */
  path: string
  name: string
}

/** By whom and in which conversation a file or a version became known. */
export interface FileProvenance {
  conversationId: string | null
  employeeId: string | null
  actorType: 'platform'
  actorId: null
  ownerOrgId: string | null
}

export interface FindFileNeeds {
  /** Whose files these are: from the installation's binding, never from a tool's input. */
  ledger: { readOrgId(): string | null }
  catalogue: { resolveProjectFullPath(projectName: string): Promise<string | null> }
  versions: {
    getFileObject(id: string): RegisteredFile | null
    findFileByPath(place: { workspaceId: string; path: string }): RegisteredFile | null
    isFileVisibleToOrg(file: RegisteredFile, orgId: string | null): boolean
    /** Null for a path that may get an identity. */
    whyNotRegistrable(path: string): string | null
    /** Makes the file known as it is now; one that is known already gets a new version if it has changed. */
    registerOnDemand(file: {
      workspaceId: string
      workspacePath: string
      relPath: string
      ctx: FileProvenance
    }): Promise<{ ok: true; file: RegisteredFile } | { ok: false; reason: string }>
  }
}

export interface FoundFile {
  file: RegisteredFile
  /** The folder of its workspace; null when that is gone. */
  workspacePath: string | null
  /** Of what gets known about it now. */
  ctx: FileProvenance
}

/** Finds the file that the agent means, in the state in which it is now, or says why it can't. */
export type FindFile = (named: {
  path?: string | undefined
  id?: string | undefined
}) => Promise<FoundFile | { refusal: string }>

export function createFindFile(
  needs: FindFileNeeds,
  { actor, scope }: Pick<ToolServerRun, 'actor' | 'scope'>,
): FindFile {
  const ownWorkspaceId = actor.projectName || scope.workspaceId

  return async ({ path = '', id = '' }) => {
    const { ledger, versions } = needs
    const ownerOrgId = ledger.readOrgId()
    const { conversationId, employeeId } = actor
    const ctx: FileProvenance = {
      ...{ conversationId, employeeId, ownerOrgId },
      ...{ actorType: 'platform', actorId: null },
    }

    if (id.trim()) {
      const file = versions.getFileObject(id.trim())
      return file && versions.isFileVisibleToOrg(file, ownerOrgId)
        ? asItIsNow(file, ctx)
        : { refusal: INVALID_ID }
    }

    const relPath = path.trim()
    if (!relPath) return { refusal: NOTHING_NAMED }
    const reason = versions.whyNotRegistrable(relPath)
    if (reason) return { refusal: REFUSALS[reason] ?? INVALID_PATH }
    if (!ownWorkspaceId) return { refusal: NO_WORKSPACE }
    const file = versions.findFileByPath({ workspaceId: ownWorkspaceId, path: relPath })
    if (file) {
      // Another organisation's file gets the same answer as none, and is left alone.
      return versions.isFileVisibleToOrg(file, ownerOrgId) ? asItIsNow(file, ctx) : { refusal: NOT_FOUND }
    }
    const { workspacePath } = scope
    const place = { workspaceId: ownWorkspaceId, workspacePath, relPath, ctx }
    const registered = await versions.registerOnDemand(place)
    return registered.ok
      ? { file: registered.file, workspacePath, ctx }
      : { refusal: REFUSALS[registered.reason] ?? REGISTRATION_FAILED }
  }

  /** The file may have been changed where nobody noticed. One that is gone stays as it was last known. */
  async function asItIsNow(file: RegisteredFile, ctx: FileProvenance): Promise<FoundFile> {
    const { workspaceId, path: relPath } = file
    const workspacePath =
      workspaceId === ownWorkspaceId
        ? scope.workspacePath
        : await needs.catalogue.resolveProjectFullPath(workspaceId)
    if (!workspacePath) return { file, workspacePath, ctx }
    const place = { workspaceId, workspacePath, relPath, ctx }
    const registered = await needs.versions.registerOnDemand(place)
    return { file: registered.ok ? registered.file : file, workspacePath, ctx }
  }
}
