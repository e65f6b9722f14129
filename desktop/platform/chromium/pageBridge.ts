/*
 * Lets a page call handlers in this process over the DevTools protocol. A request leaves the page
 * as JSON through a binding, is passed to answer, and its outcome returns as an event in the
 * script context that asked. Pushed messages take the same way back, to the contexts in the set
 * called answered, which also decides whose requests count.
 */
import { messageOf } from '../../../server/base/errors.ts'
import type { PageBridge, PageChannels } from '../platform.ts'
import type { Devtools } from './devtools.ts'

/** The name of the function through which the page speaks, and of the event by which it is answered. */
const CHANNEL = '__desktopChannel'

interface Request {
  id: number
  channel: string
  args: unknown[]
}
/**
 * An answer carries the id of its request, a pushed message its channel. The page tells them apart
 * by whether there is a channel.
 */
type Delivery = { id: number; result?: unknown; error?: string } | { channel: string; message: unknown }

/** Puts the bridge into every page of the window, and answers those that may have it. */
export async function connectPageBridge(
  { send, on }: Devtools,
  page: { session: string; mainFrame: string },
  bridge: PageBridge,
  answer: (channel: string, args: unknown[]) => Promise<unknown>,
): Promise<(channel: string, message: unknown) => void> {
  /** The main frame's script contexts that may ask, by their number. */
  const answered = new Set<number>()

  on('Runtime.executionContextCreated', ({ context }, session) => {
    // The default context is the one of the page's own scripts, and the frame id leaves out
    // embedded frames. The origin is judged once for a context, as a new document gets a new one.
    const isMainPage = context.auxData?.isDefault && context.auxData.frameId === page.mainFrame
    if (session === page.session && isMainPage && bridge.answers(context.origin)) answered.add(context.id)
  })
  on('Runtime.executionContextDestroyed', ({ executionContextId }, session) => {
    if (session === page.session) answered.delete(executionContextId)
  })
  on('Runtime.executionContextsCleared', (_, session) => {
    if (session === page.session) answered.clear()
  })
  on('Runtime.bindingCalled', ({ name, payload, executionContextId }, session) => {
    // The binding is there in embedded frames too, so the number of the calling context has to be
    // one that was let in above.
    if (session !== page.session || name !== CHANNEL || !answered.has(executionContextId)) return
    const request = requestOf(payload)
    if (!request) return
    const { id, channel, args } = request
    answer(channel, args).then(
      (result) => deliver(executionContextId, { id, result }),
      (error) => deliver(executionContextId, { id, error: messageOf(error) }),
    )
  })

  function deliver(contextId: number, delivery: Delivery): void {
    // JSON drops an undefined result, which leaves only the id, and the page then resolves the
    // request with undefined.
    const expression = `dispatchEvent(new CustomEvent(${JSON.stringify(CHANNEL)}, { detail: ${JSON.stringify(delivery)} }))`
    // The page may be gone by now, and with it whoever waited.
    send('Runtime.evaluate', { expression, contextId }, page.session).catch(() => {})
  }

  await send('Runtime.addBinding', { name: CHANNEL }, page.session)
  // Both functions travel as source text and run in the page. They can't use imports or constants
  // of this module, so what they need is passed as arguments.
  const source = `(${installBridge})(globalThis, ${JSON.stringify([CHANNEL, bridge.name])}, ${bridge.create})`
  await send('Page.addScriptToEvaluateOnNewDocument', { source }, page.session)
  return (channel, message) => {
    for (const contextId of answered) deliver(contextId, { channel, message })
  }
}

function requestOf(payload: string): Request | null {
  try {
    const { id, channel, args } = JSON.parse(payload)
    return typeof id === 'number' && Array.isArray(args) ? { id, channel: String(channel), args } : null
  } catch {
    return null
  }
}

interface PageScope {
  top: unknown
  addEventListener(name: string, listener: (event: { detail: Delivery }) => void): void
  [name: string]: unknown
}

/** Runs in the page, before its own scripts. */
function installBridge(
  page: PageScope,
  [channelName, bridgeName]: [string, string],
  create: (channels: PageChannels) => object,
): void {
  const send = page[channelName] as (message: string) => void
  // This comes before the check for frames, so that an embedded frame loses the function as well,
  // although it gets no bridge.
  delete page[channelName]
  if (page.top !== page) return
  const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>()
  const subscribers = new Set<{ channel: string; callback(message: unknown): void }>()
  let lastId = 0

  page.addEventListener(channelName, ({ detail }) => {
    if ('channel' in detail) {
      for (const { channel, callback } of subscribers)
        if (channel === detail.channel) callback(detail.message)
      return
    }
    // An id that nobody waits for finds no callbacks, and the event passes without effect.
    const { resolve, reject } = waiting.get(detail.id) ?? {}
    waiting.delete(detail.id)
    if (detail.error === undefined) resolve?.(detail.result)
    else reject?.(new Error(detail.error))
  })

  const bridge = create({
    request: (channel, ...args) =>
      new Promise((resolve, reject) => {
        lastId += 1
        waiting.set(lastId, { resolve, reject })
        send(JSON.stringify({ id: lastId, channel, args }))
      }),
    subscribe(channel, callback) {
      const subscriber = { channel, callback }
      subscribers.add(subscriber)
      return () => subscribers.delete(subscriber)
    },
  })
  // Defined this way, the property can't be assigned or deleted by the page's scripts.
  Object.defineProperty(page, bridgeName, { value: Object.freeze(bridge) })
}
