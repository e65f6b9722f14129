import { readFileSync } from 'node:fs'
import { createEnvironment, type Environment } from '../../base/environment.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { matchDeliveryScopes, scopeMatchesContract } from '../../office/skills/declarations/deliveryScopes.ts'
import type { DeliveryContract } from '../../office/skills/declarations/deliveryShape.ts'
import { renderContractTitle } from '../../office/skills/declarations/skillDelivery.ts'
import { createRunChangeSummaries } from '../../workspaces/sessions/runChangeSummaries.ts'
import { createSessionMetadataStore } from '../../workspaces/sessions/sessionMetadata.ts'
import { createSessionsDatabase } from '../../workspaces/sessions/sessionsDatabase.ts'
import { createTranscriptFolders } from '../../workspaces/sessions/transcriptFolders.ts'
import { createSnapshots } from '../../workspaces/snapshots/index.ts'
import { createTestWorkspace } from '../../workspaces/snapshots/testWorkspace.ts'
import { createFileBlobs } from '../versions/blobs/fileBlobs.ts'
import { DELIVERY_TITLE_MAX } from './declaration/texts.ts'
import { createDeliveries, type DeliveriesNeeds } from './index.ts'
import type { SubmitInput } from './requests/submission.ts'
import { createDeliveryStores } from './store/deliveryStores.ts'

const cardsIn = (env: Environment) =>
  createRunChangeSummaries(
    createSessionMetadataStore(env, createSessionsDatabase(env), createTranscriptFolders(env)),
  )

/** Whose runs they are. */
export const USER_ID = '7'
/**
 * Callers use the answers of these at once, as readSealed does with a path, so a promise in their
 * place would break them. They pass through uncounted and still answer after the death.
 */
const SYNCHRONOUS = ['getFileBlobStoreDir', 'blobPathFor']
/** What a killed process waits for; also a stream of it says nothing more. */
const NEVER = Object.assign(new Promise<never>(() => {}), {
  // Without an iterator of its own, a for-await loop over a dead neighbour's answer would fail
  // with a TypeError instead of hanging.
  [Symbol.asyncIterator]: () => ({ next: () => new Promise<never>(() => {}) }),
})

/** Deliveries on a real workspace with real protection points and a real blob store. */
export function createTestDeliveries(variables: Variables = {}) {
  const it = createTestWorkspace()
  const { name: projectName, folder: workspacePath } = it
  const workspace = { projectName, workspacePath }
  Object.assign(it.env.variables, variables)
  const sent: Record<string, unknown>[] = []
  const processes: Environment[] = []

  /**
   * A server on the same files. Called again it is a second one, or the one after a crash: after so many steps, each a
   * use of a database or of a neighbour, it does nothing more.
   */
  function start({
    env = createEnvironment(it.env.variables, { logSink() {} }),
    steps = Number.POSITIVE_INFINITY,
  } = {}) {
    processes.push(env)
    // A killed server's calls may never settle, so a test has to race them against this promise
    // rather than await them alone.
    const death = Promise.withResolvers<'killed'>()
    let left = steps
    const isAlive = () => {
      // With steps = 2 the first two uses leave 1 and 0 and go through; the third leaves -1 and
      // kills. Infinity minus one stays Infinity, so the default never dies. Resolving again on
      // later uses has no effect.
      if (--left < 0) death.resolve('killed')
      return left >= 0
    }
    const { open } = env.databases
    // Replaced before the snapshots, cards and stores below are created from this environment.
    // Opening answers synchronously and can't hang like a neighbour, so a dead process throws
    // here.
    env.databases.open = (...database) => {
      if (isAlive()) return open(...database)
      throw new Error('This process was killed')
    }
    const mortal = <Neighbour extends object>(neighbour: Neighbour): Neighbour =>
      new Proxy(neighbour, {
        // A member is called without its object, so a wrapped neighbour must not rely on `this`.
        get(_, name) {
          const member: unknown = Reflect.get(neighbour, name)
          const isSync = typeof member !== 'function' || SYNCHRONOUS.includes(String(name))
          if (isSync) return member
          return (...input: unknown[]) => (isAlive() ? member(...input) : NEVER)
        },
      })
    const snapshots = createSnapshots(env, it.needs)
    const needs: DeliveriesNeeds = {
      snapshots: mortal(snapshots),
      versions: mortal({
        ...createFileBlobs(env),
        registerDeliveredEntry: async ({ relPath }) => ({
          fileId: `file of ${relPath}`,
          version: 1,
          cite: `[${relPath}](file:x@1)`,
        }),
        getFileObject: () => null,
        findFileByNewName: async () => null,
      }),
      skills: {
        matchDeliveryScopes,
        scopeMatchesContract,
        renderContractTitle: (contract, path) =>
          renderContractTitle({ DELIVERY_TITLE_MAX } as never, contract, path),
      },
      sockets: {
        // Sockets are not wrapped: sending costs no step, and the events of all servers land in
        // one list in the order of sending.
        broadcastToAll: (event) => void sent.push(event as Record<string, unknown>),
        broadcastToUser: (_userId, event) => void sent.push(event as Record<string, unknown>),
      },
      sessions: mortal(cardsIn(env)),
      catalogue: {
        resolveProjectFullPath: async (key) => (key === projectName ? workspacePath : null),
        getProjectByName: async (key) => ({ name: key, fullPath: workspacePath }) as never,
      },
      companion: { nudgeTouchpoints() {} },
      artifacts: { buildWorkbookPreview: () => Promise.reject(new Error('not used')) },
    }
    const deliveries = createDeliveries(env, needs)
    // The snapshots were given this same object before the deliveries existed, since each needs
    // the other. A later start puts its own deliveries here in place of the earlier ones.
    it.needs.deliveries = deliveries
    const store = createDeliveryStores(env).of(projectName)
    return { env, needs, snapshots, deliveries, store, death: death.promise }
  }

  // Must be the first start: end() skips the first entry of the list because the workspace itself
  // ends that environment.
  const server = start({ env: it.env })

  async function point(): Promise<string> {
    const taken = await server.snapshots.createSnapshot(projectName, { allowFirst: true })
    // When nothing was committed the existing head is the point, so two calls in a row may give
    // the same one.
    return taken.committed ? taken.commitId : taken.headCommit!
  }

  // The server is spread last, so its `needs` takes the place of the workspace's object of that
  // name.
  return {
    ...it,
    ...server,
    workspace,
    sent,
    start,
    point,

    /** Delivers something as a script of a run does; a path with a slash at its end is a folder. */
    submit: (path: string, input: Partial<SubmitInput> = {}) =>
      server.deliveries.submitDeliveryOutput({
        ...workspace,
        runId: 'r-1',
        sessionId: 's-1',
        origin: 'script',
        source: path.endsWith('/') ? { kind: 'directory', root: path } : { kind: 'file', path },
        ...input,
      }),

    /** A run that writes these files. Its end is up to the test. */
    async run(
      runId: string,
      files: Parameters<typeof it.write>[0],
      { contracts = [], during }: { contracts?: DeliveryContract[]; during?: () => Promise<unknown> } = {},
    ) {
      const preRef = await point()
      it.write(files)
      // Runs between the two points, so whatever it changes in the files counts as the run's own
      // work.
      await during?.()
      const postRef = await point()
      const sessionId = `session of ${runId}`
      // Takes another server to finish on, for instance one started after a crash, and can be
      // called again with the same two points.
      const finish = async ({ deliveries } = server, startedAt?: number) => {
        const finalized = await deliveries.finalizeRunDeliveries({
          ...workspace,
          preRef,
          postRef,
          runId,
          sessionId,
          actor: null,
          ...(startedAt && { startedAt }),
          skillContracts: contracts.map((contract) => ({ skillName: 'weekly', contract })),
        })
        const { deliveryRefs } = finalized
        const card = { runId, preRef, postRef, deliveryRefs, undone: false }
        // Written through the first environment, so storing the card uses up no step of a server
        // with a limit.
        await cardsIn(it.env).upsertSessionRunChangeSummary(projectName, sessionId, card, USER_ID)
        return finalized
      }
      return { preRef, postRef, runId, sessionId, finish }
    },

    /** What the cards of the runs say by now. */
    async cards() {
      const cards = await cardsIn(it.env).listRunChangeSummaries(projectName)
      return Object.fromEntries(cards.map(({ summary }) => [summary.runId, summary]))
    },

    /** The text of a sealed file, by the bytes that are kept. */
    async readSealed(deliveryId: string, revision: number, path: string): Promise<string | undefined> {
      const { index } = await server.deliveries.getDeliveryRevisionContent(projectName, deliveryId, revision)
      // Looked up by hash in the sealed index, so later edits in the workspace don't show; a path
      // that is no member gives undefined.
      const member = index.members.find((each) => each.path === path)
      return member && readFileSync(createFileBlobs(it.env).blobPathFor(member.sha256)!, 'utf8')
    },

    async end(): Promise<void> {
      for (const env of processes.slice(1)) await env.closing.closeAll()
      await it.env.end()
    },
  }
}

export type TestDeliveries = ReturnType<typeof createTestDeliveries>

/**
 * What is passed in `more` comes last and can replace the schema or the entry, which lets a test
 * write a deviating manifest.
 */
export const manifest = (entry: string, more = {}) => JSON.stringify({ schema: 1, entry, ...more })
