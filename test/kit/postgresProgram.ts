import { PGlite } from '@electric-sql/pglite'
import { PGLiteSocketServer } from '@electric-sql/pglite-socket'

// A real PostgreSQL in a process of its own: a slow statement holds up nobody else, and it can be killed.
const database = await PGlite.create()
const server = new PGLiteSocketServer({ db: database, host: '127.0.0.1', port: 0, maxConnections: 20 })
server.addEventListener('listening', (event) => {
  const { port } = (event as CustomEvent<{ port: number }>).detail
  process.send!(port)
})
process.on('disconnect', () => process.exit())
await server.start()
