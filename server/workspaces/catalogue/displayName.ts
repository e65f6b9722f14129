import { readFile } from 'node:fs/promises'
import { join } from 'node:path'

/** The name of a workspace that nobody has named: its package's, or the end of its path. */
export async function generateDisplayName(folder: string): Promise<string> {
  const name = await packageNameIn(folder)
  if (name) return name
  const segments = folder.split('/').filter(Boolean)
  return segments.length > 3 ? `.../${segments.slice(-2).join('/')}` : folder
}

async function packageNameIn(folder: string): Promise<string | null> {
  try {
    const { name } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8')) as { name?: unknown }
    return typeof name === 'string' && name !== '' ? name : null
  } catch {
    return null
  }
}
