import { createContext, Script } from 'node:vm'

interface Check {
  pattern: string
  value: string
}

const LIMIT_MS = 200
/** How many patterns may use their time up; whoever sends more gets the rest untested. */
const MOST_TIMEOUTS = 2

/** Beyond the end of its time only a script can be interrupted. */
const TEST_ALL = new Script(`
  while (results.length < checks.length) {
    const { pattern, value } = checks[results.length]
    let found = null
    try { found = new RegExp(pattern).test(value) } catch {}
    results.push(found)
  }
`)

/** Whether each value contains a match; null where the pattern is none, or takes too long. */
export function matchPatterns(checks: readonly Check[]): (boolean | null)[] {
  if (checks.length === 0) return []
  const results: (boolean | null)[] = []
  const context = createContext({ checks, results })
  for (let timeouts = 0; results.length < checks.length && timeouts < MOST_TIMEOUTS; timeouts++) {
    try {
      TEST_ALL.runInContext(context, { timeout: LIMIT_MS })
    } catch {
      results.push(null)
    }
  }
  return checks.map((_, index) => results[index] ?? null)
}
