import { isJsonObject } from '../data/jsonValues.ts'
import { isSecretName } from '../text/redaction.ts'

/**
 * What is to be written, with what a newer release has added to the stored contents and will look for again: the
 * fields that are missing in what this release `knows` of them. Items of lists are found by their `id`. Secrets stay
 * behind, since nobody here would know when to forget them.
 */
export function withUnknownFields<T>(next: T, stored: unknown, known: unknown): T
export function withUnknownFields(next: unknown, stored: unknown, known: unknown): unknown {
  if (Array.isArray(next) && Array.isArray(stored) && Array.isArray(known)) {
    const [before, read] = [stored, known].map(byId) as [Map<unknown, unknown>, Map<unknown, unknown>]
    return next.map((item) => withUnknownFields(item, before.get(idOf(item)), read.get(idOf(item))))
  }
  if (!isJsonObject(next) || !isJsonObject(stored) || !isJsonObject(known)) return next
  const unknown = Object.entries(stored).filter(([name]) => !Object.hasOwn(known, name))
  const own = Object.entries(next).map(([name, value]) => [
    name,
    withUnknownFields(value, stored[name], known[name]),
  ])
  return Object.fromEntries([
    ...Object.entries(withoutSecrets(Object.fromEntries(unknown)) as object),
    ...own,
  ])
}

const idOf = (item: unknown) => (isJsonObject(item) ? item.id : undefined)

const byId = (items: readonly unknown[]) =>
  new Map(items.filter((item) => idOf(item) !== undefined).map((item) => [idOf(item), item]))

function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets)
  if (!isJsonObject(value)) return value
  const members = Object.entries(value).filter(([name]) => !isSecretName(name))
  return Object.fromEntries(members.map(([name, member]) => [name, withoutSecrets(member)]))
}
