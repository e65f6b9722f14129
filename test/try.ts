import { createInterface } from 'node:readline'
import type { Frame } from './kit/chatSocket.ts'
import { type Card, openConversation, type Turn } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { startScriptedModel } from './kit/scriptedModel.ts'
import { startServer } from './kit/startServer.ts'

/** Holds a conversation in the terminal, with a server and a workspace of its own that are gone afterwards. */

const HELP = `Say something. The scripted model writes files ("write notes.txt"), runs a command in backticks, asks
a question ("ask me"), writes slowly ("slowly") and fails ("fail with 400"); --provider asks a real one.
Ctrl+C stops the reply, twice or /quit ends.`

const usesProvider = process.argv.includes('--provider')
const model = usesProvider ? null : await startScriptedModel(obedientModel)
const provider = usesProvider
  ? Object.fromEntries(Object.entries(process.env).filter(([name]) => name.startsWith('ANTHROPIC_')))
  : { ANTHROPIC_BASE_URL: model!.url, ANTHROPIC_API_KEY: 'any key' }

const server = await startServer(provider)
await server.signIn()
const { key, folder } = await server.addWorkspace('try')
const socket = await server.openSocket({ clientInstanceId: 'terminal' })
const talk = openConversation(socket, key)
const print = (text: string) => void process.stdout.write(text)

const terminal = createInterface({ input: process.stdin, output: process.stdout, prompt: '' })
const lines = terminal[Symbol.asyncIterator]()
/** A question that was given up leaves the line that it waited for to the next one. */
let nextLine: Promise<IteratorResult<string>> | null = null
let running: Turn | null = null
let isStopping = false
/** The texts that stand there already. */
const streamed = new Set<string>()
const interrupt = () => {
  if (!running || isStopping) return void quit()
  isStopping = true
  talk.stop()
}
terminal.on('SIGINT', interrupt)
process.on('SIGINT', interrupt)
// A closed terminal takes no last words, and nothing may stay behind all the same.
for (const stream of [process.stdin, process.stdout]) stream.on('error', () => {})
for (const signal of ['SIGHUP', 'SIGTERM']) process.on(signal, () => void quit())

print(`${HELP}\nThe workspace is ${folder}\n`)
for (;;) {
  const words = await ask('\n> ')
  if (words === null || words === '/quit') await quit()
  if (words) await follow(talk.say(words, { approvalPreset: 'ask' }))
}

/** The next line; null when there is none any more, or nobody needs the answer. */
async function ask(question: string, givenUp?: Promise<unknown>): Promise<string | null> {
  print(question)
  nextLine ??= lines.next()
  const line = await Promise.race([nextLine, givenUp?.then(() => null)].filter((each) => each !== undefined))
  if (!line) return null
  nextLine = null
  const { value, done } = line
  if (!process.stdin.isTTY) print(`${value ?? ''}\n`)
  return done ? null : value.trim()
}

async function follow(turn: Turn): Promise<void> {
  running = turn
  isStopping = false
  const show = (data: unknown) => {
    const frame: Frame = JSON.parse(String(data))
    if (frame.clientRequestId === turn.id) showFrame(frame)
  }
  socket.socket.on('message', show)
  for (;;) {
    const card = await Promise.race([turn.ended.then(() => null), turn.card()])
    if (!card) break
    const answer = await answerTo(card, turn)
    // A stop has answered it already.
    const answered = isStopping ? null : await talk.answer(card, answer)
    if (answered?.type === 'tool-result-error') print(`\n${answered.error}\n`)
  }
  socket.socket.off('message', show)
  running = null
}

function showFrame({ type, data, error }: Frame): void {
  if (type === 'claude-response-delta') {
    streamed.add(data.blockKey)
    print(data.text)
  }
  if (type === 'claude-response') {
    for (const [index, block] of data.message.content.entries()) showBlock(block, data.blockKeys?.[index])
  }
  // The model's service can keep the agent waiting for minutes.
  if (type === 'claude-status' && /正在重试|仍在等待/.test(data.message)) print(`  · ${data.message}\n`)
  if (type === 'claude-error') print(`\n${error}\n`)
  if (type === 'session-aborted') print('\n(stopped)\n')
}

function showBlock({ type, text, name, input, is_error: hasFailed }: Frame, key: string): void {
  // What the host says in the place of a failed reply comes in one piece.
  if (type === 'text') print(streamed.has(key) ? '\n' : `${text}\n`)
  if (type === 'tool_use') print(`  · ${name} ${JSON.stringify(input).slice(0, 100)}\n`)
  if (type === 'tool_result' && hasFailed) print('  · that was refused or failed\n')
}

async function answerTo({ kind, request }: Card, { ended }: Turn): Promise<object> {
  const { input } = request
  if (kind === 'permission') {
    print(`\n${input.copy?.what ?? input.action.summary}: ${input.target?.label ?? ''}\n`)
    const choice = await choose(input.choices, ended)
    return { decision: choice?.value ?? 'deny' }
  }
  if (kind === 'question') {
    const answers: Record<string, string> = {}
    for (const { question, options } of input.questions) {
      print(`\n${question}\n`)
      answers[question] = (await choose(options, ended))?.label ?? ''
    }
    return { answers }
  }
  print(`\n${JSON.stringify(input)}\n(forms are declined here)\n`)
  return { action: 'decline' }
}

interface Choice {
  /** In the product's language. */
  label: string
  value?: string
}

/** By its number; undefined for anything else. */
async function choose(choices: Choice[], givenUp: Promise<unknown>): Promise<Choice | undefined> {
  for (const [index, { label, value }] of choices.entries()) {
    print(`  ${index + 1} ${label}${value ? ` (${value})` : ''}\n`)
  }
  return choices[Number(await ask('  number: ', givenUp)) - 1]
}

async function quit(): Promise<never> {
  terminal.close()
  await server.stop()
  await model?.close()
  process.exit(0)
}
