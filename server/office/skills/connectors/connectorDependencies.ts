/*
 * Switches on the connectors that skills need in a workspace, as far as the organisation requires
 * them and they aren't on already. Skill names become a list of connectors with their dependents,
 * that list is held against the organisation's offer, and what becomes of each connector is sorted
 * into the result. Failures of the connector calls are logged and reported there instead of being
 * thrown, so that mounting a skill doesn't depend on them.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import { groupByConnector } from '../declarations/connectorRequirements.ts'
import type { SkillFolders } from '../registry/skillFolders.ts'

export interface ConnectorDependencyNeeds {
  connectors: Pick<
    Connectors,
    | 'activateConnector'
    | 'hasWorkspaceActivation'
    | 'listConnectorAvailability'
    | 'normalizeConnectorActivation'
    | 'normalizeConnectorPolicy'
  >
}

/** A connector and the skills that name it. */
interface Declared {
  /**
   * Matched against the `instanceId` of the offered connectors.
   */
  key: string
  skills: string[]
}

/**
 * Once the offer has been read, a declared connector ends up in exactly one of `activated`,
 * `skipped` and `unavailable`. When `degraded` is set, these three are empty and only `declared`
 * is filled.
 */
export interface ConnectorDependencies {
  declared: Declared[]
  activated: Declared[]
  skipped: (Declared & { reason: 'always' | 'optional' | 'already-active' })[]
  unavailable: (Declared & { reason?: string })[]
  /** Nobody knows what the organisation offers, so nothing was done. */
  degraded: boolean
}

export interface ConnectorDependencyActivation {
  /**
   * Switches on, for a workspace, the enterprise connectors that the organisation prescribes and these skills name.
   * Optional ones wait for the user's word. It never fails: a skill without its connector is still a skill.
   */
  activateSkillConnectorDependencies(request: {
    /**
     * Null gives an empty result, without a warning.
     */
    workspacePath: string | null
    /**
     * Surrounding spaces are ignored, and what isn't a valid skill name is dropped silently.
     */
    skillNames: readonly string[]
    userId?: string
    /** What brought the skills into the workspace. */
    trigger?: string
    /**
     * Passed on with the activation. Its own `source`, `skills` or `trigger` would be overwritten
     * there.
     */
    actor?: object
  }): Promise<ConnectorDependencies>
}

export function createConnectorDependencies(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  needs: ConnectorDependencyNeeds,
  { parseSkillMd }: Pick<SkillFolders, 'parseSkillMd'>,
): ConnectorDependencyActivation {
  const tag = '[SkillConnectorDependency]'

  /** The workspace's own copy of a skill counts before the pool's. */
  function collectRequirements(workspacePath: string, skillNames: readonly string[]): Declared[] {
    // Trimming comes before the check, so " b " is kept as `b`. The names become parts of paths
    // below, hence only valid ones go on.
    const skills = skillNames.map((name) => name.trim()).filter(isSkillName)
    const dependents = groupByConnector(
      skills.flatMap((name) => {
        // The pool is asked only when the workspace has no copy that can be parsed. The two are
        // never merged: if the copy names `crm` and the pool's version `chosen`, only `crm` is
        // required.
        const skill =
          parseSkillMd(join(workspacePath, '.claude', 'skills', name)) ??
          parseSkillMd(join(paths.getSystemSkillsDir(), name))
        // An empty array vanishes in `flatMap`, so a skill found in neither place adds nothing.
        return skill ? { name, frontmatter: skill.frontmatter } : []
      }),
    )
    return [...dependents].map(([key, names]) => ({ key, skills: names }))
  }

  return {
    async activateSkillConnectorDependencies({
      workspacePath,
      skillNames,
      userId = 'default',
      trigger = 'skill-mount',
      actor = {},
    }) {
      const result: ConnectorDependencies = {
        declared: workspacePath ? collectRequirements(workspacePath, skillNames) : [],
        activated: [],
        skipped: [],
        unavailable: [],
        degraded: false,
      }
      // Leaves before the offer is read, so skills without connectors neither cost a lookup nor
      // cause a warning when it fails.
      if (!workspacePath || result.declared.length === 0) return result

      // Taken from `needs` at each call, not once at creation, so connectors put there later are
      // used.
      const { connectors } = needs
      let offered: Awaited<ReturnType<typeof connectors.listConnectorAvailability>>
      try {
        // Read once for the whole run; all dependencies are judged by the same offer.
        offered = await connectors.listConnectorAvailability()
      } catch (error) {
        log.warn(`${tag} 读不到企业可用集，本轮不做依赖激活：`, messageOf(error))
        // Keeps `declared`, so the caller can still see what was asked for although nothing was
        // tried.
        return { ...result, degraded: true }
      }

      // One after another: every activation rewrites the same file.
      for (const dependency of result.declared) {
        const { key, skills } = dependency
        const connector = offered.find(({ instanceId }) => instanceId === key)
        // Not offered, so it is listed without a `reason`; that sets it apart from a connector
        // whose activation failed.
        if (!connector) {
          const names = skills.join('、')
          log.warn(`${tag} 技能 ${names} 声明的连接器「${key}」不在企业可用集内，技能照常挂载，该依赖不可用`)
          result.unavailable.push(dependency)
          continue
        }
        // Missing metadata isn't an error here: both values are then undefined, and the
        // normalizing functions decide what that means.
        const { activation, policy } = connector.metadata ?? {}
        // The `try` lies inside the loop so that one failing connector doesn't stop those after
        // it.
        try {
          // The order matters: a connector that is always on needs no activation whatever its
          // policy, and the workspace is only asked about required ones. An activation that exists
          // is left alone, so its `activatedBy` isn't replaced.
          if (connectors.normalizeConnectorActivation(activation) === 'always') {
            result.skipped.push({ ...dependency, reason: 'always' })
          } else if (connectors.normalizeConnectorPolicy(policy) !== 'required') {
            result.skipped.push({ ...dependency, reason: 'optional' })
          } else if (await connectors.hasWorkspaceActivation({ key, workspacePath })) {
            result.skipped.push({ ...dependency, reason: 'already-active' })
          } else {
            // `activatedBy` has room for one skill and takes the first dependent, as in
            // `skill-dependency:a` for the skills a, b and c. The full list goes along in `actor`.
            await connectors.activateConnector({
              key,
              scope: 'workspace',
              workspacePath,
              userId,
              activatedBy: `skill-dependency:${skills[0]}`,
              actor: { ...actor, source: 'skill-dependency', skills, trigger },
            })
            result.activated.push(dependency)
          }
        } catch (error) {
          log.warn(`${tag} 连接器「${key}」依赖激活失败，降级跳过：`, messageOf(error))
          // Also reached when the check for an existing activation fails, so the connector may be
          // on already.
          result.unavailable.push({ ...dependency, reason: messageOf(error) })
        }
      }
      // Runs that switch nothing on stay out of the log at this level.
      if (result.activated.length > 0) {
        const keys = result.activated.map(({ key }) => key)
        log.info(`${tag} 技能依赖自动激活`, { workspacePath, trigger, keys })
      }
      return result
    },
  }
}
