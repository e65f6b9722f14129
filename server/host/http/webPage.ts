import { relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { Variables } from '../../base/processes/processes.ts'

/** Files that name the others: an old copy would keep an old page alive. */
const ENTRY_FILES = new Set([
  'index.html',
  'manifest.json',
  'manifest.webmanifest',
  'registerSW.js',
  'service-worker.js',
  'sw.js',
  'version.json',
])

/** Serves the installed web page. Its own addresses, which are no files, get the page too. */
export function serveWebPage(app: FastifyInstance, variables: Variables): void {
  const folder = resolve(variables.WEB_PAGE_DIR || fileURLToPath(new URL('../../../web', import.meta.url)))

  app.get('/*', async (request, reply) => {
    const path = request.url.split('?')[0]!
    if (/^\/(api|ws)(\/|$)/.test(path)) return reply.callNotFound()
    if (await sendFile(request, reply, folder, path)) return reply
    if (await sendFile(request, reply, folder, 'index.html')) return reply
    return reply
      .code(path === '/' ? 200 : 404)
      .type('text/plain; charset=utf-8')
      .send('The server is running, but no web page is installed: put one into web/ or set WEB_PAGE_DIR.\n')
  })
  app.setNotFoundHandler((_request, reply) => reply.code(404).send({ error: 'Not found' }))
}

/** False when there is no such file. */
async function sendFile(
  { raw }: FastifyRequest,
  reply: FastifyReply,
  folder: string,
  path: string,
): Promise<boolean> {
  const { send } = await import('@fastify/send')
  const file = await send(raw, path, { root: folder, cacheControl: false })
  if (file.type === 'directory' || file.statusCode === 404) return false
  if (file.type === 'error') throw file.metadata.error
  const rule = cacheRule(relative(folder, file.metadata.path).split(sep).join('/'))
  if (rule) reply.header('cache-control', rule)
  reply.code(file.statusCode).headers(file.headers).send(file.stream)
  return true
}

function cacheRule(path: string): string | null {
  if (ENTRY_FILES.has(path) || path.startsWith('workbox-')) return 'no-cache'
  // Build output carries a fingerprint in its name.
  return path.startsWith('assets/') ? 'public, max-age=31536000, immutable' : null
}
