import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import { functionAtFirstUse } from '../../base/async/atFirstUse.ts'
import { type JsonRecord, listOf, recordOf, stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { fetchUntrustedUrl } from '../../base/http/fetchUntrustedUrl.ts'
import {
  detectSkillEngagement,
  listEngagementTrackedSkillNames,
  recordSkillEngagement,
  recordStageEvidence,
} from './contracts/engagement.ts'
import {
  createObligationTexts,
  listUnfulfilledArtifactObligations,
  type ObligationTexts,
} from './contracts/obligations.ts'
import { normalizeSkillArtifactContract } from './contracts/skillContract.ts'
import { type ArtifactSpecs, createArtifactSpecs } from './contracts/specFiles.ts'
import { createTriggerFacts, type TriggerFact, type TriggerFacts } from './contracts/triggerFacts.ts'
import type { ExportNeeds } from './exports.ts'
import type { CreateArtifact, GatewayNeeds } from './gateway/createArtifact.ts'
import { looksLikeArtifact } from './gateway/envelope.ts'
import { createMaterialize } from './media/materialize.ts'
import { createMediaRoutes, type MediaRoutesNeeds } from './media/mediaRoutes.ts'
import { createMediaStore } from './media/mediaStore.ts'
import { createHtmlPreviews, type HtmlPreviews } from './previews/htmlPreviews.ts'
import type { BuildWorkbookPreview } from './previews/workbookPreview.ts'
import { type ArtifactListings, createListings, type ListingNeeds } from './reads/listings.ts'
import { createReviews, type Reviews } from './reads/reviews.ts'
import { type ArtifactRoutesNeeds, createArtifactRoutes } from './routes.ts'
import { createSessionArtifacts, type SessionArtifacts } from './sessionArtifacts.ts'
import { createEvidenceWorkspace } from './types/evidence/evidenceWorkspace.ts'
import { createFindingReview } from './types/findings/findingReview.ts'
import { BOARDS_FOLDER, forgetBoards } from './types/findings/reviewBoards.ts'
import type { VerdictFactsNeeds } from './types/findings/verdictFacts.ts'
import { type ArtifactTypes, createArtifactTypes } from './types/registry.ts'

export type { SkillArtifactContract } from './contracts/skillContract.ts'
export type { TriggerFact } from './contracts/triggerFacts.ts'

export type ArtifactsNeeds = GatewayNeeds &
  ListingNeeds &
  MediaRoutesNeeds &
  ArtifactRoutesNeeds &
  ExportNeeds &
  VerdictFactsNeeds

/** What needs no neighbour and no state. */
const pureFunctions = {
  normalizeSkillArtifactContract,
  listEngagementTrackedSkillNames,
  detectSkillEngagement,
  recordSkillEngagement,
  recordStageEvidence,
  listUnfulfilledArtifactObligations,
}

type PureFunctions = typeof pureFunctions

const OWN_TOOLS = 'mcp__artifact__'

/** The conversation to which a card belongs. */
interface Place {
  projectName: string | null
  sessionId: string | null
  /** The tool that has made it. */
  sourceTool: string
  /** Other conversations show it, too, and shall see its new state. */
  isRenewed?: boolean
}

/**
 * What agents make for people to look at: reports, tables, pictures, and workbenches on which people decide. Every card
 * is one record, kept with its conversation; what was decided on it is kept whatever becomes of the card.
 */
export interface Artifacts
  extends ArtifactTypes,
    Pick<TriggerFacts, 'deriveArtifactTriggerFacts'>,
    Pick<ArtifactSpecs, 'hasArtifactSpec' | 'getArtifactSpecRelativePath'>,
    Pick<ObligationTexts, 'renderObligationStopReminder'>,
    Pick<HtmlPreviews, 'describeHtmlFilePreview'>,
    Pick<
      SessionArtifacts,
      'branchSessionArtifacts' | 'forgetSessionArtifacts' | 'findDataReferences' | 'listSessionArtifacts'
    >,
    ArtifactListings,
    Reviews,
    PureFunctions {
  createArtifact: CreateArtifact
  buildWorkbookPreview: BuildWorkbookPreview
  /** Tells the agent of the types that this turn may or must make, and puts their manuals where it finds them. */
  guideGatedArtifacts(workspacePath: string, triggerFacts: readonly TriggerFact[]): Promise<string>
  /**
   * Stores what a tool's artifacts show, lets them point there, and keeps them with their conversation. Answers also the
   * files of the workspace that they name.
   */
  materializeToolResponseMedia(
    toolResponse: JsonRecord,
    place: Place,
  ): Promise<{ response: JsonRecord; changed: boolean; files: string[] }>
  /** The same for an artifact that the house itself has made. Without being kept it can only be seen in its call. */
  keepArtifact(artifact: JsonRecord, place: Place): Promise<{ artifact: JsonRecord; isKept: boolean }>
  routes: FastifyPluginAsync
  /** For elements of a page, whose address lets them in. */
  openRoutes: FastifyPluginAsync
}

export function createArtifacts(
  env: Environment,
  needs: ArtifactsNeeds,
  /** For tests, which have no other machine. */
  { fetchRemote = fetchUntrustedUrl } = {},
): Artifacts {
  const types = createArtifactTypes([createEvidenceWorkspace(env.log), createFindingReview(env, needs)])
  const triggerFacts = createTriggerFacts(types)
  const specs = createArtifactSpecs(env.log, types)
  const texts = createObligationTexts(types, specs)
  const media = createMediaStore(env)
  const { materializeArtifactMedia, materializeResponse } = createMaterialize(media, fetchRemote)
  const kept = createSessionArtifacts(env, media)
  const exportArtifact = functionAtFirstUse(async () =>
    (await import('./exports.ts')).createExportArtifact(needs, media, fetchRemote),
  )
  const previews = createHtmlPreviews(env)
  const reviews = createReviews(types)
  const mediaRoutes = createMediaRoutes(env, needs, media)
  const reviewRoutes = createArtifactRoutes(env, needs, { ...reviews, ...kept, exportArtifact })

  /** Cards whose pictures are being stored, until they are kept. */
  const making = new Set<Promise<unknown>>()
  async function noted<T>(make: () => Promise<T>): Promise<T> {
    const card = make()
    making.add(card)
    try {
      return await card
    } finally {
      making.delete(card)
    }
  }

  env.departures.workspace.add(async ({ projectName }) => {
    previews.forgetPreviews(projectName)
    await kept.removeStore(projectName)
    await media.removeMedia(projectName)
    const boards = join(env.paths.getProjectStateDir(projectName), BOARDS_FOLDER)
    await rm(boards, { recursive: true, force: true })
  })
  env.departures.conversation.add(async ({ projectName, sessionIds }) => {
    const listOwn = () => kept.listOwnMedia(projectName, sessionIds)
    // A card that is being made may show the same picture.
    while (making.size > 0 && listOwn().length > 0) await Promise.allSettled(making)
    // First: the cards are what a later try goes by.
    await media.removeMedia(projectName, listOwn())
    await forgetBoards(env, projectName, kept.listOwnCards(projectName, sessionIds))
    kept.forgetSessionArtifacts(projectName, sessionIds)
  })

  /** A card that can't be kept is still shown. */
  function keep(artifact: JsonRecord, { projectName, sessionId, isRenewed = false }: Place): boolean {
    // Deliveries have a list of their own, which knows when they change.
    if (artifact.delivery) return true
    if (!projectName || !sessionId || !stringOf(artifact.id)) return false
    try {
      return kept.keepSessionArtifact(projectName, sessionId, artifact, { isRenewed })
    } catch (error) {
      env.log.warn(
        '[Artifacts] A card could not be kept for its conversation:',
        artifact.id,
        messageOf(error),
      )
      return false
    }
  }

  return {
    ...pureFunctions,
    ...types,
    ...reviews,
    ...createListings(needs, media),
    deriveArtifactTriggerFacts: triggerFacts.deriveArtifactTriggerFacts,
    hasArtifactSpec: specs.hasArtifactSpec,
    getArtifactSpecRelativePath: specs.getArtifactSpecRelativePath,
    renderObligationStopReminder: texts.renderObligationStopReminder,
    describeHtmlFilePreview: previews.describeHtmlFilePreview,
    listSessionArtifacts: kept.listSessionArtifacts,
    findDataReferences: kept.findDataReferences,
    branchSessionArtifacts: kept.branchSessionArtifacts,
    forgetSessionArtifacts: kept.forgetSessionArtifacts,
    createArtifact: functionAtFirstUse(async () =>
      (await import('./gateway/createArtifact.ts')).createGateway(env, needs, { types, triggerFacts }),
    ),
    buildWorkbookPreview: functionAtFirstUse(async () =>
      (await import('./previews/workbookPreview.ts')).createBuildWorkbookPreview(env),
    ),

    async guideGatedArtifacts(workspacePath, facts) {
      const guidance = texts.renderGatedArtifactToolGuidance(facts)
      if (guidance) {
        await specs.writeArtifactSpecs(
          workspacePath,
          facts.map(({ artifactType }) => artifactType),
        )
      }
      return guidance.trim()
    },

    materializeToolResponseMedia: (toolResponse, place) =>
      noted(async () => {
        const { response, changed, artifacts } = await materializeResponse(toolResponse, place)
        // Tools call other things artifacts, too: the files of a build, for instance.
        const cards = artifacts.filter(looksLikeArtifact)
        // Its own answers may leave out what is long; it has kept the whole card already.
        if (!place.sourceTool.startsWith(OWN_TOOLS)) for (const card of cards) keep(card, place)
        return { response, changed, files: cards.flatMap(listNamedFiles) }
      }),

    keepArtifact: (given, place) =>
      noted(async () => {
        const { artifact } = await materializeArtifactMedia(given, place)
        return { artifact, isKept: keep(artifact, place) }
      }),

    async routes(app) {
      await app.register(reviewRoutes)
      await app.register(previews.registerRoutes)
    },

    async openRoutes(app) {
      await app.register(mediaRoutes)
      await app.register(previews.previewRoutes)
    },
  }
}

/** The paths of a delivery are its own, and its files are known anyway. */
function listNamedFiles({ delivery, fileRefs }: JsonRecord): string[] {
  return delivery ? [] : listOf(fileRefs).flatMap((ref) => stringOf(recordOf(ref).path) || [])
}
