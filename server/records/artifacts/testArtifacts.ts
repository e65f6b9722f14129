import { systemClock } from '../../office/routines/clock.ts'
import { createRunStores } from '../../office/routines/store/runStore.ts'
import { createTestDeliveries } from '../deliveries/testDeliveries.ts'
import { createTestVersions } from '../versions/testVersions.ts'
import type { CreationOptions } from './gateway/createArtifact.ts'
import { createArtifacts } from './index.ts'
import { FINDING_REVIEW } from './types/findings/payload.ts'

/** Artifacts of one workspace, beside a real ledger, real deliveries and a real store of runs. */
export function createTestArtifacts() {
  const it = createTestDeliveries()
  const held = createTestVersions()
  const { env, workspace } = it
  const routines = createRunStores(env, { companion: { nudgeTouchpoints() {} } }, systemClock)
  /** What can be fetched, by address. */
  const web = new Map<string, { type: string; body: Buffer }>()
  const artifacts = createArtifacts(
    env,
    {
      ledger: held.ledger,
      versions: held.versions,
      deliveries: it.deliveries,
      routines,
      catalogue: it.needs.catalogue as never,
      accounts: {} as never,
      connectors: {} as never,
      runs: {} as never,
      work: { isOthersRun: () => false },
    },
    {
      async fetchRemote(address) {
        const found = web.get(address)
        const headers = { 'content-type': found?.type }
        return {
          ok: Boolean(found),
          status: found ? 200 : 404,
          headers,
          body: found?.body ?? Buffer.alloc(0),
        }
      },
    },
  )

  return {
    ...it,
    artifacts,
    routines,
    ledger: held.ledger,
    web,
    /** As the tool server calls it for a run in which the user has asked for a board. */
    create: (options: CreationOptions) =>
      artifacts.createArtifact({
        ...workspace,
        triggerFacts: [{ artifactType: FINDING_REVIEW, source: 'user_request', required: true } as never],
        ...options,
      }),
    async end() {
      await held.end()
      await it.end()
    },
  }
}

export type TestArtifacts = ReturnType<typeof createTestArtifacts>
