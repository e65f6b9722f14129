import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'
import { nullIfMissing } from '../../base/errors.ts'

/** What is configured about each workspace, by its key. */
export type ProjectConfig = Record<string, unknown>

/** The file's text and what it says; null when there is none. A damaged file is nobody's to replace. */
export async function readProjectConfig(
  path: string,
): Promise<{ text: string; config: ProjectConfig } | null> {
  const text = await readFile(path, 'utf8').catch(nullIfMissing)
  if (text === null) return null
  const config = parseJson(text.replace(/^\uFEFF/, ''))
  if (!isJsonObject(config)) throw new Error(`项目配置已损坏，无法迁移：${path}`)
  return { text, config }
}

/** The folder that an entry was made for; null where it doesn't say. */
export function originalPathOf(entry: unknown): string | null {
  const path = isJsonObject(entry) ? entry.originalPath : null
  return typeof path === 'string' && path !== '' ? resolve(path) : null
}
