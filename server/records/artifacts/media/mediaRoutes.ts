import { join, relative } from 'node:path'
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { lookup } from 'mime-types'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { answerErrors } from '../../../base/http/errorAnswers.ts'
import type { Accounts, Guard } from '../../../host/accounts/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { MediaStore } from './mediaStore.ts'

export interface MediaRoutesNeeds {
  accounts: Pick<Accounts, 'authenticateToken' | 'validateApiKey'>
  catalogue: Pick<Catalogue, 'getProjectByName' | 'resolveProjectFullPath'>
}

interface Asked {
  Params: { projectName: string; assetId: string }
  Querystring: { mediaToken?: unknown }
}

/** A stored picture may be a drawing with scripts; opened by itself, it must not be a page of ours. */
const PICTURE_POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; sandbox"

/** Pictures and films for elements of a page, which have no way to show a session: their address lets them in. */
export function createMediaRoutes(
  { log }: Environment,
  needs: MediaRoutesNeeds,
  { resolveArtifactMediaPath, findMediaFile, verifyArtifactMediaToken }: MediaStore,
): FastifyPluginAsync {
  const hasGoodAddress = ({ params, query }: FastifyRequest<Asked>): boolean => {
    const [expiresAt, signature] = String(query.mediaToken ?? '').split('.')
    return verifyArtifactMediaToken({
      ...params,
      assetId: params.assetId.toLowerCase(),
      expiresAt,
      signature,
    })
  }
  /** Without a good address it takes a session, like everything else. */
  const unlessAddressed =
    (guard: () => Guard) => (request: FastifyRequest, reply: FastifyReply, done: () => void) =>
      hasGoodAddress(request as FastifyRequest<Asked>) ? done() : guard()(request, reply, done)

  async function serveArtifactMedia(
    request: FastifyRequest<Asked>,
    reply: FastifyReply,
  ): Promise<FastifyReply> {
    const { projectName, assetId } = request.params
    if (!hasGoodAddress(request)) await needs.catalogue.getProjectByName(projectName, request.user.id)
    else if (!(await needs.catalogue.resolveProjectFullPath(projectName)))
      throw refusal('Project not found', 404)
    const place = resolveArtifactMediaPath(projectName, assetId)
    if (!place) throw refusal('Invalid media asset id', 400)
    const name = await findMediaFile(place)
    if (!name) throw refusal('Media asset not found', 404)
    const path = join(place.mediaDir, name)
    if (!isPathInside(place.mediaRoot, path)) throw refusal('Invalid media path', 400)
    const { send } = await import('@fastify/send')
    const file = await send(request.raw, relative(place.mediaRoot, path), {
      root: place.mediaRoot,
      cacheControl: false,
    })
    if (file.type === 'error') throw file.metadata.error
    const type = lookup(name) || 'application/octet-stream'
    // A browser that opens a film by itself loads it from a page around it, which must be allowed to.
    const isPlayed = /^(video|audio)\//.test(type)
    return reply
      .code(file.statusCode)
      .headers({
        ...file.headers,
        'content-type': type,
        'cache-control': 'private, max-age=31536000, immutable',
        ...(!isPlayed && { 'content-security-policy': PICTURE_POLICY }),
        'x-content-type-options': 'nosniff',
        // The page may stand on another origin.
        'cross-origin-resource-policy': 'cross-origin',
      })
      .send(file.stream)
  }

  return async (app) => {
    answerErrors(app, 'plain', log)
    app.get<Asked>(
      '/api/projects/:projectName/artifact-media/:assetId',
      {
        compress: false,
        onRequest: [
          unlessAddressed(() => needs.accounts.validateApiKey),
          unlessAddressed(() => needs.accounts.authenticateToken),
        ],
      },
      serveArtifactMedia,
    )
  }
}

const refusal = (message: string, statusCode: number) =>
  new AppError('MEDIA_REFUSED', message, { statusCode })
