import type { Replacements } from './buildReplacements.ts'

export type Replace = (text: string) => string

/** What a file name goes on with: a longer name is another one. */
const NAME = String.raw`[\w+@~%$-]|[^\x00-\x7f]`
const PATH_END = String.raw`(?!${NAME}|\.(?:${NAME}))`
/** A key stands alone. Among other words, `data-id` may be somebody's own. */
const KEY_END = String.raw`(?=$|["/:,|#&?\x00-\x1f]|\\[nrt])`

/** In JSON a line break ends in a letter, and in a file's address the path follows two slashes. */
const PATH_START = /(?:^|[^\w.~%$+*?/\\)\]}\x80-\uffff-]|\\[nrt]|\bfile:\/\/)$/
const KEY_START = /(?:^|["/:,|#&?=\x00-\x1f]|\\[nrt])$/
const LONGEST_START = 8

/** The model's service has signed its thoughts, and refuses one in which a letter has changed. */
const SIGNED = String.raw`"thinking":"[^"\\]*(?:\\.[^"\\]*)*"`

/**
 * Replaces every old value that stands for itself, not as a part of a longer one, and all of them in one pass:
 * a new value may begin with an old one. A text that comes back as it was holds none.
 */
export function createReplaceAllKnown(
  { paths, names }: Replacements,
  encode: Replace = (text) => text,
): Replace {
  /** Addresses hold them in a form of their own, which must not hide a folder that really has such a name. */
  const encoded = (pairs: Map<string, string>, inAddress: Replace) => {
    const addresses = [...pairs].map((pair) => pair.map((value) => inAddress(value.toWellFormed())))
    return new Map([...addresses, ...pairs].map(([from, to]) => [encode(from!), encode(to!)]))
  }
  const newPaths = encoded(paths, encodeURI)
  const newNames = encoded(names, encodeURIComponent)
  const known = new RegExp(`${SIGNED}|(${anyOf(newPaths)})${PATH_END}|(${anyOf(newNames)})${KEY_END}`, 'g')
  return (text) =>
    text.replace(known, (found: string, path: string | undefined, name: string | undefined, at: number) => {
      const before = text.slice(Math.max(0, at - LONGEST_START), at)
      if (path !== undefined && PATH_START.test(before)) return newPaths.get(path)!
      if (name !== undefined && KEY_START.test(before)) return newNames.get(name)!
      return found
    })
}

/** The longest first, since the first one that fits is taken. */
function anyOf(values: Map<string, string>): string {
  if (values.size === 0) return '(?!)'
  return [...values.keys()]
    .sort((a, b) => b.length - a.length)
    .map((value) => RegExp.escape(value))
    .join('|')
}
