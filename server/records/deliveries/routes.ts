/*
 * Serves deliveries over HTTP: lists for a project or a session, delivery scopes, the state of a
 * request, and for one revision its members, a member's content, a zip of it and an HTML preview.
 * A preHandler looks up the project for the asking user before a handler runs, so the handlers
 * take the project name from the URL as given. The revision routes go through open, which turns
 * the revision in the URL into a number and fetches the delivery, revision and index they work on.
 * Handlers report what isn't there by throwing, inside the wrapper withDeliveryErrors.
 */
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { contentDispositionFor } from '../../base/http/contentDisposition.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import { openArchive } from './content/archive.ts'
import { findMember } from './content/memberIndexes.ts'
import { lastSegment } from './declaration/declaration.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from './deliveryError.ts'
import { withDeliveryErrors } from './httpErrors.ts'
import type { BundlePreviews } from './preview/bundlePreviews.ts'
import { sendMember } from './preview/sendMember.ts'
import type { Listings } from './reads/listings.ts'
import type { OpenedRevision, RevisionContents } from './reads/revisionContent.ts'
import type { RunReads } from './reads/runReads.ts'

export interface RoutesNeeds {
  catalogue: Pick<Catalogue, 'getProjectByName'>
}

interface Asked {
  Params: { projectName: string }
  Querystring: { cursor?: string; limit?: string; watermark?: string; path?: unknown }
}
interface OfRevision extends Asked {
  Params: { projectName: string; deliveryId: string; revision: string }
}

const PROJECT = '/api/projects/:projectName'
const REVISION = `${PROJECT}/deliveries/:deliveryId/revisions/:revision`
const USUAL_MEMBERS = 200
const MOST_MEMBERS = 1000

/** What the pages read of deliveries: always what was sealed, never what lies in the workspace now. */
export function createDeliveryRoutes(
  { log }: Environment,
  needs: RoutesNeeds,
  parts: Listings & RunReads & RevisionContents & Omit<BundlePreviews, 'routes'>,
): FastifyPluginAsync {
  async function open({ params }: FastifyRequest<OfRevision>): Promise<OpenedRevision> {
    const revision = Number.parseInt(params.revision, 10)
    // Written as a negated comparison so that NaN fails as well: 'abc', '0' and '-1' all end here,
    // before anything is read.
    if (!(revision >= 1)) throw notFound('版本号不合法')
    return parts.getDeliveryRevisionContent(params.projectName, params.deliveryId, revision)
  }

  return (app) =>
    withDeliveryErrors(
      app,
      {
        log,
        statuses: { [DELIVERY_ERROR_CODES.SOURCE_UNSTABLE]: 409 },
        failure: {
          code: 'DELIVERY_READ_FAILED',
          message: '读取交付失败',
          logged: '[Deliveries] route failed',
        },
      },
      (routes) => {
        // The project found is dropped, so a rejected lookup is what stops a request here. The
        // handlers don't look at the user again: a new route must be registered on this same
        // instance to get the check.
        routes.addHook<Asked>('preHandler', async ({ params, user }) => {
          await needs.catalogue.getProjectByName(params.projectName, user.id)
        })

        routes.get<Asked>(`${PROJECT}/deliveries`, async ({ params, query }) =>
          parts.listProjectDeliveries(params.projectName, query),
        )

        routes.get<Asked>(`${PROJECT}/delivery-scopes`, async ({ params }) => ({
          scopes: parts.listProjectDeliveryScopes(params.projectName),
        }))

        routes.get<Asked & { Params: { requestId: string } }>(
          `${PROJECT}/delivery-requests/:requestId`,
          async ({ params }) => {
            const request = parts.getDeliveryRequestStatus(params.projectName, params.requestId)
            if (request) return { request }
            throw notFound('没有这个请求')
          },
        )

        routes.get<Asked & { Params: { sessionId: string } }>(
          `${PROJECT}/sessions/:sessionId/deliveries`,
          async ({ params, query }) =>
            parts.listSessionDeliveries(params.projectName, params.sessionId, query),
        )

        routes.get<OfRevision>(`${REVISION}/members`, async (request) => {
          const { members } = (await open(request)).index
          const { cursor, limit: wanted } = request.query
          // Text that is no number and '0' both fall back to 200, because NaN and 0 are falsy. The
          // result is then held between 1 and 1000: '-5' gives 1, '5000' gives 1000.
          const limit = Math.min(
            Math.max(Number.parseInt(wanted ?? '', 10) || USUAL_MEMBERS, 1),
            MOST_MEMBERS,
          )
          // The cursor is a plain offset into members. With 450 members and no limit given, pages
          // start at 0, 200 and 400; the last one has end 600, beyond the total, so nextCursor is
          // null.
          const start = Math.max(Number.parseInt(cursor ?? '', 10) || 0, 0)
          const end = start + limit
          return {
            members: members.slice(start, end),
            total: members.length,
            nextCursor: end < members.length ? String(end) : null,
          }
        })

        routes.get<OfRevision>(`${REVISION}/content`, { compress: false }, async (request, reply) => {
          const { index } = await open(request)
          const { path } = request.query
          // A repeated path parameter arrives as an array and a missing one as undefined; both are
          // answered like an unknown file, and findMember gets text only.
          const member = typeof path === 'string' ? findMember(index, path) : null
          if (!member) throw notFound('这个文件不在该成果版本里')
          reply.headers({
            // A page reads it; opened by itself, a delivered page would run as one of ours.
            'content-disposition': contentDispositionFor(lastSegment(member.path)),
            'x-content-type-options': 'nosniff',
          })
          return sendMember(parts, request, reply, member)
        })

        routes.get<OfRevision>(`${REVISION}/download`, { compress: false }, async (request, reply) => {
          const { delivery, index } = await open(request)
          const name = lastSegment(delivery.sourceKey)
          // A folder's name is kept whole, dots included. A file loses its last extension:
          // 'report.docx' becomes 'report', 'a.tar.gz' becomes 'a.tar'. The lookbehind wants a
          // character before the dot, so '.env' stays '.env' instead of becoming empty.
          const folderName = delivery.sourceKind === 'directory' ? name : name.replace(/(?<=.)\.[^.]*$/, '')
          reply.headers({
            'content-type': 'application/zip',
            'content-disposition': contentDispositionFor(`${folderName}.zip`),
          })
          return reply.send(await openArchive(parts, index, { folderName }))
        })

        routes.post<OfRevision>(`${REVISION}/html-preview`, async (request) => {
          const origin = parts.resolvePreviewOrigin(request)
          const { delivery, revision, index } = await open(request)
          const { handle } = recordOf(request.body)
          const { projectName } = request.params
          const entry = revision.entry!
          // The delivery id and the revision number are taken from what was opened, not from the
          // URL, so the preview is registered for the very revision whose index it gets.
          return parts.registerBundlePreview(
            { projectName, deliveryId: delivery.id, revision: revision.revision, index, entry, origin },
            handle,
          )
        })
      },
    )
}

const notFound = (message: string) => new DeliveryError(DELIVERY_ERROR_CODES.NOT_FOUND, message)
