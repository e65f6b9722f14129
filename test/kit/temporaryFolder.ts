import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Gives a run of the tests a temporary folder that is gone afterwards: its workers are ended without a chance to
 * clean up, and a run of the real server leaves hundreds of megabytes.
 */
export default function setup(): () => void {
  // Node's own place for it, which outlives the folder: the servers of the next run start on what these have compiled.
  process.env.NODE_COMPILE_CACHE ??= join(tmpdir(), 'node-compile-cache')
  const folder = mkdtempSync(join(tmpdir(), 'test-run-'))
  process.env.TMPDIR = folder
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
