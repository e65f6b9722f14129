/*
 * Reads what a playbook's workspaces and employees look like now and returns it as a `Projection`,
 * the shape that releases have too, so that the two can be compared. Workspaces are captured
 * first, because that pass fills the map from project names to slugs through which the employees'
 * assignments are translated. The known releases supply what can't be read from a copy: where a
 * skill comes from, and which tool server values a release has brought. They are searched in the
 * order given, so the first match decides.
 */
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import type { Catalogue, Workspace } from '../../../workspaces/catalogue/index.ts'
import { ownEntry } from '../../assistant/organisation/registry.ts'
import type { Employees } from '../../employees/index.ts'
import { fillIn, LEFT_OUT } from '../distilling/toolServerDeclaration.ts'
import type {
  WorkspaceParts,
  WorkspacePartsNeeds,
  WorkspaceToolServer,
} from '../distilling/workspaceParts.ts'
import { directoryHash } from '../release/directoryHash.ts'
import type { InstantiationState } from '../state/instantiationState.ts'
import {
  assignmentKey,
  type ProjectedEmployee,
  type ProjectedServer,
  type ProjectedSkill,
  type ProjectedWorkspace,
  type Projection,
  projectServer,
  toDirectives,
  toText,
} from './projection.ts'

export interface CaptureNeeds extends WorkspacePartsNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  connectors: Pick<Connectors, 'listWorkspaceActivatedConnectorKeys'>
  employees: WorkspacePartsNeeds['employees'] &
    Pick<Employees, 'getBackpack' | 'getEmployee' | 'readDirectiveEntries'>
}

interface CaptureOptions {
  /** What releases have wanted or want, the one that was applied last first: by them their own values are known. */
  known: readonly Projection[]
  /** Also what the playbook has let go of. */
  withDetached?: boolean
}

export type Capture = (
  target: Projection,
  state: InstantiationState,
  options: CaptureOptions,
) => Promise<Projection>

/** What has become of a playbook here: only what it has made, and nothing that is gone or that it has let go of. */
export function createCapture(
  { paths }: Pick<Environment, 'paths'>,
  needs: CaptureNeeds,
  parts: WorkspaceParts,
): Capture {
  async function captureWorkspace(
    slug: string,
    { fullPath, displayName, description }: Workspace,
    { target, state, known }: { target: Projection; state: InstantiationState; known: readonly Projection[] },
  ): Promise<ProjectedWorkspace> {
    const wanted = ownEntry(target.workspaces, slug)
    const { claudeMd, directives } = await parts.collectWorkspaceKnowledge(fullPath)
    const { servers } = await parts.collectWorkspaceMcp(fullPath)
    // Keyed by the trimmed name, because the entries are looked up below by the names that
    // `collectWorkspaceMcp` returns, and that lookup counts on a match.
    const entries = new Map(
      (await parts.listWorkspaceServers(fullPath)).map((entry) => [entry.name.trim(), entry]),
    )
    const skills: Record<string, ProjectedSkill> = {}
    for (const name of await parts.collectWorkspaceSkills(fullPath)) {
      // The first release in `known` that has the skill under this slug decides its source;
      // without one, the source falls back to 'pool'.
      const declared = known.map(({ workspaces }) => skillIn(workspaces, slug, name)).find(Boolean)
      const folder = join(fullPath, '.claude', 'skills', name)
      // Where it is the user's own, it may be of any kind.
      const hash = await fingerprint(folder).catch((error: unknown) => {
        // For a skill that a release declares, a failed hash stops the capture instead of passing
        // as null. A folder that doesn't resolve is no failure: `fingerprint` returns null for it.
        if (declared) throw error
        return null
      })
      skills[name] = { source: declared?.source ?? 'pool', hash }
    }
    const connectors = await needs.connectors.listWorkspaceActivatedConnectorKeys({
      workspacePath: fullPath,
      asked: Object.keys(wanted?.connectors ?? {}),
    })
    // The names use `||`, so an empty one also falls through to the target's and then to the slug.
    return {
      name: state.workspaces[slug]!.declaredName || wanted?.name || slug,
      displayName: displayName || wanted?.displayName || slug,
      description: toText(description),
      claudeMd: toText(claudeMd),
      directives: toDirectives(directives),
      mcpServers: Object.fromEntries(
        servers.map((server) => {
          const { name } = server
          const released = serversOfReleases(slug, name, known)
          const given = givenByReleases(entries.get(name)!, released)
          // The start is spread last, so its `args` and `url` replace those of the server, while
          // the other fields stay as collected.
          return [name, projectServer(needs, { ...server, ...startOfRelease(server, released) }, given)]
        }),
      ),
      skills,
      connectors: Object.fromEntries(connectors.map((key) => [key, true as const])),
    }
  }

  async function captureEmployee(id: string, slug: string, known: readonly Projection[]) {
    const employee = await needs.employees.getEmployee(id)
    // Null tells the caller to leave the employee out, along with the assignments: this holds for
    // one that is missing, not active or without a profile.
    if (employee?.status !== 'active' || !employee.profile) return null
    const { name, role, persona, model } = employee.profile
    const { prompt, outputStyle } = recordOf(persona)
    const skills: Record<string, ProjectedSkill> = {}
    for (const { name } of await needs.employees.getBackpack(id)) {
      // Employees use the pool's copy, so that is what is hashed. Unlike in a workspace, a failure
      // gives null here even for a skill that a release declares.
      const hash = await fingerprint(join(paths.getSystemSkillsDir(), name)).catch(() => null)
      const declared = known.map(({ employees }) => skillIn(employees, slug, name)).find(Boolean)
      skills[name] = { source: declared?.source ?? 'pool', hash }
    }
    const projected: ProjectedEmployee = {
      name: textOf(name),
      role: toText(role),
      personaPrompt: toText(prompt),
      outputStyle: textOf(outputStyle) || null,
      model: textOf(model) || 'inherit',
      directives: toDirectives(await needs.employees.readDirectiveEntries(id)),
      skills,
    }
    return { projected, assignments: employee.assignments }
  }

  return async (target, state, { known, withDetached = false }) => {
    const listed = await needs.catalogue.listProjectsMetadata('default')
    const captured: Projection = {
      workspaces: {},
      employees: {},
      assignments: {},
      teaching: state.teaching ?? {},
    }
    // Has only the workspaces captured below. An assignment to any other workspace finds no slug
    // and is left out, so that the result doesn't refer to a workspace it lacks.
    const slugs = new Map<string, string>()
    for (const [slug, mapping] of Object.entries(state.workspaces)) {
      const { workspacePath, projectName, detached, lifecycle } = mapping
      // Found by path alone: a workspace whose folder isn't listed at the recorded path is
      // skipped.
      const workspace = listed.find(({ fullPath }) => fullPath === workspacePath)
      // Where a deleted one was may lie another by now.
      if (!workspace || lifecycle === 'deleted' || (detached && !withDetached)) continue
      captured.workspaces[slug] = await captureWorkspace(slug, workspace, { target, state, known })
      slugs.set(projectName, slug)
    }
    for (const [slug, id] of Object.entries(state.employees)) {
      if (state.detachedEmployees?.includes(slug) && !withDetached) continue
      const employee = await captureEmployee(id, slug, known)
      if (!employee) continue
      captured.employees[slug] = employee.projected
      for (const { workspaceId, status } of employee.assignments) {
        const workspace = slugs.get(workspaceId)
        // The key is built from both slugs, not from ids, so it can be compared with the
        // assignments of a release.
        if (workspace && status === 'active') captured.assignments[assignmentKey(slug, workspace)] = true
      }
    }
    return captured
  }
}

/** From where releases take a skill: nobody can see that of a copy. */
function skillIn(
  owners: Readonly<Record<string, Pick<ProjectedWorkspace, 'skills'>>>,
  slug: string,
  name: string,
): ProjectedSkill | undefined {
  const owner = ownEntry(owners, slug)
  return owner && ownEntry(owner.skills, name)
}

/**
 * Keeps the order of `known` and passes over releases that lack the workspace or the server, so
 * the list may be empty.
 */
const serversOfReleases = (slug: string, name: string, known: readonly Projection[]): ProjectedServer[] =>
  known.flatMap(({ workspaces }) => {
    const workspace = ownEntry(workspaces, slug)
    return (workspace && ownEntry(workspace.mcpServers, name)) ?? []
  })

type Start = Pick<ProjectedServer, 'args' | 'url'>

/**
 * What people have filled in where a release leaves something out is no change of theirs, as long as each release has
 * room for it: otherwise they are asked, before it is gone.
 */
function startOfRelease(present: Start, servers: readonly ProjectedServer[]): Start {
  // The url and the arguments go into one list, so that one comparison and one count cover both. A
  // missing url becomes an empty text and keeps the positions aligned.
  const textsOf = ({ args = [], url = '' }: Start) => [url, ...args]
  const countLeftOut = (start: Start) => textsOf(start).filter((text) => text.includes(LEFT_OUT)).length
  const texts = textsOf(present)
  // A release matches if filling its gaps from the present texts gives exactly the present texts;
  // any other difference rules it out.
  const same = servers.find((server) => isDeepStrictEqual(fillIn(textsOf(server), texts), texts))
  // Counts the texts with a gap, not the gaps. If the matching release has 1 such text and another
  // has 0, then 0 >= 1 fails and the present texts are returned, so the difference shows. If the
  // other has 2, the matching release's own texts are returned and the filled-in value doesn't
  // show as a change.
  const hasRoom = same && servers.every((server) => countLeftOut(server) >= countLeftOut(same))
  const { args, url } = hasRoom ? same : present
  return { args, url }
}

/** The values that a release has brought. Where people have put theirs, it looks as if nothing had happened. */
function givenByReleases(
  { env, headers }: WorkspaceToolServer,
  servers: readonly ProjectedServer[],
): Record<string, string> {
  // Where `env` and `headers` share a key, the header's value is the one looked at.
  const given = Object.entries({ ...env, ...headers }).flatMap(([key, value]) => {
    const values = servers.flatMap((server) => ownEntry(server.given, key) ?? [])
    // With releases that give 'a' and then 'b', a present 'b' is kept as 'b', while a present 'x'
    // is reported as 'a', the first release's value. A key that no release gives is dropped on the
    // next line.
    const own = values.find((each) => each === value) ?? values[0]
    return own === undefined ? [] : [[key, own] as const]
  })
  return Object.fromEntries(given)
}

/** Of what really lies there: workspaces may have a link to the pool. */
async function fingerprint(folder: string): Promise<string | null> {
  // Only a path that can't be resolved becomes null. Errors from hashing reach the callers, which
  // treat them differently for workspaces and employees.
  const real = await realpath(folder).catch(() => null)
  return real && directoryHash(real)
}
