/*
 * Decides which folder a user works in, and records that choice. A path is first matched against
 * the data folder and the user's workspaces; a path that matches neither has to pass the checks
 * for a new data folder. Only then is onboarding state saved, and the desktop setting that moves
 * the data folder is written last. Refusals are thrown as errors with status 400.
 */
import { constants } from 'node:fs'
import { access, mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, isAbsolute, resolve } from 'node:path'
import { listOf, parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { isUnderDesktopShell } from '../../base/installation/desktopShell.ts'
import { isForbiddenRoot } from '../../base/installation/forbiddenRoots.ts'
import type { Settings } from '../../host/settings/index.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import { UNSUITABLE_CHARACTERS } from '../../workspaces/place/buildReplacements.ts'
import {
  buildCeremonyPatch,
  type OnboardingState,
  type OnboardingStates,
  userKeyOf,
} from './onboardingState.ts'

export interface WorkspaceChoiceNeeds {
  catalogue: Pick<Catalogue, 'findProjectByWorkspacePath'>
  settings: Pick<Settings, 'loadDesktopBootstrapSettings' | 'updateDesktopWorkspaceRootPath'>
}

const invalid = (message: string) => new AppError('WORKSPACE_INVALID', message, { statusCode: 400 })

/** In which folder the user works. */
export function createWorkspaceChoice(
  { log, paths, variables }: Pick<Environment, 'log' | 'paths' | 'variables'>,
  { catalogue, settings }: WorkspaceChoiceNeeds,
  states: OnboardingStates,
) {
  /** The data folder, or one of the user's workspaces; null for any other. */
  async function findKnownFolder(path: string, user: RequestUser) {
    const root = paths.getAppHomeDir()
    // Links are resolved on both sides, so a link to the data folder counts as the data folder.
    // The answer carries `root` itself, not the path as it was given.
    if ((await resolveLinks(path)) === (await resolveLinks(root))) return { folder: root, isWorkspace: false }
    const workspace = await catalogue.findProjectByWorkspacePath(path, user.id)
    return workspace && { folder: workspace.fullPath, isWorkspace: true }
  }

  /** Only the person at this machine takes a folder that is still none of the system's. */
  async function requireNewRoot(path: string): Promise<string> {
    if (!isUnderDesktopShell(variables)) throw invalid('只能选择当前的数据文件夹，或你自己的工作空间。')
    if (!isAbsolute(path)) throw invalid('请选择一个文件夹。')
    if (UNSUITABLE_CHARACTERS.test(path)) throw invalid('文件夹的路径里不能有引号、反斜杠或控制字符。')
    // The checks below look at where the path really leads, so a link can't hide a forbidden or
    // nested target. The resolved path is also what gets returned and stored.
    const folder = await resolveLinks(path)
    const folders = {
      home: variables.HOME || variables.USERPROFILE || homedir(),
      userData: variables.KAVRO_DESKTOP_USER_DATA_DIR!.trim(),
      forbidden: listOf(parseJson(variables.KAVRO_DESKTOP_FORBIDDEN_ROOTS ?? '')).map(String),
    }
    if (await isForbiddenRoot(folder, folders)) {
      throw invalid('这里存放着系统或其他个人文件，请选择或新建一个单独的文件夹。')
    }
    // The current folder itself doesn't get here, since `findKnownFolder` has already matched it.
    if (isPathInside(await resolveLinks(paths.getAppHomeDir()), folder)) {
      throw invalid('新位置不能在当前的数据文件夹里面。')
    }
    return folder
  }

  return {
    async resolveOnboardingWorkspaceSelection({ workspacePath }: OnboardingState, managed: boolean) {
      // Settings that can't be loaded count as no stored choice, so this falls back to the path in
      // the onboarding state.
      const stored = await settings.loadDesktopBootstrapSettings().catch(() => null)
      // The stored root wins over the user's own path. If both are empty, `selectedWorkspacePath`
      // stays empty while `workspacePath` becomes the data folder, and `workspaceSelected` is true
      // only if managed.
      const selected = stored?.workspaceRootPath || workspacePath
      return {
        selectedWorkspacePath: selected,
        workspacePath: selected || paths.getAppHomeDir(),
        workspaceSelected: managed || selected !== '',
      }
    },

    /** Fails for a folder that is none of the user's. Without a path it is the data folder. */
    async requireFolder(path: string, user: RequestUser) {
      const known = await findKnownFolder(path.trim() || paths.getAppHomeDir(), user)
      if (known) return known
      throw invalid('只能选择当前的数据文件夹，或你自己的工作空间。')
    },

    /** With the choice the user is in. On a new data folder the welcome waits until a server works there. */
    async setOnboardingWorkspace(given: string, user: RequestUser) {
      const path = given.trim()
      if (path === '') throw invalid('工作空间路径不能为空')
      const known = await findKnownFolder(resolve(path), user)
      // Gets the path before `resolve`, so a relative path can still match a known folder but is
      // refused as a new one.
      const folder = known?.folder ?? (await requireNewRoot(path))
      // Comes before anything is saved: a folder that fails here leaves state and settings as they
      // were.
      await assertWorkspaceWritable(folder)

      const chosen = {
        workspacePath: folder,
        dismissedByUser: false,
        providerSkipped: false,
        capabilitiesSkipped: false,
        personalizationDeferred: false,
        enabledCapabilities: [],
      }
      // Both branches save the ceremony as pending, for a known folder as well as for a new one.
      const ceremony = buildCeremonyPatch('pending')
      if (known) {
        const completedAt = new Date().toISOString()
        await states.saveOnboardingState(
          { ...chosen, completed: true, completedAt, ceremony },
          userKeyOf(user),
        )
      } else {
        // Without it, the user is asked there once more.
        await states.markOnboardingCompletedForWorkspace(folder, { ...chosen, ceremony }).catch((error) => {
          log.warn('[Onboarding] The chosen folder could not be prepared:', messageOf(error))
        })
        // For a new folder, completion is recorded only there; the state saved here stays
        // incomplete.
        await states.saveOnboardingState({ ...chosen, completed: false }, userKeyOf(user))
      }
      // Last: from now on the shell starts the server there. A workspace is no data folder.
      if (!known?.isWorkspace) await settings.updateDesktopWorkspaceRootPath(folder)
      // Constants, because `assertWorkspaceWritable` has already created the folder if needed and
      // checked both permissions.
      const facts = { exists: true, readable: true, writable: true }
      return { workspace: { path: folder, name: basename(folder), ...facts } }
    },
  }
}

async function assertWorkspaceWritable(folder: string): Promise<void> {
  try {
    // With `recursive`, an existing folder is no error and missing parents are created. If a plain
    // file stands at the path, this throws and ends in the same refusal.
    await mkdir(folder, { recursive: true })
    await access(folder, constants.R_OK | constants.W_OK)
  } catch (cause) {
    const words = '所选文件夹不可写，请换一个有读写权限的文件夹。'
    throw new AppError('WORKSPACE_UNWRITABLE', words, { statusCode: 400, cause })
  }
}
