/*
 * Checks that an inline configuration moves into a private file, whose path replaces it in the
 * arguments, and that the file goes on removal or, when left behind, at a later call.
 */
import { existsSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createHideMcpConfig } from './hideMcpConfig.ts'

it('keeps the tokens of tool servers off the command line, and the file only while a program starts', async () => {
  const env = createTestEnvironment()
  const hide = createHideMcpConfig(env)
  const config = '{"mcpServers":{"crm":{"headers":{"token":"secret"}}}}'
  const hidden = hide(['--print', '--mcp-config', config, '--verbose'])
  const path = hidden.args[2]!
  expect(hidden.args).toEqual(['--print', '--mcp-config', path, '--verbose'])
  expect(readFileSync(path, 'utf8')).toBe(config)
  if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(0o600)

  // A server that was killed could not remove its own.
  const forgotten = join(dirname(dirname(path)), 'forgotten.json')
  writeFileSync(forgotten, config)
  // Dated 1970, it is older than twice the 60 seconds that a file is kept, so the next call sweeps
  // it and spares the fresh folder of the first.
  utimesSync(forgotten, 0, 0)
  hide(['--mcp-config', config]).remove()
  expect(existsSync(forgotten)).toBe(false)
  expect(existsSync(path)).toBe(true)
  hidden.remove()
  expect(existsSync(dirname(path))).toBe(false)

  // A value that doesn't begin with `{` is passed on as it is.
  const named = ['--mcp-config', '/etc/tools.json']
  expect(hide(named).args).toEqual(named)
  await env.end()
})
