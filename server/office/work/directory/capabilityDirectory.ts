/*
 * Gathers what each of a user's workspaces can do into cards and offers a selection of them to the
 * model. A card's facts come from several sources, read so that a failing one leaves a gap noted
 * on the card instead of spoiling the whole. Listing targets derives the cards, selects by the
 * stated needs, joins stored summaries and track records, and records the offer in the store.
 * Summaries that are missing get written after that without holding up the answer, and a later
 * call finds them by the hash of the facts.
 */
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import type { Permissions } from '../../../agent/permissions/index.ts'
import type { Tools } from '../../../agent/tools/index.ts'
import { messageOf, nullIfMissing } from '../../../base/errors.ts'
import { WITHOUT_WAITING } from '../../../base/files/openMode.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import type { Log } from '../../../base/log.ts'
import { splitFrontMatter } from '../../../base/text/frontMatter.ts'
import type { RuntimeUserContext } from '../../../host/identity/index.ts'
import type { Models, OneShotGenerator } from '../../../host/models/index.ts'
import type { Mcp } from '../../../outside/mcp/index.ts'
import type { Datasets } from '../../../records/datasets/index.ts'
import type { Catalogue, Workspace } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { WorkScope, WorkStore } from '../store/index.ts'
import {
  buildCapabilityCard,
  type CapabilityCard,
  type CardFacts,
  type FactSource,
} from './capabilityCard.ts'
import { assembleCapabilitySummary, SUMMARY_GENERATOR } from './capabilitySummary.ts'
import { buildTrackRecords, renderCardForModel, type TrackRecord } from './cardForModel.ts'
import { diagnoseNeeds, normalizeNeeds, selectCandidates } from './targetChoice.ts'

export interface CapabilityDirectoryNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  connectors: {
    /** The connectors that the organisation offers, and which of them are switched on here. */
    listConnectorsForContext(context: {
      userId: string
      workspacePath: string
      sessionId: string
    }): Promise<readonly { key: string; name: string; active: boolean }[]>
  }
  datasets: Pick<Datasets, 'readDatasetLabels'>
  employees: Pick<Employees, 'getBackpack' | 'listEmployees'>
  mcp: Pick<Mcp, 'readEffectiveMcpServersSync'>
  models: Pick<Models, 'defineOneShotGenerator'>
  permissions: Pick<Permissions, 'isMivoProject'>
  tools: Pick<Tools, 'listWorkspaceSkillCapabilities'>
}

/** Who could take a job: the workspaces of a user, with what they can do. */
export interface CapabilityDirectory {
  /** The directory as the model reads it. What was offered is kept, for a choice has to come from there. */
  listWorkTargets(request: {
    scope: WorkScope
    origin: { conversationId: string; requestRef: string }
    needs: { datasets?: unknown; keywords?: unknown }
    userId: string
    /** For whom the sentences about workspaces are written. */
    userContext: RuntimeUserContext | null
    /**
     * Workspace keys, compared with `projectName`, and not folder names.
     */
    excludeProjectNames?: readonly string[]
  }): Promise<{
    routingId: string
    totalSpaces: number
    truncated: boolean
    cards: object[]
    needs: ReturnType<typeof diagnoseNeeds>
  }>
  deriveCapabilityCards(request: { userId: string }): Promise<CapabilityCard[]>
  /** Of one workspace, by its key; null where nobody could take a job. */
  deriveCapabilityCard(userId: string, projectName: string): Promise<CapabilityCard | null>
  datasetLabels(): ReadonlyMap<string, string>
}

export function createCapabilityDirectory(
  log: Log,
  needs: CapabilityDirectoryNeeds,
  store: WorkStore,
): CapabilityDirectory {
  // Shared by all calls and defined when summaries are first written, not when the directory is
  // created.
  let generator: OneShotGenerator<CapabilityCard, string> | null = null

  function datasetLabels(): ReadonlyMap<string, string> {
    // Labels only embellish a card: without them a dataset keeps its id and whatever label a skill
    // declares, so a failure here doesn't mark the card incomplete.
    try {
      return needs.datasets.readDatasetLabels() ?? new Map()
    } catch {
      return new Map()
    }
  }

  async function listStaff(projectName: string) {
    const employees = await needs.employees.listEmployees({ workspaceId: projectName })
    // One backpack that can't be read rejects the whole list, and the card then names `staff` as
    // incomplete and shows nobody.
    return Promise.all(
      employees.map(async ({ id: employeeId, name, role }) => ({
        employeeId,
        name,
        role: role || null,
        skills: (await needs.employees.getBackpack(employeeId)).map((skill) => skill.name),
      })),
    )
  }

  async function listConnectors(workspacePath: string, userId: string): Promise<CardFacts['connectors']> {
    const offered = await needs.connectors.listConnectorsForContext({ userId, workspacePath, sessionId: '' })
    const own = Object.entries(needs.mcp.readEffectiveMcpServersSync(workspacePath, userId))
    // The prefix keeps both entries when a server of the workspace bears the key of an offered
    // connector: `files` and `mcp:files` stay apart, where equal keys would be merged into one on
    // the card.
    return [
      ...offered.filter(({ active }) => active).map(({ key, name }) => ({ key, name })),
      ...own
        .filter(([, server]) => !server.cloudManaged && server.managedBy !== 'kavro-cloud')
        .map(([name]) => ({ key: `mcp:${name}`, name })),
    ]
  }

  async function deriveCard(
    project: Workspace,
    userId: string,
    labels: ReadonlyMap<string, string>,
  ): Promise<CapabilityCard> {
    const { name: projectName, fullPath: workspacePath } = project
    // A source may be added repeatedly, since skills are read once for the workspace and again for
    // employees; the card reduces these to one mention.
    const incomplete: FactSource[] = []
    /** One source that fails costs its own facts and nothing else. */
    async function read<Fact>(source: FactSource, from: () => Fact | Promise<Fact>, otherwise: Fact) {
      try {
        return await from()
      } catch (error) {
        log.warn('[CapabilityDirectory] Facts are missing:', source, projectName, messageOf(error))
        incomplete.push(source)
        return otherwise
      }
    }
    const listSkills = needs.tools.listWorkspaceSkillCapabilities
    // Staff has to be known before the loop below, which reads the skills in each backpack.
    const staff = await read('staff', () => listStaff(projectName), [])
    // The workspace's own skills must stand first: of several with one name the card keeps the
    // first that isn't missing, so an employee's copy doesn't replace the workspace's description.
    const skills = await read('skills', () => listSkills({ workspacePath, employee: null }), [])
    for (const employee of staff) {
      if (employee.skills.length === 0) continue
      // Read separately for each employee, so a failure loses one person's skills and keeps those
      // already gathered.
      skills.push(...(await read('skills', () => listSkills({ workspacePath: null, employee }), [])))
    }
    const placeNote = await read('purpose', () => readPlaceNote(workspacePath), null)
    const connectors = await read('connectors', () => listConnectors(workspacePath, userId), [])
    return buildCapabilityCard({
      project,
      placeNote,
      skills,
      connectors,
      staff,
      datasetLabels: labels,
      incomplete,
    })
  }

  async function listOffered(userId: string): Promise<Workspace[]> {
    const projects = await needs.catalogue.listProjectsMetadata(userId)
    // Taken from all projects before any is filtered out, so even one that is not offered makes
    // its name ambiguous. Every bearer of a repeated name goes: of a, b, a only b is left.
    const names = projects.map(({ id }) => id)
    // Runs and cards call a workspace by its folder's name; with two of one name a job could go to the wrong one.
    return projects.filter(
      (project) =>
        !needs.permissions.isMivoProject(project) &&
        names.indexOf(project.id) === names.lastIndexOf(project.id),
    )
  }

  const deriveCapabilityCards: CapabilityDirectory['deriveCapabilityCards'] = async ({ userId }) => {
    const offered = await listOffered(userId)
    // Read once, so that all cards of a call use the same labels.
    const labels = datasetLabels()
    const cards = await Promise.all(offered.map((project) => deriveCard(project, userId, labels)))
    // The comparison never answers 0, which is fine because `listOffered` leaves no two cards with
    // the same id. Plain `<` keeps the order independent of locale.
    return cards.sort((one, other) => (one.workspaceId < other.workspaceId ? -1 : 1))
  }

  function readTrackRecords(
    scope: WorkScope,
    cards: readonly CapabilityCard[],
  ): ReadonlyMap<string, TrackRecord> {
    // Past work is an extra on a card, so a failing count leaves the records out and the listing
    // goes on.
    try {
      return buildTrackRecords(cards, store.countCompletedWorks(scope), datasetLabels())
    } catch (error) {
      log.warn('[CapabilityDirectory] track record skipped', messageOf(error))
      return new Map()
    }
  }

  /** One after the other, for whoever asks next. */
  async function writeSummaries(
    cards: readonly CapabilityCard[],
    user: RuntimeUserContext | null,
  ): Promise<void> {
    generator ??= needs.models.defineOneShotGenerator(SUMMARY_GENERATOR)
    for (const card of cards) {
      const { workspaceId, factsHash } = card
      try {
        const written = await generator.runCached(factsHash, card, { user })
        // Nothing is stored for a failed or empty result, so the next listing that selects this
        // card tries again.
        if (!written.ok || !written.value) continue
        // Stored under the hash of the facts: once they change, the old sentence is no longer
        // found and a new one is due.
        store.putCardSummary({ factsHash, workspaceId, summary: written.value })
      } catch (error) {
        log.warn('[CapabilityDirectory] summary refresh skipped', workspaceId, messageOf(error))
      }
    }
  }

  return {
    deriveCapabilityCards,
    async deriveCapabilityCard(userId, projectName) {
      // Goes through `listOffered` so that a single card obeys the same exclusions as the
      // directory: a workspace whose folder name is ambiguous gives null here too.
      const project = (await listOffered(userId)).find(({ name }) => name === projectName)
      return project ? deriveCard(project, userId, datasetLabels()) : null
    },
    datasetLabels,

    async listWorkTargets({ scope, origin, userId, userContext, excludeProjectNames = [], ...request }) {
      const wanted = normalizeNeeds(request.needs)
      // Excluded workspaces go before the selection, so they neither take a candidate's place nor
      // count in the total.
      const cards = (await deriveCapabilityCards({ userId })).filter(
        ({ projectName }) => !excludeProjectNames.includes(projectName),
      )
      const { selected, truncated } = selectCandidates(cards, wanted)
      const summaries = store.getCardSummaries(selected.map(({ factsHash }) => factsHash))
      const trackRecords = readTrackRecords(scope, selected)
      const rendered = selected.map((card) => {
        const text = summaries.get(card.factsHash)
        // Until a written summary exists, one is assembled from the card on the spot, and `source`
        // tells the two apart.
        const summary = text
          ? { text, source: 'model' as const }
          : { text: assembleCapabilitySummary(card), source: 'assembled' as const }
        return renderCardForModel(card, summary, trackRecords.get(card.workspaceId))
      })
      // The hash is kept beside the id, so the record shows on which state of the facts a
      // workspace was offered.
      const routingId = store.insertRouting({
        scope,
        originConversationId: origin.conversationId,
        originRequestRef: origin.requestRef,
        candidates: selected.map(({ workspaceId, factsHash }) => ({ workspaceId, factsHash })),
      })
      // Deliberately not awaited: the caller gets assembled texts now, and only cards without a
      // stored summary are worked on.
      void writeSummaries(
        selected.filter(({ factsHash }) => !summaries.has(factsHash)),
        userContext,
      )
      // The total and the diagnosis cover all cards left after the exclusion, not just the
      // selected ones: nine offered and two excluded give a total of 7, even if three are shown.
      return {
        routingId,
        totalSpaces: cards.length,
        truncated,
        cards: rendered,
        needs: diagnoseNeeds(cards, wanted),
      }
    },
  }
}

const PLACE_NOTE_READ_BYTES = 4096

/** What the workspace's own notes begin with; null without any. */
async function readPlaceNote(workspacePath: string): Promise<string | null> {
  const path = join(workspacePath, 'CLAUDE.md')
  // Compares real paths, so a link that leads out of the workspace counts as no note at all.
  if (!(await isRealPathInside(workspacePath, path))) return null
  const file = await open(path, WITHOUT_WAITING).catch(nullIfMissing)
  if (!file) return null
  try {
    // The file may be shorter than the buffer; decoding only `bytesRead` keeps the unused zero
    // bytes out of the text.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(PLACE_NOTE_READ_BYTES))
    return excerptPlaceNote(buffer.toString('utf8', 0, bytesRead))
  } finally {
    await file.close()
  }
}

/** The words of the opening without their markup. */
function excerptPlaceNote(text: string): string | null {
  // The order matters. The read limit can split a character, hence the trailing replacement marks,
  // and can cut off a closing mark, hence comments and code blocks that may run to the end. Blocks
  // must go before the backticks that delimit them, and line markers before line breaks are
  // folded. "# Shop", an empty line and "- Sells `tea`" become "Shop Sells tea".
  const words = splitFrontMatter(text)
    .body.replace(/\uFFFD+$/, '')
    .replace(/<!--.*?(?:-->|$)/gs, ' ')
    .replace(/```.*?(?:```|$)/gs, ' ')
    .replace(/^[\s#>*+-]+/gm, ' ')
    .replace(/[*`]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  // A note of nothing but markup counts like a missing one.
  return words || null
}
