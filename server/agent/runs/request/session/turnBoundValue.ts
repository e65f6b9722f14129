/**
 * Makes a field of a tool server's actor or scope follow the session's current turn: it reads the turn
 * reference at every use. Without a reference it is a plain value.
 */
export function defineTurnBoundValue<Target extends object, Key extends string, Value>(
  target: Target,
  key: Key,
  ref: { readonly [Name in Key]: Value } | null | undefined,
  fallback: Value,
): Target & { readonly [Name in Key]: Value } {
  return defineValue(target, key, ref ? { get: () => ref[key] } : { value: fallback, writable: true })
}

/**
 * Copies such a field into the record of a tool server and keeps it following the turn; a plain value is
 * copied as it is. A spread would freeze the value of the turn in which the server was made.
 */
export function bindTurnValue<Target extends object, Key extends string, Value = unknown>(
  target: Target,
  source: object | null | undefined,
  key: Key,
  fallback: Value,
  normalize: (value: unknown) => Value = (value) => value as Value,
): Target & { readonly [Name in Key]: Value } {
  const read = () => normalize((source as Record<string, unknown> | null | undefined)?.[key] ?? fallback)
  const isBound = source && Object.getOwnPropertyDescriptor(source, key)?.get !== undefined
  return defineValue(target, key, isBound ? { get: read } : { value: read(), writable: true })
}

function defineValue<Target extends object, Key extends string, Value>(
  target: Target,
  key: Key,
  descriptor: { get(): Value } | { value: Value; writable: true },
): Target & { readonly [Name in Key]: Value } {
  Object.defineProperty(target, key, { ...descriptor, enumerable: true, configurable: true })
  return target as Target & { readonly [Name in Key]: Value }
}
