/*
 * Checks that a server on a full disk refuses writes with a clear message but can still delete.
 * Two workspaces get a large file each while there is room; once the disk is full, four writes
 * must be refused, and each of two deletions must make room for the write after it. An error at
 * any step ends the script before its last line is printed.
 */
import { closeSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { startServer } from './startServer.ts'

/**
 * Run on a small file system, whose folder is the argument: leaves no room on it, starts the server again, and
 * prints what can still be deleted.
 */
const [folder = ''] = process.argv.slice(2)
const server = await startServer({ WORKSPACE_PATH: join(folder, 'root'), HOME: join(folder, 'home') })
await server.signIn()
const [letters, drafts] = [await server.addWorkspace('letters'), await server.addWorkspace('drafts')]
const at = ({ key }: { key: string }) => `/api/projects/${encodeURIComponent(key)}`
const large = { filePath: 'large.txt', content: 'x'.repeat(1_000_000) }
for (const workspace of [letters, drafts]) await server.json('PUT', `${at(workspace)}/file`, large)
await server.stop()

function leaveNoRoom(): void {
  const filling = openSync(join(folder, 'filling'), 'a')
  // Large blocks fill the disk quickly, and single bytes then take what is too small for a block.
  // Each round ends when the write throws.
  for (const size of [65_536, 1]) {
    try {
      while (writeSync(filling, Buffer.alloc(size)) > 0);
    } catch {}
  }
  closeSync(filling)
}

leaveNoRoom()
const again = await server.restart()
await again.signIn()
const long = 'x'.repeat(100_000)
for (const [method, path, body] of [
  ['PUT', `${at(letters)}/rename`, { displayName: long }],
  ['PUT', `${at(letters)}/file`, { filePath: 'long.txt', content: long }],
  ['POST', '/api/git/init', { project: letters.key }],
  ['POST', '/api/capabilities/bindings', { instanceId: long }],
] as const) {
  const answer = await again.request(method, path, body)
  const text = await answer.text()
  if (!text.includes('The disk is full.')) throw new Error(`${path} answered ${answer.status}: ${text}`)
}
await again.json('DELETE', `${at(letters)}/file`, { filePath: large.filePath })
await again.json('PUT', `${at(letters)}/file`, { filePath: 'small.txt', content: 'there is room again' })
// Uses up what the first deletion freed, so the last write depends on the second one.
leaveNoRoom()
await again.json('DELETE', at(drafts), { deleteWorkspace: true, force: true })
await again.json('PUT', `${at(letters)}/file`, { filePath: 'small.txt', content: 'and again' })
await again.stop()
console.log('a file and a workspace')
