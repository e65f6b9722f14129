import { createHash, randomBytes } from 'node:crypto'
import type { FastifyPluginAsync } from 'fastify'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { HTML_PREVIEW_SANDBOX } from '../../../base/http/htmlPreviews.ts'
import { numberSetting } from '../../../base/text/numberSetting.ts'

interface StoredPreview {
  html: string
  bytes: number
  digest: string
  expiresAt: number
  /** The workspaces in which the document lies; none for one that a page has sent. */
  projectNames: Set<string>
}

/** What a page needs to show a document in a frame. */
export interface HtmlPreviewDescriptor {
  previewId: string
  url: string
  expiresAt: number
  bytes: number
  sandbox: string
}

/**
 * HTML that somebody wants to look at, each document under an address that lets in whoever has it. Written into a frame
 * by the page itself it would fall under the application's own policy, which lets no script of a document run.
 */
export interface HtmlPreviews {
  /** Null for what is empty or too large. Equal documents share an address, which begins to last anew. */
  describeHtmlFilePreview(html: unknown, projectName?: string): HtmlPreviewDescriptor | null
  /** Of a workspace that is deleted. */
  forgetPreviews(projectName: string): void
  /** Shows a document; the address is all that it takes. */
  previewRoutes: FastifyPluginAsync
  /** Takes a document in, for people with a session. */
  registerRoutes: FastifyPluginAsync
}

const HTML_PREVIEW_ROUTE = '/api/artifact-html-preview'
const MINUTE = 60_000
const MEGABYTE = 1024 * 1024
const DEFAULTS = { ttlMs: 30 * MINUTE, maxBytes: 16 * MEGABYTE, maxEntries: 100 }
const MOST_TOTAL_BYTES = 200 * MEGABYTE

/** Its own scripts and styles run; everything that it shows has to be in it. */
const HTML_PREVIEW_RESPONSE_CSP = [
  "default-src 'none'",
  "script-src 'unsafe-inline' 'unsafe-eval' blob:",
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'media-src data: blob:',
  'font-src data:',
  "form-action 'none'",
  "base-uri 'none'",
  "frame-ancestors 'self'",
  `sandbox ${HTML_PREVIEW_SANDBOX}`,
].join('; ')

const EXPIRED =
  '<!doctype html><html><head><meta charset="utf-8"><title>预览已过期</title></head><body style="font:14px system-ui;margin:16px"><p>预览链接已过期，请重新打开该产物。</p></body></html>'

export function createHtmlPreviews({ variables }: Pick<Environment, 'variables'>): HtmlPreviews {
  const ttlMs = numberSetting(variables.ARTIFACT_HTML_PREVIEW_TTL_MS, DEFAULTS.ttlMs)
  const maxBytes = numberSetting(variables.ARTIFACT_HTML_PREVIEW_MAX_BYTES, DEFAULTS.maxBytes)
  const maxEntries = numberSetting(variables.ARTIFACT_HTML_PREVIEW_MAX_ENTRIES, DEFAULTS.maxEntries)
  /** The one that was wanted last stands last. */
  const previews = new Map<string, StoredPreview>()
  const idOfDigest = new Map<string, string>()
  let totalBytes = 0

  function remove(previewId: string): void {
    const preview = previews.get(previewId)
    if (!preview) return
    previews.delete(previewId)
    idOfDigest.delete(preview.digest)
    totalBytes -= preview.bytes
  }

  function describeHtmlFilePreview(html: unknown, projectName?: string): HtmlPreviewDescriptor | null {
    if (typeof html !== 'string' || html.trim() === '') return null
    const bytes = Buffer.byteLength(html)
    if (bytes > maxBytes) return null
    const now = Date.now()
    for (const [id, preview] of previews) if (preview.expiresAt <= now) remove(id)
    const digest = createHash('sha256').update(html).digest('hex')
    const previewId = idOfDigest.get(digest) ?? randomBytes(24).toString('base64url')
    const projectNames = previews.get(previewId)?.projectNames ?? new Set()
    if (projectName) projectNames.add(projectName)
    remove(previewId)
    const expiresAt = now + ttlMs
    previews.set(previewId, { html, bytes, digest, expiresAt, projectNames })
    idOfDigest.set(digest, previewId)
    totalBytes += bytes
    for (const id of previews.keys()) {
      if (id === previewId || (previews.size <= maxEntries && totalBytes <= MOST_TOTAL_BYTES)) break
      remove(id)
    }
    const url = `${HTML_PREVIEW_ROUTE}/${previewId}`
    return { previewId, url, expiresAt, bytes, sandbox: HTML_PREVIEW_SANDBOX }
  }

  return {
    describeHtmlFilePreview,

    forgetPreviews(projectName) {
      for (const [previewId, { projectNames }] of previews) {
        if (projectNames.delete(projectName) && projectNames.size === 0) remove(previewId)
      }
    },

    async previewRoutes(app) {
      app.get<{ Params: { previewId: string } }>(`${HTML_PREVIEW_ROUTE}/:previewId`, (request, reply) => {
        const preview = previews.get(request.params.previewId)
        const isShown = preview !== undefined && preview.expiresAt > Date.now()
        return reply
          .code(isShown ? 200 : 404)
          .headers({
            'content-security-policy': HTML_PREVIEW_RESPONSE_CSP,
            'content-type': 'text/html; charset=utf-8',
            'x-content-type-options': 'nosniff',
            'cache-control': 'no-store',
            'referrer-policy': 'no-referrer',
          })
          .send(isShown ? preview.html : EXPIRED)
      })
    },

    async registerRoutes(app) {
      app.post(HTML_PREVIEW_ROUTE, (request, reply) => {
        const { html } = recordOf(request.body)
        if (typeof html !== 'string' || html.trim() === '') {
          return reply.code(400).send({ ok: false, code: 'HTML_REQUIRED', error: '缺少可预览的 HTML 内容。' })
        }
        const described = describeHtmlFilePreview(html)
        if (!described) {
          const error = `HTML 超过预览上限 ${maxBytes} 字节。`
          return reply.code(413).send({ ok: false, code: 'HTML_TOO_LARGE', error })
        }
        const { bytes: _, ...descriptor } = described
        return reply.send({ ok: true, ...descriptor })
      })
    },
  }
}
