/*
 * Runs the openai library and plain HTTP requests against a started server with a scripted model
 * behind it, and checks what other programs get from the client service: chat, errors, files, keys
 * and tasks. A request goes with a workspace key to the server, from there to the script in
 * beforeAll, and back; the tests look at the answer and partly at model.requests. They share
 * model, server, sales and openai, and their order matters: the first counts the sessions of the
 * workspace, the one about keys replaces openai, and the last two restart the server.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import OpenAI, { toFile } from 'openai'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** Other programs, by the library that most of them use. */

const WHOLE = 'The first half, and then the second half of it all.'
/**
 * The part that arrives before the break. Its 16 characters, final space included, are what
 * WHOLE.slice drops in the script, so 'and then the second half of it all.' is left for the
 * continuation.
 */
const BROKEN = { text: 'The first half, ', pauseMs: 5, breakOff: true }

let model: ScriptedModel
let server: RunningServer
let sales: { key: string; folder: string }
let openai: OpenAI

const SERVICE = '/api/client-service'
const keysOf = (key: string) => `${SERVICE}/${encodeURIComponent(key)}/client-keys`

/**
 * Enables the service before it asks for a key, and returns the key itself, not its record. Called
 * without scopes, it yields a key that the tests below use for chat, files and tasks alike.
 */
async function openTo({ key }: { key: string }, scopes?: string): Promise<string> {
  await server.json('POST', `${SERVICE}/workspace/${encodeURIComponent(key)}/enable`)
  return (await server.json('POST', keysOf(key), { scopes })).key
}
const clientWith = (apiKey: string) => new OpenAI({ apiKey, baseURL: `${server.url}/api/client/v1` })
const say = (content: string) => ({ model: 'any', messages: [{ role: 'user' as const, content }] })
/**
 * Counts the requests that offer tools; one with no tools or an empty list is left out.
 */
const turnsOf = (words: string) =>
  model.requests.filter(({ body, said }) => body.tools?.length && said.includes(words)).length

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    // Behind it a task is told that nobody answers questions.
    const said = request.said.split('\n\n<!--')[0]!
    const last = JSON.stringify(request.body.messages.findLast(({ role }) => role === 'user'))
    // Has to come before the check for 'tell me': a continuation must get the rest of the text
    // whatever said holds, or the answer could break off again.
    if (last.includes('was cut off')) return WHOLE.slice(BROKEN.text.length)
    if (said === 'tell me' && request.body.tools?.length) return BROKEN
    return obedientModel({ ...request, said })
  })
  // The model must be up by now, because its url goes into the server's environment.
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  sales = await server.addWorkspace('销售')
  openai = clientWith(await openTo(sales))
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

test('the library talks to a workspace as to any model', async () => {
  const [offered] = (await openai.models.list()).data
  expect(offered!.id).toBe(`workspace:${sales.key}`)
  expect((await openai.models.retrieve(offered!.id)).owned_by).toBe('workspace')

  const answer = await openai.chat.completions.create({
    model: offered!.id,
    messages: [
      { role: 'developer', content: 'Answer in one word.' },
      { role: 'user', content: 'The word is marlin.' },
      { role: 'assistant', content: 'I see.' },
      { role: 'user', content: 'hello' },
    ],
  })
  expect(answer.choices[0]).toMatchObject({ message: { content: 'You said: hello' }, finish_reason: 'stop' })
  expect(answer.usage!.total_tokens).toBeGreaterThan(0)
  // The final 'hello' alone would not do: the developer, user and assistant messages before it
  // must all reach the model.
  const told = JSON.stringify(model.requests.find(({ said }) => said.endsWith('hello'))!.body.messages)
  for (const words of ['one word', 'marlin', 'I see']) expect(told).toContain(words)

  // The library's type knows no metadata on an answer, hence the cast. Sending session_id back
  // continues the same conversation, so the two calls of this test leave exactly one session.
  const { session_id } = (answer as unknown as { metadata: { session_id: string } }).metadata
  const stream = openai.chat.completions.stream({
    ...say('run `git push`'),
    metadata: { session_id },
    stream_options: { include_usage: true },
  })
  const also: unknown[] = []
  stream.on('chunk', (chunk) => also.push((chunk as unknown as { metadata?: object }).metadata))
  // A refused command does not end the turn: the text from before and after it arrives as one
  // answer, and the metadata of some chunk names the refused operation.
  expect(await stream.finalContent()).toMatch(/^I run it\.\s+That did not work/)
  const refused_operations = [expect.stringContaining('把代码推送出去')]
  expect(also).toContainEqual(expect.objectContaining({ session_id, refused_operations }))
  expect((await stream.totalUsage()).completion_tokens).toBeGreaterThan(0)
  const { sessions } = await server.json('GET', `/api/projects/${encodeURIComponent(sales.key)}/sessions`)
  expect(sessions).toHaveLength(1)
})

test.each([400, 529])(
  'a model that answers %d is an error with a code, and nothing is tried twice',
  async (status) => {
    for (const stream of [false, true]) {
      const words = `fail with ${status} ${stream}`
      // With a stream, the error may come only while the chunks are read. Reading them inside the
      // same promise lets one expectation cover both modes.
      const asked = openai.chat.completions.create({ ...say(words), stream }).then(async (answer) => {
        if (stream) for await (const _ of answer as AsyncIterable<unknown>);
      })
      await expect(asked).rejects.toMatchObject({ code: expect.stringMatching(/^[a-z_]+$/) })
    }
    const { sessions } = await server.json('GET', `/api/projects/${encodeURIComponent(sales.key)}/sessions`)
    // Both modes match the same words: for 400 these are 'fail with 400 false' and 'fail with 400
    // true'. That allows two sessions; a repeated attempt with a session of its own would make a
    // third.
    expect(
      sessions.filter(({ summary }: { summary: string }) => summary.includes(`fail with ${status}`)).length,
    ).toBeLessThanOrEqual(2)
  },
)

test('a program that hangs up ends its turn, and one that listens hears each word once', async () => {
  const running = async () => (await server.json('GET', '/api/agent/active-runs')).runs ?? []
  const stream = await openai.chat.completions.create({ ...say('speak slowly'), stream: true })
  let heard = ''
  for await (const chunk of stream) {
    heard += chunk.choices[0]?.delta.content ?? ''
    // Leaving the loop makes the library abort the request, which is the hang-up that the server
    // has to notice.
    if (heard.length > 100) break
  }
  // The sentence has 26 characters, so just over 100 characters span several repetitions. A word
  // sent twice or left out would break the pattern, and the excerpt would not be found.
  expect('One word after the other. '.repeat(400)).toContain(heard)
  await expect.poll(running).toEqual([])

  // The script breaks off after the first half and gives the rest when asked again. Equality with
  // WHOLE shows that the seam neither repeats nor loses a character.
  expect(await openai.chat.completions.stream(say('tell me')).finalContent()).toBe(WHOLE)
})

test('files keep their bytes, also after a rollback, and nothing is written elsewhere', async () => {
  const upload = async (text: string) =>
    openai.files.create({ file: await toFile(Buffer.from(text), '报告.pdf'), purpose: 'assistants' })
  // Taken before the uploads, so that a rollback to it would remove them if they belonged to the
  // state of the workspace.
  const { ref } = await server.json('POST', `/api/projects/${encodeURIComponent(sales.key)}/snapshots`, {})
  const files = [await upload('one'), await upload('two')]
  const snapshots = `/api/projects/${encodeURIComponent(sales.key)}/snapshots`
  if (ref) await server.request('POST', `${snapshots}/${ref}/rollback`, {})
  const contents = await Promise.all(files.map(async ({ id }) => (await openai.files.content(id)).text()))
  expect(contents).toEqual(['one', 'two'])
  // Both uploads have the same name and different contents, so only the id tells them apart.
  expect((await openai.files.list()).data.map(({ filename }) => filename)).toEqual(['报告.pdf', '报告.pdf'])
  await openai.files.delete(files[0]!.id)
  await expect(openai.files.retrieve(files[0]!.id)).rejects.toMatchObject({
    status: 404,
    code: 'file_not_found',
  })

  // The cast gets a path past the type checker as a purpose. If it were used to build a folder,
  // something named x could appear beside the workspace folder.
  const elsewhere = openai.files.create({
    file: await toFile(Buffer.from('x'), 'x.md'),
    purpose: '../../x' as 'batch',
  })
  await expect(elsewhere).rejects.toMatchObject({ status: 400, code: 'upload_failed' })
  expect(existsSync(join(sales.folder, '..', 'x'))).toBe(false)
})

test('a key opens one workspace, as far as it says, and ends with it', async () => {
  const other = await server.addWorkspace('其他')
  const { id: fileId } = await openai.files.create({
    file: await toFile(Buffer.from('x'), 'x.md'),
    purpose: 'batch',
  })
  const key = await openTo(other, 'files')
  const stranger = clientWith(key)
  // A file of another workspace is answered like one that does not exist, not like one that is
  // forbidden.
  await expect(stranger.files.retrieve(fileId)).rejects.toMatchObject({ status: 404 })
  await expect(stranger.chat.completions.create(say('hello'))).rejects.toMatchObject({
    code: 'insufficient_scope',
  })
  // This key lacks the scope for chat as well, yet the error names the workspace: that mismatch is
  // reported ahead of the missing scope.
  const named = { ...say('hello'), model: `workspace:${sales.key}` }
  await expect(stranger.chat.completions.create(named)).rejects.toMatchObject({ code: 'workspace_mismatch' })

  await server.json('DELETE', `/api/projects/${encodeURIComponent(other.key)}`, {
    deleteWorkspace: true,
    force: true,
  })
  await server.addWorkspace('其他')
  // Enabled again, so that the 401 comes from the old key and not from a service that is switched
  // off. A new workspace of the same name must not bring the key back to life.
  await server.json('POST', `${SERVICE}/workspace/${encodeURIComponent(other.key)}/enable`)
  await expect(stranger.models.list()).rejects.toMatchObject({ status: 401 })
  const [made] = (await server.json('GET', keysOf(sales.key))).items
  await server.json('POST', `${SERVICE}/workspace/${encodeURIComponent(sales.key)}/disable`)
  await expect(openai.models.list()).rejects.toMatchObject({ status: 403, code: 'service_disabled' })
  // Without this, the next refusal could still be the 403 of the disabled service instead of the
  // 401 of a deleted key.
  await server.json('POST', `${SERVICE}/workspace/${encodeURIComponent(sales.key)}/enable`)
  await server.json('DELETE', `${keysOf(sales.key)}/${made.id}`)
  await expect(openai.models.list()).rejects.toMatchObject({ status: 401, code: 'invalid_api_key' })
  // The old key is deleted, and the tests below need one that works.
  openai = clientWith(await openTo(sales))
})

test('tasks run by themselves, can be called off, and end with a server that was killed', async () => {
  const tasks = `${server.url}/api/client/v1/workspaces/${encodeURIComponent(sales.key)}/tasks`
  // Any body makes it a POST, even the empty object that cancel sends, since {} is truthy. The
  // address in tasks is computed once, so requests after the restart rely on the server coming
  // back at the same url.
  const ask = async (path: string, body?: object) => {
    const answer = await fetch(tasks + path, {
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${openai.apiKey}`, 'content-type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
    })
    return { status: answer.status, body: JSON.parse(await answer.text()) }
  }
  // Waits until the task has completed, then fetches it once more to return the final state.
  const carryOut = async (prompt: string) => {
    const { body: begun } = await ask('', { prompt })
    const look = async () => (await ask(`/${begun.task_id}`)).body
    await expect.poll(async () => (await look()).status).toBe('completed')
    return look()
  }
  const { session_id: id, task_id: doneId } = await carryOut('write done.md "finished"')
  expect(readFileSync(join(sales.folder, 'done.md'), 'utf8')).toBe('finished')
  const { sessions } = await server.json('GET', `/api/projects/${encodeURIComponent(sales.key)}/sessions`)
  expect(sessions).toContainEqual(expect.objectContaining({ id, summary: 'write done.md "finished"' }))
  // A refused operation leaves the task completed; its summary says what was not carried out.
  expect((await carryOut('run `git push`')).summary).toContain('没有执行：把代码推送出去')

  // Whoever has looked a moment before the end, in the same second.
  const accounts = new Sqlite(join(server.workspaceRoot, '.sorvane/auth.db'))
  accounts.prepare(`UPDATE client_tasks SET artifacts = '["a.md"]' WHERE task_id = ?`).run(doneId)
  accounts.close()
  const endedAt = Date.parse((await ask(`/${doneId}`)).body.updated_at)
  const deltaSince = async (since: number) =>
    (await ask(`/${doneId}/status?since=${since}`)).body.artifacts_delta
  // The comparison goes by whole seconds. For an end at 10:00:05, a since of 10:00:05.900 still
  // yields a.md, while 10:00:06.000 yields nothing.
  expect([await deltaSince(endedAt + 900), await deltaSince(endedAt + 1000)]).toEqual([['a.md'], []])

  const { body: late } = await ask('', { prompt: 'write late.md "too late"' })
  expect((await ask(`/${late.task_id}/cancel`, {})).body.status).toBe('cancelled')
  const { body: slow } = await ask('', { prompt: 'speak slowly' })
  await expect.poll(() => turnsOf('speak slowly')).toBeGreaterThan(0)
  // Killed, not stopped, so the server cannot close its tasks in an orderly way. After the restart
  // the interrupted task must read as failed, the cancelled one must stay cancelled, and new ones
  // must be accepted.
  await server.kill()
  server = await server.restart()
  await server.signIn()
  expect((await ask(`/${slow.task_id}`)).body).toMatchObject({ status: 'failed' })
  expect((await ask('', { prompt: 'hello' })).status).toBe(202)
  expect((await ask(`/${late.task_id}`)).body).toMatchObject({
    status: 'cancelled',
    failure_reason: 'cancelled',
  })
  expect(existsSync(join(sales.folder, 'late.md'))).toBe(false)
  expect((await ask('', { prompt: ' ' })).body.error).toMatchObject({ code: 'missing_prompt' })
})

test('a key ends where its account may not sign in any more', async () => {
  await server.stop()
  server = await server.restart({ KAVRO_CLOUD_URL: 'http://127.0.0.1:9', KAVRO_ENC_KEY: 'k'.repeat(32) })
  // The key is the one that just worked for tasks. Only the server's variables have changed, so
  // the 401 comes from them.
  const present = clientWith(openai.apiKey!)
  await expect(present.models.list()).rejects.toMatchObject({ status: 401, code: 'invalid_api_key' })
})
