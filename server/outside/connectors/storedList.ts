import { statSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'

/** A JSON list in a file of its own, which is parsed only when the file has changed. */
export interface StoredList<Item> {
  /** Copies, which callers may change. Fails when the file is damaged: nothing is never taken for an empty list. */
  list(): Promise<Item[]>
  /** One change after the other; each gets the present list, and answers the new one or undefined for no change. */
  change(work: (items: Item[]) => Promise<Item[] | undefined>): Promise<void>
  /** The list as it was last read, for whoever can't wait; null when the file has changed since. */
  peek(): readonly Item[] | null
}

export function createStoredList<Item>(
  { stateFiles }: Pick<Environment, 'stateFiles'>,
  path: () => string,
  read: (entry: unknown) => Item | null,
): StoredList<Item> {
  let held: { stamp: string; items: Item[] } = { stamp: '', items: [] }

  function understand(stored: unknown): Item[] {
    if (stored === undefined) return []
    if (!Array.isArray(stored)) {
      throw new AppError('STATE_FILE_DAMAGED', `The file ${path()} is damaged and was left untouched`)
    }
    return stored.map(read).filter((item) => item !== null)
  }

  /** Not by the time of its contents: when a workspace gets another name, that stays, and perhaps the length and the number. */
  function stampOf(): string {
    const found = statSync(path(), { bigint: true, throwIfNoEntry: false })
    return found ? `${found.ino}:${found.size}:${found.ctimeNs}` : 'missing'
  }

  return {
    async list() {
      const stamp = stampOf()
      if (held.stamp !== stamp) held = { stamp, items: understand(await stateFiles.read(path())) }
      return structuredClone(held.items)
    },
    async change(work) {
      await mkdir(dirname(path()), { recursive: true, mode: 0o700 })
      await stateFiles.update(path(), (stored) => work(understand(stored)), { mode: 0o600 })
    },
    peek: () => (held.stamp === stampOf() ? held.items : null),
  }
}
