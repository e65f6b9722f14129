import { lstatSync, readlinkSync } from 'node:fs'
import { join, parse, resolve, sep } from 'node:path'

/** As many as the system itself follows in one path. */
const LINK_LIMIT = 40

/**
 * Resolves the links of the part of a path that exists. A link whose target is missing still decides where a new file
 * would be written. It goes down from the root and ends with what is there, however long the path is.
 */
export function resolveLinksSync(path: string): string {
  let { root: real } = parse(path)
  let steps = segmentsOf(path)
  let links = 0
  for (let at = 0; at < steps.length; at++) {
    const entry = join(real, steps[at]!)
    const target = targetOf(entry)
    if (target === null || links > LINK_LIMIT) return join(real, steps.slice(at).join(sep))
    if (target === entry) {
      real = entry
      continue
    }
    links++
    const led = resolve(real, target)
    steps = [...segmentsOf(led), ...steps.slice(at + 1)]
    real = parse(led).root
    at = -1
  }
  return real
}

/** The names on the way to a path. */
export const segmentsOf = (path: string) => path.slice(parse(path).root.length).split(sep).filter(Boolean)

/** Where a link leads, the entry itself when it is none, and null when there is nothing to be seen. */
function targetOf(entry: string): string | null {
  try {
    const status = lstatSync(entry, { throwIfNoEntry: false })
    return status?.isSymbolicLink() ? readlinkSync(entry) : status ? entry : null
  } catch {
    return null
  }
}
