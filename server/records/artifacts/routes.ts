/*
 * Answers the HTTP requests for the cards of a conversation: listing them, sending one as a file,
 * and reading, deciding or archiving its review. Each route resolves the project name with the
 * user's id before it reads or changes what is stored, and the review routes take the workspace
 * path from that answer. The two routes for a conversation also go through listOwnArtifacts, which
 * asks whether the conversation belongs to the user. Both file routes share sendAsFile and differ
 * only in where the card comes from. Nothing is kept between requests.
 */
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import type { Runs } from '../../agent/runs/index.ts'
import { type JsonRecord, recordOf, stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'
import { contentDispositionFor } from '../../base/http/contentDisposition.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import type { ExportArtifact } from './exports.ts'
import type { Reviews } from './reads/reviews.ts'
import type { SessionArtifacts } from './sessionArtifacts.ts'

export interface ArtifactRoutesNeeds {
  catalogue: Pick<Catalogue, 'getProjectByName'>
  runs: Pick<Runs, 'projectOwnsSession'>
}

interface OfSession {
  Params: { projectName: string; sessionId: string }
}

interface OfArtifact {
  Params: { projectName: string; artifactId: string }
  /**
   * Unknown because a query key can be repeated and then arrives as an array; named() reduces it
   * to a text or nothing.
   */
  Querystring: { artifactType?: unknown }
}

/**
 * The format stays as the query or the body gave it and is handed to exportArtifact in that form.
 */
interface Found {
  artifact: JsonRecord
  format: unknown
}

const PROJECT = '/api/projects/:projectName'
const ARTIFACT = `${PROJECT}/artifacts/:artifactId`

/** What the pages ask of the cards of a conversation, and what people decide on them. */
export function createArtifactRoutes(
  { log }: Environment,
  needs: ArtifactRoutesNeeds,
  parts: Reviews & Pick<SessionArtifacts, 'listSessionArtifacts'> & { exportArtifact: ExportArtifact },
): FastifyPluginAsync {
  /** The workspace may be shared, its conversations never are: to others this one doesn't exist. */
  async function listOwnArtifacts({ params, user }: FastifyRequest<OfSession>): Promise<JsonRecord[]> {
    const artifacts = parts.listSessionArtifacts(params)
    // Without cards the answer is the same for everybody, so the question of ownership is not
    // asked.
    if (artifacts.length === 0) return []
    const { projectName, sessionId } = params
    // Somebody else's conversation gives the same empty list as one without cards, so the answer
    // doesn't tell the two apart.
    return (await needs.runs.projectOwnsSession(projectName, sessionId, String(user.id))) ? artifacts : []
  }

  // Sends one card as a download. The caller says through find where the card comes from; a route
  // without a session in its address passes null as sessionId to the export.
  async function sendAsFile(
    { params, user }: FastifyRequest<{ Params: { projectName: string; sessionId?: string } }>,
    reply: FastifyReply,
    find: () => Found | Promise<Found>,
  ): Promise<FastifyReply> {
    const { projectName, sessionId = null } = params
    const { fullPath: workspacePath } = await needs.catalogue.getProjectByName(projectName, user.id)
    // Called only after the project was resolved, so find needs no project check of its own. If it
    // throws, nothing has been exported or sent yet.
    const { artifact, format } = await find()
    const actor = { userId: user.id ?? null, username: user.username, workspacePath, sessionId }
    const { content, mimeType, extension } = await parts.exportArtifact(artifact, {
      projectName,
      actor,
      format,
    })
    // Slashes would read as folders in a file name: "Q1/Q2" with the extension "pdf" becomes
    // "Q1_Q2.pdf". An empty title becomes "artifact".
    const name = stringOf(artifact.title).replace(/[/\\]/g, '_') || 'artifact'
    // The browser has to keep to the declared type instead of guessing another one from the
    // content.
    return reply
      .headers({
        'content-type': mimeType,
        'content-disposition': contentDispositionFor(`${name}.${extension}`),
        'x-content-type-options': 'nosniff',
      })
      .send(content)
  }

  return async (app) => {
    answerErrors(app, 'plain', log)

    app.get<OfSession>(`${PROJECT}/sessions/:sessionId/artifacts`, async (request) => {
      // The result isn't used. The call is awaited so that a rejection ends the request before any
      // card is read.
      await needs.catalogue.getProjectByName(request.params.projectName, request.user.id)
      return { artifacts: await listOwnArtifacts(request) }
    })

    app.get<{
      Params: OfArtifact['Params'] & { sessionId: string }
      Querystring: { format?: unknown }
    }>(`${PROJECT}/sessions/:sessionId/artifacts/:artifactId/file`, (request, reply) =>
      sendAsFile(request, reply, async () => {
        const { params, query } = request
        // The search runs over the user's own list, so a card of a foreign conversation ends in
        // the same 404 as an unknown id.
        const artifact = (await listOwnArtifacts(request)).find(({ id }) => id === params.artifactId)
        if (!artifact) throw new AppError('ARTIFACT_NOT_FOUND', 'Artifact not found', { statusCode: 404 })
        return { artifact, format: query.format }
      }),
    )

    // Of a card that the page has, and nobody keeps.
    app.post<{ Params: { projectName: string } }>(`${PROJECT}/artifact-file`, (request, reply) =>
      sendAsFile(request, reply, () => {
        // The card itself is in the body, so the store isn't asked, and both the body and the card
        // in it are brought into the form of a record first.
        const { artifact, format } = recordOf(request.body)
        return { artifact: recordOf(artifact), format }
      }),
    )

    app.get<OfArtifact>(`${ARTIFACT}/review-state`, async ({ params, query, user }) => {
      const { fullPath: workspacePath } = await needs.catalogue.getProjectByName(params.projectName, user.id)
      const { artifactId } = params
      return parts.getReviewState({ workspacePath, artifactId, ...named(query) })
    })

    app.post<OfArtifact>(`${ARTIFACT}/review-verdicts`, async ({ params, body, user }, reply) => {
      // What remains in asked is read only for its artifactType; other keys of the body go
      // nowhere.
      const { verdicts, interactionId, ...asked } = recordOf(body)
      // An empty list is refused like a missing one, before the catalogue is asked.
      if (!Array.isArray(verdicts) || verdicts.length === 0) {
        throw new AppError('VERDICTS_REQUIRED', 'verdicts[] is required', { statusCode: 400 })
      }
      const { projectName, artifactId } = params
      const { fullPath: workspacePath } = await needs.catalogue.getProjectByName(projectName, user.id)
      // named() returns at most an artifactType, so spreading it can't replace another key. Who
      // confirmed comes from the user of the request, not from the body.
      const answer = await parts.recordReviewVerdicts({
        workspacePath,
        artifactId,
        verdicts,
        ...named(asked),
        confirmedBy: user.username ?? null,
        interactionId: stringOf(interactionId) || null,
        projectName,
        // The person at the page decides: nobody else was there.
        sessionActor: { userId: user.id ?? null, employeeId: null, conversationId: null },
      })
      // An answer that is not ok goes out as 404 with its own body, so the page still gets what
      // recordReviewVerdicts said.
      return reply.code(answer.ok ? 200 : 404).send(answer)
    })

    app.post<OfArtifact>(`${ARTIFACT}/review-archive`, async ({ params, body, user }, reply) => {
      const { projectName, artifactId } = params
      const { fullPath: workspacePath } = await needs.catalogue.getProjectByName(projectName, user.id)
      const answer = await parts.archiveReview({ workspacePath, artifactId, ...named(recordOf(body)) })
      return reply.code(answer.ok ? 200 : 404).send(answer)
    })
  }
}

/** Only this type is asked, when one is named. */
function named({ artifactType }: { artifactType?: unknown }): { artifactType?: string } {
  // Without a type the key is left out instead of being set to undefined, so spreading the result
  // adds nothing to the call.
  const type = stringOf(artifactType)
  return type ? { artifactType: type } : {}
}
