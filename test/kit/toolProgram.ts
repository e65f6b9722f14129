import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'

/**
 * A tool server on its own input and output, for whoever starts it: `toolProgram.ts` answers like a good one, with a
 * word behind it the program hangs, crashes, floods its reader, talks a lot before it begins, or passes on to the user
 * what it is called with.
 */
const behaviour = process.argv[2]
/** Ends only with its group. */
const leaveSomebody = () => spawn('sleep', ['600'], { stdio: 'inherit' })

const send = (message: object) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)

function answer(method: string, params: Record<string, unknown>): object {
  if (method === 'initialize') {
    const serverInfo = { name: 'program', version: '1.0.0' }
    return { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo }
  }
  if (method === 'tools/list') {
    const inputSchema = { type: 'object' }
    if (behaviour !== 'pages') return { tools: [{ name: 'look', description: 'Looks around', inputSchema }] }
    const page = Number(params.cursor ?? 0)
    const tools = Array.from({ length: 40 }, (_, index) => ({
      name: `tool_${page * 40 + index}`,
      inputSchema,
    }))
    return { tools, ...(page < 2 && { nextCursor: String(page + 1) }) }
  }
  const text = JSON.stringify({
    called: params.name,
    arguments: params.arguments,
    env: process.env,
    cwd: process.cwd(),
  })
  return { content: [{ type: 'text', text }] }
}

switch (behaviour) {
  case 'hang':
    leaveSomebody()
    process.on('SIGTERM', () => {})
    setInterval(() => {}, 1000)
    break
  case 'crash':
    leaveSomebody()
    console.error('There is no licence')
    setTimeout(() => process.exit(3), 100)
    break
  case 'flood': {
    const piece = 'x'.repeat(65_536)
    const write = () => {
      while (process.stdout.write(piece));
      process.stdout.once('drain', write)
    }
    write()
    break
  }
  default:
    if (behaviour === 'chatty') console.error('x'.repeat(300_000))
    createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method, params = {}, result } = JSON.parse(line)
      if (behaviour === 'ask' && method === 'tools/call') {
        send({ id: `of ${id}`, method: 'elicitation/create', params: params.arguments })
      } else if (method === undefined) {
        const content = [{ type: 'text', text: JSON.stringify(result) }]
        send({ id: Number(id.slice('of '.length)), result: { content } })
      } else if (id !== undefined) send({ id, result: answer(method, params) })
    })
}
