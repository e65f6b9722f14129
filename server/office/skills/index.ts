import type { Environment } from '../../base/environment.ts'
import { listSkillAgentSummaries, validateSkillAgentDefinitions } from './agents/agentDefinitions.ts'
import { reconcileWorkspaceSkillAgentsSync } from './agents/workspaceAgents.ts'
import {
  createSkillCommandHandler,
  createSkillInjector,
  type SkillCommandHandler,
  type SkillInjector,
} from './command/skillInjector.ts'
import {
  type ConnectorDependencyActivation,
  type ConnectorDependencyNeeds,
  createConnectorDependencies,
} from './connectors/connectorDependencies.ts'
import { matchDeliveryScopes, scopeMatchesContract } from './declarations/deliveryScopes.ts'
import type { DeliveryContract, DeliveryRules } from './declarations/deliveryShape.ts'
import {
  renderContractTitle,
  type SkillDelivery,
  validateSkillDelivery,
} from './declarations/skillDelivery.ts'
import { resolveRunEffort, validateSkillEffort } from './declarations/skillEffort.ts'
import {
  compareSkillVersions,
  createSplitSkillFrontmatter,
  resolveSkillVersion,
  type SplitSkillFrontmatter,
} from './frontmatter/skillFrontmatter.ts'
import type { Mapping } from './frontmatter/yaml.ts'
import { createSkillSelection, type SkillSelection, toSkillMention } from './invocation/invocableSkills.ts'
import { buildSkillInvocationAgents } from './invocation/invocationAgents.ts'
import {
  type InvocationPlace,
  type InvocationSessionNeeds,
  resolveSkillInvocationSession,
} from './invocation/invocationSession.ts'
import {
  createInvocationPreparation,
  type InvocationConnectorNeeds,
  type InvocationPreparation,
} from './invocation/prepareInvocation.ts'
import {
  createInstalledInventory,
  type InventoryNeeds,
  type ListInstalledSkillInventory,
} from './registry/installedInventory.ts'
import { estimateTokens } from './registry/skill.ts'
import { createSkillFolders, type SkillFolders } from './registry/skillFolders.ts'
import { createSkillRegistry, type SkillRegistry } from './registry/skillRegistry.ts'
import { createReadMountedSkillNames, type ReadMountedSkillNames } from './workspace/mountRegister.ts'
import { createEnsurePersonalSkill, type EnsureClaudePersonalSkill } from './workspace/personalSkills.ts'

/** Functions that need no neighbour, also at hand for whoever has the skills. */
const pureFunctions = {
  resolveSkillVersion,
  compareSkillVersions,
  estimateTokens,
  validateSkillEffort,
  resolveRunEffort,
  matchDeliveryScopes,
  scopeMatchesContract,
  validateSkillAgentDefinitions,
  listSkillAgentSummaries,
  reconcileWorkspaceSkillAgentsSync,
  toSkillMention,
  buildSkillInvocationAgents,
}

type PureFunctions = typeof pureFunctions

export type SkillsNeeds = { deliveries: DeliveryRules } & ConnectorDependencyNeeds &
  InvocationConnectorNeeds &
  InvocationSessionNeeds &
  InventoryNeeds

/**
 * The skills that an agent can use: folders with instructions in a `SKILL.md`. Which there are and which copy of a
 * name counts, what each declares about itself, and the skills that a user picks for one message.
 */
export interface Skills
  extends SkillRegistry,
    SkillFolders,
    SkillSelection,
    InvocationPreparation,
    ConnectorDependencyActivation,
    PureFunctions {
  splitSkillFrontmatter: SplitSkillFrontmatter
  /** What a skill promises to deliver, or what is wrong with how it says so. */
  validateSkillDelivery(frontmatter: Mapping): SkillDelivery
  /** The title of a delivery that fulfils the contract; empty when the contract leaves it open. */
  renderContractTitle(contract: DeliveryContract, scopePath: string): string
  listInstalledSkillInventory: ListInstalledSkillInventory
  /** The names that belong to the mounts of a workspace. */
  readMountedSkillNamesSync: ReadMountedSkillNames
  ensureClaudePersonalSkill: EnsureClaudePersonalSkill
  /** The conversation's id when it belongs to the workspace, the empty text when none is given. Fails otherwise. */
  resolveSkillInvocationSession(place: InvocationPlace): Promise<string>
  skillInjector: SkillInjector
  skillCommandHandler: SkillCommandHandler
}

export function createSkills(env: Environment, needs: SkillsNeeds): Skills {
  const { log, paths } = env
  const splitSkillFrontmatter = createSplitSkillFrontmatter(log)
  const folders = createSkillFolders(log, splitSkillFrontmatter)
  const registry = createSkillRegistry(env, folders)
  const selection = createSkillSelection(registry)
  const skillInjector = createSkillInjector(registry)
  return {
    ...pureFunctions,
    ...folders,
    ...registry,
    ...selection,
    ...createInvocationPreparation(needs, selection),
    ...createConnectorDependencies(env, needs, folders),
    splitSkillFrontmatter,
    validateSkillDelivery: (frontmatter) => validateSkillDelivery(needs.deliveries, frontmatter),
    renderContractTitle: (contract, scopePath) => renderContractTitle(needs.deliveries, contract, scopePath),
    listInstalledSkillInventory: createInstalledInventory(needs, registry),
    readMountedSkillNamesSync: createReadMountedSkillNames(log),
    ensureClaudePersonalSkill: createEnsurePersonalSkill(paths),
    resolveSkillInvocationSession: (place) => resolveSkillInvocationSession(needs, place),
    skillInjector,
    skillCommandHandler: createSkillCommandHandler(log, skillInjector),
  }
}
