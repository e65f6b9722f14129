import { createHash } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync, realpathSync, utimesSync } from 'node:fs'
import { glob, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'

/**
 * The folder for the agent's intermediate files. The system's temporary folder lies outside the workspace, so
 * that every file written there would ask the user; this one may be written like the workspace.
 */
export interface RunScratchDir {
  runScratchDirId(run: ScratchOwner): string
  /** Creates the folder when it is missing. Null when there is none that only this server's user can reach. */
  ensureRunScratchDir(run: ScratchOwner): string | null
  /** With the workspace: the next one in its place would find the files. */
  removeRunScratchDir(run: ScratchOwner): Promise<void>
  /** What commands in the background of a conversation have printed. */
  removeCommandOutputs(run: ScratchOwner, conversationId: string): Promise<void>
  /** The forms of the folder's path by which tools may name it. */
  runScratchDirAliases(folder: string | null): string[]
  /** Sends the temporary files of whatever gets these variables into the folder. */
  applyRunScratchDirEnv<Variables extends Record<string, string | undefined>>(
    env: Variables,
    folder: string | null,
  ): Variables
  renderRunScratchDirPrompt(folder: string | null): string | null
  /** True for what lies in such a folder, not for the folder itself: other sessions have their files there. */
  isInsideRunScratchDir(path: string): boolean
}

/**
 * The folder belongs to a user and a working directory, not to a session: processes are started before their
 * session has an id.
 */
interface ScratchOwner {
  userId?: string | null
  workingDir?: string | null
}

/**
 * Programs make sockets below this folder, and the path of a socket may have 104 bytes on macOS, of which the
 * temporary folder takes half.
 */
export const RUN_SCRATCH_PARENT = 'kavro'
export const RUN_SCRATCH_ID_LENGTH = 10
export const RUN_SCRATCH_ENV_KEYS = ['TMPDIR', 'TMP', 'TEMP'] as const

const scratchId = new RegExp(`^[0-9a-f]{${RUN_SCRATCH_ID_LENGTH}}$`)
export const isScratchDirId = (name: string) => scratchId.test(name)

export function createRunScratchDir(
  { log }: Pick<Environment, 'log'>,
  { tmpRoot = tmpdir }: { tmpRoot?: () => string } = {},
): RunScratchDir {
  const parentOfAll = () => join(resolve(tmpRoot()), RUN_SCRATCH_PARENT)

  return {
    runScratchDirId,

    async removeRunScratchDir(run) {
      await rm(join(parentOfAll(), runScratchDirId(run)), { recursive: true, force: true })
    },

    async removeCommandOutputs(run, conversationId) {
      const folder = join(parentOfAll(), runScratchDirId(run))
      // The agent program has a folder for each working directory, and in it one for each conversation.
      for await (const place of glob('claude-*/*', { cwd: folder })) {
        await rm(join(folder, place, conversationId), { recursive: true, force: true })
      }
    },

    ensureRunScratchDir(run) {
      const parent = parentOfAll()
      const folder = join(parent, runScratchDirId(run))
      try {
        ensureOwnedPrivateDir(parent)
        ensureOwnedPrivateDir(folder)
        // So that nobody clears away a folder in which an agent is at work.
        const now = new Date()
        utimesSync(folder, now, now)
        return folder
      } catch (error) {
        log.warn('[RunScratchDir] 执行域临时目录不可用，回落到系统临时目录', messageOf(error))
        return null
      }
    },

    runScratchDirAliases: (folder) => (folder ? withRealPath(folder) : []),

    applyRunScratchDirEnv(env, folder) {
      if (env && folder)
        Object.assign(env, Object.fromEntries(RUN_SCRATCH_ENV_KEYS.map((key) => [key, folder])))
      return env
    },

    renderRunScratchDirPrompt: (folder) =>
      folder
        ? [
            '# 临时文件',
            `中间脚本、草稿和格式转换文件请写到 ${folder}（即 $TMPDIR），不要写到 /tmp：/tmp 不在允许的范围内，在那里每写一个文件都会打断用户去确认。`,
            '在命令里请写出这个文件夹的完整路径，不要用变量代替；临时文件不用清理；交给用户的成果仍然放在工作空间里，不要留在临时文件夹。',
          ].join('\n')
        : null,

    isInsideRunScratchDir(path) {
      if (typeof path !== 'string' || !isAbsolute(path)) return false
      const parents = withRealPath(resolve(tmpRoot())).map((root) => join(root, RUN_SCRATCH_PARENT))
      /** How many steps a path lies below a scratch folder; -1 for a path elsewhere. */
      const depthOf = (place: string) =>
        Math.max(
          ...parents.map((parent) => {
            const [id, ...rest] = relative(parent, place).split(sep)
            return isScratchDirId(id!) ? rest.length : -1
          }),
        )
      // What is done to `link/file` happens where the link leads.
      return depthOf(resolve(path)) > 0 && depthOf(withRealPath(dirname(resolve(path))).at(-1)!) >= 0
    },
  }
}

function runScratchDirId({ userId, workingDir }: ScratchOwner): string {
  const owner = `${userId || 'default'}\0${resolve(workingDir || '.')}`
  return createHash('sha256').update(owner).digest('hex').slice(0, RUN_SCRATCH_ID_LENGTH)
}

/** In a temporary folder that people share, somebody else may have put a link or a folder of theirs here. */
function ensureOwnedPrivateDir(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 })
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error
  }
  const entry = lstatSync(path)
  if (!entry.isDirectory()) throw new Error(`${path} 不是真实目录`)
  const userId = process.getuid?.()
  if (userId === undefined) return
  if (entry.uid !== userId) throw new Error(`${path} 不属于当前用户`)
  if (entry.mode & 0o077) chmodSync(path, 0o700)
}

function withRealPath(path: string): string[] {
  try {
    return [...new Set([path, realpathSync(path)])]
  } catch {
    return [path]
  }
}
