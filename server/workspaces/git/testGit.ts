/*
 * Sets up a temporary workspace on disk, puts the git routes on a Fastify app that listens on no
 * port, and returns one object through which a test drives both. `write`, `read` and `run` work
 * directly on the folder, while `get` and `post` inject requests into the routes, so a test can
 * change something on one side and look at it from the other. The catalogue and the snapshots are
 * small functions in memory. `end` comes last.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Fastify from 'fastify'
import { createWall } from '../../agent/live/processes/wall.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import type { SnapshotResult } from '../snapshots/takeSnapshot.ts'
import { createGit, type GitNeeds } from './index.ts'

/** A workspace with a Chinese name and the routes, on real git. */
export async function createTestGit() {
  const env = createTestEnvironment()
  const project = 'root-报表'
  const folder = join(env.root, '报表 2026')
  const home = env.variables.HOME!
  mkdirSync(folder)
  mkdirSync(home)
  // The remotes of the tests sign their certificates themselves.
  writeFileSync(join(home, '.gitconfig'), '[http]\n\tsslVerify = false\n[init]\n\tdefaultBranch = trunk\n')
  const protectedBefore: string[] = []
  // Shared by `createSnapshot` and `refuseProtection`; once it is false, it stays so for this
  // environment.
  let isProtected = true

  const wall = createWall(env)
  const needs: GitNeeds = {
    live: { isWalled: wall.stands, behindWall: wall.around },
    catalogue: {
      resolveProjectFullPath: async (key) => (key === project ? folder : null),
      async registerNewFolder() {},
      async broadcastProjectsUpdated() {},
    },
    snapshots: {
      // Nothing is copied: the reason goes into `protectedBefore`, in the order of the calls, and
      // the empty result has no fields to read.
      async createSnapshot(_project, { reason } = {}) {
        if (!isProtected) throw new Error('Snapshot lock timeout')
        protectedBefore.push(String(reason))
        return {} as SnapshotResult
      },
    },
  }
  const git = createGit(env, needs)
  const app = Fastify()
  // Added before the routes are registered, because a Fastify plugin inherits the hooks that its
  // parent has at that moment.
  app.addHook('onRequest', async (request) => {
    request.user = { id: 7, username: 'ada' } as RequestUser
  })
  await app.register(git.routes)

  return {
    env,
    project,
    folder,
    home,
    git,
    needs,
    protectedBefore,
    refuseProtection() {
      isProtected = false
    },
    /** Texts by their path in the workspace; null removes, an object is a link. */
    write(files: Record<string, string | null | { link: string }>): void {
      for (const [path, content] of Object.entries(files)) {
        const target = join(folder, path)
        mkdirSync(dirname(target), { recursive: true })
        // Without this, writing would go through an old link into its target, and `symlinkSync`
        // would fail on an existing name. A missing file is no error here.
        rmSync(target, { force: true })
        // An empty string still makes an empty file; only null gets past both branches.
        if (typeof content === 'string') writeFileSync(target, content)
        else if (content) symlinkSync(content.link, target)
      }
    },
    read: (path: string) => readFileSync(join(folder, path), 'utf8'),
    /** Git as the person runs it, in a folder of the workspace. */
    run(path: string, ...args: string[]): string {
      const identity = ['-c', 'user.name=Ada', '-c', 'user.email=ada@localhost']
      // Variables such as GIT_DIR in the surrounding process don't reach git, and LC_ALL keeps its
      // messages in one language.
      const options = { cwd: join(folder, path), env: { PATH: process.env.PATH, HOME: home, LC_ALL: 'C' } }
      return execFileSync('git', [...identity, ...args], { ...options, encoding: 'utf8', stdio: 'pipe' })
    },
    // biome-ignore lint/suspicious/noExplicitAny: tests look into answers of every shape
    async get(route: string, query: Record<string, string> = {}): Promise<any> {
      const response = await app.inject({ url: `/api/git/${route}`, query: { project, ...query } })
      // The fields of the answer come later, so a `status` in the body replaces the HTTP code.
      return { status: response.statusCode, ...response.json() }
    },
    // biome-ignore lint/suspicious/noExplicitAny: tests look into answers of every shape
    async post(route: string, body: Record<string, unknown> = {}): Promise<any> {
      const payload = { project, ...body }
      const response = await app.inject({ method: 'POST', url: `/api/git/${route}`, payload })
      return { status: response.statusCode, ...response.json() }
    },
    async end() {
      await app.close()
      await env.end()
    },
  }
}

export type TestGit = Awaited<ReturnType<typeof createTestGit>>
