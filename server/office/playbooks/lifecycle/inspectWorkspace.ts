/*
 * Gathers the facts about one workspace that its archiving, restoring or deletion depends on, and
 * reads and writes the journal of what becomes of it. A given name is looked up in the catalogue's
 * list, then in the assistant's registry and, if the list doesn't know it, in the project
 * configuration, where archived entries still stand. From these come one resolved path, the set of
 * names to be blocked, and the active assignments and bindings. The lifecycle compares these facts
 * between plan and execution, so inspecting must not change anything.
 */
import { rm } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { stringOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { folderIdOf } from '../../../workspaces/catalogue/renamedArchives.ts'
import type { MivoStore } from '../../assistant/index.ts'
import type { LifecycleGuards } from './guards.ts'

export interface InspectNeeds {
  assistant: { mivoStore: Pick<MivoStore, 'load'> }
  catalogue: Pick<Catalogue, 'listProjectsMetadata' | 'loadProjectConfig'>
  connectors: Pick<Connectors, 'listWorkspaceBindings'>
}

/**
 * The forms in -ing mean that a change was begun and may have been interrupted; archived and
 * deleted mean that it was finished. A workspace that came back is active.
 */
export type Status = 'archiving' | 'archived' | 'deleting' | 'deleted' | 'active'

/** What becomes of the workspace in one folder. */
export interface Journal {
  /**
   * Always the resolved path: the journal's file name is derived from it, so another spelling of
   * the same folder would lead to another file.
   */
  workspacePath: string
  projectName: string
  /** The names under which somebody may ask for it. */
  keys: string[]
  status: Status
  userId: string
  at: string
  /** What it had when it left; without it there is nothing to bring back. */
  snapshot?: Relations
}

/** What ties a workspace to the organisation. */
interface Relations {
  assignments: { employeeId: string; workspaceId: string }[]
  bindings: { id: string; instanceId: string }[]
}

export type WorkspaceFacts = Awaited<ReturnType<ReturnType<typeof createInspectWorkspace>['inspect']>>

/** Finds a workspace by whatever name it goes, also one that is on no list, with all that its departure touches. */
export function createInspectWorkspace(
  { paths, stateFiles }: Pick<Environment, 'paths' | 'stateFiles'>,
  needs: InspectNeeds,
  guards: Pick<LifecycleGuards, 'journalPath'>,
) {
  const readJournal = async (workspacePath: string) =>
    ((await stateFiles.read(guards.journalPath(workspacePath))) as Journal | undefined) ?? null
  // The journal is replaced as a whole, not merged. A field left out by the caller, such as the
  // snapshot, is gone afterwards. Only the file's owner may read it.
  const writeJournal = (journal: Journal) =>
    stateFiles.update(guards.journalPath(journal.workspacePath), () => journal, { mode: 0o600 })

  const removeJournal = (workspacePath: string) => rm(guards.journalPath(workspacePath), { force: true })

  /** An archived workspace is on no list: people name it as they remember it. */
  async function findConfigured(given: string, registeredPath: string | undefined) {
    const entries = Object.entries(await needs.catalogue.loadProjectConfig()).map(([key, entry]) => {
      const folder = stringOf(entry.originalPath)
      return { key, folder, name: textOf(entry.displayName), isAway: entry.deleted === true }
    })
    // The key or the full path decides at once. An entry without a path has the folder '' and is
    // kept from matching by it.
    const exact = entries.find(
      ({ key, folder }) => key === given || (folder !== '' && [given, registeredPath].includes(folder)),
    )
    if (exact) return exact
    // Loose names, the folder's or the displayed one, count only for entries marked as deleted. A
    // workspace still in use can't be hit by such a name here.
    const named = entries.filter(
      ({ folder, name, isAway }) => isAway && [basename(folder), name].includes(given),
    )
    // No match gives undefined. Two or more are refused with their keys in the message, so that
    // the person can repeat the request with a key.
    if (named.length < 2) return named[0]
    const message = `有几个空间都叫「${given}」，请用其中一个的标识：${named.map(({ key }) => key).join('、')}`
    throw new AppError('WORKSPACE_AMBIGUOUS', message, { statusCode: 409 })
  }

  async function inspect({ workspaceId, userId = 'default' }: { workspaceId: string; userId?: string }) {
    const [listed, registry] = await Promise.all([
      needs.catalogue.listProjectsMetadata(userId),
      needs.assistant.mivoStore.load(),
    ])
    // Name and full path are tried before the id, and an id only counts when exactly one listed
    // workspace has it. With /a/site and /b/site both called "site", that id finds neither.
    const workspace =
      listed.find(({ name, fullPath }) => [name, fullPath].includes(workspaceId)) ??
      onlyOne(listed.filter(({ id }) => id === workspaceId))
    // Either the request names the registered workspace directly, or its path is that of the
    // listed one.
    const registered = Object.values(registry.workspaces).find(
      ({ id, path }) => [id, path].includes(workspaceId) || (workspace && path === workspace.fullPath),
    )
    const configured = workspace ? undefined : await findConfigured(workspaceId, registered?.path)
    const projectName = workspace?.name ?? configured?.key
    // The configured folder may be an empty string, which must fall through to the registered
    // path; hence || in the brackets and not ??.
    const folder = workspace?.fullPath ?? (configured?.folder || registered?.path)
    if (!projectName || !folder) {
      throw new AppError('PROJECT_NOT_FOUND', '工作空间不存在或缺少可信路径', { statusCode: 404 })
    }
    const workspacePath = resolve(folder)
    // Compared after resolving, so that a path with dots or a trailing slash can't get round the
    // refusal.
    if ([paths.getAppHomeDir(), paths.getMivoDir()].includes(workspacePath)) throw systemWorkspace()
    // Folders of one name can lie in different places, and the other one goes on.
    const id = basename(workspacePath)
    const hasNamesake = listed.some((other) => other.id === id && other.fullPath !== workspacePath)
    const known = [workspaceId, projectName, workspacePath, hasNamesake ? '' : id, registered?.id ?? '']
    // The bare folder name is dropped when a namesake is listed, even if it was the name asked for
    // or the registered id. Otherwise archiving /a/site would also block "site" for /b/site and
    // end its assignments.
    const own = [...new Set(known.filter((key) => key !== '' && !(hasNamesake && key === id)))]
    // Only active assignments made under one of the workspace's own names; they enter the plan and
    // later the snapshot.
    const assignments = registry.assignments
      .filter((assignment) => assignment.status === 'active' && own.includes(assignment.workspaceId))
      .map(({ employeeId, workspaceId }) => ({ employeeId, workspaceId }))
    const journal = await readJournal(workspacePath)
    // The names in an earlier journal stay blocked or must be lifted along with the present ones.
    // After a deletion they belong to something that is gone, and a new workspace at this path
    // must not inherit them.
    const isOfThis = journal && journal.status !== 'deleted'
    return {
      workspaceId: registered?.id ?? workspace?.id ?? projectName,
      projectName,
      displayName: workspace?.displayName || configured?.name || id,
      workspacePath,
      folderId: await folderIdOf(workspacePath),
      keys: [...new Set([...own, ...(isOfThis ? journal.keys : [])])],
      assignments,
      bindings: await needs.connectors.listWorkspaceBindings(workspacePath),
      journal,
      registeredId: registered?.id ?? null,
    }
  }

  return { inspect, readJournal, writeJournal, removeJournal }
}

/** A folder's name may be that of several, and the wrong one would go. */
const onlyOne = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined)

const systemWorkspace = () => new AppError('SYSTEM_WORKSPACE', '不能归档系统工作空间', { statusCode: 400 })
