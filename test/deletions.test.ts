/*
 * Lets agents and routines spread a secret word over files, deletes the conversation or workspace
 * it belongs to, and then searches the data folder and the temporary folder for the word. Agents
 * that still write while they are deleted show whether their processes end as well. The tests
 * share one server, and the last one expects the workspaces that the earlier ones leave behind, so
 * they have to run together and in order.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { agentProcesses } from './kit/agentProcesses.ts'
import type { ChatSocket } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** What is deleted while an agent is at work on it is gone, and stays gone. */

let model: ScriptedModel
let server: RunningServer
let tab: ChatSocket

beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any',
    KAVRO_LOCAL_ROUTINES: '1',
  })
  await server.signIn()
  // The agent program writes down what it complains of.
  const complaint = 'printf "no xylo%s, no marzi%s" phone pan >&2; exit 1'
  // `printf` puts `xylophone` and `marzipan` together at run time. The stored command doesn't
  // contain them whole, so a hit in `filesWith` can't come from this setting, but can come from a
  // file that keeps the complaint.
  await server.json('POST', '/api/mcp/cli/add', { name: 'broken', command: 'sh', args: ['-c', complaint] })
  tab = await server.openSocket()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const at = (key: string, path = '') => `/api/projects/${encodeURIComponent(key)}${path}`

/** The files of the installation and of its agents that hold a word. */
const filesWith = (word: string) =>
  spawnSync('grep', ['-rl', word, server.workspaceRoot, join(tmpdir(), 'kavro')])
    .stdout.toString()
    .split('\n')
    .filter(Boolean)

/** An agent that goes on writing whatever becomes of its turn, in a conversation that knows a secret word. */
async function workIn(key: string, folder: string, word: string, first = 'true') {
  const talk = openConversation(tab, key)
  expect(await talk.say(`remember ${word}`).ended).toMatchObject({ exitCode: 0 })
  await talk.say(`in the background \`echo ${word}\``).ended
  // Without a hit here, the empty list after the deletion would prove nothing.
  expect(filesWith(word)).not.toEqual([])
  // The loop makes its folder again in each round, so a deletion that misses the process is undone
  // within about 20 ms. The folder enters the shell text without quotes and must not contain
  // spaces.
  const writing = 'while :; do mkdir -p PLACE; date +%N > PLACE/beat; sleep 0.02; done'.replaceAll(
    'PLACE',
    folder,
  )
  // Starts two writers. The one under `setsid` has a session of its own, so a signal to the turn's
  // process group doesn't reach it; the other runs in the foreground and keeps the turn from
  // ending.
  const turn = talk.say(`run \`${first}; setsid sh -c '${writing}' > /dev/null 2>&1 & ${writing}\``)
  await expect.poll(() => existsSync(join(folder, 'beat'))).toBe(true)
  return { talk, turn }
}

test('a conversation', async () => {
  const { key, folder } = await server.addWorkspace('notes')
  const { talk, turn } = await workIn(key, folder, 'xylophone')
  await server.json('DELETE', at(key, `/sessions/${talk.sessionId}`))
  expect((await turn.ended).type).toBe('session-aborted')
  expect(agentProcesses(server.workspaceRoot)).toEqual([])
  // At a beat every 20 ms, a writer that was left would change the file several times within the
  // 200 ms.
  const last = readFileSync(join(folder, 'beat'), 'utf8')
  await wait(200)
  expect(readFileSync(join(folder, 'beat'), 'utf8')).toBe(last)
  expect(filesWith('xylophone')).toEqual([])
  expect((await server.json('GET', at(key, '/sessions'))).sessions).toEqual([])
})

test('a workspace, of which a new one of the same name knows nothing', async () => {
  const { key, folder } = await server.addWorkspace('plans')
  await workIn(key, folder, 'marzipan', 'echo marzipan > "$TMPDIR/draft"')
  await server.json('DELETE', at(key), { deleteWorkspace: true, force: true })
  // By a page that hasn't heard of it.
  const late = openConversation(tab, key).say('are you there?')
  expect(await late.ended).toMatchObject({ exitCode: 1 })
  // Gives a leftover writer time to bring the folder back.
  await wait(200)
  expect(existsSync(folder)).toBe(false)
  expect(filesWith('marzipan')).toEqual([])
  const places = readdirSync(join(server.workspaceRoot, '.system'), { recursive: true }).map(String)
  expect(places.filter((place) => place.endsWith('-plans'))).toEqual([])
  await server.addWorkspace('plans')
  expect((await server.json('GET', at(key, '/sessions'))).sessions).toEqual([])
})

test('a workspace, although a kill cuts its deletion off', async () => {
  const { key, folder } = await server.addWorkspace('计划 100%')
  await server.json('POST', '/api/git/init', { project: key })
  const routines = `/api/workspace-tasks/${encodeURIComponent('计划 100%')}`
  const schedule = { type: 'daily', time: '09:00' }
  const action = { prompt: 'please write a.txt "pistachio"' }
  await server.json('POST', `${routines}/tasks`, { id: 'r', name: 'r', schedule, action })
  const { id } = await server.json('POST', `${routines}/tasks/r/run`)
  const statusOf = async () => (await server.json('GET', `${routines}/runs/${id}`)).status
  await expect.poll(statusOf).toBe('success')
  // It takes a while to remove them.
  for (let at = 0; at < 5000; at++) writeFileSync(join(folder, `${at}.txt`), 'pistachio')

  // The kill can break the connection and make the request fail. The `catch` is attached at once,
  // so the failure counts as handled even while the test is still polling.
  const deletion = server.request('DELETE', at(key), { deleteWorkspace: true, force: true }).catch(() => null)
  const isOnItsWay = () => readdirSync(server.workspaceRoot).some((name) => name.startsWith('.deleted-'))
  // The `.deleted-` entry shows that the deletion has begun. Polling every millisecond lets the
  // kill land before the 5000 files are gone.
  await expect.poll(isOnItsWay, { interval: 1 }).toBe(true)
  await server.kill()
  await deletion
  server = await server.restart()
  await server.signIn()
  expect(filesWith('pistachio')).toEqual([])
  expect(readdirSync(server.workspaceRoot).sort()).toEqual(['.sorvane', '.system', 'mivo', 'notes', 'plans'])
  const { folder: again } = await server.addWorkspace('计划 100%')
  expect(readdirSync(again)).toEqual([])
  expect((await server.json('GET', at(key, '/snapshots'))).snapshots).toEqual([])
})
