import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { temporaryUploadName } from '../server/workspaces/files/temporaryFile.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let server: RunningServer
beforeAll(async () => {
  server = await startServer()
  await server.signIn()
})
afterAll(() => server.stop())

test('a second server on the same folder is refused in words, on another port too', async () => {
  const second = startServer({ WORKSPACE_PATH: server.workspaceRoot })
  await expect(second).rejects.toThrow(`Another server already works on ${server.workspaceRoot}.`)
  expect(await server.json('GET', '/api/auth/user')).toMatchObject({ user: { auth_mode: 'local' } })
})

test('what a killed server has left half written is gone after the next start', async () => {
  const { folder } = await server.addWorkspace('letters')
  const [keys, deep] = [join(server.workspaceRoot, '.sorvane', 'secrets'), join(folder, 'a', 'b')]
  for (const path of [keys, deep]) mkdirSync(path, { recursive: true })
  const left = [
    join(keys, '.ai-providers.json.tmp-71-0123456789ab'),
    join(deep, temporaryUploadName('report.pdf')),
  ]
  const theirs = [join(deep, '.notes.tmp'), join(deep, '.upload-plan.txt')]
  for (const path of [...left, ...theirs]) writeFileSync(path, 'a key')
  await server.kill()
  server = await server.restart()
  await expect.poll(() => left.filter(existsSync)).toEqual([])
  expect(theirs.filter(existsSync)).toEqual(theirs)
})

/** A small disk of its own for one program, which takes no rights but those of the person who tests. */
const onSmallDisk = (folder: string, ...command: string[]) =>
  spawnSync('unshare', [
    ...['--map-root-user', '--mount', 'sh', '-c'],
    ...['mount -t tmpfs -o size=8m small "$0" && exec "$@"', folder, ...command],
  ])

const disk = mkdtempSync(join(tmpdir(), 'small-disk-'))
const canMount = process.platform === 'linux' && onSmallDisk(disk, 'true').status === 0

test.skipIf(!canMount)('on a disk without any room the server starts, and people can make some', () => {
  const script = fileURLToPath(new URL('./kit/onFullDisk.ts', import.meta.url))
  const { stdout, stderr } = onSmallDisk(disk, process.execPath, script, disk)
  expect(`${stdout}${stderr}`).toBe('deleted\n')
})
