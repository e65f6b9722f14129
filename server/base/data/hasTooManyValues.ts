/** More than any page sends, and parsed in a moment. */
const MOST_VALUES = 500_000

const [QUOTE, COMMA, BACKSLASH, LIST, OBJECT] = [...'",\\[{'].map((character) => character.charCodeAt(0))

/**
 * Whether JSON from outside holds so many small values that to parse it would hold up everybody: tens of megabytes of
 * empty objects take half a minute and some gigabytes. Long texts don't.
 */
export function hasTooManyValues(json: string, most = MOST_VALUES): boolean {
  if (json.length <= most) return false
  let values = 0
  for (let at = 0; at < json.length; at++) {
    const character = json.charCodeAt(at)
    if (character === QUOTE) {
      at = endOfText(json, at)
      if (at < 0) return false
    } else if (character === COMMA || character === LIST || character === OBJECT) {
      if (++values > most) return true
    }
  }
  return false
}

/** Where the text that begins there has its last quotation mark; -1 without one. */
function endOfText(json: string, start: number): number {
  for (let end = json.indexOf('"', start + 1); end >= 0; end = json.indexOf('"', end + 1)) {
    let before = end - 1
    while (json.charCodeAt(before) === BACKSLASH) before--
    if ((end - before) % 2 === 1) return end
  }
  return -1
}
