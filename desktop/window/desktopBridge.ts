import type { PageChannels } from '../platform/platform.ts'

/**
 * What the page finds as `desktopBridge`. This function runs in the page: it can use nothing but its argument.
 * Every request is answered with `success` (or `ok`) and, where it failed, with words for the user.
 */
export function createDesktopBridge({ request, subscribe }: PageChannels) {
  return {
    selectDirectory: () => request('dialog:select-directory'),
    openPath: (targetPath: string) => request('shell:open-path', targetPath),
    applyWorkspace: () => request('workspace:apply'),
    getWorkspaceContext: () => request('workspace:context'),
    inspectWorkspaceTarget: (payload?: { targetPath?: string; mode?: string }) =>
      request('workspace:inspect-target', payload),
    relocateWorkspace: (payload?: { mode?: string; targetPath?: string }) =>
      request('workspace:relocate', payload),
    startKavroLogin: () => request('kavro-auth:start-login'),
    onUpdaterStatus: (callback: (status: unknown) => void) => subscribe('updater:status', callback),
    getUpdaterStatus: () => request('updater:get-status'),
    checkForUpdates: () => request('updater:check-now'),
    installUpdate: () => request('updater:quit-and-install'),
  }
}
