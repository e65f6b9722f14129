import { basename, resolve } from 'node:path'
import { isLegacyMivoWorkspaceDisplayName } from '../../../../contracts/assistantName.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'

const DEFAULT_ACTOR_TYPE = 'workspace_agent'

type ScopeType = 'system' | 'workspace'

/** The assistant works across all workspaces, everybody else in one. */
export const scopeTypeForActor = (actorType: string | null | undefined): ScopeType =>
  actorType === 'mivo' ? 'system' : 'workspace'

/** What is asked about a workspace. */
export interface KnownProject {
  id?: string | null
  name?: string | null
  displayName?: string | null
  type?: string | null
  fullPath?: string | null
  path?: string | null
}

/**
 * Whether a workspace is the assistant's own. Users may rename it, and may give its name to another one, so
 * of the display names only the former defaults count.
 */
export function isMivoProject(project: KnownProject | null | undefined): boolean {
  if (!project) return false
  const folder = basename(project.fullPath || project.path || '').toLowerCase()
  return (
    project.type === 'mivo' ||
    folder === 'mivo' ||
    isLegacyMivoWorkspaceDisplayName(project.displayName ?? '')
  )
}

/** As whom a run acts, decided from the workspace it works in and never from what its request says. */
export interface TrustedActorContext {
  actorType: 'mivo' | 'workspace_agent'
  scopeType: ScopeType
  allowedWorkspaceIds: '*' | null
  workspacePath: string | null
  matchedProject: { [Name in 'id' | 'name' | 'displayName' | 'type' | 'fullPath']: string | null } | null
  /** Whom the request claimed to be instead. */
  ignoredRequestedActorType: string | null
}

type ListProjects = (userId: string) => Promise<readonly KnownProject[]>

export interface ActorScopeNeeds {
  catalogue: Pick<Catalogue, 'findProjectByWorkspacePath' | 'getProjects'>
}

export interface ActorRequest {
  requestedActorType?: string | null
  workspacePath?: string | null
  userId?: string
  /** A list to search instead of asking the catalogue. */
  getProjectsFn?: ListProjects
}

export type ResolveTrustedActor = (request: ActorRequest) => Promise<TrustedActorContext>

export function createResolveTrustedActor(env: Environment, needs: ActorScopeNeeds): ResolveTrustedActor {
  async function findProject(
    path: string,
    userId: string,
    list?: ListProjects,
  ): Promise<KnownProject | null> {
    const search = async (listProjects: ListProjects) =>
      (await listProjects(userId)).find((project) => {
        const folder = project.fullPath || project.path
        return folder ? resolve(folder) === path : false
      }) ?? null
    if (list) return search(list)
    try {
      return await needs.catalogue.findProjectByWorkspacePath(path, userId)
    } catch (error) {
      const text = '[RuntimeActorScope] Project lookup failed, falling back to project list:'
      env.log.warn(text, messageOf(error))
      return search((id) => needs.catalogue.getProjects(id))
    }
  }

  return async ({ requestedActorType, workspacePath, userId = 'default', getProjectsFn }) => {
    const path = workspacePath ? resolve(workspacePath) : null
    // A failing look-up only makes the run an ordinary agent.
    const project =
      path &&
      (await findProject(path, userId, getProjectsFn).catch((error: unknown) => {
        env.log.warn('[RuntimeActorScope] Failed to resolve trusted project context:', messageOf(error))
        return null
      }))
    const actorType = project && isMivoProject(project) ? 'mivo' : DEFAULT_ACTOR_TYPE
    return {
      actorType,
      scopeType: scopeTypeForActor(actorType),
      allowedWorkspaceIds: actorType === 'mivo' ? '*' : null,
      workspacePath: path,
      matchedProject: project
        ? {
            id: project.id ?? null,
            name: project.name ?? null,
            displayName: project.displayName ?? null,
            type: project.type ?? null,
            fullPath: project.fullPath || project.path || null,
          }
        : null,
      ignoredRequestedActorType: ignoredActor(requestedActorType, actorType),
    }
  }
}

/** Lets a later step of the same run keep the decision; null when it works in another folder. */
export function reuseTrustedRuntimeActorContext(
  previous: TrustedActorContext | null | undefined,
  { requestedActorType, workspacePath }: Pick<ActorRequest, 'requestedActorType' | 'workspacePath'>,
): TrustedActorContext | null {
  if (!previous || (workspacePath ? resolve(workspacePath) : '') !== (previous.workspacePath ?? ''))
    return null
  return { ...previous, ignoredRequestedActorType: ignoredActor(requestedActorType, previous.actorType) }
}

function ignoredActor(requested: string | null | undefined, actorType: string): string | null {
  const claimed = requested?.trim()
  return claimed && claimed !== actorType ? claimed : null
}
