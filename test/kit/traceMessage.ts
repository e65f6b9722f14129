import { Session } from 'node:inspector'
import { registerHooks } from 'node:module'
import { WebSocket } from 'ws'

/**
 * Loaded into the server before anything else. Prints through whose hands a message has come when it leaves the
 * server, for the agent program or for a page, and which files have done anything so far.
 */

const SDK = '@anthropic-ai/claude-agent-sdk'
const tracedSdk = new URL('./tracedAgentSdk.ts', import.meta.url).href
const folder = new URL('../../server/', import.meta.url).href

registerHooks({
  resolve: (name, importer, resolve) =>
    resolve(name === SDK && importer.parentURL !== tracedSdk ? tracedSdk : name, importer),
})

const profiler = new Session()
profiler.connect()
profiler.post('Profiler.enable')
profiler.post('Profiler.startPreciseCoverage', { callCount: true })

const { send } = WebSocket.prototype
WebSocket.prototype.send = function (this: WebSocket, ...sent: Parameters<typeof send>) {
  if (String(sent[0]).startsWith('{"type":"claude-response"')) {
    noteHands('reply')
    noteWhoRan()
  }
  send.apply(this, sent)
} as typeof send

export function noteHands(what: 'prompt' | 'reply'): void {
  const { stackTraceLimit } = Error
  Error.stackTraceLimit = Number.POSITIVE_INFINITY
  // Also tells who awaits whom.
  const { stack = '' } = new Error()
  Error.stackTraceLimit = stackTraceLimit
  print(what, stack.match(/file:[^\s()]+\.ts/g) ?? [])
}

function noteWhoRan(): void {
  profiler.post('Profiler.takePreciseCoverage', (_, { result }) => {
    // The first function is the module itself, which runs when it is loaded.
    const ran = result.filter(({ functions }) =>
      functions.slice(1).some(({ ranges }) => ranges[0]!.count > 0),
    )
    print(
      'ran',
      ran.map(({ url }) => url),
    )
  })
}

function print(what: string, urls: readonly string[]): void {
  const own = urls.filter((url) => url.startsWith(folder)).map((url) => url.slice(folder.length))
  console.log(`[trace] ${what}: ${[...new Set(own)].join(' ')}`)
}
