import { access } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import fastifyStatic from '@fastify/static'
import type { FastifyInstance } from 'fastify'
import type { Variables } from '../../base/processes.ts'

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

/**
 * Serves the installed web page. Its own addresses, which are no files, get the page too; everything else
 * that nobody answers is told as not found.
 */
export async function serveWebPage(app: FastifyInstance, variables: Variables): Promise<void> {
  const folder = resolve(variables.WEB_PAGE_DIR || fileURLToPath(new URL('../../../web', import.meta.url)))
  await app.register(fastifyStatic, {
    root: folder,
    suppressWarning: true,
    cacheControl: false,
    allowedPath: isPagePath,
    setHeaders(reply, path) {
      const rule = cacheRule(relative(folder, path).split(sep).join('/'))
      if (rule) reply.header('Cache-Control', rule)
    },
  })

  app.setNotFoundHandler(async (request, reply) => {
    const path = request.url.split('?')[0]!
    const isPage = (request.method === 'GET' || request.method === 'HEAD') && isPagePath(path)
    if (!isPage) return reply.code(404).send({ error: 'Not found' })
    if (await isInstalled(folder)) return reply.sendFile('index.html')
    return reply
      .code(path === '/' ? 200 : 404)
      .type('text/plain; charset=utf-8')
      .send('The server is running, but no web page is installed: put one into web/ or set WEB_PAGE_DIR.\n')
  })
}

function isPagePath(path: string): boolean {
  return !/^\/(api|ws)(\/|$)/.test(path)
}

function cacheRule(path: string): string | null {
  if (ENTRY_FILES.has(path) || path.startsWith('workbox-')) return 'no-cache'
  // Build output carries a fingerprint in its name.
  return path.startsWith('assets/') ? 'public, max-age=31536000, immutable' : null
}

async function isInstalled(folder: string): Promise<boolean> {
  return access(join(folder, 'index.html')).then(
    () => true,
    () => false,
  )
}
