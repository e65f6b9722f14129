/*
 * Serves the workspace list and the reading and changing of single workspaces over HTTP. Reads
 * combine the stored entry with fallbacks and the resolved folder. Changes are parsed, carried out
 * by the functions in `parts`, answered, and then broadcast to the open pages under a change type.
 * The routes keep no workspace data themselves; checks that fail throw a refusal, which is left to
 * the error handler installed first.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { withTimeout } from '../../base/async/withTimeout.ts'
import { isJsonObject, stringOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/files/pathInside.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { parseInput } from '../../base/http/parseInput.ts'
import type { WorkspaceCreation } from './creation.ts'
import type { WorkspaceDeletion } from './deletion.ts'
import { refusal } from './errors.ts'
import { assertKey, entryToChange, type ProjectConfigFile, type ProjectEntry } from './projectConfig.ts'
import type { Workspace } from './workspace.ts'
import type { WorkspaceList } from './workspaceList.ts'

/**
 * One deadline covers all attempts and the pauses between them, not each attempt.
 */
const LIST_DEADLINE_MS = 12_000
const LIST_ATTEMPTS = 3
const LIST_PAUSE_MS = 100

/** Which folder a workspace is, and whether it is one, is never for a request to say. */
const PROTECTED_FIELDS = new Set([
  'originalPath',
  'path',
  'fullPath',
  'manuallyAdded',
  'deleted',
  '__proto__',
])

interface Parts
  extends Pick<ProjectConfigFile, 'loadProjectConfig' | 'updateProjectConfig'>,
    Pick<WorkspaceCreation, 'addProjectManually' | 'renameProject'>,
    Pick<WorkspaceDeletion, 'deleteProject'>,
    Pick<WorkspaceList, 'resolveProjectFullPath'> {
  getProjects(userId: string): Promise<Workspace[]>
  broadcastProjectsUpdated(changeType: string): Promise<void>
  warmSnapshotRepoOnce(projectName: string): void
}

interface InProject {
  Params: { projectName: string }
}

/**
 * A field left out stays as it is, while null is stored. Other fields in the body are dropped by
 * zod without an error.
 */
const ConfigChange = z.object({
  name: z.string().nullable().optional(),
  type: z.string().nullable().optional(),
  description: z.string().nullable().optional(),
  banner: z.string().nullable().optional(),
})
const Rename = z.object({ displayName: z.string().nullable().optional() })
/**
 * Left-out flags count as false, so a deletion must be asked for explicitly.
 */
const Deletion = z.object({ deleteWorkspace: z.boolean().default(false), force: z.boolean().default(false) })

/** The list of workspaces, and what is configured about each. */
export function createProjectRoutes(
  env: Environment,
  parts: Parts,
  { listDeadlineMs = LIST_DEADLINE_MS }: { listDeadlineMs?: number } = {},
): FastifyPluginAsync {
  const userOf = (request: FastifyRequest) => String(request.user.id)
  const entryOf = async (key: string): Promise<ProjectEntry> => (await parts.loadProjectConfig())[key] ?? {}

  /** A scan that takes longer runs on, and the page's next request is answered from its result. */
  async function listInTime(userId: string): Promise<Workspace[]> {
    // Tells the loop below that nobody waits any longer. It outlives the deadline, and without
    // this flag it would go on retrying for an answer already given.
    let answered = false
    const list = async () => {
      for (let attempt = 1; ; attempt++) {
        try {
          return await parts.getProjects(userId)
        } catch (error) {
          if (attempt < LIST_ATTEMPTS && !answered) await wait(LIST_PAUSE_MS)
          // With steady failures, attempts 1 and 2 each pause for 100 ms and the third throws at
          // once. `answered` is looked at again because the deadline may have passed during the
          // pause.
          if (attempt === LIST_ATTEMPTS || answered) throw error
        }
      }
    }
    const code = 'PROJECTS_TIMEOUT'
    try {
      return await withTimeout(list(), listDeadlineMs, { code })
    } catch (error) {
      // Only the deadline's own code becomes a refusal; a scan's error goes on unchanged.
      throw codeOf(error) === code ? refusal(code) : error
    } finally {
      answered = true
    }
  }

  // The configured folder wins, in the order of the fields: `{ path: '/a', fullPath: '/b' }` gives
  // "/a". Next comes the folder found for the key, and last a folder of that name below the root.
  // A key that isn't a plain name never gets joined to the root; it leaves an empty text.
  async function folderOf(key: string, entry: ProjectEntry): Promise<string> {
    const configured = [entry.originalPath, entry.path, entry.fullPath].map(stringOf).find(Boolean)
    if (configured) return configured
    const below = isPlainName(key) ? join(env.paths.getAppHomeDir(), key) : ''
    return (await parts.resolveProjectFullPath(key)) ?? below
  }

  /**
   * An old page still shows a workspace that has been renamed or deleted. What is said about it there would stick to the
   * next folder of that name.
   */
  async function assertThere({ params }: FastifyRequest<InProject>): Promise<void> {
    const key = params.projectName
    // Comes first, so that an unfit key is refused before it is looked up.
    assertKey(key)
    // An empty entry is an object and counts as known. The folder is looked for only when there is
    // no entry.
    const isKnown = (await parts.loadProjectConfig())[key] || (await parts.resolveProjectFullPath(key))
    if (!isKnown) throw refusal('PROJECT_NOT_FOUND')
  }

  return async (app) => {
    answerErrors(app, 'plain', env.log)
    // Shared by the three PUT routes: the check runs before the handler, so nothing is written for
    // an unknown workspace.
    const change = { preHandler: assertThere }

    app.get('/api/projects', (request) => listInTime(userOf(request)))

    app.get<InProject>('/api/projects/:projectName', async (request) => {
      const { projectName } = request.params
      const entry = await entryOf(projectName)
      const folder = await folderOf(projectName, entry)
      // Only a workspace whose folder is found is warmed, and the answer doesn't wait for it.
      if (await parts.resolveProjectFullPath(projectName)) parts.warmSnapshotRepoOnce(projectName)
      // The entry is spread last: its stored fields go out as they are, including those not listed
      // here. `{ type: 'sales' }` answers type "sales" and gitBranch "main".
      return {
        name: projectName,
        displayName: entry.displayName || projectName,
        type: entry.type || 'custom',
        description: entry.description || '',
        path: folder,
        fullPath: folder,
        gitRemote: entry.gitRemote || null,
        gitBranch: entry.gitBranch || 'main',
        gitStatus: entry.gitStatus || 'clean',
        ...entry,
      }
    })

    app.get<InProject>('/api/projects/:projectName/config', async (request) => {
      const entry = await entryOf(request.params.projectName)
      // Here `name` starts from the display name; in the route above it starts from the key.
      return {
        name: entry.displayName || request.params.projectName,
        type: entry.type || 'custom',
        description: entry.description || '',
        ...entry,
      }
    })

    app.put<InProject>('/api/projects/:projectName/config', change, async (request, reply) => {
      const { name, type, description, banner } = parseInput(ConfigChange, request.body)
      await parts.updateProjectConfig((config) => {
        const entry = entryToChange(config, request.params.projectName)
        if (name !== undefined) entry.displayName = name
        if (type !== undefined) entry.type = type
        if (description !== undefined) entry.description = description
        // The banner is kept in two places, which have to change together. `{ workspace: { color:
        // 'red' } }` with the banner "b" becomes `{ color: 'red', banner: 'b' }`; a `workspace`
        // that is no object is replaced.
        if (banner !== undefined) {
          entry.banner = banner
          entry.workspace = { ...(isJsonObject(entry.workspace) ? entry.workspace : {}), banner }
        }
      })
      // The change is stored by now, and the page needn't wait for the new lists that the
      // broadcast collects. Returning `reply` tells Fastify that the answer has been sent. The
      // other changing routes do the same.
      reply.send({ success: true })
      await parts.broadcastProjectsUpdated('project-config')
      return reply
    })

    app.put<InProject>('/api/projects/:projectName/metadata', change, async (request, reply) => {
      const fields = parseInput(z.record(z.string(), z.unknown()), request.body)
      await parts.updateProjectConfig((config) => {
        const entry = entryToChange(config, request.params.projectName)
        for (const [field, value] of Object.entries(fields)) {
          // Protected fields are passed over without an error: `{ path: '/x', icon: 'y' }` sets
          // only `icon` and still succeeds. Assigning `__proto__` would change the entry's
          // prototype instead of adding a field. Values replace old ones whole, nested objects
          // included.
          if (!PROTECTED_FIELDS.has(field)) entry[field] = value
        }
      })
      reply.send({ success: true })
      await parts.broadcastProjectsUpdated('project-metadata')
      return reply
    })

    app.put<InProject>('/api/projects/:projectName/rename', change, async (request, reply) => {
      const { displayName } = parseInput(Rename, request.body)
      await parts.renameProject(request.params.projectName, displayName)
      reply.send({ success: true })
      await parts.broadcastProjectsUpdated('project-renamed')
      return reply
    })

    app.delete<InProject>('/api/projects/:projectName', async (request, reply) => {
      const { projectName } = request.params
      const options = parseInput(Deletion, request.body)
      await parts.deleteProject(projectName, { ...options, userId: userOf(request) })
      reply.send({ success: true })
      await parts.broadcastProjectsUpdated(options.deleteWorkspace ? 'project-deleted' : 'project-archived')
      return reply
    })

    app.post('/api/projects/create-manual', async (request, reply) => {
      // A body that is no object is treated like one without a path and gets the same refusal.
      const path = isJsonObject(request.body) ? textOf(request.body.path) : ''
      if (!path) throw refusal('ADDED_PATH_REQUIRED')
      // The workspace is added before `send` is called, so a failure there still reaches the error
      // handler with nothing sent.
      reply.send({ success: true, project: await parts.addProjectManually(path) })
      await parts.broadcastProjectsUpdated('project-added')
      return reply
    })

    // Nothing is stored here: the answer is a fixed recommendation, with only the time made anew,
    // and the caller has to apply it.
    app.post('/api/settings/setup-default-permissions', async () => ({
      success: true,
      recommendedSettings: {
        approvalPreset: 'auto',
        planMode: false,
        toolOverrides: { allow: [], deny: [] },
        allowedTools: [],
        disallowedTools: [],
        skipPermissions: false,
        enableMcpAutoAuth: true,
        projectSortOrder: 'name',
        permissionsInitialized: true,
        lastUpdated: new Date().toISOString(),
      },
      message:
        'Default tool permissions configured. Apply these settings in the Tools Settings panel for the best AI runtime experience.',
    }))
  }
}
