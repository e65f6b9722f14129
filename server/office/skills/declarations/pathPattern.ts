/** As a segment of a pattern: any number of folders. */
export const ANY_DEPTH = '**'
const GROUP = /\{([^{}]*,[^{}]*)\}/
const MOST_ALTERNATIVES = 100

/**
 * Tells whether a path fits a pattern of "*", "**" and "{a,b}". No regular expression: many stars in one pattern
 * would let it search for hours.
 */
export function createPathMatcher(pattern: string): (path: string) => boolean {
  const patterns = spellOut(pattern).map((each) => each.replace(/^\.\//, '').split('/'))
  return (path) => patterns.some((segments) => matchesSegments(segments, path.split('/')))
}

/** A star stands for any characters. */
export function matchesSegment(pattern: string, segment: string): boolean {
  const [start, ...parts] = pattern.split('*')
  const end = parts.pop()
  if (end === undefined) return segment === pattern
  let from = start!.length
  const limit = segment.length - end.length
  if (from > limit || !segment.startsWith(start!) || !segment.endsWith(end)) return false
  for (const part of parts) {
    const found = segment.indexOf(part, from)
    if (found === -1 || found + part.length > limit) return false
    from = found + part.length
  }
  return true
}

/** Follows all ways through the pattern at once, so that many "**" take no longer than one. */
function matchesSegments(patterns: readonly string[], segments: readonly string[]): boolean {
  const passing = (places: Set<number>) => {
    for (const place of places) if (patterns[place] === ANY_DEPTH) places.add(place + 1)
    return places
  }
  let places = passing(new Set([0]))
  for (const segment of segments) {
    const next = new Set<number>()
    for (const place of places) {
      const pattern = patterns[place]
      if (pattern === ANY_DEPTH) next.add(place)
      else if (pattern !== undefined && matchesSegment(pattern, segment)) next.add(place + 1)
    }
    places = passing(next)
  }
  return places.has(patterns.length)
}

/** One pattern for each choice that its braces leave. */
function spellOut(pattern: string): string[] {
  const patterns = [pattern]
  for (const each of patterns) {
    const [group, choices] = GROUP.exec(each) ?? []
    if (group === undefined || patterns.length > MOST_ALTERNATIVES) continue
    patterns.push(...choices!.split(',').map((choice) => each.replace(group, () => choice)))
  }
  return patterns
}
