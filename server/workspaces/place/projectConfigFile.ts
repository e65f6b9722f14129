import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import { codeOf } from '../../base/errors.ts'

/** What is configured about each workspace, by its key. */
export type ProjectConfig = Record<string, unknown>

/** The file's text and what it says; null when there is none. A damaged file is nobody's to replace. */
export async function readProjectConfig(
  path: string,
): Promise<{ text: string; config: ProjectConfig } | null> {
  let text: string
  try {
    text = await readFile(path, 'utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null
    throw error
  }
  const config = parse(text.replace(/^\uFEFF/, ''))
  if (!isJsonObject(config)) throw new Error(`项目配置已损坏，无法迁移：${path}`)
  return { text, config }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** The folder that an entry was made for; null where it doesn't say. */
export function originalPathOf(entry: unknown): string | null {
  const path = isJsonObject(entry) ? entry.originalPath : null
  return typeof path === 'string' && path !== '' ? resolve(path) : null
}
