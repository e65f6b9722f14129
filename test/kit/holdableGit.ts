import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export interface HoldableGit {
  /** For the server that is to use it. */
  PATH: string
  isHeld(): boolean
  /** Whoever was held is gone. */
  forget(): void
}

/** A git that waits for as long as the folder in which it works has a file "hold", and fails where it has one "fail". */
export function createHoldableGit(): HoldableGit {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'))
  const held = join(folder, 'held')
  const git = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  const holding = `while [ -f hold ]; do touch '${held}'; sleep 0.05; done\n[ ! -f fail ] || exit 1`
  writeFileSync(join(folder, 'git'), `#!/bin/sh\n${holding}\nexec '${git}' "$@"\n`, { mode: 0o755 })
  return {
    PATH: `${folder}:${process.env.PATH}`,
    isHeld: () => existsSync(held),
    forget: () => rmSync(held, { force: true }),
  }
}
