import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import type { Environment } from '../../base/environment.ts'

const fileSchema = z.object({ version: z.literal(1), entries: z.record(z.string(), z.unknown()) })

/**
 * What calls have taught us, in memory and in a JSON file, so that a restarted server still knows it.
 * Losing the file costs only the learning: whatever can't be read counts as never learned.
 */
export interface LearnedTable<T> {
  get(key: string): T | undefined
  /** Known at once; the answer settles when it is on disk, and fails when it can't be written. */
  set(key: string, value: T): Promise<void>
}

export function createLearnedTable<T>(
  env: Environment,
  fileName: string,
  valueSchema: z.ZodType<T>,
): LearnedTable<T> {
  let loaded: { path: string; entries: Map<string, T> } | undefined

  // The workspace root may change while the server runs: a copy belongs to the place it was read from.
  const current = () => {
    const path = join(env.paths.getSorvaneDir(), fileName)
    if (loaded?.path !== path) loaded = { path, entries: readEntries(path, valueSchema) }
    return loaded
  }
  const save = async () => {
    const { path, entries } = current()
    const contents = () => ({ version: 1, entries: Object.fromEntries(entries) })
    await env.stateFiles.update(path, contents, { damaged: 'setAside' })
  }
  env.closing.add(fileName, async () => {
    if (loaded) await env.stateFiles.inTurn(loaded.path, async () => {})
  })

  return {
    get: (key) => current().entries.get(key),
    set(key, value) {
      current().entries.set(key, value)
      return save()
    },
  }
}

function readEntries<T>(path: string, valueSchema: z.ZodType<T>): Map<string, T> {
  const entries = new Map<string, T>()
  try {
    const file = fileSchema.parse(JSON.parse(readFileSync(path, 'utf8')))
    for (const [key, stored] of Object.entries(file.entries)) {
      const value = valueSchema.safeParse(stored)
      if (value.success) entries.set(key, value.data)
    }
  } catch {}
  return entries
}
