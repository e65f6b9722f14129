import { cpSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Replaces the target as a whole. Interrupted, it leaves the old target or none, and the next start begins
 * again.
 */
export function copyRuntimeSeed(source: string, target: string): void {
  const staging = `${target}.staging`
  rmSync(staging, { recursive: true, force: true })
  mkdirSync(dirname(target), { recursive: true })
  copyTree(source, staging)
  rmSync(target, { recursive: true, force: true })
  renameSync(staging, target)
}

/** Replaces what the source has. What the user put beside it stays. */
export function copyDirectoryContents(source: string, target: string): void {
  mkdirSync(target, { recursive: true })
  for (const name of readdirSync(source)) {
    rmSync(join(target, name), { recursive: true, force: true })
    copyTree(join(source, name), join(target, name))
  }
}

/** Links stay what they say: made absolute, they would lead back into the package. */
function copyTree(source: string, target: string): void {
  cpSync(source, target, { recursive: true, force: true, verbatimSymlinks: true })
}
