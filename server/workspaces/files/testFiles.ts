import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Fastify, { type InjectOptions } from 'fastify'
import { AppError } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import type { HtmlPreviewDescriptor } from '../../records/artifacts/previews/htmlPreviews.ts'
import type { Workspace } from '../catalogue/workspace.ts'
import type { WorkspaceFileListing } from '../catalogue/workspaceFileListing.ts'
import type { TreeEntry } from '../snapshots/readTree.ts'
import type { SnapshotResult } from '../snapshots/takeSnapshot.ts'
import { createFiles, type FilesNeeds } from './index.ts'

/** One workspace with its routes, a folder outside it, and neighbours that write down what they are asked. */
export async function createTestFiles(name = '报表 100%') {
  const env = createTestEnvironment()
  const folder = join(env.root, name)
  // Beside the root, not in it, so a path or link that leads here has left the workspace. Neither
  // `mkdirSync` is recursive, so a folder left over from another run makes the setup throw.
  const outside = join(env.root, '..', 'outside')
  mkdirSync(folder)
  mkdirSync(outside)
  // In order of the calls, snapshots among them, so a test can check that a point was made before
  // a change was reported.
  const called: [what: string, ...args: unknown[]][] = []
  const note =
    (what: string) =>
    async (...args: unknown[]) => {
      called.push([what, ...args])
    }

  const needs: FilesNeeds = {
    catalogue: {
      followRenamed: async () => {},
      holdsWorkspace: async () => false,
      // The id is compared as text: the number 7 that the hook below puts on the request finds
      // nothing unless it was turned into '7' on the way.
      async getProjectByName(key, userId) {
        if (key === name && userId === '7') return { fullPath: folder } as Workspace
        throw new AppError('PROJECT_NOT_FOUND', 'Project not found', { statusCode: 404 })
      },
      // Answers what it was asked.
      listWorkspaceFiles: async (options) => options as object as WorkspaceFileListing,
    },
    snapshots: {
      // Notes the reason without the key; called without options, it notes `undefined`.
      async createSnapshot(_key, { reason } = {}) {
        called.push(['snapshot', reason])
        return { committed: true, commitId: 'point' } as SnapshotResult
      },
      // As if nothing of the workspace but logs were ignored.
      listSnapshotTree: async () =>
        readdirSync(folder, { recursive: true })
          .map((path) => ({ path: String(path) }) as TreeEntry)
          .filter(({ path }) => !path.startsWith('logs')),
    },
    versions: {
      hasRegisteredFiles: () => true,
      registerEditedFileIfTracked: note('edited'),
      followDeletedItems: note('deleted'),
      followMovedItems: note('moved'),
      reconcileRegisteredFiles: note('reconciled'),
      registerUploadedFiles: note('uploaded'),
    },
    artifacts: {
      describeHtmlFilePreview: (html) =>
        html ? ({ previewId: String(html) } as HtmlPreviewDescriptor) : null,
    },
  }
  const files = createFiles(env, needs)
  // Fastify answers 404 when a route parameter is longer than 100 characters, unless told
  // otherwise, and paths or encoded names can be longer.
  const app = Fastify({ routerOptions: { maxParamLength: 4096 } })
  // Added before the routes, because a plugin's scope takes over the hooks its parent has when it
  // is registered.
  app.addHook('onRequest', async (request) => {
    request.user = { id: 7, username: 'ada' } as RequestUser
  })
  await app.register(files.routes)
  // The default name becomes `%E6%8A%A5%E8%A1%A8%20100%25`, which tests both letters beyond ASCII
  // and a literal percent sign.
  const base = `/api/projects/${encodeURIComponent(name)}`

  return {
    env,
    name,
    folder,
    outside,
    needs,
    called,
    files,
    app,
    base,
    /** Texts by their path in the workspace; an object is a link. */
    write(contents: Record<string, string | Buffer | { link: string }>): void {
      // Entries are made in the order given. A link's target is stored as written, so a relative
      // one counts from the folder of the link and may lead nowhere.
      for (const [path, content] of Object.entries(contents)) {
        const target = join(folder, path)
        mkdirSync(dirname(target), { recursive: true })
        if (typeof content === 'string' || Buffer.isBuffer(content)) writeFileSync(target, content)
        else symlinkSync(content.link, target)
      }
    },
    read: (path: string) => readFileSync(join(folder, path), 'utf8'),
    /** Every path in the workspace, hidden ones too. */
    list: () => readdirSync(folder, { recursive: true }).map(String).sort(),
    async ask(method: InjectOptions['method'] & string, path: string, payload?: InjectOptions['payload']) {
      const response = await app.inject({
        method,
        url: base + path,
        ...(payload !== undefined && { payload }),
      } as InjectOptions)
      // An answer of another type, or with none, leaves `body` undefined; its text is in
      // `response`.
      const isJson = String(response.headers['content-type']).startsWith('application/json')
      return { status: response.statusCode, response, body: isJson ? response.json() : undefined }
    },
    async end() {
      // The app goes first, so that it has closed before the environment its routes use ends.
      await app.close()
      await env.end()
    },
  }
}

export type TestFiles = Awaited<ReturnType<typeof createTestFiles>>
