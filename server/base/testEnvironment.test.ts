/*
 * Checks, on Linux alone, that ending a test environment with things left open fails, and that its
 * message names them.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from './testEnvironment.ts'

test.runIf(process.platform === 'linux')('the end names what a test left open', async () => {
  const env = createTestEnvironment()
  const path = join(env.root, 'left.txt')
  const file = openSync(path, 'w')
  const child = spawn('sleep', ['60'], { cwd: env.root })
  await once(child, 'spawn')
  env.closing.add('what refuses', () => Promise.reject(new Error('no')))
  // A rejection becomes its text here; a quiet success would give undefined and fail below. File
  // and child stay open until then.
  const ended = await env.end().catch(String)
  closeSync(file)
  child.kill()
  for (const left of [path, `process ${child.pid}`, 'what refuses']) expect(ended).toContain(left)
})
