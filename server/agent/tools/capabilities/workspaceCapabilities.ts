/*
 * Binds the capability functions to one environment and one set of needs, so that callers pass
 * only the options of a call. A run's context is built in two steps: first the snapshot, then a
 * prompt made from that same snapshot, the connector plan and, for some runs, the advice on
 * installing a runtime. The question of which skills are at hand takes a shorter path: it lists
 * the skills and groups them by axis without building a snapshot.
 */
import type { Environment } from '../../../base/environment.ts'
import type { Live } from '../../live/index.ts'
import {
  type DescribedCapabilities,
  type PromptNeeds,
  renderWorkspaceCapabilityPrompt,
} from './capabilityPrompt.ts'
import { listSkillCapabilities, type SkillCapability, type SkillHolders, type SkillNeeds } from './skills.ts'
import {
  buildWorkspaceCapabilitySnapshot,
  type CapabilityOptions,
  capabilityScopeOf,
  type SnapshotNeeds,
  type WorkspaceCapabilitySnapshot,
} from './workspaceCapabilitySnapshot.ts'

/** On a person's own computer the office runtime is only installed once a task needs it. */
const LOCAL_RUNTIME_GUIDANCE = [
  '### 本地运行环境',
  '当前在用户自己的电脑上运行，处理 Excel、Word 等文件所需的运行环境按需安装。任务需要而环境尚未就绪时，先向用户说明用途和安装位置，征得同意后调用 mcp__runtime__request_runtime_install，并用 mcp__runtime__get_runtime_install_status 查看进度；不要自行用命令安装系统软件。',
].join('\n')

export interface CapabilityContextOptions extends CapabilityOptions {
  actorType?: string | null
  /** The run's plan of enterprise connectors, worked out once by the caller. */
  connectorActivation?: object | null
}

export type CapabilityNeeds = SnapshotNeeds &
  PromptNeeds & {
    connectors: {
      renderUnactivatedConnectorPrompt(plan: object): string
      renderActivatedConnectorPrompt(plan: object): string
    }
    live: Pick<Live, 'getRuntimeEnvironmentSnapshot'>
  }

/** What a workspace can use. Nothing is kept: every call looks anew. */
export interface WorkspaceCapabilities {
  buildWorkspaceCapabilitySnapshot(options: CapabilityOptions): Promise<WorkspaceCapabilitySnapshot>
  renderWorkspaceCapabilityPrompt(snapshot: DescribedCapabilities): string
  /** What a run is told about its workspace: the snapshot, which other parts of the run read, and its text. */
  buildWorkspaceCapabilityContext(
    options: CapabilityContextOptions,
  ): Promise<{ snapshot: WorkspaceCapabilitySnapshot; prompt: string }>
  /** The skills alone, with everything that they state about themselves; without a workspace the employee's. */
  listWorkspaceSkillCapabilities(options: SkillHolders & { workspacePath: string | null }): SkillCapability[]
  /** Which skills are at hand, and through what. */
  resolveWorkspaceSkillPresence(options: SkillPresenceOptions): Promise<SkillPresence>
}

export function createWorkspaceCapabilities(env: Environment, needs: CapabilityNeeds): WorkspaceCapabilities {
  return {
    buildWorkspaceCapabilitySnapshot: (options) => buildWorkspaceCapabilitySnapshot(env, needs, options),
    renderWorkspaceCapabilityPrompt: (snapshot) => renderWorkspaceCapabilityPrompt(needs, snapshot),
    // The options serve twice: as the scope that carries the path, and as the holders whose skills
    // are listed.
    listWorkspaceSkillCapabilities: (options) => listSkillCapabilities(env, needs, options, options),
    // The work itself is synchronous; `async` turns an exception into a rejected promise, which is
    // what the declared return type leads callers to handle.
    resolveWorkspaceSkillPresence: async (options) => resolveWorkspaceSkillPresence(env, needs, options),

    async buildWorkspaceCapabilityContext(options) {
      const snapshot = await buildWorkspaceCapabilitySnapshot(env, needs, options)
      // Without a plan both connector texts below are skipped; with one, the same plan goes to
      // both renderers.
      const plan = options.connectorActivation
      // For the actor type 'mivo' the runtime environment isn't even read. Any other run, also one
      // without an actor type, gets the guidance unless its environment is `managed`.
      const installsOnDemand =
        options.actorType !== 'mivo' && !needs.live.getRuntimeEnvironmentSnapshot().managed
      // The order of this list is the order of the text in the prompt.
      const blocks = [
        renderWorkspaceCapabilityPrompt(needs, snapshot),
        plan ? needs.connectors.renderUnactivatedConnectorPrompt(plan) : '',
        plan ? needs.connectors.renderActivatedConnectorPrompt(plan) : '',
        installsOnDemand ? LOCAL_RUNTIME_GUIDANCE : '',
      ]
      // Empty blocks are dropped before joining, or each would leave extra blank lines. Without a
      // plan and with a managed runtime, only the first block can remain, and no separator is
      // added.
      return { snapshot, prompt: blocks.filter((block) => block !== '').join('\n\n') }
    },
  }
}

type SkillAxis = 'workspace' | 'employee' | 'invocation'

interface PresentSkill
  extends Pick<
    SkillCapability,
    'name' | 'displayName' | 'scope' | 'source' | 'grantedTo' | 'missing' | 'shadowedBy'
  > {
  /** Through what the skill is at hand. */
  axis: SkillAxis
  hasArtifactContract: boolean
}

/** Which skills are at hand in a workspace, and through what. */
interface SkillPresence {
  workspacePath: string | null
  skills: PresentSkill[]
  summary: {
    total: number
    byAxis: { workspace: number; employee: number; invocation?: number }
    /**
     * Missing and shadowed skills are picked out by name here, but they also stay in `skills` and
     * count in `total`.
     */
    missing: string[]
    shadowed: {
      name: string
      shadowedBy: string
      /**
       * The axis of the skill listed here, not of the one that `shadowedBy` names.
       */
      effectiveAxis: SkillAxis
      grantedTo: SkillCapability['grantedTo']
    }[]
  }
}

interface SkillPresenceOptions extends SkillHolders {
  workspacePath?: string | null
}

function resolveWorkspaceSkillPresence(
  env: Environment,
  needs: SkillNeeds,
  options: SkillPresenceOptions,
): SkillPresence {
  // Only the path is taken from the scope: trimmed, made absolute, and null when nothing is left
  // of it.
  const { workspacePath } = capabilityScopeOf(options)
  const skills = listSkillCapabilities(env, needs, { workspacePath }, options).map(describe)
  const countOf = (axis: SkillAxis) => skills.filter((skill) => skill.axis === axis).length
  // The invocation count is written only above zero. Two global skills and one of the employee's
  // give total 3 and byAxis { workspace: 2, employee: 1 }, without a third key.
  const invoked = countOf('invocation')
  return {
    workspacePath,
    skills,
    summary: {
      total: skills.length,
      byAxis: {
        workspace: countOf('workspace'),
        employee: countOf('employee'),
        ...(invoked > 0 && { invocation: invoked }),
      },
      missing: skills.filter((skill) => skill.missing).map((skill) => skill.name),
      shadowed: skills.flatMap(({ name, shadowedBy, axis, grantedTo }) =>
        shadowedBy ? [{ name, shadowedBy, effectiveAxis: axis, grantedTo }] : [],
      ),
    },
  }
}

/**
 * Narrows a skill to what the presence answer shows. The scope 'global' is called 'workspace' here
 * and other scopes keep their name, so the compiler rejects a new scope until SkillAxis knows it.
 * The artifact contract shrinks to a yes or no, and `shadowedBy` is left out altogether when it is
 * empty.
 */
function describe(skill: SkillCapability): PresentSkill {
  return {
    name: skill.name,
    displayName: skill.displayName,
    scope: skill.scope,
    axis: skill.scope === 'global' ? 'workspace' : skill.scope,
    source: skill.source,
    grantedTo: skill.grantedTo,
    missing: skill.missing,
    ...(skill.shadowedBy && { shadowedBy: skill.shadowedBy }),
    hasArtifactContract: skill.artifactContract !== undefined,
  }
}
