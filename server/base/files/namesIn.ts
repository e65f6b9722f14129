import { readdirSync } from 'node:fs'

/** What lies in a folder, at once; nothing for one that isn't there or can't be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
