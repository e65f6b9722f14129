/*
 * Checks what pages are told over their sockets: how a turn ended, what was replied, and how a new
 * conversation and its title turn up in the list. One scripted model serves both tests and
 * outlives the restart of the server in the second, so its record of requests covers the time
 * before and after. The server runs with a PATH that holds nothing but links to the programs named
 * here.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findAgentProgram } from '../server/agent/live/agentSdk.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer

beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  // The agent's program is given by its path, as the narrow PATH holds just the programs listed.
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    // Pages show titles.
    CLAUDE_CODE_PATH: findAgentProgram(),
    PATH: folderOfPrograms(
      'bash',
      'sh',
      'cat',
      'echo',
      'env',
      'id',
      'ls',
      'mkdir',
      'ps',
      'pwd',
      'rm',
      'uname',
    ),
  })
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

/** A computer that has these, but neither git nor Python. */
function folderOfPrograms(...names: string[]): string {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'))
  for (const name of names) {
    // `which` looks along the test's own PATH and ends its answer with a line break, hence the
    // split. If a program is missing it fails, `execFileSync` throws, and the setup stops here.
    const [path] = execFileSync('which', [name]).toString().split('\n')
    symlinkSync(path!, join(folder, name))
  }
  return folder
}

/** What becomes of a message: how its turn is shown, and the last thing that the agent has said. */
async function say(talk: Conversation, words: string, options: object = {}): Promise<[string, string]> {
  // `options` comes last, so a caller can replace the preset.
  const turn = talk.say(words, { approvalPreset: 'full_access', ...options })
  await turn.ended
  // A turn may send several snapshots; the last one tells how it is shown in the end. If there was
  // none, the first value is undefined.
  const shown = turn.frames().findLast(({ type }) => type === 'progress-snapshot')
  return [shown?.data.semantic, turn.reply()]
}

test('without git and Python only what needs them is refused, and a look in vain is no failure', async () => {
  const { key } = await server.addWorkspace('shop')
  const talk = openConversation(await server.openSocket(), key)
  expect(await say(talk, '写一份直播脚本 live.md')).toEqual(['done', expect.stringContaining('Done')])
  // `python3` isn't on the PATH, so the turn counts as blocked. `ls` is there and merely matches
  // no file: the command fails, but the turn is still done.
  expect(await say(talk, 'run `python3 -V`')).toEqual(['blocked', expect.stringContaining('缺失运行时')])
  expect(await say(talk, 'run `ls *.pdf`')).toEqual(['done', expect.stringContaining('did not work')])
})

test('a conversation that begins in a subfolder is on every page, and goes on after a restart', async () => {
  const { key, folder } = await server.addWorkspace('letters')
  const cwd = join(folder, 'drafts')
  mkdirSync(cwd)
  // One page speaks and the other just listens, so what the second hears was not an answer to
  // itself.
  const [mine, other] = [await server.openSocket(), await server.openSocket()]
  const talk = openConversation(mine, key)
  await say(talk, 'remember swordfish', { cwd })
  // A conversation of before may be told only now, with what there is of this one.
  await other.next('projects_updated', ({ changeType, projects }) => {
    const [session] = projects.find(({ name }: { name: string }) => name === key)?.sessions ?? []
    const isShown = session?.id === talk.sessionId && session.summary === 'remember swordfish'
    return changeType === 'session-created' && isShown
  })
  const isOfTalk = ({ sessionId }: { sessionId?: string }) => sessionId === talk.sessionId
  expect(await other.next('session-title-updated', isOfTalk)).toMatchObject({ displayName: '一次试验' })

  await server.stop()
  server = await server.restart()
  await server.signIn()
  // The old sockets ended with the old server. The new conversation is tied to the earlier one by
  // its session id alone.
  const again = openConversation(await server.openSocket(), key, talk.sessionId)
  const turn = again.say('which word?', { cwd })
  expect(await turn.ended).toMatchObject({ sessionId: talk.sessionId, exitCode: 0 })
  // The word was said before the restart and isn't in the question, so it can stand in this
  // request only if the earlier turn was brought back.
  const request = model.requests.find(({ said }) => said.endsWith('which word?'))!
  expect(JSON.stringify(request.body.messages)).toContain('swordfish')
})
