import { closeSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { startServer } from './startServer.ts'

/**
 * Run on a small file system, whose folder is the argument: leaves no room on it, starts the server again, and
 * prints how many files can still be deleted.
 */
const [folder = ''] = process.argv.slice(2)
const server = await startServer({ WORKSPACE_PATH: join(folder, 'root'), HOME: join(folder, 'home') })
await server.signIn()
const { key } = await server.addWorkspace('letters')
const path = `/api/projects/${encodeURIComponent(key)}/file`
await server.json('PUT', path, { filePath: 'large.txt', content: 'x'.repeat(100_000) })
await server.stop()

const filling = openSync(join(folder, 'filling'), 'w')
for (const size of [65_536, 1]) {
  try {
    while (writeSync(filling, Buffer.alloc(size)) > 0);
  } catch {}
}
closeSync(filling)

const again = await server.restart()
await again.signIn()
await again.json('DELETE', path, { filePath: 'large.txt' })
await again.json('PUT', path, { filePath: 'small.txt', content: 'there is room again' })
await again.stop()
console.log('deleted')
