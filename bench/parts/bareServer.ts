import { enableCompileCache } from 'node:module'

enableCompileCache()

const { default: Fastify } = await import('fastify')
const { createReadStream } = await import('node:fs')
const { readFile } = await import('node:fs/promises')
const { parseLines } = await import('./bareHistory.ts')

/** What the bare library costs: the same answers, and nothing around them. */
const app = Fastify()
app.get('/api/health', async () => ({ ok: true, status: 'healthy', timestamp: new Date().toISOString() }))
app.get('/api/auth/user', async () => ({
  user: {
    id: 1,
    username: 'somebody',
    auth_mode: 'local',
    kavro_org_id: null,
    kavro_sub: null,
    created_at: '2026-01-01 00:00:00',
    last_login: '2026-01-01 00:00:00',
    display_name: null,
  },
}))
app.get<{ Querystring: { path: string } }>('/file', (request, reply) =>
  reply.type('video/mp4').send(createReadStream(request.query.path)),
)
/** Reads files, and nothing of what stands in them. */
app.post<{ Body: string[] }>('/bytes', async ({ body }) => {
  const files = await Promise.all(body.map((path) => readFile(path)))
  return { bytes: files.reduce((sum, { length }) => sum + length, 0) }
})
app.post<{ Body: string[] }>('/entries', async ({ body }) => ({ entries: await parseLines(body[0]!) }))
await app.listen({ host: '127.0.0.1', port: Number(process.env.PORT) })

// An orderly end keeps the compiled modules for the next start, as our own server does.
process.on('SIGTERM', () => process.exit(0))
