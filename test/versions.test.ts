/*
 * Follows files through their versions by the HTTP API of a running server: how they get an id,
 * are finalized, renamed, changed and deleted. A scripted model runs the shell commands that a
 * message puts in backticks, and other changes are made directly on the disk or through the API.
 * What the server knows of a path can lag behind the disk, so resolveFile waits for an entry, and
 * the tests poll where an entry exists but its state has still to change.
 */
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ChatSocket } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { PATIENCE_MS } from './kit/patience.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
let socket: ChatSocket

beforeAll(async () => {
  // Once a command has run, the reply is the same sentence whatever the command was. It names the
  // file that the first turn is expected to deliver.
  model = await startScriptedModel((request) =>
    request.toolResults.length > 0 ? '写好了，在 out/报告.md。' : obedientModel(request),
  )
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  socket = await server.openSocket()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

/**
 * The key is encoded because it becomes part of a path; the rest is appended as it stands and may
 * be empty, for the project itself.
 */
const at = (key: string, path: string) => `/api/projects/${encodeURIComponent(key)}${path}`

/** What is known of the file at a path, as soon as anything is. */
async function resolveFile(key: string, path: string) {
  const query = new URLSearchParams({ project: key, paths: path })
  return vi.waitFor(async () => {
    const { resolved } = await server.json('GET', `/api/files/resolve?${query}`)
    // The path is given as an array because a plain string would be split at its dots, and
    // 'out/报告.md' would be sought as md inside 'out/报告'.
    expect(resolved).toHaveProperty([path])
    return resolved[path]
  }, PATIENCE_MS)
}

test('a file that the agent wrote is signed, and its signed version outlives changes and deletion', async () => {
  const { key, folder } = await server.addWorkspace('定稿 100%')
  const talk = openConversation(socket, key)
  const turn = talk.say('run `mkdir -p out && printf one > out/报告.md`')
  await turn.ended
  const summary = await socket.next('run-change-summary', (frame) => frame.clientRequestId === turn.id)
  const { id } = await resolveFile(key, 'out/报告.md')
  expect(summary.deliverables).toMatchObject([{ path: 'out/报告.md', cite: `[报告.md](file:${id}@1)` }])
  const records = new Sqlite(join(server.workspaceRoot, '.sorvane', 'ledger.db'), { readonly: true })
  const conversations = records.prepare('SELECT conversation_id FROM file_versions').pluck().all()
  records.close()
  // One row and no more: a single version so far, recorded for this conversation.
  expect(conversations).toEqual([talk.sessionId])

  const finalize = () => server.request('POST', `/api/files/${id}/versions/1/finalize`, { note: '可以了' })
  expect(await (await finalize()).json()).toMatchObject({ ok: true, alreadyFinalized: false, stored: true })

  // In the file manager, before the next turn.
  renameSync(join(folder, 'out', '报告.md'), join(folder, 'out', '终稿.md'))
  await talk.say('run `printf two > out/终稿.md`').ended
  // The id survives the renaming on disk, and the new content makes it version 2 of a file whose
  // version 1 is signed.
  const renamed = { id, state: 'finalized_drifted', version: 2 }
  await expect.poll(() => resolveFile(key, 'out/终稿.md')).toMatchObject(renamed)
  writeFileSync(join(folder, 'out', '终稿.md'), 'three')
  // Asks for version 1 again while the disk holds 'three', which is no longer what was signed.
  const refused = await finalize()
  expect([refused.status, await refused.json()]).toMatchObject([409, { code: 'FILE_CHANGED' }])

  await server.json('DELETE', at(key, '/file'), { filePath: 'out/终稿.md' })
  await expect.poll(() => resolveFile(key, 'out/终稿.md')).toMatchObject({ presence: 'missing' })
  const download = await server.request('GET', `/api/files/${id}/versions/1/download`)
  // Neither 'two' nor 'three' but the signed 'one', three bytes long, although the file itself is
  // gone.
  expect([download.headers.get('content-length'), await download.text()]).toEqual(['3', 'one'])
})

test('an uploaded file keeps its id under a new name, and a deleted workspace takes it along', async () => {
  const { key } = await server.addWorkspace('上传')
  const form = new FormData()
  form.append('files', new Blob(['甲']), '名单.csv')
  await server.json('POST', at(key, '/upload-files'), form)
  const { id } = await resolveFile(key, '名单.csv')
  await server.json('PUT', at(key, '/item/rename'), { itemPath: '名单.csv', nextName: '名册.csv' })
  expect(await resolveFile(key, '名册.csv')).toMatchObject({ id, presence: 'present' })
  // The old name still leads to the same id, marked as historical.
  expect(await resolveFile(key, '名单.csv')).toMatchObject({ id, historical: true })

  await server.json('DELETE', at(key, ''), { deleteWorkspace: true, force: true })
  expect((await server.request('GET', `/api/files/${id}`)).status).toBe(404)
})
