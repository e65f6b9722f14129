/** What one check of the receiving mail server has found. */
export interface AuthenticationMethod {
  method: (typeof METHODS)[number]
  result: string
  /** By type and name, "smtp.mailfrom" for instance, all in lower case. */
  properties: Record<string, string>
}

export interface AuthenticationResults {
  authservId: string
  methods: AuthenticationMethod[]
}

const METHODS = ['spf', 'dkim', 'dmarc', 'arc', 'iprev', 'auth'] as const

/**
 * Reads a line of Authentication-Results. The sender chooses the addresses in it, and may have written results of his own
 * into their quotes and comments: a line in which these don't end says nothing at all.
 */
export function parseAuthenticationResults(line: string): AuthenticationResults {
  const { pieces, isWhole } = wordsOf(line)
  const authservId = (pieces[0]?.[0] ?? '').toLowerCase()
  if (!isWhole) return { authservId, methods: [] }
  const methods = pieces.flatMap((words): AuthenticationMethod[] => {
    const pairs = words.flatMap((word) => [...(/^([a-z][a-z\d-]*)=([a-z]+)$/i.exec(word) ?? [])].slice(1))
    const [name, result] = pairs
    const method = METHODS.find((known) => known === name?.toLowerCase())
    return method && result ? [{ method, result: result.toLowerCase(), properties: propertiesIn(words) }] : []
  })
  return { authservId, methods }
}

function propertiesIn(words: readonly string[]): Record<string, string> {
  const properties: Record<string, string> = {}
  for (const word of words) {
    const [, name, value] = /^([a-z\d-]+\.[a-z\d-]+)=(.+)$/is.exec(word) ?? []
    if (name && value) properties[name.toLowerCase()] = unquote(value)
  }
  return properties
}

const unquote = (value: string) => (/^"[^"]*"$/.test(value) ? value.slice(1, -1) : value).trim()

/** The words between the semicolons, each with its quotes as a whole. It isn't whole when a quote or a comment has no end. */
function wordsOf(line: string): { pieces: string[][]; isWhole: boolean } {
  const pieces: string[][] = [[]]
  let word = ''
  let depth = 0
  let isQuoted = false
  const endWord = () => {
    if (word) pieces.at(-1)!.push(word)
    word = ''
  }
  for (let at = 0; at < line.length; at++) {
    const sign = line[at]!
    if (sign === '\\' && (isQuoted || depth > 0)) {
      at++
      if (isQuoted) word += line[at] ?? ''
    } else if (isQuoted) {
      word += sign
      isQuoted = sign !== '"'
    } else if (sign === '(') {
      depth++
      endWord()
    } else if (depth > 0) {
      if (sign === ')') depth--
    } else if (sign === ';') {
      endWord()
      pieces.push([])
    } else if (/\s/.test(sign)) {
      endWord()
    } else {
      word += sign
      isQuoted = sign === '"'
    }
  }
  endWord()
  return { pieces: pieces.filter((words) => words.length > 0), isWhole: !isQuoted && depth === 0 }
}
