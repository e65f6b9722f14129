import { asNeighbours } from '../../../base/testNeighbours.ts'
import { getRuntime30FlagSnapshot } from '../../../host/settings/featureFlags.ts'
import { createTestPermissions } from '../../permissions/testPermissions.ts'
import { createRuns, type RunFrameNeeds, type RunsNeeds } from '../index.ts'
import type { PrewarmNeeds } from '../prewarm.ts'
import type { RunCommandNeeds } from '../turn/runCommand.ts'
import type { MessageSink } from './runEvents.ts'

/** Runs beside the real permissions and neighbours in memory; nobody executes a turn. */
export function createTestRuns() {
  const { env, permissions, workspace, end } = createTestPermissions()
  const held = {
    /** Conversations that the user may not see yet. */
    hidden: new Set<string>(),
    /** The keys of the workspaces that a run holds now. */
    organisation: [] as string[],
    archived: new Set<string>(),
    epoch: 'epoch-1',
    warmed: [] as unknown[],
  }
  const neighbours = asNeighbours<RunFrameNeeds & RunCommandNeeds & PrewarmNeeds>({
    catalogue: {
      findKeyAtRest: async (projectName) => projectName,
      getProjectByName: async () => {
        throw new Error('Project not found')
      },
    },
    sessions: { findSessionOfPage: async () => null, getSessionTranscriptFiles: async () => [] },
    rooms: { sessionRoomStore: { isSessionDeleted: () => false } },
    permissions,
    settings: { getRuntime30FlagSnapshot },
    identity: {
      assertCurrentEpoch(epoch) {
        if (epoch !== held.epoch) throw Object.assign(new Error('stale'), { code: 'STALE_LOCAL_EPOCH' })
      },
    },
    playbooks: {
      enterOrganizationRun(keys) {
        const given = keys.filter((key) => typeof key === 'string')
        if (given.some((key) => held.archived.has(key))) throw new Error('WORKSPACE_ARCHIVED')
        held.organisation.push(...given)
        return () => held.organisation.splice(0)
      },
    },
    assistant: {
      isSessionVisible: (id) => !held.hidden.has(id),
      withProactiveInteractive: (request, sink, execute) => execute(request, sink),
    },
    live: {
      async prewarmMcpRuntime(request) {
        held.warmed.push(request)
        return { enabled: true, warmed: false, reason: 'missing_run_scope' }
      },
    },
  })
  // Turns come from the test: nobody asks for more.
  const needs = neighbours as RunsNeeds
  return { env, held, needs, workspace, runs: createRuns(env, needs), end }
}

/** Keeps what a page would get. */
export function createTestPage(fields: Partial<MessageSink> = {}) {
  // biome-ignore lint/suspicious/noExplicitAny: tests look into messages of every type
  const messages: Record<string, any>[] = []
  const send = (message: string) => void messages.push(JSON.parse(message))
  return { messages, sink: { OPEN: 1, readyState: 1, send, ...fields } satisfies MessageSink }
}
