/*
 * Builds the work service for tests on top of the test execution and gives the neighbours it asks
 * small fixed answers. Arrays, a set and an epoch holder are shared between those answers and the
 * returned object, so a test changes them and the next call sees it. The execution has to be made
 * first, because its needs, store and clock go into the directory and into each service that is
 * opened.
 */
import type { DelegateWorkInput } from '../../../../contracts/work/workInputs.ts'
import type { SkillCapability } from '../../../agent/tools/capabilities/skills.ts'
import { createCapabilityDirectory } from '../directory/capabilityDirectory.ts'
import { createTestExecution } from '../execution/testExecution.ts'
import { createExecutionSessions } from '../executionSessions.ts'
import { contract } from '../store/testStore.ts'
import { createWorkService, type TakeoverContext, type WorkContext, type WorkServiceNeeds } from './index.ts'

/** The service on real databases, the real queue and a real folder, in a house that the test furnishes. */
export async function createTestService(variables: Record<string, string> = {}) {
  const it = await createTestExecution(variables)
  const { env, store, execution, clock } = it
  const skills: Partial<SkillCapability>[] = []
  const said: string[] = []
  const notices: string[] = []
  const gone: string[] = []
  const closed: string[] = []
  const undone = new Set<string>()
  // Kept in a holder so that a test can replace the epoch after the needs are built; with current
  // set to null, currentEpoch answers null.
  const epoch = { current: { localEpoch: it.state.localEpoch } as { localEpoch: string } | null }

  // What the execution furnishes is spread first, so the members written after it win. The cast
  // through unknown switches off the compiler's check: a member that the service calls and that is
  // not listed here fails at run time.
  const needs = {
    ...it.needs,
    assistant: { closeFollowup: async ({ workId }: { workId: string }) => void closed.push(workId) },
    connectors: { listConnectorsForContext: async () => [] },
    datasets: { ...it.needs.datasets, readDatasetLabels: () => null, getRecordRevisionRef: () => null },
    deliveries: {
      ...it.needs.deliveries,
      getDeliveryRevisionPublishedAt: () => null,
      // Looked up at each call, so adding an id to the set takes effect on a service that is
      // already open.
      isDeliveryRevisionUndone: (_project: string, deliveryId: string) => undone.has(deliveryId),
      // The text is the same for whatever delivery is asked for, so a test of who may read has to
      // look at the error or at whether this was called.
      readDeliveryRevision: async () => ({
        kind: 'text',
        text: '一共 42 笔',
        nextOffset: null,
        withdrawn: false,
      }),
    },
    employees: { ...it.needs.employees, getBackpack: async () => [] },
    identity: { currentEpoch: () => epoch.current, isOwner: ({ id }: { id: number }) => id === 1 },
    mcp: { readEffectiveMcpServersSync: () => ({}) },
    models: {
      defineOneShotGenerator: () => ({ runCached: async () => ({ ok: false, value: null }) }),
    },
    permissions: { isMivoProject: ({ name }: { name?: string }) => name === 'mivo' },
    rooms: {
      createSessionRoomResolver: () => async () => ({ employeeId: null }),
      sessionRoomStore: { listMessages: () => ({ ok: true, messages: [] }) },
    },
    sessions: {
      ...it.needs.sessions,
      // Each string in said becomes one user message, in the order in which it was pushed.
      getRecentSessionMessages: async () => ({
        entries: said.map((content) => ({ type: 'user', message: { role: 'user', content } })),
      }),
    },
    tools: {
      // Only paths ending in finance or twin have skills; a path ending in mivo, or null, gets an
      // empty list. The array is copied, so a caller that sorts or cuts its list leaves the shared
      // one as it was.
      listWorkspaceSkillCapabilities: ({ workspacePath }: { workspacePath: string | null }) =>
        workspacePath?.endsWith('finance') || workspacePath?.endsWith('twin') ? [...skills] : [],
    },
  } as unknown as WorkServiceNeeds & Parameters<typeof createCapabilityDirectory>[1]

  const directory = createCapabilityDirectory(env.log, needs, store)
  /** On the same files, as after a restart. */
  const openService = () =>
    createWorkService(env, needs, {
      ...execution,
      store,
      directory,
      clock,
      executionReady: () => true,
      namesOf: async () => ({ workspaceName: '费用', employeeName: null }),
      notices: {
        // A conversation listed in gone refuses the notice before it is recorded, so notices holds
        // just the ids that got through.
        async writeNotice({ conversationId }, messageId) {
          if (gone.includes(conversationId)) return { ok: false, reason: 'session-deleted' }
          notices.push(messageId)
          return { ok: true }
        },
      },
    })
  const service = openService()
  // This may come after the service was opened, because the list is copied from skills at each
  // call.
  skills.push({
    name: 'review',
    displayName: '审核',
    description: '',
    missing: false,
    datasetDeclarations: [],
    datasetUsage: [],
  })
  it.addWorkspace('mivo')

  // User 1 is the one whom isOwner accepts. The extra fields come last and so replace the
  // defaults, as in ctx('', { userId: 2 }).
  const ctx = (userMessage = '', more: Partial<WorkContext> = {}): WorkContext => ({
    userId: 1,
    projectName: 'mivo',
    sessionId: 'talk',
    clientRequestId: 'm1',
    userMessage,
    ...more,
  })
  // The execution's members come first, so needs below replaces its own: a spy set on
  // it.needs.deliveries reaches the very object that the service uses.
  return {
    ...it,
    service,
    openService,
    sessions: createExecutionSessions(env.log, needs, { store, service }),
    needs,
    skills,
    said,
    notices,
    /** Conversations that were deleted. */
    gone,
    closed,
    undone,
    epoch,
    ctx,
    /** A job that a user has asked the assistant to take over from a conversation. */
    takeover: (inboundText: string, more: Partial<TakeoverContext> = {}): TakeoverContext => ({
      takeoverId: 'tko_1',
      kind: 'follow',
      trigger: 'mouth',
      inboundMessageId: 'in-1',
      active: true,
      scope: { userId: '1', workspaceId: 'finance', conversationId: 's1' },
      inboundText,
      inboundFileRefs: [],
      ...more,
    }),
    /** What the model hands in after it has looked who could do it. */
    async delegation(asking: WorkContext, wishes: Partial<DelegateWorkInput> = {}) {
      // The targets have to be listed before the delegation, as the routingId comes from that
      // answer. The wishes are spread last and can replace it too.
      const { routingId } = (await service.listTargets(asking, {})) as { routingId: string }
      return {
        target: { workspaceId: 'finance', executor: { kind: 'workspace' } },
        contract: { ...contract, period: null },
        routingId,
        evidenceRefs: ['skill:review'],
        ...wishes,
      }
    },
  }
}

export type TestService = Awaited<ReturnType<typeof createTestService>>
