import type { Connectors } from '../../../outside/connectors/index.ts'
import type { Mcp } from '../../../outside/mcp/index.ts'
import { groupByConnector } from '../declarations/connectorRequirements.ts'
import type { InvocableSkill, SkillSelection } from './invocableSkills.ts'
import { buildSkillInvocationAgents } from './invocationAgents.ts'

export interface InvocationConnectorNeeds {
  connectors: Pick<Connectors, 'activateConnector' | 'listConnectorsForContext'>
  mcp: Pick<Mcp, 'readEffectiveMcpServersSync'>
}

/** An enterprise connector on which selected skills rely. */
export interface SkillDependency {
  key: string
  /** The names for people of the skills that rely on it. */
  skills: string[]
  name: string
  /** Not offered, offered without a configured server, not switched on here, or at hand. */
  status: 'unavailable' | 'unconfigured' | 'inactive' | 'ready'
  policy: string
}

interface Context {
  workspacePath: string
  userId?: string
  sessionId?: string
}

export interface PrepareRequest extends Context {
  skillRefs: unknown
  /** The optional connectors that the user agrees to switch on. */
  approvedConnectorKeys?: unknown
  /** Otherwise it is only looked what is missing. */
  commit?: boolean
}

export interface InvocationPreparation {
  /** Checks a selection before the message is sent, and switches on the connectors that it needs and may have. */
  prepareSkillInvocation(
    request: PrepareRequest,
  ): Promise<{ ready: boolean; dependencies: SkillDependency[] }>
}

export function createInvocationPreparation(
  needs: InvocationConnectorNeeds,
  { resolveSkillInvocations }: Pick<SkillSelection, 'resolveSkillInvocations'>,
): InvocationPreparation {
  async function inspectSkillDependencies(
    skills: readonly InvocableSkill[],
    { workspacePath, userId = 'default', sessionId = '' }: Context,
  ): Promise<SkillDependency[]> {
    const dependents = groupByConnector(
      skills.map(({ displayName, frontmatter }) => ({ name: displayName, frontmatter })),
    )
    if (dependents.size === 0) return []
    const offered = await needs.connectors.listConnectorsForContext({ userId, workspacePath, sessionId })
    const servers = needs.mcp.readEffectiveMcpServersSync(workspacePath, userId)
    return [...dependents].map(([key, names]) => {
      const connector = offered.find((candidate) => candidate.key === key)
      const status = !connector
        ? 'unavailable'
        : !Object.hasOwn(servers, key)
          ? 'unconfigured'
          : connector.active
            ? 'ready'
            : 'inactive'
      return {
        key,
        skills: names,
        name: connector?.name || key,
        status,
        policy: connector?.policy ?? 'optional',
      }
    })
  }

  return {
    async prepareSkillInvocation({ skillRefs, approvedConnectorKeys, commit = false, ...context }) {
      const { workspacePath, userId = 'default' } = context
      const skills = await resolveSkillInvocations({ workspacePath, userId, skillRefs })
      buildSkillInvocationAgents(skills, workspacePath)
      const dependencies = await inspectSkillDependencies(skills, context)
      const answer = (found: SkillDependency[]) => ({
        ready: found.every(({ status }) => status === 'ready'),
        dependencies: found,
      })
      const approved: unknown[] = Array.isArray(approvedConnectorKeys) ? approvedConnectorKeys : []
      const missing = dependencies.filter(({ status }) => status !== 'ready')
      const canBeHad = missing.every(
        ({ key, status, policy }) =>
          status === 'inactive' && (policy === 'required' || approved.includes(key)),
      )
      // All or none: half of them would be switched on for a message that isn't sent.
      if (!commit || missing.length === 0 || !canBeHad) return answer(dependencies)

      for (const { key } of missing) {
        await needs.connectors.activateConnector({
          key,
          scope: 'workspace',
          workspacePath,
          userId,
          activatedBy: 'skill-mention',
          actor: { source: 'skill-mention', userId, skills: skills.map(({ name }) => name) },
        })
      }
      return answer(await inspectSkillDependencies(skills, context))
    },
  }
}
