/*
 * Writes the projected parts of one workspace through the catalogue, behaviour, tool server, skill
 * and connector services. Rules, skills and connectors are compared with what is there, and equal
 * ones are left alone; names, descriptions, knowledge and wanted tool servers are written on each
 * call. Tool servers are merged with the entry already present, and skills are compared by folder
 * hash, with `withContents` as the way to get contents that mounting can't provide. `By` and
 * `Sources` carry who acts and what is known of releases, and the employee operations take them
 * too.
 */
import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import type { Connectors } from '../../../../outside/connectors/index.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import { entryToChange } from '../../../../workspaces/catalogue/projectConfig.ts'
import type { Employees } from '../../../employees/index.ts'
import type { Skills } from '../../../skills/index.ts'
import { type DeclarationNeeds, fillIn } from '../../distilling/toolServerDeclaration.ts'
import type { WorkspaceParts } from '../../distilling/workspaceParts.ts'
import { directoryHash } from '../../release/directoryHash.ts'
import type { WorkspaceMapping } from '../../state/instantiationState.ts'
import { directiveChanges } from '../directiveChanges.ts'
import type { ProjectedServer, ProjectedSkill, ProjectedWorkspace } from '../projection.ts'
import type { SkillContents } from './skillContents.ts'

export interface WorkspaceChangesNeeds extends DeclarationNeeds {
  catalogue: Pick<Catalogue, 'renameProject' | 'updateProjectConfig'>
  connectors: Pick<
    Connectors,
    'activateConnector' | 'deactivateConnector' | 'listWorkspaceActivatedConnectorKeys'
  >
  employees: {
    workspaceBehaviorService: Pick<
      Employees['workspaceBehaviorService'],
      'readDirectives' | 'replaceKnowledge' | 'updateDirectives'
    >
  }
  mcp: DeclarationNeeds['mcp'] & {
    upsertRegisteredMcpServer(server: Record<string, unknown> & { scope: 'project' }): Promise<unknown>
    removeRegisteredMcpServer(
      name: string,
      place: { scope: 'project'; workspacePath: string },
    ): Promise<unknown>
  }
  skills: Pick<Skills, 'installFolder' | 'mountSkill' | 'readMountedSkillNamesSync' | 'unmountSkill'>
}

export interface By {
  actor: string
  /** Where the rules come from, as they say themselves. */
  origin: string
}

/** What is known of releases. */
export interface Sources {
  /** Where the skills lie that the update replaces. */
  keptIn: string
  /** Where a skill may lie otherwise. */
  skillFolders(name: string): readonly string[]
  /** Whether a value is one that a release has given the tool server, and nobody's own. */
  isOfReleases(server: string, key: string, value: unknown): boolean
}

type Place = Pick<WorkspaceMapping, 'workspacePath' | 'projectName'>

/** Brings the parts of a workspace to what is wanted, whatever a kill has left of it: each can be done again. */
export function createWorkspaceChanges(
  { paths }: Pick<Environment, 'paths'>,
  needs: WorkspaceChangesNeeds,
  parts: { workspaceParts: WorkspaceParts; contents: SkillContents },
) {
  const { workspaceBehaviorService: behavior } = needs.employees

  return {
    async profile({ projectName }: Place, { displayName, description }: ProjectedWorkspace): Promise<void> {
      await needs.catalogue.renameProject(projectName, displayName)
      await needs.catalogue.updateProjectConfig((config) => {
        entryToChange(config, projectName).description = description
      })
    },

    claudeMd: ({ workspacePath, projectName }: Place, { claudeMd }: ProjectedWorkspace) =>
      behavior.replaceKnowledge({ workspacePath, workspaceId: projectName }, claudeMd),

    async directives(
      { workspacePath, projectName }: Place,
      { directives }: ProjectedWorkspace,
      { actor, origin }: By,
    ): Promise<void> {
      const { entries } = await behavior.readDirectives(workspacePath)
      // Works from entries read just now, so a second run after a finished one finds no difference
      // and stops at the next line.
      const changes = directiveChanges(entries, directives)
      if (changes.length === 0) return
      await behavior.updateDirectives({ workspacePath, workspaceId: projectName, changes, origin }, { actor })
    },

    /** What people have typed in stays, also beside what the release no longer asks for. */
    async mcpServers(
      { workspacePath }: Place,
      name: string,
      wanted: ProjectedServer | undefined,
      { isOfReleases }: Sources,
    ): Promise<void> {
      const place = { scope: 'project' as const, workspacePath }
      // Stored names may have spaces around them, so they are trimmed for the comparison; the
      // removal below still passes the name as it is stored.
      const present = (await parts.workspaceParts.listWorkspaceServers(workspacePath)).find(
        (server) => server.name.trim() === name,
      )
      if (!wanted) {
        if (present) await needs.mcp.removeRegisteredMcpServer(present.name, place)
        return
      }
      const { type, command, args, url } = wanted
      // Values live in `env` for stdio servers and in `headers` for the other types. Only the
      // field of the wanted type is read and merged here.
      const field = type === 'stdio' ? 'env' : 'headers'
      const own: Readonly<Record<string, unknown>> = present?.[field] ?? {}
      // A release's value goes in where the key is missing or where the present value is itself
      // from a release. With own { TOKEN: 'mine', MODE: 'a' } and wanted { TOKEN: 'x', MODE: 'b'
      // }, where only 'a' is known from releases, MODE becomes 'b' and TOKEN stays 'mine'.
      const given = Object.entries(wanted.given).filter(
        ([key]) => !Object.hasOwn(own, key) || isOfReleases(name, key, own[key]),
      )
      // The order of the spreads matters: the present entry comes first, so that its other fields
      // survive, and the scope, name and wanted fields then override it. Within the values, `own`
      // comes first and `given` overrides it, which is right only because `given` was filtered
      // above.
      await needs.mcp.upsertRegisteredMcpServer({
        ...present,
        ...place,
        name,
        type,
        command,
        args: args && fillIn(args, present?.args ?? []),
        url: url && fillIn([url], [present?.url ?? ''])[0],
        [field]: { ...own, ...Object.fromEntries(given) },
      })
    },

    async skills(
      { workspacePath }: Place,
      name: string,
      wanted: ProjectedSkill | undefined,
      { keptIn, skillFolders }: Sources,
    ): Promise<void> {
      const { names } = needs.skills.readMountedSkillNamesSync(workspacePath)
      // Two cases end here. A skill that isn't wanted is unmounted if it is mounted; one that is
      // wanted but has no hash is left as it is, since there is nothing to compare it with.
      if (!wanted?.hash) {
        if (!wanted && names.has(name)) await needs.skills.unmountSkill(workspacePath, name)
        return
      }
      const { hash } = wanted
      // A folder that can't be hashed counts as absent, which lets the pool's copy be mounted in
      // its place.
      const present = await directoryHash(join(workspacePath, '.claude', 'skills', name)).catch(() => null)
      const pooled = join(paths.getSystemSkillsDir(), name)
      const isOfPool = wanted.source === 'pool' && (await directoryHash(pooled)) === hash
      // Mounting is enough if the folder already has the wanted contents, or if it is absent and
      // the pool has exactly these. A folder with other contents goes on to the install below,
      // even when the pool matches.
      if (present === hash || (present === null && isOfPool)) {
        // With the right contents in place and the name among the mounted ones, nothing is done.
        if (!names.has(name) || present === null) await needs.skills.mountSkill(workspacePath, name)
        return
      }
      // `withContents` throws a 409 before `installFolder` is called if neither the kept copy nor
      // one of the folders has this hash, so the folder in the workspace is then untouched.
      await parts.contents.withContents({ name, hash, keptIn, folders: skillFolders(name) }, (folder) =>
        needs.skills.installFolder(name, folder, { projectPath: workspacePath, force: true }),
      )
    },

    async connectors({ workspacePath }: Place, key: string, isWanted: boolean, { actor }: By): Promise<void> {
      const active = await needs.connectors.listWorkspaceActivatedConnectorKeys({ workspacePath })
      // Covers both directions: active and wanted, or inactive and unwanted, need no request.
      if (active.includes(key) === isWanted) return
      const request = { key, scope: 'workspace', workspacePath, userId: actor, actor: { source: 'playbook' } }
      if (isWanted) await needs.connectors.activateConnector({ ...request, activatedBy: 'playbook' })
      else await needs.connectors.deactivateConnector(request)
    },
  }
}
