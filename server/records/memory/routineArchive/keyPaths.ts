import { isJsonObject } from '../../../base/data/jsonValues.ts'

/** From the path of an argument to what kind of value stood there, never the value itself. */
export type Shape = Record<string, string>

export const KEY_PATH_LIMITS = Object.freeze({
  maxDepth: 4,
  maxPaths: 64,
  maxObjectKeys: 20,
  maxArrayItems: 5,
})
const CORRECTION_LIST_MAX = 12
const ERROR_AT_MAX = 6

/** The shape of a tool's arguments. Names that look like data themselves stay here, with everything below them. */
export function flattenKeyPaths(
  input: unknown,
  limits = KEY_PATH_LIMITS,
): { shape: Shape; truncated: boolean } {
  const found = new Map<string, string>()
  let truncated = false

  function add(path: string, type: string): void {
    if (found.has(path)) return
    if (found.size < limits.maxPaths) found.set(path, type)
    else truncated = true
  }

  function walk(value: unknown, path: string, depth: number): void {
    if (Array.isArray(value)) {
      add(path, `array(${value.length})`)
      if (depth >= limits.maxDepth) return
      for (const item of value.filter(isJsonObject).slice(0, limits.maxArrayItems)) {
        walkObject(item, `${path}[]`, depth)
      }
    } else if (isJsonObject(value)) {
      walkObject(value, path, depth)
    } else {
      const type = typeof value
      if (type === 'string') add(path, `string(${String(value).length})`)
      else add(path, type === 'number' || type === 'boolean' ? type : 'null')
    }
  }

  function walkObject(object: Record<string, unknown>, path: string, depth: number): void {
    const keys = Object.keys(object).sort()
    const isLikeData = keys.length > limits.maxObjectKeys || !keys.every(isSafeKeyName)
    if (depth >= limits.maxDepth) add(path, `object(${keys.length})`)
    else if (isLikeData) add(path || '<keys>', `map(${keys.length})`)
    else if (keys.length === 0 && path) add(path, 'object(0)')
    else for (const key of keys) walk(object[key], path ? `${path}.${key}` : key, depth + 1)
  }

  if (isJsonObject(input)) walkObject(input, '', 0)
  const sorted = [...found].sort(([one], [other]) => (one < other ? -1 : 1))
  return { shape: Object.fromEntries(sorted), truncated }
}

/** A plain identifier, as programmers write it: people, bills and amounts are keys, too. */
export const isSafeKeyName = (key: string) =>
  key.length <= 40 && /^[A-Za-z_][A-Za-z0-9_]*$/.test(key) && !/\d{3}/.test(key)

export interface KeyPathChanges {
  moved: string[]
  removed: string[]
  added: string[]
}

/** What was put elsewhere, left out and added between two calls. */
export function diffKeyPaths(failed: readonly string[], successful: readonly string[]): KeyPathChanges {
  const removed = failed.filter((path) => !successful.includes(path)).sort()
  const added = successful.filter((path) => !failed.includes(path)).sort()
  const moved: string[] = []
  for (const from of [...removed]) {
    const to = added.find((path) => lastSegment(path) === lastSegment(from))
    if (to === undefined) continue
    moved.push(`${from}→${to}`)
    removed.splice(removed.indexOf(from), 1)
    added.splice(added.indexOf(to), 1)
  }
  const cut = (list: string[]) => list.slice(0, CORRECTION_LIST_MAX)
  return { moved: cut(moved), removed: cut(removed), added: cut(added) }
}

/** Errors say them without meaning an argument. */
const COMMON_WORDS = ['code', 'data', 'name', 'text', 'type', 'value']

/** The arguments that an error names. */
export function locateErrorPaths(text: string, paths: readonly string[]): string[] {
  const tokens = new Set(text.match(/[A-Za-z_][\w-]*/g))
  const isTelling = (word: string) => word.length >= 4 && !COMMON_WORDS.includes(word)
  const isNamed = (path: string) => {
    const dotted = path.replaceAll('[]', '')
    const last = lastSegment(path)
    return (dotted.includes('.') && text.includes(dotted)) || (isTelling(last) && tokens.has(last))
  }
  return [...new Set(paths.filter(isNamed))].sort().slice(0, ERROR_AT_MAX)
}

const lastSegment = (path: string) => path.replaceAll('[]', '').split('.').at(-1)!
