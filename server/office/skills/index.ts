/*
 * Builds the skill service from one environment and one set of needs, and joins its parts into a
 * single flat object. The parts are built in the order in which they depend on each other: folders
 * feed the registry, the registry feeds selection, mounts, context and command, and the pool
 * follows once mounts, personal skills and the handling of copies exist. On the way, two listeners
 * tie the service to conversations that leave and workspaces that arrive. The routes come last,
 * since they work on the joined object.
 */
import type { FastifyPluginAsync } from 'fastify'
import { functionsAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { createSkillCommand, type SkillCommand } from './command/skillCommand.ts'
import {
  type ConnectorDependencyActivation,
  type ConnectorDependencyNeeds,
  createConnectorDependencies,
} from './connectors/connectorDependencies.ts'
import { createOutdatedCopies, type OutdatedCopies } from './copies/outdatedCopies.ts'
import { createRefreshWorkspaceCopies, type RefreshWorkspaceCopies } from './copies/workspaceCopies.ts'
import { matchDeliveryScopes, scopeMatchesContract } from './declarations/deliveryScopes.ts'
import type { DeliveryContract, DeliveryRules } from './declarations/deliveryShape.ts'
import {
  renderContractTitle,
  type SkillDelivery,
  validateSkillDelivery,
} from './declarations/skillDelivery.ts'
import { resolveRunEffort, validateSkillEffort } from './declarations/skillEffort.ts'
import {
  createSplitSkillFrontmatter,
  resolveSkillVersion,
  type SplitSkillFrontmatter,
} from './frontmatter/skillFrontmatter.ts'
import type { Mapping } from './frontmatter/yaml.ts'
import { createSkillSelection, type SkillSelection } from './invocation/invocableSkills.ts'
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
import type { SkillMarketplace } from './marketplace/skillMarketplace.ts'
import { createSkillUpdater, type SkillUpdater } from './marketplace/skillUpdater.ts'
import { createImportFromFile, type ImportFromFile } from './pool/packageImport.ts'
import { createPersonalSkills, type PersonalSkills, type PersonalSkillsNeeds } from './pool/personalSkills.ts'
import { putSkillsInOrder } from './pool/putSkillsInOrder.ts'
import { createSkillInstaller, type SkillInstaller } from './pool/skillInstaller.ts'
import { createSkillPool, type SkillPool } from './pool/skillPool.ts'
import { createWorkspaceInstallation, type WorkspaceInstallation } from './pool/workspaceInstallation.ts'
import {
  createInstalledInventory,
  type InventoryNeeds,
  type ListInstalledSkillInventory,
} from './registry/installedInventory.ts'
import { createSkillFolders, type SkillFolders } from './registry/skillFolders.ts'
import { createSkillRegistry, type SkillRegistry } from './registry/skillRegistry.ts'
import { createSkillRoutes, type SkillRoutesNeeds } from './routes/skillRoutes.ts'
import { createWorkspaceSkillRoutes } from './routes/workspaceSkillRoutes.ts'
import { createSkillMounts, type SkillMounts } from './workspace/mounts.ts'
import { createReconcileMounts, type ReconcileAllWorkspaceSkillMounts } from './workspace/reconcileMounts.ts'
import {
  createSkillContext,
  type SessionContextNeeds,
  type SkillContext,
} from './workspace/sessionContext.ts'
import { createSkillConfigs, type SkillConfigs } from './workspace/skillConfig.ts'

export type { DeliveryContract } from './declarations/deliveryShape.ts'
export type { Mapping } from './frontmatter/yaml.ts'

/** Functions that need no neighbour, also at hand for whoever has the skills. */
const pureFunctions = {
  resolveSkillVersion,
  validateSkillEffort,
  resolveRunEffort,
  matchDeliveryScopes,
  scopeMatchesContract,
  buildSkillInvocationAgents,
}

/**
 * Derived from the object itself, so a function added there becomes part of `Skills` without a
 * second declaration.
 */
type PureFunctions = typeof pureFunctions

/**
 * Each part declares what it needs from outside, and this joins those demands. The same object is
 * then passed to the factories, so a new demand in one of these types has to be met by whoever
 * calls `createSkills`.
 */
export type SkillsNeeds = { deliveries: DeliveryRules } & ConnectorDependencyNeeds &
  InvocationConnectorNeeds &
  InvocationSessionNeeds &
  InventoryNeeds &
  PersonalSkillsNeeds &
  SessionContextNeeds &
  SkillRoutesNeeds

/**
 * The skills that an agent can use: folders with instructions in a `SKILL.md`. Which there are and which copy of a
 * name counts, how they are installed, mounted in workspaces and kept up to date, what each declares about itself,
 * and the skills that a user picks for one message.
 */
export interface Skills
  extends SkillRegistry,
    SkillFolders,
    SkillSelection,
    InvocationPreparation,
    ConnectorDependencyActivation,
    SkillConfigs,
    SkillMounts,
    SkillContext,
    SkillCommand,
    PersonalSkills,
    SkillInstaller,
    WorkspaceInstallation,
    Pick<OutdatedCopies, 'renewOutdatedCopies'>,
    Pick<SkillPool, 'getGlobalSkillInfo' | 'installFolder' | 'uninstall'>,
    PureFunctions {
  /**
   * The same function that the folders are built with, so a caller from outside splits a head by
   * the same rules.
   */
  splitSkillFrontmatter: SplitSkillFrontmatter
  /** What a skill promises to deliver, or what is wrong with how it says so. */
  validateSkillDelivery(frontmatter: Mapping): SkillDelivery
  /** The title of a delivery that fulfils the contract; empty when the contract leaves it open. */
  renderContractTitle(contract: DeliveryContract, scopePath: string): string
  listInstalledSkillInventory: ListInstalledSkillInventory
  /** The conversation's id when it belongs to the workspace, the empty text when none is given. Fails otherwise. */
  resolveSkillInvocationSession(place: InvocationPlace): Promise<string>
  importFromFile: ImportFromFile
  refreshManagedWorkspaceSkillCopies: RefreshWorkspaceCopies
  reconcileAllWorkspaceSkillMounts: ReconcileAllWorkspaceSkillMounts
  /** For a start, before anybody asks for a skill. */
  putSkillsInOrder(): Promise<void>
  /**
   * This and the updater stay objects of their own instead of being spread among the other
   * members.
   */
  skillMarketplace: SkillMarketplace
  skillUpdater: SkillUpdater
  routes: FastifyPluginAsync
}

/**
 * Building has an effect on `env`: each call adds two new listeners to it, so a second call on the
 * same environment would add another pair.
 */
export function createSkills(env: Environment, needs: SkillsNeeds): Skills {
  const { log } = env
  const splitSkillFrontmatter = createSplitSkillFrontmatter(log)
  const folders = createSkillFolders(env, splitSkillFrontmatter)
  const registry = createSkillRegistry(env, folders)
  const selection = createSkillSelection(registry)
  const connectors = createConnectorDependencies(env, needs, folders)

  const configs = createSkillConfigs(env)
  // Mounts take the configs, the registry and the connectors, so all three have to be built above
  // this line.
  const mounts = createSkillMounts(env, configs, registry, connectors)
  const context = createSkillContext(log, needs, configs, registry)

  const command = createSkillCommand(registry, context)
  // `clearSessionCache` is handed over without its object, so it can't rely on `this`. `forEach`
  // also passes it an index and the array after the id, which matters if it ever gains a second
  // parameter.
  env.departures.conversation.add(({ sessionIds }) => sessionIds.forEach(command.clearSessionCache))

  const personal = createPersonalSkills(env, needs)
  const refreshManagedWorkspaceSkillCopies = createRefreshWorkspaceCopies(env, needs, mounts)
  // Gets personal skills and mounts as one object; if both had a member of the same name, the one
  // from the mounts would win.
  const outdated = createOutdatedCopies(env, needs, { ...personal, ...mounts })
  // `void` drops the promise, so whoever announces the workspace gets nothing to wait for and the
  // copies may still be in renewal when work there begins.
  env.arrivals.workspace.add(({ folder }) => void outdated.renewOutdatedCopies(folder))
  const pool = createSkillPool(
    env,
    needs,
    folders,
    mounts,
    personal,
    refreshManagedWorkspaceSkillCopies,
    outdated,
  )
  // The marketplace module is loaded by this callback and not together with this file; the import
  // at the top brings in only its type. Turning that one into an ordinary import would load the
  // module at every start.
  const skillMarketplace = functionsAtFirstUse(async () =>
    (await import('./marketplace/skillMarketplace.ts')).createSkillMarketplace(env, folders),
  )
  // The pool isn't spread below, because the compiler doesn't object to surplus members that
  // arrive by a spread. Naming these three keeps the pool's other functions from slipping into the
  // result.
  const { getGlobalSkillInfo, installFolder, uninstall } = pool

  // Leaves out `routes`, which can't exist before this object does. A spread copies only an
  // object's own members, so a part built as a class instance would lose its methods here. When
  // two parts share a name, the later one silently wins, so the order of the lines counts.
  const skills: Omit<Skills, 'routes'> = {
    ...pureFunctions,
    ...folders,
    ...registry,
    ...selection,
    ...createInvocationPreparation(needs, selection),
    ...connectors,
    ...configs,
    ...mounts,
    ...context,
    ...command,
    ...personal,
    ...createSkillInstaller(pool, skillMarketplace, registry),
    ...createWorkspaceInstallation(env, pool, mounts),
    getGlobalSkillInfo,
    installFolder,
    uninstall,
    splitSkillFrontmatter,
    // Fills in the delivery rules, so callers pass only the front matter. The wrapper for titles
    // below does the same and thereby applies the same length limit as the validation.
    validateSkillDelivery: (frontmatter) => validateSkillDelivery(needs.deliveries, frontmatter),
    renderContractTitle: (contract, scopePath) => renderContractTitle(needs.deliveries, contract, scopePath),
    listInstalledSkillInventory: createInstalledInventory(needs, registry),
    resolveSkillInvocationSession: (place) => resolveSkillInvocationSession(needs, place),
    importFromFile: createImportFromFile(env, pool),
    refreshManagedWorkspaceSkillCopies,
    renewOutdatedCopies: outdated.renewOutdatedCopies,
    reconcileAllWorkspaceSkillMounts: createReconcileMounts(env, needs, mounts, configs),
    // Only offered here, not run: building the skills doesn't start it, so whoever starts the
    // server has to call it.
    putSkillsInOrder: () => putSkillsInOrder(env, needs, personal),
    skillMarketplace,
    skillUpdater: createSkillUpdater(env, registry, skillMarketplace, pool),
  }
  // Runs when the server registers the plugin, not while the skills are built. The second group of
  // routes is registered only after the first has loaded, and a failure in the first keeps the
  // second from being registered.
  const routes: FastifyPluginAsync = async (app) => {
    await app.register(createSkillRoutes(env, needs, skills))
    await app.register(createWorkspaceSkillRoutes(env, needs, skills))
  }
  // A new object, so the routes hold the one without `routes`. A member replaced later on the
  // returned object would not change what the routes call.
  return { ...skills, routes }
}
