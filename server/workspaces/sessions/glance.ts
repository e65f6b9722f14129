/**
 * What a line is: a message of the session, which the user wrote or the agent, nothing of interest, or
 * something that has to be parsed.
 */
type Glance = (from: number, to: number, sessionId?: string) => 'words' | 'answer' | 'nothing' | 'unclear'

/** What tells entries apart stands within so much of their beginnings and ends; if not, they are parsed. */
const EDGE_BYTES = 512

/**
 * Tells most lines apart without parsing them, which would take longer than everything else about a list: of a
 * long line only both ends are looked at. It relies on one thing: inside a string every quotation mark is
 * escaped.
 */
export function createGlance(bytes: Buffer): Glance {
  let glued = -1
  let session = { id: '', mark: '' }

  /** Where the line break between two entries was never written. */
  function isGlued(from: number, to: number): boolean {
    if (glued < from) glued = bytes.indexOf('}{"', from)
    if (glued === -1) glued = Number.POSITIVE_INFINITY
    return glued < to
  }

  return (from, to, sessionId = '') => {
    const head = bytes.toString('latin1', from, Math.min(to, from + EDGE_BYTES))
    if (head.startsWith('{"type":"api-request')) return 'nothing'
    const start = MESSAGE_START.exec(head)
    if (!start) {
      const line = head.length === to - from ? head : bytes.subarray(from, to)
      const isTitle = head.startsWith('{"type":"custom-title"')
      return isTitle || line.includes('"message":') || line.includes('"queued_command"')
        ? 'unclear'
        : 'nothing'
    }
    if (session.id !== sessionId) session = { id: sessionId, mark: `"sessionId":"${sessionId}"` }
    const tail = bytes.toString('latin1', Math.max(from, to - EDGE_BYTES), to)
    if (!tail.includes(session.mark) || isGlued(from, to)) return 'unclear'
    if (start[1] === 'user') return 'words'
    return tail.includes('"type":"assistant"') ? 'answer' : 'unclear'
  }
}

/** The user's entries say so in front of the message, the agent's behind it. */
const MESSAGE_START =
  /^\{"parentUuid":(?:null|"[^"]*"),"isSidechain":false,(?:"(?!type")\w+":"(?:[^"\\]|\\.)*",)*(?:"type":"(user)",)?"message":\{/
