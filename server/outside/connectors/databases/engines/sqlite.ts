/*
 * Opens a SQLite file in a child process of its own and talks to it by messages. The path is
 * resolved and checked before a process starts; the first request then opens the file and begins
 * the transaction, and each statement or commit is one request with one answer. Answers carry no
 * number, so a request has to wait for the one before it: two at once would both settle on the
 * first answer.
 */
import type { ChildProcess } from 'node:child_process'
import { realpath, stat } from 'node:fs/promises'
import { isAbsolute, relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { leadsToDatabaseElsewhere } from '../../../../base/data/databasesElsewhere.ts'
import { textOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { isPathInside } from '../../../../base/files/pathInside.ts'
import { SYSTEM_STATE_DIRS } from '../../../../base/files/systemPaths.ts'
import { refusal } from '../../refusal.ts'
import type { DatabaseEngine, OpenDatabase, StatementResult } from './engine.ts'
import type { SqliteAnswer, SqliteRequest } from './sqliteProgram.ts'

const LABEL = 'SQLite'
const PROGRAM = fileURLToPath(new URL('./sqliteProgram.ts', import.meta.url))

/**
 * Databases in files. Each is opened by a program of its own: here a slow query would hold up everybody, and only a
 * process can be ended in the middle of one.
 */
export function createSqlite(env: Pick<Environment, 'paths' | 'processes' | 'variables'>): DatabaseEngine {
  /** The real file. The system's own databases are nobody's company data. */
  async function findFile(filePath: string | undefined): Promise<string> {
    if (!filePath) throw refusal('SQLite database file path is required')
    // A relative path isn't looked up from the working directory: it becomes null, as does one
    // that can't be resolved, and both end in the same refusal. Links are followed first, so that
    // the checks below see where the file really lies.
    const path = isAbsolute(filePath) ? await realpath(filePath).catch(() => null) : null
    if (path === null || !(await stat(path)).isFile()) {
      throw refusal(`找不到 SQLite 数据库文件：${filePath}`)
    }
    // From /home/a to /data/b.db the relative path is ../../data/b.db, so the folder names are
    // compared outside the home folder, too.
    const root = await realpath(env.paths.getAppHomeDir())
    // Also in workspaces that lie elsewhere.
    const folders = relative(root, path).split(sep)
    const isOwn =
      folders.some((folder) => SYSTEM_STATE_DIRS.includes(folder)) ||
      leadsToDatabaseElsewhere(env.variables, path)
    const mivo = await realpath(env.paths.getMivoDir()).catch(() => null)
    if (isOwn || (mivo !== null && isPathInside(mivo, path))) {
      throw refusal('系统自己的数据库不能作为连接使用')
    }
    return path
  }

  return {
    label: LABEL,
    dialect: 'sqlite',
    requiresPassword: false,
    metadataSchemas: ['sqlite_master', 'sqlite_schema'],
    normalizeConfig(config) {
      const filePath = textOf(config.filePath)
      if (!filePath) throw refusal('SQLite database file path is required')
      return { filePath, defaultSchema: 'main' }
    },

    async open({ config }, { mode }) {
      const path = await findFile(config.filePath)
      // Output is dropped; the fourth entry opens the channel for messages.
      const child = env.processes.start(process.execPath, [PROGRAM], {
        stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
        // The desktop application's own executable is a plain Node.js only with it.
        variables: { ELECTRON_RUN_AS_NODE: env.variables.ELECTRON_RUN_AS_NODE },
      })
      const ask = (request: SqliteRequest) => askProgram(child, request)
      // A query keeps the child from handling messages, so it is killed instead of asked to stop.
      const end = () => void child.kill('SIGKILL')
      const database: OpenDatabase = {
        run: (sql, values, limits) => ask({ sql, values, limits }) as Promise<StatementResult>,
        async commit() {
          await ask({ commit: true })
        },
        // What wasn't committed by now is lost with the process.
        async close() {
          end()
        },
        abort: end,
      }
      try {
        await ask({ open: path, mode })
      } catch (error) {
        // The caller gets no database to close, so the process would stay behind.
        end()
        throw error
      }
      return database
    },
  }
}

function askProgram(child: ChildProcess, request: SqliteRequest): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const onExit = () => settle(() => reject(new Error('The program that reads the database has ended')))
    const onMessage = (answer: SqliteAnswer) =>
      settle(() => ('error' in answer ? reject(new Error(answer.error)) : resolve(answer.result)))
    // All three listeners go before the promise settles, so they don't pile up on the child over
    // many requests.
    const settle = (act: () => void) => {
      child
        .off('exit', onExit)
        .off('error', onExit)
        .off('message', onMessage as never)
      act()
    }
    child
      .once('exit', onExit)
      .once('error', onExit)
      .once('message', onMessage as never)
    // An exit from before the listeners were added isn't told again; a closed channel therefore
    // counts as one.
    if (child.connected) child.send(request, (error) => error && onExit())
    else onExit()
  })
}
