import { enableCompileCache } from 'node:module'
import type { FastifyInstance } from 'fastify'

// Before the server is loaded, which would take seconds otherwise.
enableCompileCache()
const { createEnvironment } = await import('../../server/base/environment.ts')
const { mountRoutes } = await import('../../server/mounts.ts')
const { createSystem } = await import('../../server/system.ts')

// Builds the app as the server does, and tells the routes that it has: nothing is opened, and nobody listens.
const system = createSystem(createEnvironment())
const mounts = mountRoutes(system)
const routes: { method: string; url: string }[] = []
async function listen(app: FastifyInstance): Promise<void> {
  app.addHook('onRoute', ({ method, url }) => {
    for (const each of [method].flat()) routes.push({ method: each, url })
  })
}
/** For every route of the app, and not only for those of this plugin. */
const listener = Object.assign(listen, { [Symbol.for('skip-override')]: true })
await system.http.build({ ...mounts, beforeOriginGate: [listener, ...mounts.beforeOriginGate] })
process.send!(routes, () => process.exit())
