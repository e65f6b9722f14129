import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import type { Workspace } from '../catalogue/workspace.ts'
import { createSnapshots, type SnapshotsNeeds } from './index.ts'

/** What `write` makes: a text, bytes, a link, a program, or nothing for a file that shall be gone. */
type Contents = string | Buffer | { link: string } | { program: string } | null

/** A workspace with a Chinese name on real git, with neighbours that have nothing to say. */
export function createTestWorkspace(name = '报表 2026') {
  const env = createTestEnvironment()
  const folder = join(env.root, name)
  mkdirSync(folder, { recursive: true })
  const called: unknown[][] = []
  const note =
    (what: string) =>
    (...args: unknown[]) => {
      called.push([what, ...args])
    }

  const needs: SnapshotsNeeds = {
    catalogue: {
      resolveProjectFullPath: async (key) => (key === name ? folder : null),
      findProjectByName: async (key) => (key === name ? ({ name, fullPath: folder } as Workspace) : null),
    },
    runs: { listActiveConversations: () => [] },
    deliveries: {
      capturePublicationBaseline: () => ({ epoch: 3, states: { 'file:a.md': 1 } }),
      isHeldByUndo: () => false,
      untilUndosEnd: async () => {},
      sealSnapshotInputsBeforeRotation: async () => 0,
      undoRunWithDeliveries: async () => ({}),
    },
    progress: { telemetry: { listRecentRuns: () => [] } },
    versions: {
      persistUnstoredVersionsBeforeRotation: async () => ({}),
      followUnseenChanges: async () => {},
    },
    files: { clearProjectFileCache: note('cache'), reconcileFilesAfterRestore: note('reconcile') },
  }
  const snapshots = createSnapshots(env, needs)
  const stateDir = env.paths.getProjectStateDir(name)

  function write(files: Record<string, Contents>): void {
    for (const [path, contents] of Object.entries(files)) {
      const target = join(folder, path)
      mkdirSync(dirname(target), { recursive: true })
      rmSync(target, { force: true })
      if (contents === null) continue
      if (typeof contents === 'string' || Buffer.isBuffer(contents)) writeFileSync(target, contents)
      else if ('link' in contents) symlinkSync(contents.link, target)
      else {
        writeFileSync(target, contents.program)
        chmodSync(target, 0o755)
      }
    }
  }

  /** Every file of the workspace, byte for byte, with links and programs marked; not what is inside `.git`. */
  function read(below = ''): Record<string, string> {
    const files: Record<string, string> = {}
    for (const entry of readdirSync(join(folder, below), { withFileTypes: true })) {
      if (entry.name === '.git') continue
      const path = below === '' ? entry.name : `${below}/${entry.name}`
      const absolute = join(folder, path)
      if (entry.isDirectory()) Object.assign(files, read(path))
      else if (entry.isSymbolicLink()) files[path] = `link to ${readlinkSync(absolute)}`
      else {
        const isProgram = (lstatSync(absolute).mode & 0o100) !== 0
        files[path] = (isProgram ? 'program ' : '') + readFileSync(absolute, 'latin1')
      }
    }
    return files
  }

  return {
    env,
    name,
    folder,
    stateDir,
    options: { snapshotStateDir: stateDir },
    needs,
    called,
    snapshots,
    write,
    read,
    /** Takes a protection point of changes that must be there, and answers its id. */
    async take(reason = 'test'): Promise<string> {
      const result = await snapshots.createSnapshot(name, { reason })
      if (!result.committed) throw new Error('nothing had changed')
      return result.commitId
    },
    /** Git as the user runs it, in a folder of the workspace. */
    git(path: string, ...args: string[]): string {
      const identity = ['-c', 'user.name=u', '-c', 'user.email=u@localhost']
      const options = { cwd: join(folder, path), env: { PATH: process.env.PATH, HOME: folder, LC_ALL: 'C' } }
      return execFileSync('git', [...identity, ...args], { ...options, encoding: 'utf8', stdio: 'pipe' })
    },
  }
}

export type TestWorkspace = ReturnType<typeof createTestWorkspace>
