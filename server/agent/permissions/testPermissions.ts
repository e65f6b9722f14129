/*
 * Builds the permissions object for tests on a real temporary folder, while the data of its
 * neighbours lives in memory. The in-memory functions read the shared `held` record at the moment
 * they are called, so a test sets the scene by changing `held` before or between calls and reads
 * the recorded plans and executions from it afterwards. Tool metadata and impact come from the
 * real registry.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { asNeighbours, type TestNeighbours } from '../../base/testNeighbours.ts'
import {
  getSystemToolMetadata,
  getSystemToolUserLabel,
  listConfirmationGatedMcpToolNames,
} from '../tools/registry/systemToolRegistry.ts'
import { classifyToolImpact } from '../tools/registry/toolImpact.ts'
import type { KnownProject } from './actors/actorScope.ts'
import type { ConfirmationPlan } from './confirmation/confirmationPlan.ts'
import type { ConfirmationExecution } from './confirmation/confirmationPlans.ts'
import { createPermissions, type PermissionsNeeds } from './index.ts'

/**
 * Matches only what lies below a folder of ten hex digits: `/tmp/kavro/0123456789/a` counts, the
 * folder `/tmp/kavro/0123456789/` itself does not.
 */
export const isInsideRunScratchDir = (path: string) => /^\/tmp\/kavro\/[0-9a-f]{10}\/./.test(path)

/** Permissions on a temporary workspace root, with the real tool registry and neighbours in memory. */
export function createTestPermissions(needs: Partial<TestNeighbours<PermissionsNeeds>> = {}) {
  const env = createTestEnvironment()
  const workspace = join(env.root, 'sales')
  mkdirSync(workspace)
  const held = {
    projects: [] as KnownProject[],
    plans: new Map<string, ConfirmationPlan>(),
    executions: [] as ConfirmationExecution[],
    epoch: 'epoch-1',
  }
  // `needs` is spread last and replaces whole groups, so a test that passes its own `live` must
  // bring both of its functions.
  const neighbours = asNeighbours<PermissionsNeeds>({
    tools: {
      getSystemToolMetadata,
      getSystemToolUserLabel,
      listConfirmationGatedMcpToolNames,
      classifySystemMcpToolImpact: (toolName, input) =>
        classifyToolImpact(toolName, input, (key) => key === 'prescribed'),
    },
    live: { isInsideRunScratchDir, isWalled: () => false },
    identity: {
      // Setting `held.epoch` to another value makes every epoch handed out earlier fail here with
      // the code `STALE_LOCAL_EPOCH`.
      assertCurrentEpoch(epoch) {
        if (epoch !== held.epoch) throw Object.assign(new Error('stale'), { code: 'STALE_LOCAL_EPOCH' })
      },
    },
    catalogue: {
      findProjectByWorkspacePath: async (path) =>
        held.projects.find((project) => project.fullPath === path) ?? null,
      getProjects: async () => held.projects,
    },
    progress: {
      readProgressOwner: () => null,
      // A stored plan begins as `preview`, whatever state it came with.
      putConfirmationPlan: (plan) =>
        void held.plans.set(plan.confirmationPlanId, { ...plan, state: 'preview' }),
      confirmationPlan: (id) => held.plans.get(id) ?? null,
      // Moves a plan only when it still stands at `from`, so repeating a transition from `preview`
      // to another state returns false the second time, as does an unknown id. `state` comes after
      // `patch`, which therefore can't override the target.
      transitionConfirmationPlan(id, from, to, patch) {
        const plan = held.plans.get(id)
        if (plan?.state !== from) return false
        held.plans.set(id, { ...plan, ...patch, state: to })
        return true
      },
      putConfirmationExecution: (fact) => void held.executions.push(fact),
      // The id here is that of a run, not of a plan.
      confirmationExecutions: (id) => held.executions.filter(({ runId }) => runId === id),
    },
    ...needs,
  })
  return {
    env,
    held,
    workspace,
    permissions: createPermissions(env, neighbours),
    metadata: (server: string, name: string) => getSystemToolMetadata(server, name)!,
    end: env.end,
  }
}
