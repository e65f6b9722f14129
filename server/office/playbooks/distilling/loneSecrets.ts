import type { ToolServerDeclaration } from '../manifest/manifest.ts'
import { LEFT_OUT } from './toolServerDeclaration.ts'

/** Shorter ones can't be told from names and versions. */
const SHORTEST_KEY = 16
/** How often small letters, capitals and digits follow one another, at least. In names and dates it is rarer. */
const LEAST_CHANGES = 0.3
/** Some passwords are the name of what they open, and stand in other words. */
const IS_WORD = /^[a-z]*$/i
/** A place on a disk. */
const IS_PLACE = /^[./~]|^[A-Za-z]:\\/
/** By which a program names one of its versions. */
const SUM = /@(?:sha256:)?[\da-f]{7,64}$/

/**
 * Leaves out of a tool server's arguments and address what says by no name that it is a key: what stands elsewhere as a
 * secret, and what looks as if nobody had thought it up. Ids of this organisation go with it, and open nothing elsewhere.
 */
export function withoutLoneSecrets(
  server: ToolServerDeclaration,
  secrets: readonly string[],
): ToolServerDeclaration {
  const known = secrets.filter((secret) => !IS_WORD.test(secret))
  const cleaned = (text: string) =>
    withoutKeys(known.reduce((left, secret) => left.replaceAll(secret, LEFT_OUT), text))
  const { args, url } = server
  return { ...server, ...(args && { args: args.map(cleaned) }), ...(url && { url: cleaned(url) }) }
}

function withoutKeys(text: string): string {
  if (IS_PLACE.test(text)) return text
  const [origin] = /^[\w+.-]+:\/\/[^/?#]*/.exec(text) ?? []
  if (origin) {
    const way = text.slice(origin.length)
    return origin + way.replace(/(?<=[/?&=])[^/?&=#]+/g, (part) => (looksLikeKey(part) ? LEFT_OUT : part))
  }
  const [, name = '', value = ''] = /^([\w-]+=)?(.*)$/s.exec(text) ?? []
  return looksLikeKey(value) ? name + LEFT_OUT : text
}

function looksLikeKey(text: string): boolean {
  const parts = text.replace(SUM, '').split(/[^\w+-]/)
  // Some begin with long numbers that say whose they are.
  return [...parts, ...parts.flatMap((part) => part.split('-'))].some((part) => {
    const letters = part.replace(/[^A-Za-z0-9]/g, '')
    if (letters.length < SHORTEST_KEY || !/\d/.test(letters)) return false
    // A capital before small letters begins a word.
    const changes = letters.match(/[a-z](?=[A-Z\d])|[A-Z](?=\d)|\d(?=[A-Za-z])/g) ?? []
    return changes.length / letters.length >= LEAST_CHANGES
  })
}
