/**
 * What the line between two places is: a message of the session, which the user wrote or the agent, nothing
 * of interest, or something that has to be parsed.
 */
type Glance = (from: number, to: number, sessionId?: string) => 'words' | 'answer' | 'nothing' | 'unclear'

/**
 * Tells most lines apart without parsing them, which would take longer than everything else about a list.
 * It relies on one thing: inside a string every quotation mark is escaped. `unclear` lines are parsed.
 */
export function createGlance(text: string): Glance {
  const message = createFinder(text, '"message":')
  const steered = createFinder(text, '"queued_command"')
  const glued = createFinder(text, '}{"')
  const assistant = createEndFinder(text, '"type":"assistant"')
  let session = { id: '', isIn: assistant }

  return (from, to, sessionId = '') => {
    MESSAGE_START.lastIndex = from
    const start = MESSAGE_START.exec(text)
    if (!start || MESSAGE_START.lastIndex > to) {
      if (text.startsWith('{"type":"api-request', from)) return 'nothing'
      const isTitle = text.startsWith('{"type":"custom-title"', from)
      return isTitle || message(from) < to || steered(from) < to ? 'unclear' : 'nothing'
    }
    if (session.id !== sessionId) {
      session = { id: sessionId, isIn: createEndFinder(text, `"sessionId":"${sessionId}"`) }
    }
    if (!session.isIn(from, to) || glued(from) < to) return 'unclear'
    if (start[1] === 'user') return 'words'
    return assistant(from, to) ? 'answer' : 'unclear'
  }
}

/** The user's entries say so in front of the message, the agent's behind it. */
const MESSAGE_START =
  /\{"parentUuid":(?:null|"[^"]*"),"isSidechain":false,(?:"(?!type")\w+":"(?:[^"\\]|\\.)*",)*(?:"type":"(user)",)?"message":\{/y

/** Where something stands next, looked for once however often it is asked for; infinitely far if nowhere. */
function createFinder(text: string, wanted: string): (from: number) => number {
  let found = -1
  return (from) => {
    if (found < from) found = text.indexOf(wanted, from)
    if (found === -1) found = Number.POSITIVE_INFINITY
    return found
  }
}

/** Whether a line has something. Nearly all lines end alike: the place in the one before is worth a try. */
function createEndFinder(text: string, wanted: string): (from: number, to: number) => boolean {
  const find = createFinder(text, wanted)
  let distance = 0
  return (from, to) => {
    if (text.startsWith(wanted, to - distance)) return true
    const at = find(from)
    if (at < to) distance = to - at
    return at < to
  }
}
