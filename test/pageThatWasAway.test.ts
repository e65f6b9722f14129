import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { decisionOperability } from '../contracts/decisions/decisionOperability.ts'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
let workspace: { key: string; folder: string }

beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
  workspace = await server.addWorkspace('work')
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const messagesOf = async ({ key }: typeof workspace, sessionId: string): Promise<Frame[]> => {
  const path = `/api/projects/${encodeURIComponent(key)}/sessions/${sessionId}/messages`
  return (await server.json('GET', path)).messages
}

/**
 * A page that shows one message and what comes of it. Whenever it has lost its connection it comes back, reads the
 * history, and sends the message again, because it can't know whether it arrived.
 */
function openPage(place: typeof workspace, command: string, isCutAfter: (frame: Frame) => boolean) {
  const { key: projectName } = place
  const clientInstanceId = randomUUID()
  const clientSessionId = `new-session-${randomUUID()}`
  const clientRequestId = randomUUID()
  let sessionId: string | null = null
  let hasBeenAway = false
  const shown = new Map<string, string>()
  const texts = new Map<string, string>()

  function show({ type, uuid, message }: Frame): void {
    if (type !== 'assistant' && type !== 'user') return
    const content = typeof message.content === 'string' ? [{ text: message.content }] : message.content
    const said = content.flatMap(
      (part: Frame) => part.text ?? (part.type === 'tool_result' ? part.content : []),
    )
    if (said.length > 0) shown.set(uuid, said.join('\n'))
  }

  function take({ type, data, ...frame }: Frame, socket: ChatSocket): void {
    if (frame.clientRequestId === clientRequestId) sessionId = frame.sessionId ?? sessionId
    if (type === 'claude-response-delta') {
      const { blockKey, text, replaces } = data
      texts.set(blockKey, replaces ? text : (texts.get(blockKey) ?? '') + text)
    }
    if (type === 'claude-response') {
      for (const key of data.blockKeys ?? []) texts.delete(key)
      show(data)
    }
    for (const card of type === 'progress-snapshot' ? data.waits : []) {
      const content = { decision: 'allow_once' }
      const { id: decisionId, toolUseId } = card
      const options = { projectName, clientSessionId }
      socket.send({ type: 'tool-result', sessionId, decisionId, toolUseId, content, options })
    }
  }

  /** Follows the turn until the connection is cut or the turn is over; answers whether it is. */
  async function connect(): Promise<boolean> {
    const socket = await server.openSocket({ clientInstanceId })
    const ended = new Promise<boolean>((resolve) => {
      let taken = 0
      function takeNext(): void {
        while (taken < socket.frames.length && socket.socket.readyState === socket.socket.OPEN) {
          const frame = socket.frames[taken++]!
          take(frame, socket)
          const isEnd = frame.type === 'claude-complete' && frame.clientRequestId === clientRequestId
          if (!isEnd && !isCutAfter(frame)) continue
          // The history has all that was written meanwhile.
          if (isEnd && hasBeenAway) texts.clear()
          hasBeenAway = true
          socket.socket.terminate()
          resolve(isEnd)
        }
      }
      socket.socket.on('message', takeNext)
      // The server speaks first.
      takeNext()
    })
    for (const message of await messagesOf(place, sessionId ?? clientSessionId)) show(message)
    const capabilities = { streamText: true, taskProgress: true, decisionProjection: true }
    const options = { projectName, clientSessionId, sessionId, capabilities, approvalPreset: 'ask' }
    socket.send({ type: 'claude-command', command, clientRequestId, options })
    return ended
  }

  return {
    async follow() {
      while (!(await connect()));
      // Whoever hears of the end reads the history once more.
      for (const message of await messagesOf(place, sessionId!)) show(message)
      return { shown: [...shown.values()].sort(), texts: [...texts.values()] }
    },
  }
}

test('a page that is cut off after every frame ends with what one sees that never was', async () => {
  const command = 'run `echo once >> log.txt; cat log.txt`'
  const whole = await openPage(workspace, command, () => false).follow()
  const other = await server.addWorkspace('of the torn page')
  const known = new Set<string>()
  // What the assistant is doing comes with every connection, and with the time.
  const isNew = (frame: Frame) =>
    frame.type !== 'oza-now' && known.size < known.add(JSON.stringify(frame)).size
  const torn = await openPage(other, command, isNew).follow()
  expect(torn).toEqual(whole)
  // Each time the message was sent again.
  expect(known.size).toBeGreaterThan(5)
  expect(readFileSync(join(other.folder, 'log.txt'), 'utf8')).toBe('once\n')
})

test('a conversation knows what was said before its page heard its name', async () => {
  const page = await server.openSocket()
  const talk = openConversation(page, workspace.key)
  const { id } = talk.say('my word is swordfish')
  // The message is on its way.
  page.socket.close()
  await page.closed
  const other = await server.openSocket()
  await other.next('claude-complete', (frame) => frame.clientRequestId === id)

  const again = openConversation(other, workspace.key, null, talk.clientSessionId)
  expect(JSON.stringify(await messagesOf(workspace, talk.clientSessionId))).toContain('swordfish')
  await again.say('which word was it?').ended
  const request = model.requests.find(({ said }) => said.endsWith('which word was it?'))!
  expect(JSON.stringify(request.body.messages)).toContain('swordfish')
})

test.each([18, 60])('a card for a command of %s kB can be drawn and answered', async (size) => {
  const page = await server.openSocket()
  const talk = openConversation(page, workspace.key)
  const command = `echo ${'读'.repeat((size * 1000) / 3)} | wc -c > size.txt`
  const turn = talk.say(`run \`${command}\``, { approvalPreset: 'ask' })
  const card = await turn.card()
  const { scope } = turn.frames().findLast(({ type }) => type === 'progress-snapshot')!.data
  const isApart = decisionOperability(card.request) === 'loading'
  expect(isApart).toBe(size > 32)
  if (isApart) {
    const path = `/api/agent/conversations/${scope.conversationId}/decisions/${card.id}`
    card.request = (await server.json('GET', path)).decision.request
    expect((await server.request('GET', `${path}x`)).status).toBe(404)
  }
  expect(decisionOperability(card.request)).toBe('ready')
  expect(card.request.input.target.command).toBe(command)
  await talk.answer(card, { decision: 'allow_once' })
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  expect(Number(readFileSync(join(workspace.folder, 'size.txt'), 'utf8'))).toBe(size * 1000 + 1)
})
