import { cpSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Copies a skill with a file that tells whose copy it is. As a whole: half a copy would lack that file and stand in
 * the way from then on.
 */
export function copySkill(source: string, target: string, markerFile: string, facts: object): void {
  const temporary = `${target}.${process.pid}.tmp`
  const marker = { managedBy: 'kavro-tembry', ...facts }
  try {
    cpSync(source, temporary, { recursive: true })
    writeFileSync(join(temporary, markerFile), JSON.stringify(marker, null, 2))
    renameSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { recursive: true, force: true })
    throw error
  }
}
