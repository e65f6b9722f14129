/*
 * Reduces `access` to yes or no: every failure, not only absence, answers false.
 */
import { access } from 'node:fs/promises'

export async function pathExists(path: string): Promise<boolean> {
  try {
    await access(path)
    return true
  } catch {
    return false
  }
}
