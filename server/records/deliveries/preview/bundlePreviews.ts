/*
 * Serves delivered pages, with the files they load, under temporary handles. Registering a
 * revision stores it in a map in memory and answers a URL made of handle and entry; a request to
 * that URL is taken apart again, the handle leads to the stored revision, and its index to the
 * member that is sent. Each answer carries a policy that confines the page to its own handle's
 * folder. Failures are answered as small HTML pages and counted. Since handles live only in this
 * map, a restart ends them all.
 */
import { randomBytes } from 'node:crypto'
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { contentDispositionFor } from '../../../base/http/contentDisposition.ts'
import { BUNDLE_PREVIEW_ROUTE, HTML_PREVIEW_SANDBOX } from '../../../base/http/htmlPreviews.ts'
import { commaSeparated } from '../../../base/text/commaSeparated.ts'
import { isRequestOriginAllowed } from '../../../host/http/originPolicy.ts'
import { findMember, type MemberIndex } from '../content/memberIndexes.ts'
import { lastSegment } from '../declaration/declaration.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import type { DeliveryEvents } from '../events.ts'
import { normalizeRelativePath } from '../paths.ts'
import type { RevisionContents } from '../reads/revisionContent.ts'
import { sendMember } from './sendMember.ts'

/**
 * `index` is what requested paths are looked up in, and `entry` is the member served when the URL
 * names none.
 */
interface PreviewedRevision {
  projectName: string
  deliveryId: string
  revision: number
  index: MemberIndex
  entry: string
  /** Of the page that shows it. */
  origin: string
}

interface BundlePreview {
  handle: string
  url: string
  expiresAt: number
  sandbox: string
  renewed: boolean
}

/** Delivered pages with everything that belongs to them, each under a handle that lets in whoever has it. */
export interface BundlePreviews {
  /** Who names the handle of a live preview of the same keeps it. */
  registerBundlePreview(revision: PreviewedRevision, renewHandle?: unknown): BundlePreview
  /** Fails where nobody can tell from which page the request comes. */
  resolvePreviewOrigin(request: FastifyRequest): string
  /** Of a workspace that is deleted. */
  forgetPreviews(projectName: string): void
  routes: FastifyPluginAsync
}

const HANDLE_TTL_MS = 30 * 60 * 1000
const MAX_HANDLES = 500
/**
 * Matches what 24 random bytes give in base64url: 32 characters without padding.
 */
const HANDLE = /^[\w-]{32}$/
/**
 * Error pages need nothing but their inline style; the bare `sandbox` grants no exceptions at all.
 */
const ERROR_CSP = "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'self'; sandbox"

const GONE: ErrorPage = [404, '预览不存在', '预览不存在。']
/**
 * Also the answer for a well-formed handle that isn't known: once dropped, it can't be told from
 * one that never existed.
 */
const EXPIRED: ErrorPage = [410, '预览已过期', '预览链接已过期，请重新打开该成果。']
const NO_MEMBER: ErrorPage = [404, '文件不在成果中', '这个文件不在该成果版本里。']
const READ_ONLY: ErrorPage = [405, '不支持的方法', '只能读取预览内容。']
const UNREADABLE: ErrorPage = [500, '读取失败', '读取失败，请重新打开。']

type ErrorPage = [status: number, title: string, text: string]

export function createBundlePreviews(
  { variables, log }: Pick<Environment, 'variables' | 'log'>,
  contents: Pick<RevisionContents, 'openMemberStream'>,
  { countDeliveryEvent }: Pick<DeliveryEvents, 'countDeliveryEvent'>,
): BundlePreviews {
  // Shared by registering, serving and forgetting. A Map keeps the order of insertion, on which
  // the limit below relies.
  const previews = new Map<string, PreviewedRevision & { expiresAt: number }>()

  // The handle must be in the map; both callers have just found or stored it.
  function describe(handle: string, renewed: boolean): BundlePreview {
    const { entry, expiresAt } = previews.get(handle)!
    // Segments are encoded one by one so that the slashes between them stay: `a b/c#.html` becomes
    // `a%20b/c%23.html`. parseMemberPathFromRaw undoes this.
    const path = entry.split('/').map(encodeURIComponent).join('/')
    const url = `${BUNDLE_PREVIEW_ROUTE}/${handle}/${path}`
    return { handle, url, expiresAt, sandbox: HTML_PREVIEW_SANDBOX, renewed }
  }

  // Title and text go into the markup unescaped, so they have to stay constants like those above,
  // never text from a request.
  function sendPreviewError(reply: FastifyReply, [status, title, text]: ErrorPage): FastifyReply {
    countDeliveryEvent('preview_failed', { status: String(status) })
    setContentNamespaceHeaders(reply, ERROR_CSP)
    const style = 'font:14px system-ui;margin:16px'
    return reply
      .code(status)
      .type('text/html; charset=utf-8')
      .send(
        `<!doctype html><html><head><meta charset="utf-8"><title>${title}</title></head><body style="${style}"><p>${text}</p></body></html>`,
      )
  }

  async function serve(request: FastifyRequest, reply: FastifyReply): Promise<FastifyReply> {
    // Works on the raw URL, because decoding first would hide whether a slash was encoded. After
    // the route, `abc/x/y.js?v=1` gives the handle `abc` and the rest `x/y.js`. All parts of the
    // pattern may be empty, so it matches whatever comes.
    const [, handle = '', rest = ''] = /^([^/]*)\/?(.*)$/s.exec(
      request.originalUrl.split('?')[0]!.slice(BUNDLE_PREVIEW_ROUTE.length + 1),
    )!
    if (!HANDLE.test(handle)) return sendPreviewError(reply, GONE)
    const preview = previews.get(handle)
    // A preview whose time is exactly now has expired. Deleting an unknown handle does nothing.
    if (!preview || preview.expiresAt <= Date.now()) {
      previews.delete(handle)
      return sendPreviewError(reply, EXPIRED)
    }
    const path = rest === '' ? preview.entry : parseMemberPathFromRaw(rest)
    const member = path === null ? null : findMember(preview.index, path)
    if (!member) return sendPreviewError(reply, NO_MEMBER)
    // The slash at the end matters: in a policy, a path that ends in one covers everything below
    // it, and one without covers just that path.
    setContentNamespaceHeaders(reply, buildBundleCsp(`${preview.origin}${BUNDLE_PREVIEW_ROUTE}/${handle}/`))
    if (member.mediaType === 'application/pdf') {
      // Browsers show none in a sandbox: a link to it would put an error in the place of the page.
      reply.header('content-disposition', contentDispositionFor(lastSegment(member.path)))
    }
    return sendMember(contents, request, reply, member)
  }

  return {
    registerBundlePreview(revision, renewHandle) {
      // Expired previews go first, so an expired handle can't be renewed below but is replaced by
      // a new one.
      for (const [handle, { expiresAt }] of previews) if (expiresAt <= Date.now()) previews.delete(handle)
      const expiresAt = Date.now() + HANDLE_TTL_MS
      const known = typeof renewHandle === 'string' ? previews.get(renewHandle) : undefined
      // The origin has to match too, since the policy is built from the stored one. Index and
      // entry aren't compared; the stored ones are kept.
      const fields = ['projectName', 'deliveryId', 'revision', 'origin'] as const
      if (known && fields.every((field) => known[field] === revision[field])) {
        known.expiresAt = expiresAt
        return describe(renewHandle as string, true)
      }
      // Makes room before adding, so there are never more than 500. The handle registered first
      // goes first; renewing doesn't move it back in the order.
      while (previews.size >= MAX_HANDLES) previews.delete(previews.keys().next().value!)
      const handle = randomBytes(24).toString('base64url')
      previews.set(handle, { ...revision, expiresAt })
      return describe(handle, false)
    },

    resolvePreviewOrigin(request) {
      const { origin } = request.headers
      // Browsers send the text `null` for a page without an origin, which names no page. A missing
      // or refused origin falls back to PUBLIC_BASE_URL.
      const isKnown =
        origin &&
        origin !== 'null' &&
        isRequestOriginAllowed(request, commaSeparated(variables.ALLOWED_ORIGINS))
      // URL.parse answers null for what it can't read, and `origin` is the text `null` for schemes
      // without one; both end in the error. A path in the base URL is dropped.
      const resolved = URL.parse((isKnown && origin) || variables.PUBLIC_BASE_URL || '')?.origin
      if (resolved && resolved !== 'null') return resolved
      throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_DENIED, '无法确定预览来源')
    },

    forgetPreviews(projectName) {
      for (const [handle, preview] of previews) {
        if (preview.projectName === projectName) previews.delete(handle)
      }
    },

    async routes(app) {
      app.setErrorHandler((error, request, reply) => {
        // Logs the pattern of the route and not the requested URL, which contains the handle.
        log.warn('[Delivery] a preview could not be read', request.routeOptions.url, error)
        return sendPreviewError(reply, UNREADABLE)
      })
      // Before a body is read: no other method has anything to say here.
      app.addHook('onRequest', async (request, reply) => {
        if (request.method === 'OPTIONS') {
          setContentNamespaceHeaders(reply, ERROR_CSP)
          return reply.code(204).header('access-control-allow-methods', 'GET, HEAD').send()
        }
        // Returning without an answer lets the request go on to its route.
        if (request.method === 'GET' || request.method === 'HEAD') return
        return sendPreviewError(reply.header('allow', 'GET, HEAD'), READ_ONLY)
      })
      // Taking all methods brings the others to the hook above, where they get 405 instead of an
      // unknown route's answer.
      app.all(`${BUNDLE_PREVIEW_ROUTE}/*`, { compress: false }, serve)
      app.all(BUNDLE_PREVIEW_ROUTE, { compress: false }, (_request, reply) => sendPreviewError(reply, GONE))
    },
  }
}

/** Null for what can't be a member's path. An encoded separator is part of a name, and no name has one. */
function parseMemberPathFromRaw(raw: string): string | null {
  // Broken percent encoding and paths that normalizeRelativePath refuses both throw, and both mean
  // that there is no such member.
  try {
    // Split before decoding: `a%2Fb` stays one segment, becomes `a/b` and is refused on the next
    // line. An encoded `..` passes that line and is refused by normalizeRelativePath.
    const segments = raw.split('/').map(decodeURIComponent)
    if (segments.some((segment) => /[/\\\0]/.test(segment))) return null
    return normalizeRelativePath(segments.join('/'))
  } catch {
    return null
  }
}

/** It may run what belongs to it and load from its own folder; nothing else is within its reach. */
function buildBundleCsp(prefix: string): string {
  // What isn't named falls under `default-src 'none'`. The sandbox stands in the header as well,
  // so it also holds when the URL is opened outside a frame.
  return [
    "default-src 'none'",
    `script-src 'unsafe-inline' ${prefix}`,
    `style-src 'unsafe-inline' ${prefix}`,
    `img-src data: blob: ${prefix}`,
    `media-src data: blob: ${prefix}`,
    `font-src data: ${prefix}`,
    `connect-src ${prefix}`,
    "frame-src 'none'",
    "object-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
    "frame-ancestors 'self'",
    `sandbox ${HTML_PREVIEW_SANDBOX}`,
  ].join('; ')
}

/** A page without an origin loads its scripts and fonts as if from elsewhere, and has to be allowed to. */
function setContentNamespaceHeaders(reply: FastifyReply, policy: string): void {
  // Browsers refuse an answer to a request with credentials if it allows every origin by `*`, so
  // the header for credentials has no place beside it.
  reply.removeHeader('access-control-allow-credentials')
  reply.headers({
    'content-security-policy': policy,
    'x-content-type-options': 'nosniff',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    'access-control-allow-origin': '*',
    'cross-origin-resource-policy': 'cross-origin',
  })
}
