/*
 * Turns the one page of a running browser into a PlatformWindow: DevTools events become the
 * callbacks of the options, and the window's methods become commands. The listeners are registered
 * before Fetch, Page, Runtime and Inspector are enabled, so that their first events are not
 * missed. Document requests pause until they are continued or failed; there navigation is decided,
 * and the reason of a failed load is kept for the frameNavigated event that follows.
 */
import type { LoadFailure, PlatformWindow, WindowOptions } from '../platform.ts'
import type { Browser } from './browser.ts'
import { connectPageBridge } from './pageBridge.ts'

type Answer = (channel: string, args: unknown[], sender: PlatformWindow) => Promise<unknown>

/** Makes the one window of a browser the one that was asked for. */
export async function openWindow(
  browser: Browser,
  { session, bridge, on: events }: WindowOptions,
  answer: Answer,
): Promise<PlatformWindow> {
  const { devtools, page } = browser
  const { on } = devtools
  // Commands sent with this go to the page's session. Those that concern the browser or another
  // target use devtools.send directly.
  const send: typeof devtools.send = (method, parameters) => devtools.send(method, parameters, page.session)
  let isOpen = true
  let url = 'about:blank'
  let hasLoaded = false
  // Messages are dropped until the bridge is connected, and for good in a window without one.
  let push: (channel: string, message: unknown) => void = () => {}

  void browser.ended.then(() => {
    isOpen = false
    events.closed?.()
  })
  on('Target.detachedFromTarget', ({ sessionId }) => {
    // Closed by its user: nothing may keep the browser alive behind it.
    if (sessionId === page.session) void browser.end()
  })

  // Before a page is asked for, and before a refused window could ask for one.
  const refused = new Set<string>()
  const failures = new Map<string, string>()
  on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    // The id of a page's target is also that of its main frame, by which the request handler below
    // recognizes it. It is noted before the target is let run, so its first request is refused
    // already.
    refused.add(targetInfo.targetId)
    devtools.send('Page.close', undefined, sessionId).catch(() => {})
    devtools.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {})
  })
  on('Page.windowOpen', (opened) => events.newWindow?.(opened.url))
  on('Fetch.requestPaused', ({ requestId, request, frameId, responseStatusCode, responseErrorReason }) => {
    if (responseErrorReason) failures.set(frameId, responseErrorReason)
    // A document pauses twice. With a status such as 200, or an error, it has passed the decision
    // before and simply goes on; asking navigate again would report one navigation two times.
    const isAnswered = responseStatusCode !== undefined || responseErrorReason !== undefined
    const isAllowed =
      isAnswered ||
      (!refused.has(frameId) && (frameId !== page.mainFrame || (events.navigate?.(request.url) ?? true)))
    const decision = isAllowed
      ? devtools.send('Fetch.continueRequest', { requestId })
      : devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    // What was broken off meanwhile needs no decision any more.
    decision.catch(() => {})
  })

  on('Page.frameNavigated', ({ frame }) => {
    const isMainFrame = frame.id === page.mainFrame
    if (frame.unreachableUrl) {
      // The error page itself doesn't tell the reason, so it comes from the paused response. It is
      // deleted below, so that a later failure of this frame can't show an old one.
      const code = failures.get(frame.id) ?? 'Failed'
      const failure: LoadFailure = { code, description: code, url: frame.unreachableUrl, isMainFrame }
      events.loadFailed?.(failure)
    }
    failures.delete(frame.id)
    if (!isMainFrame) return
    // The frame's address comes without its fragment: `/chat` and `#last` are joined to
    // `/chat#last`.
    url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '')
    // The first page is only there to be left.
    if (hasLoaded && !frame.unreachableUrl) events.navigated?.(url)
  })
  on('Page.navigatedWithinDocument', (navigation) => {
    if (navigation.frameId === page.mainFrame) url = navigation.url
  })
  on('Inspector.targetCrashed', () => events.crashed?.())
  on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    // Lines are counted from zero here and from one in the event. Without a stack, -1 becomes 0.
    const { url: source = '', lineNumber = -1 } = stackTrace?.callFrames[0] ?? {}
    const message = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' ')
    events.console?.({ level: type, message, source, line: lineNumber + 1 })
    // What is listed for an inspector is kept in memory for it.
    if (args.some((arg) => arg.objectId)) send('Runtime.discardConsoleEntries').catch(() => {})
  })

  const window: PlatformWindow = {
    session,
    isOpen: () => isOpen,
    url: () => url,
    async load(address) {
      hasLoaded = true
      await send('Page.navigate', { url: address })
    },
    async run(script, ...args) {
      // The script is sent as source text and can't use variables around it. Its arguments and its
      // result have to survive JSON.
      const expression = `(${script})(globalThis, ...${JSON.stringify(args)})`
      const { result, exceptionDetails } = await send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },
    push: (channel, message) => push(channel, message),
    async bringToFront() {
      const { windowId, bounds } = await send('Browser.getWindowForTarget')
      if (bounds.windowState === 'minimized') {
        await send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
      }
      await send('Page.bringToFront')
    },
    // The closed callback isn't called here but when the browser has ended, the same as after a
    // close by the user.
    close: () => browser.end(),
  }

  await devtools.send('Fetch.enable', {
    patterns: [
      { urlPattern: '*', resourceType: 'Document', requestStage: 'Request' },
      // Only here it is told why a page could not be loaded.
      { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
    ],
  })
  await Promise.all([send('Page.enable'), send('Runtime.enable'), send('Inspector.enable')])
  if (bridge) {
    push = await connectPageBridge(devtools, page, bridge, (channel, args) => answer(channel, args, window))
  }
  return window
}
