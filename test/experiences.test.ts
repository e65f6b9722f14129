/*
 * Drives a real server against a scripted memory service, model and cloud, and follows one routine
 * from its first run to the deletion of its workspace. The model script decides what a run does,
 * while `memory.diffOf`, `memory.mood` and `judge` are swapped during the test to set what is
 * learnt, when the service stalls and when a verdict arrives. The single test is one long
 * sequence: each stage builds on the experience and head left by the stage before, so its steps
 * can't be reordered or run alone.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ScriptedCloud, startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedMemory, startScriptedMemory } from './kit/scriptedMemory.ts'
import { type Script, type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** What a routine does teaches its later runs: through the memory service, past a model that judges it, and past people. */

const KEY = 'memory-key-of-anna'
const URI = 'viking://user/anna/memories/experiences/先核对总额.md'
const M = '/api/openviking/governance/experiences'
const HEADING = '## 可参考的履职经验'
/**
 * Read calls in one model turn, enough for a run to leave many messages to send, so that the test
 * can cut the sending at half of them.
 */
const CALLS = 40

let memory: ScriptedMemory
let model: ScriptedModel
let cloud: ScriptedCloud
let server: RunningServer
/** What the model says of an experience. */
let judge: () => string | Promise<string> = () => '{"verdict":"ok"}'
/**
 * Replaced before a second judgement is awaited, as a promise that is already resolved would let
 * the test go on too early.
 */
let isThinking = Promise.withResolvers<void>()

/**
 * The order of the checks matters. A judging request is known by its system prompt and goes first.
 * A request with tool results, or without the routine's words, ends with plain text, which keeps
 * the script from calling tools forever.
 */
const script: Script = async ({ said, toolResults, body }) => {
  if (JSON.stringify(body.system ?? '').includes('你复核一条')) {
    isThinking.resolve()
    return judge()
  }
  if (toolResults.length > 0 || !said.includes('核对账单')) return '账单里有 BX-0042'
  // For a prompt holding `读取:exp:ab12` this captures `exp:ab12`, and the run reads that experience
  // instead of the files.
  const handle = /读取:(exp:\w+)/.exec(said)?.[1]
  if (handle) return { toolCalls: [{ name: 'mcp__employee-memory__read_experience', input: { handle } }] }
  const input = { file_path: 'BX-0042.txt' }
  return { toolCalls: Array.from({ length: CALLS }, () => ({ name: 'Read', input })) }
}

// The memory service and the model start first because the cloud hands out their addresses, and
// the server in turn starts from the cloud's variables.
beforeAll(async () => {
  memory = await startScriptedMemory()
  model = await startScriptedModel(script)
  const context_plane = { base_url: memory.url, api_key: KEY, account_id: 'a-1', user_id: 'anna' }
  cloud = await startScriptedCloud({ ai: { api_key: 'sk', base_url: model.url }, context_plane })
  server = await startServer({ ...cloud.variables, KAVRO_LOCAL_ROUTINES: '1' })
  await server.signIn()
})
// The server goes first, since it is the one that calls the other three.
afterAll(async () => {
  await server.stop()
  await Promise.all([memory.close(), model.close(), cloud.close()])
})

const sessions = () =>
  [...memory.people[KEY]!.sessions.values()].filter(({ id }) => id.startsWith('routine-'))

/**
 * Makes a workspace with a daily routine in it. The prompt contains the words the model script
 * reacts to, and the files hold the strings that must not turn up at the memory service later.
 */
async function addOffice(name: string) {
  const { key, folder } = await server.addWorkspace(name)
  writeFileSync(join(folder, '秘密计划.md'), '并购甲公司')
  writeFileSync(join(folder, 'BX-0042.txt'), '1200')
  const path = `/api/workspace-tasks/${encodeURIComponent(key)}`
  const action = { prompt: '核对账单', context: { files: ['秘密计划.md'] } }
  await server.json('POST', `${path}/tasks`, {
    id: 'bills',
    name: '对账',
    schedule: { type: 'daily', time: '09:00' },
    action,
  })
  const detail = (id: string) => server.json('GET', `${path}/runs/${id}`)
  return {
    key,
    folder,
    detail,
    /** Answers what it was told, when it is over. */
    async run(): Promise<{ id: string; prompt: string }> {
      // Marks where this run's requests begin, so the prompt found below can't come from an
      // earlier run with the same words.
      const before = model.requests.length
      const { id } = await server.json('POST', `${path}/tasks/bills/run`)
      await expect.poll(async () => (await detail(id)).status).toBe('success')
      const asked = model.requests.slice(before).find(({ said }) => said.includes('核对账单'))
      return { id, prompt: asked!.said }
    },
  }
}
/** What the service learns from every run but this one. */
const extracts = (op: 'adds' | 'updates', after: string, except = 'none') => {
  // Taken once per call of `extracts`, so the archives answered until the next call share one
  // extraction time.
  const extracted_at = new Date().toISOString()
  memory.diffOf = (archive) =>
    archive.includes(except) ? {} : { extracted_at, operations: { [op]: [{ uri: URI, after }] } }
}
const governed = async () => (await server.json('GET', M)).entries

test('a run becomes an experience, and people decide about it', async () => {
  // Both folders end in the same name, so only the longer path tells the offices apart.
  const [here, elsewhere] = [await addOffice('one/账务'), await addOffice('two/账务')]
  extracts('adds', '先核对总额，再看明细')
  const isHalfSent = Promise.withResolvers<void>()
  // Lets requests through until 20 with the same `/messages` target are recorded, then hangs,
  // which leaves the session partly sent when the server is killed.
  memory.mood = ({ what }) => {
    const sent = memory.requests.filter((request) => request.what === what).length
    if (!what.endsWith('/messages') || sent < CALLS / 2) return undefined
    isHalfSent.resolve()
    return 'hang'
  }
  const { id } = await here.run()
  await isHalfSent.promise
  await server.kill()
  memory.mood = () => undefined
  server = await server.restart()
  await server.signIn()

  await expect
    .poll(governed)
    .toMatchObject([
      { title: '先核对总额', state: 'published', workspaceName: '.../one/账务', routineName: '对账' },
    ])
  // One commit in spite of the kill: the restarted server finishes the session it had begun and
  // doesn't commit it twice.
  expect(sessions()).toMatchObject([{ id: `routine-bills-${id}`, commits: { length: 1 } }])
  expect(memory.heard()).toContain('核对账单')
  for (const secret of ['BX-0042', '秘密计划', '并购', '账务']) expect(memory.heard()).not.toContain(secret)
  expect((await here.detail(id)).experienceArchive).toMatchObject({
    state: 'archived',
    extraction: { status: 'done', candidates: 1 },
    publication: { adopted: 1 },
  })

  // The other office's run teaches nothing. Its prompt has no heading either, so an experience
  // stays with the workspace it came from.
  memory.diffOf = () => ({})
  const other = await elsewhere.run()
  expect(other.prompt).not.toContain(HEADING)
  // Updates the same URI, but leaves out the other office's run, whose archive may still be asked
  // about.
  extracts('updates', '先联系财务，再核对', other.id)
  const answer = Promise.withResolvers<string>()
  judge = () => answer.promise
  // Must be renewed before the run, because the first judgement has already resolved the old one.
  isThinking = Promise.withResolvers()
  const taught = await here.run()
  expect(taught.prompt).toContain(`${HEADING}\n`)
  expect((await here.detail(taught.id)).experienceArchive).toMatchObject({
    reads: 1,
    readEntries: [{ title: '先核对总额', version: 1 }],
  })

  const [{ handle, headId }] = await governed()
  // From here the verdict is pending, so the suppression below lands between the question to the
  // model and its answer.
  await isThinking.promise
  const stop = (expectedHeadId: number) =>
    server.request('POST', `${M}/${handle}/suppress`, { expectedHeadId })
  // An outdated head is refused with 409 and the current head, so nobody decides about a version
  // they haven't seen.
  const refused = await stop(headId - 1)
  expect([refused.status, await refused.json()]).toMatchObject([409, { experience: { headId } }])
  expect((await stop(headId)).status).toBe(200)
  // The approval comes after the suppression: the update is kept as suppressed news, and the
  // content stays the old one.
  answer.resolve('{"verdict":"ok"}')
  const seen = () => server.json('GET', `${M}/exp:${handle}`)
  await expect.poll(async () => (await seen()).experience.suppressedNews.length).toBe(1)
  expect((await seen()).experience).toMatchObject({ state: 'suppressed', content: '先核对总额，再看明细' })
  memory.diffOf = () => ({})
  expect((await here.run()).prompt).not.toContain(HEADING)

  const { experience } = await seen()
  await server.json('POST', `${M}/${handle}/restore`, { expectedHeadId: experience.headId })
  // It stays with a folder that people rename.
  const renamed = join(server.workspaceRoot, 'one', '出纳')
  // Renames there and back, so the folder ends at its first path, which the steps below rely on.
  for (const [from, to] of [[here.folder, renamed] as const, [renamed, here.folder] as const]) {
    renameSync(from, to)
    const workspaceName = `.../one/${basename(to)}`
    await expect.poll(governed, { timeout: 20_000 }).toMatchObject([{ workspaceName }])
  }
  const path = `/api/projects/${encodeURIComponent(here.key)}`
  await server.json('DELETE', path, { deleteWorkspace: true, force: true })
  rmSync(here.folder, { recursive: true, force: true })
  const anew = await addOffice('one/账务')
  // The same path gives the same key, yet the new workspace must not inherit the experience of the
  // deleted one.
  expect(anew.key).toBe(here.key)
  const isHanging = Promise.withResolvers<void>()
  memory.mood = ({ what }) => {
    if (!what.includes('routine-')) return undefined
    isHanging.resolve()
    return 'hang'
  }
  expect((await anew.run()).prompt).not.toContain(HEADING)
  expect(await governed()).toEqual([])
  // Makes sure a request to the memory service is stuck before the stop, which must still end with
  // exit code 0.
  await isHanging.promise
  expect(await server.stop()).toBe(0)
})
