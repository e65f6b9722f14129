/*
 * Checks through the HTTP API and directly on disk that workspace files survive uploads, edits,
 * renames, downloads, protection points and rollbacks byte for byte. The first three tests share
 * one signed-in server but work in workspaces of their own, so they don't depend on each other.
 * The crash test starts a separate server, because it kills it.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { request as httpRequest } from 'node:http'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunningServer, startServer } from './kit/startServer.ts'

let server: RunningServer

beforeAll(async () => {
  server = await startServer()
  await server.signIn()
})
afterAll(() => server.stop())

/**
 * The key is encoded because the workspace names here hold spaces, a percent sign and Chinese
 * characters.
 */
const at = (key: string, path: string) => `/api/projects/${encodeURIComponent(key)}${path}`

/**
 * The full relative path travels in `filePaths` and only its last part as the file name, so the
 * two lists are matched by position. `合同/二零二六.txt` is sent as that path plus a file called
 * `二零二六.txt`.
 */
function formOf(files: Record<string, string | Uint8Array<ArrayBuffer>>): FormData {
  const form = new FormData()
  for (const [path, contents] of Object.entries(files)) {
    form.append('filePaths', path)
    form.append('files', new Blob([contents]), path.split('/').at(-1))
  }
  return form
}

test('files come in, change, get other names and go out as they are', async () => {
  const { key, folder } = await server.addWorkspace('往来 100%')
  // 40 MiB. `index * 31` alone repeats every 256 bytes; adding `index >> 8` makes neighbouring
  // blocks differ (byte 0 is 0, byte 256 is 1), so a lost or swapped block shows up in the
  // comparison.
  const large = new Uint8Array(40 * 1024 * 1024).map((_, index) => index * 31 + (index >> 8))
  const upload = () =>
    server.json(
      'POST',
      at(key, '/upload-files'),
      formOf({ '合同/二零二六.txt': '一\r\n', '影像.bin': large }),
    )
  await upload()
  const older = readFileSync(join(folder, '影像.bin'))
  // Changes one byte in the middle and leaves the length alone, so the two versions can't be told
  // apart by size. `upload` reads the array when called and sends the new bytes.
  large[20_000_000]!++
  await upload()
  expect(readdirSync(folder).sort()).toEqual(['合同', '影像.bin'])
  // The test has asked for no snapshot, so this point comes from the uploads, and it holds the
  // file as it was before being overwritten.
  const [point] = (await server.json('GET', at(key, '/snapshots'))).snapshots
  await server.json('POST', at(key, `/snapshots/${point.commitId}/restore-file`), { filePath: '影像.bin' })
  expect(readFileSync(join(folder, '影像.bin')).equals(older)).toBe(true)
  // Puts the changed version back, which the download at the end is compared with.
  await upload()

  const save = (filePath: string, content: string) =>
    server.json('PUT', at(key, '/file'), { filePath, content })
  await save('合同/二零二六.txt', '\ufeff一\r\n二\r\n')
  await save('合同/初稿.txt', '一')
  // Uses `request` because one of the two answers is meant to be a refusal whose status is
  // checked.
  const rename = (itemPath: string, nextName: string) =>
    server.request('PUT', at(key, '/item/rename'), { itemPath, nextName })
  // Two people want the same name at once: one gets it, and nobody's file is gone.
  const answers = await Promise.all([
    rename('合同/二零二六.txt', '定稿.txt'),
    rename('合同/初稿.txt', '定稿.txt'),
  ])
  // Sorted, as either rename may win. The folder then holds `定稿.txt` and the loser under its old
  // name.
  expect(answers.map((answer) => answer.status).sort()).toEqual([200, 409])
  expect(readdirSync(join(folder, '合同'))).toHaveLength(2)

  const tree = await server.json('GET', at(key, '/files'))
  expect(tree.map((node: { name: string }) => node.name)).toEqual(['合同', '影像.bin'])
  const download = await server.request('GET', at(key, `/download?path=${encodeURIComponent('影像.bin')}`))
  expect(Buffer.from(await download.arrayBuffer()).equals(large)).toBe(true)
})

test('an upload under way is in no protection point, and leaves nothing when it breaks off', async () => {
  const { key, folder } = await server.addWorkspace('上传')
  writeFileSync(join(folder, '名单.txt'), '甲')
  // The multipart body is written by hand so that it can stop halfway: one part is opened and no
  // closing boundary follows.
  const head = '--x\r\nContent-Disposition: form-data; name="files"; filename="半.bin"\r\n\r\n'
  const headers = {
    authorization: `Bearer ${await server.signIn()}`,
    'content-type': 'multipart/form-data; boundary=x',
    'content-length': 9_000_000,
  }
  const upload = httpRequest(server.url + at(key, '/upload-files'), { method: 'POST', headers })
  // Destroying the request raises an error event, which would end the test as an uncaught
  // exception without a listener.
  upload.on('error', () => {})
  // About 3 of the 9 million announced bytes, so the server keeps waiting for the rest.
  upload.write(Buffer.concat([Buffer.from(head), Buffer.alloc(3_000_000)]))
  // The second entry is the unfinished upload, which proves that it is on disk when the snapshot
  // is taken.
  await expect.poll(() => readdirSync(folder)).toHaveLength(2)

  const { commitId } = await server.json('POST', at(key, '/snapshots'), {})
  upload.destroy()
  await expect.poll(() => readdirSync(folder)).toEqual(['名单.txt'])
  // Would bring the partial file back if the point had caught it.
  await server.json('POST', at(key, `/snapshots/${commitId}/rollback`), {})
  expect(readdirSync(folder)).toEqual(['名单.txt'])
})

test('one file comes back alone, and a rollback with its undo keeps what is ignored', async () => {
  const { key, folder } = await server.addWorkspace('回退')
  const write = (files: Record<string, string>) => {
    for (const [path, text] of Object.entries(files)) writeFileSync(join(folder, path), text)
  }
  // Reads every entry as text, dotfiles included, so the folder may hold no subfolders here.
  const read = () =>
    Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'utf8')]))
  const take = async () => (await server.json('POST', at(key, '/snapshots'), {})).commitId as string

  write({ '报表.csv': '旧\r\n', '信.txt': '旧' })
  const first = await take()
  write({ '报表.csv': '新\r\n', '信.txt': '新', '.gitignore': '.env\n' })
  await take()
  const { files } = await server.json('GET', at(key, `/snapshots/${first}/diff`))
  expect(files.map((file: { path: string; status: string }) => file.status + file.path)).toEqual([
    'A.gitignore',
    'M信.txt',
    'M报表.csv',
  ])
  await server.json('POST', at(key, `/snapshots/${first}/restore-file`), { filePath: '报表.csv' })
  // Covered by the `.gitignore` written above, so neither the points nor their diffs know of it.
  write({ '.env': 'made since, and in no protection point' })
  const before = read()
  expect(before).toMatchObject({ '报表.csv': '旧\r\n', '信.txt': '新' })

  // Without the rule the file is an ordinary one, which the point before knows nothing of.
  const { backupRef } = await server.json('POST', at(key, `/snapshots/${first}/rollback`), {})
  // The rollback removes `.gitignore`, which the first point lacks, but leaves `.env` alone
  // although no rule protects it any more.
  expect(read()).toEqual({ '报表.csv': '旧\r\n', '信.txt': '旧', '.env': before['.env'] })
  // `backupRef` is accepted wherever a commit id is, and leads back to the state just before the
  // rollback, the mixed one with one old and one new file.
  await server.json('POST', at(key, `/snapshots/${backupRef}/rollback`), {})
  expect(read()).toEqual(before)

  // Has the shape of a commit id but names no point, so the answer must be a readable hint.
  const gone = await server.request('POST', at(key, `/snapshots/${'a'.repeat(40)}/rollback`), {})
  expect(await gone.json()).toMatchObject({ error: expect.stringContaining('Choose another one') })
})

test('after a crash in the middle of a protection point the next one is taken', async () => {
  const own = await startServer()
  await own.signIn()
  const { key, folder } = await own.addWorkspace('断电')
  // 4000 files, 100 in each of 40 folders, to make the snapshot last long enough to be interrupted
  // after 150 ms.
  for (let index = 0; index < 4000; index++) {
    const path = join(folder, String(index % 40))
    mkdirSync(path, { recursive: true })
    writeFileSync(join(path, `${index}.txt`), `${index} `.repeat(500))
  }
  // The kill breaks this connection, so the rejection is swallowed here and `cut` can be awaited
  // safely afterwards.
  const cut = own.request('POST', at(key, '/snapshots'), {}).catch(() => {})
  await wait(150)
  await own.kill()
  await cut

  const again = await own.restart()
  await again.signIn()
  // Gives the next point something new to commit.
  writeFileSync(join(folder, '新.txt'), '之后')
  expect(await again.json('POST', at(key, '/snapshots'), {})).toMatchObject({ committed: true })
  await again.stop()
})
