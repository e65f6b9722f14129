import { mkdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Conversation, openConversation, type Turn } from '../../test/kit/conversation.ts'
import { startScriptedModel } from '../../test/kit/scriptedModel.ts'
import { startServer } from '../../test/kit/startServer.ts'
import { type BareAgent, createBareAgent, type ToolPrograms } from './bareAgent.ts'
import { installed } from './installation.ts'

const FILES = 300
/** After a turn the server finds a title for the conversation, with an agent process of its own. */
const SETTLING_MS = 2000

/** A page of the real server and the bare agent beside it, in the same folder and with the same model. */
export interface Talks {
  bare: BareAgent
  openConversation(): Conversation
  /** Resolves with the first text of the reply. */
  firstTextOf(turn: Turn): Promise<void>
  /** Lets the server start a process for a conversation that nobody has begun. */
  prepareProcess(): Promise<void>
  /** Waits for the end of the turn, and of what the server does after it. */
  settle(turn: Turn): Promise<void>
  end(): Promise<void>
}

/** Both sides get the same tool servers. */
export async function openTalks(programs: ToolPrograms = {}): Promise<Talks> {
  const model = await startScriptedModel(({ said }) => `You said: ${said}`)
  const server = await startServer({
    ...installed,
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  })
  await server.signIn()
  const { key, folder } = await server.addWorkspace('letters')
  for (let file = 0; file < FILES; file++)
    writeFileSync(join(folder, `letter ${file}.txt`), `Letter ${file}\n`)
  for (const [name, program] of Object.entries(programs)) {
    await server.json('POST', '/api/mcp/cli/add', { name, ...program })
  }
  const home = join(tmpdir(), 'bare-home')
  mkdirSync(home)
  const bare = await createBareAgent(folder, home, model.url, programs)
  const socket = await server.openSocket()

  return {
    bare,
    openConversation: () => openConversation(socket, key),
    async firstTextOf({ id }) {
      const isOfTurn = (frame: { clientRequestId?: string }) => frame.clientRequestId === id
      await socket.next('claude-response-delta', isOfTurn)
    },
    async prepareProcess() {
      const countReady = () => server.output().split('[SparePool] ready').length
      const before = countReady()
      socket.send({ type: 'prewarm-session', options: { projectName: key } })
      for (let waited = 0; countReady() === before; waited += 20) {
        if (waited > 10_000) throw new Error('No process was prepared')
        await wait(20)
      }
    },
    async settle({ ended }) {
      const { type, exitCode } = await ended
      if (type !== 'claude-complete' || exitCode !== 0) throw new Error(`The turn has failed: ${type}`)
      await wait(SETTLING_MS)
    },
    async end() {
      await server.stop()
      await model.close()
    },
  }
}
