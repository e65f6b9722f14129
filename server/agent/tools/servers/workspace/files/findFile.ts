import type { Ledger } from '../../../../../records/ledger/index.ts'
import type { FileObject, Versions } from '../../../../../records/versions/index.ts'
import type { Catalogue } from '../../../../../workspaces/catalogue/index.ts'
import type { ToolServerRun } from '../../../../runs/index.ts'
import { sessionIdOf } from '../../frame/sessionIdOf.ts'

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
  ledger: Pick<Ledger, 'readOrgId'>
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
  versions: Pick<
    Versions,
    'findFileByPath' | 'getFileObject' | 'isFileVisibleToOrg' | 'registerOnDemand' | 'whyNotRegistrable'
  >
}

export interface FoundFile {
  file: FileObject
  /** The folder of its workspace; null when that is gone. */
  workspacePath: string | null
  /** Of what gets known about it now. */
  ctx: FileProvenance
}

/** Finds the file that the agent means, in the state in which it is now, or says why it can't. */
type FindFile = (named: {
  path?: string | undefined
  id?: string | undefined
}) => Promise<FoundFile | { refusal: string }>

export function createFindFile(
  needs: FindFileNeeds,
  { actor, scope, turnRef }: Pick<ToolServerRun, 'actor' | 'scope' | 'turnRef'>,
): FindFile {
  const ownWorkspaceId = actor.projectName || scope.workspaceId

  return async ({ path = '', id = '' }) => {
    const { ledger, versions } = needs
    const ownerOrgId = ledger.readOrgId()
    const ctx: FileProvenance = {
      conversationId: sessionIdOf(turnRef) || null,
      employeeId: actor.employeeId,
      ownerOrgId,
      actorType: 'platform',
      actorId: null,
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
  async function asItIsNow(file: FileObject, ctx: FileProvenance): Promise<FoundFile> {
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

/** What the agent is told when a file can't be had; it passes on the gist to the user. */

/** Also for the file of another organisation: nothing may tell that it exists. */
const INVALID_ID = '没有找到这份文件（id 要用工具回执或 cite 里给的那个）。'
const NOTHING_NAMED = '要给 path（工作空间内的相对路径）或 id（cite 里的文件 id）其中之一。'
const INVALID_PATH = '这个路径不对。要给工作空间内的相对路径，例如 "报告/季度总结.docx"。'
const REGISTRATION_FAILED = '这份文件的版本没能登记，现在说不出它的状态。请稍后再试。'

const NO_WORKSPACE = '这个会话没有绑定工作空间，找不到其中的文件。'
const NOT_FOUND = '工作空间里没有这份文件。路径要从工作空间的根目录写起，可以先用 list_workspace_files 查准。'

const SYSTEM_FILE = '这是系统自己用的文件，不记版本，也不能定稿。'

/** By the reason that the files give. */
const REFUSALS: Readonly<Record<string, string>> = {
  invalid_path: INVALID_PATH,
  system_path: SYSTEM_FILE,
  forbidden_segment: SYSTEM_FILE,
  credential_file: '这类文件可能存有密码或密钥，不记版本，也不能定稿。',
  no_workspace: NO_WORKSPACE,
  outside_workspace: '这份文件不在当前工作空间里。',
  not_found: NOT_FOUND,
  not_a_file: '这是一个文件夹，不是文件。',
  too_large: '这份文件太大，没有记版本。',
  register_failed: REGISTRATION_FAILED,
}
