/*
 * Takes the running application from one data folder to another: it stops the server, copies the
 * data if asked to, points the settings at the new folder, aligns the state stored there and
 * starts the server again. The order matters, because a failure before the settings are written
 * leaves them alone, while a later one has to put the old path back. Either way a restart is tried
 * unless the application is quitting. One restart claim, taken from the server, spans both the
 * inspection and the change, so two requests cannot overlap.
 */
import { mkdir } from 'node:fs/promises'
import { createEnvironment } from '../../server/base/environment.ts'
import { messageOf } from '../../server/base/errors.ts'
import { lockDataFolder } from '../../server/base/installation/lockDataFolder.ts'
import {
  detectWorkspaceRootDrift,
  type RepairResult,
  repairWorkspaceRootState,
} from '../../server/workspaces/place/rootState.ts'
import type { ShellEnvironment } from '../environment.ts'
import { describeError } from '../logs/describeError.ts'
import type { LogLevel } from '../logs/desktopLogs.ts'
import type { Quitting } from '../quitting/index.ts'
import type { Runtimes } from '../runtimes/index.ts'
import type { EmbeddedServer } from '../server/index.ts'
import { readRunningCount } from '../server/readRunningCount.ts'
import type { DesktopSettings } from '../settings/index.ts'
import {
  inspectWorkspaceTarget,
  isRelocationMode,
  type RelocationMode,
  type TargetInspection,
} from './inspectWorkspaceTarget.ts'
import { atomicPrepareWorkspaceMove } from './move/atomicPrepareWorkspaceMove.ts'
import { copyWorkspaceTree } from './move/copyWorkspaceTree.ts'
import { verifyCopiedWorkspace } from './move/verifyCopiedWorkspace.ts'
import { whatStaysBehind } from './whatStaysBehind.ts'

export interface RelocationNeeds {
  settings: Pick<
    DesktopSettings,
    | 'getWorkspacePath'
    | 'getDefaultWorkspacePath'
    | 'normalizeWorkspacePath'
    | 'buildRecentWorkspacePaths'
    | 'writeDesktopSettings'
  >
  runtimes: Pick<Runtimes, 'restorePresetMcpRuntimes'>
  server: Pick<
    EmbeddedServer,
    'beginRestart' | 'startEmbeddedServer' | 'stopEmbeddedServerAndWait' | 'getServerBaseUrl' | 'getReadyPort'
  >
  quitting: Pick<Quitting, 'isQuitting'>
}

export type RelocationResult =
  | {
      success: true
      mode: RelocationMode
      workspacePath: string
      previousPath: string
      /** Moved data brings its accounts along, and the user stays signed in. */
      keepSession: boolean
      /**
       * Read after the new start, since the server was stopped in between.
       */
      baseUrl: string
    }
  | { success: false; error: string; code?: string }
  | { success: false; error: string; rolledBack: boolean; workspacePath: string }

/** Takes the application to another data folder, with the data or without. */
export interface Relocation {
  inspectWorkspaceTarget(targetPath: string, mode: string): Promise<TargetInspection>
  /** Whatever fails on the way, the server runs again in the end, on the folder that the answer names. */
  relocateWorkspace(request: { mode?: string; targetPath?: string }): Promise<RelocationResult>
  /** Realigns data that was moved by other means. To be called before a server starts on it; never fails. */
  repairWorkspaceRootDrift(workspacePath: string, phase: string): Promise<RepairResult | null>
}

export function createRelocation(env: ShellEnvironment, needs: RelocationNeeds): Relocation {
  const { platform, processes, closing } = env
  const { logMain } = env.logs

  // The way forward and the way back both start here, so the runtimes are restored for the folder
  // before its server runs.
  async function startOn(workspacePath: string): Promise<void> {
    await needs.runtimes.restorePresetMcpRuntimes(workspacePath)
    await needs.server.startEmbeddedServer()
  }

  async function moveData(sourceRoot: string, targetRoot: string, signal: AbortSignal): Promise<void> {
    const { migration } = await atomicPrepareWorkspaceMove({
      sourceRoot,
      targetRoot,
      // The copy goes to a staging folder and not straight to the target, so an aborted copy does
      // not pass for a finished one.
      copy: (source, staging) => copyWorkspaceTree(processes, platform.os, source, staging, signal),
      verify: verifyCopiedWorkspace,
      // Until the copy is on the disk, a power failure could leave the user with half of it.
      onCommitted: async () => void (await processes.run('sync', []).catch(() => {})),
    })
    const { projectCount } = migration
    // When the migration found its work already done, the log shows zero changes instead of the
    // counts of an earlier run.
    const counts = migration.alreadyMigrated ? { textFilesChanged: 0, databasesMigrated: 0 } : migration
    logMain(
      'INFO',
      line('Workspace data copied and root state migrated', {
        from: sourceRoot,
        to: targetRoot,
        projects: projectCount,
        textFiles: counts.textFilesChanged,
        databases: counts.databasesMigrated,
      }),
    )
  }

  async function relocate(
    mode: RelocationMode,
    workspacePath: string,
    signal: AbortSignal,
  ): Promise<RelocationResult> {
    const { settings, server } = needs
    const previousPath = await settings.getWorkspacePath()
    // Tells `returnTo` whether the settings have to be undone. It turns true only after the write
    // has succeeded.
    let isPointerWritten = false
    try {
      logMain('INFO', line('Relocating workspace', { mode, from: previousPath, to: workspacePath }))
      await server.stopEmbeddedServerAndWait()
      // Waiting can end with the server still up. Copying while it writes could give a copy whose
      // files don't fit together, so the change stops here.
      if (server.getReadyPort() !== null) throw new Error('后台服务没有及时结束，请稍后再试。')
      await mkdir(workspacePath, { recursive: true })
      if (mode === 'move') await moveData(previousPath, workspacePath, signal)

      // Written only after the copy is complete: if copying fails, the settings still name the old
      // folder, whose data is in place.
      await settings.writeDesktopSettings({
        workspaceRootPath: workspacePath,
        recentWorkspacePaths: await settings.buildRecentWorkspacePaths(workspacePath, previousPath),
      })
      isPointerWritten = true
      // An opened folder may have been moved by hand before. A failed repair answers null and does
      // not stop the change.
      await repairWorkspaceRootDrift(workspacePath, `relocate-${mode}`)
      await startOn(workspacePath)
      logMain('INFO', line('Workspace relocated', { mode, workspace: workspacePath }))
      const keepSession = mode === 'move'
      const baseUrl = server.getServerBaseUrl()
      return { success: true, mode, workspacePath, previousPath, keepSession, baseUrl }
    } catch (error) {
      logMain('ERROR', `Workspace relocate failed: ${describeError(error)}`)
      return {
        success: false,
        error: messageOf(error) || '切换数据位置失败。',
        ...(await returnTo(previousPath, isPointerWritten)),
      }
    }
  }

  // Going from /a to /b, a failed copy leaves the setting at /a and gives `rolledBack: true`
  // without a write. If the server fails to start on /b, the setting is written back to /a first.
  // During quitting it stays at /b, with `rolledBack: false`.
  async function returnTo(previousPath: string, isPointerWritten: boolean) {
    const { settings, server, quitting } = needs
    let rolledBack = !isPointerWritten
    // Whoever quits has broken off the start, and keeps the new folder.
    if (isPointerWritten && !quitting.isQuitting()) {
      try {
        const isDefault = previousPath === settings.getDefaultWorkspacePath()
        await settings.writeDesktopSettings({ workspaceRootPath: isDefault ? '' : previousPath })
        rolledBack = true
      } catch (error) {
        logMain('ERROR', `Failed to restore workspace pointer: ${describeError(error)}`)
      }
    }
    // Read back rather than assumed: if the old path could not be restored, the server has to
    // start on the folder that the settings still name, and the answer has to say so.
    const workspacePath = await settings.getWorkspacePath()
    if (!quitting.isQuitting()) {
      try {
        // The failure may have come from a start that was already under way, so whatever is left
        // of it is stopped first.
        await server.stopEmbeddedServerAndWait()
        await startOn(workspacePath)
      } catch (error) {
        logMain('ERROR', `Failed to restart embedded server after relocate failure: ${describeError(error)}`)
      }
    }
    return { rolledBack, workspacePath }
  }

  async function repairWorkspaceRootDrift(
    workspacePath: string,
    phase: string,
  ): Promise<RepairResult | null> {
    if (!workspacePath) return null
    const server = createEnvironment(
      { WORKSPACE_PATH: workspacePath },
      {
        // What the server's code reports while repairing lands in the shell's own log, with the
        // level in capitals.
        logSink: (level, text) => logMain(level.toUpperCase() as LogLevel, text),
      },
    )
    try {
      // A server that was started by other means may be at work there.
      if ((await detectWorkspaceRootDrift(workspacePath)).drifted) lockDataFolder(server)
      const result = await repairWorkspaceRootState({ workspaceDir: workspacePath })
      const place = { phase, workspace: workspacePath }
      // Past this point something was really changed, and the counts of the result describe this
      // run.
      if (!result.repaired || result.alreadyMigrated) {
        logMain('INFO', line('Workspace root identity aligned', { ...place, reason: result.reason }))
        return result
      }
      logMain(
        'INFO',
        line('Workspace root drift repaired', {
          ...place,
          staleRoots: result.staleRoots.join(',') || 'none',
          projects: result.projectCount,
          configFiles: result.configFilesChanged,
          directories: result.directoriesRenamed,
          textFiles: result.textFilesChanged,
          databases: result.databasesMigrated,
          backup: result.backupDir || 'none',
          conflicts: result.conflicts.length,
        }),
      )
      return result
    } catch (error) {
      // The data is still all there: the user gets in, and can read the log.
      logMain('ERROR', line('Workspace root drift repair failed', { phase, error: describeError(error) }))
      return null
    } finally {
      // This environment serves one repair only. It is closed before the caller goes on, so that
      // nothing held here is in the way when the server starts on the same folder.
      await server.closing.closeAll()
    }
  }

  return {
    // Adds to the inspection what only the running server can tell. A refused folder returns
    // before the server is asked, and an unknown mode is among the refusals.
    async inspectWorkspaceTarget(targetPath, mode) {
      const inspection = await inspectWorkspaceTarget(env, needs, targetPath, mode)
      if (!inspection.ok) return inspection
      const port = needs.server.getReadyPort()
      const warnings = [...inspection.warnings]
      const left = mode === 'move' ? null : await whatStaysBehind(port)
      if (left) warnings.push(left)
      const running = await readRunningCount(port)
      if (running > 0) warnings.push(`还有 ${running} 件在做，切换会停下它。`)
      return { ...inspection, warnings }
    },
    repairWorkspaceRootDrift,

    async relocateWorkspace({ mode = 'open', targetPath = '' }) {
      if (!isRelocationMode(mode)) return { success: false, error: '未知的切换方式。' }
      // Claimed before the inspection, so that nothing else restarts the server between the check
      // and the change. Every way out below has to give it back.
      const finish = needs.server.beginRestart()
      if (!finish) return { success: false, error: '内置服务正在重启，请稍后再试。' }
      const ended = Promise.withResolvers<void>()
      const stop = new AbortController()
      // Quitting waits until half a copy is cleared away, and not for a copy that only begins then.
      const forget = closing.add('the change of the data folder', () => {
        // Only the copying in a move listens to this signal. The other steps run on, and `ended`
        // makes quitting wait for them.
        stop.abort(new Error('复制失败'))
        return ended.promise
      })
      try {
        // Inspected again even if the page has done so, because the folder may have changed since.
        // The change uses the path answered here, with links resolved, and not the one that was
        // typed.
        const { ok, path, code, message } = await inspectWorkspaceTarget(env, needs, targetPath, mode)
        return ok ? await relocate(mode, path, stop.signal) : { success: false, error: message, code }
      } finally {
        finish()
        forget()
        // Comes last, so that whoever waits for the end finds the restart claim already given
        // back.
        ended.resolve()
      }
    },
  }
}

/**
 * `line('Workspace relocated', { mode: 'move', workspace: '/b' })` gives "Workspace relocated |
 * mode=move | workspace=/b".
 */
function line(what: string, items: Record<string, unknown>): string {
  return [what, ...Object.entries(items).map(([name, value]) => `${name}=${value}`)].join(' | ')
}
