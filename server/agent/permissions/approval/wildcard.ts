/** Whether the whole text fits a pattern in which `*` stands for any run of characters; letter case is ignored. */
export function matchesWildcard(pattern: string, text: string): boolean {
  const wanted = pattern.toLowerCase()
  const given = text.toLowerCase()
  let [at, from] = [0, 0]
  let star = -1
  let resume = 0
  // Going back only to the latest star keeps the time in bounds whatever the pattern.
  while (from < given.length) {
    if (wanted[at] === '*') {
      star = at++
      resume = from
    } else if (at < wanted.length && wanted[at] === given[from]) {
      at++
      from++
    } else if (star >= 0) {
      at = star + 1
      from = ++resume
    } else {
      return false
    }
  }
  while (wanted[at] === '*') at++
  return at === wanted.length
}
