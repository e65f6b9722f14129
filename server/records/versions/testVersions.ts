/*
 * Sets up file versions for tests with real folders below the root of the test environment, and
 * reaches their routes through Fastify's `inject`, without a port. `write` changes the disk alone,
 * `upload` writes and then registers, and `ask` goes through HTTP. The helpers work in the
 * workspace `sales` unless `write` is told otherwise. Whoever creates this has to await `end`.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Fastify, { type InjectOptions } from 'fastify'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createSnapshots, type SnapshotsNeeds } from '../../workspaces/snapshots/index.ts'
import { createTestLedger } from '../ledger/testLedger.ts'
import { createVersions } from './index.ts'

/** Workspaces on disk, named by their folders, with a real ledger and real protection points. */
export function createTestVersions(variables: Variables = {}) {
  const { env, ledger, known } = createTestLedger(variables)
  const folderOf = (workspaceId: string) => join(env.root, workspaceId)
  const catalogue = {
    // A workspace exists here as soon as its folder does, so the first `write` into one creates
    // it; before that the answer is null.
    resolveProjectFullPath: async (key: unknown): Promise<string | null> => {
      const folder = folderOf(String(key))
      return existsSync(folder) ? folder : null
    },
  }
  const snapshotNeeds = {
    catalogue: { ...catalogue, findProjectByName: async () => null },
    runs: { listActiveConversations: () => [] },
    deliveries: {
      capturePublicationBaseline: () => null,
      isHeldByUndo: () => false,
      untilUndosEnd: async () => {},
    },
  } as unknown as SnapshotsNeeds
  const snapshots = createSnapshots(env, snapshotNeeds)
  const versions = createVersions(env, { ledger, catalogue, snapshots })
  // Snapshots and versions need each other. The snapshots are created first and get the versions
  // afterwards through this same object, so it has to be handed over itself and not as a copy.
  snapshotNeeds.versions = versions

  const app = Fastify()
  // Stands in for the sign-in: each request comes from user 9, the same one for whom `upload`
  // registers.
  app.addHook('onRequest', async (request) => {
    request.user = { id: 9, username: '周宁' } as RequestUser
  })
  app.register(versions.routes)

  /** Null removes the file. */
  function write(path: string, contents: string | Buffer | null, workspaceId = 'sales'): void {
    const target = join(folderOf(workspaceId), path)
    mkdirSync(dirname(target), { recursive: true })
    // The old file goes first, so the contents land in a new file and a hard link to the old one
    // keeps its bytes.
    rmSync(target, { force: true })
    if (contents !== null) writeFileSync(target, contents)
  }

  return {
    env,
    ledger,
    known,
    catalogue,
    snapshots,
    versions,
    folderOf,
    write,
    workspace: { workspaceId: 'sales', workspacePath: folderOf('sales') },

    /** Uploads a file with these contents, and answers what is known of it. */
    async upload(path: string, contents: string | Buffer) {
      write(path, contents)
      const place = { workspaceId: 'sales', workspacePath: folderOf('sales') }
      const result = await versions.registerUploadedFile({ ...place, relPath: path, userId: 9 })
      if (!result.ok) throw new Error(result.reason)
      return result
    },
    fileAt: (path: string) => versions.findFileByPath({ workspaceId: 'sales', path }),

    async ask(method: 'GET' | 'POST', path: string, payload?: object) {
      const request: InjectOptions = { method, url: `/api/files${path}`, ...(payload && { payload }) }
      const response = await app.inject(request)
      // A missing content type becomes the text "undefined" and so counts as not JSON; the raw
      // `response` is there for such answers.
      const isJson = String(response.headers['content-type']).startsWith('application/json')
      return { status: response.statusCode, response, body: isJson ? response.json() : undefined }
    },
    /** Every file in the folder of kept contents. */
    listBlobs: () =>
      existsSync(versions.getFileBlobStoreDir())
        ? readdirSync(versions.getFileBlobStoreDir(), { recursive: true, withFileTypes: true })
            .filter((entry) => entry.isFile())
            .map(({ name }) => name)
        : [],

    async end() {
      await app.close()
      await env.end()
    },
  }
}
