/*
 * Checks how the packaged JSON file turns into a configuration, into environment variables for the
 * server and into a port number. The functions are called directly, without a shell around them.
 * Only the first test touches the disk, in a temporary folder that is removed at the end; the
 * others pass plain values.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import {
  getDesktopCloudOAuthEnv,
  normalizeConfiguredPort,
  readDesktopCloudOAuthConfig,
  resolveDesktopRuntimeFlagEnv,
} from './packagedConfiguration.ts'

const resources = mkdtempSync(join(tmpdir(), 'packaged-'))
const path = join(resources, 'config', 'desktop-cloud-oauth.json')
afterAll(() => rmSync(resources, { recursive: true, force: true }))

// The steps build on one another: first there is no folder, then the same file is overwritten with
// each new content.
test('the file counts unless it is missing or switched off, and a broken one is named', async () => {
  const read = async () => (await readDesktopCloudOAuthConfig(resources)).config
  expect(await read()).toBeNull()
  mkdirSync(join(resources, 'config'))
  writeFileSync(path, '{"enabled": false, "cloudUrl": "https://cloud"}')
  expect(await read()).toBeNull()
  // Only a literal false switches the file off, so 0 still counts as on.
  writeFileSync(path, '{"enabled": 0, "cloudUrl": "https://cloud"}')
  expect(await read()).toMatchObject({ cloudUrl: 'https://cloud' })
  writeFileSync(path, '{')
  await expect(read()).rejects.toThrow(`Failed to read desktop cloud OAuth config at ${path}: `)
})

test('the server gets what is filled in, and none of the old sign-in secrets', () => {
  const config = {
    jwtSecret: ' abc ',
    cloudUrl: '  ',
    provisionOnRefresh: false,
    clientSecret: 'old',
    sessionSecret: 'old',
  }
  // Values are trimmed and turned into text, so false arrives as "false", while the blank address
  // is left out. The two old secrets have no entry in the table of names and are never looked up.
  expect(getDesktopCloudOAuthEnv(config)).toEqual({ JWT_SECRET: 'abc', KAVRO_PROVISION_ON_REFRESH: 'false' })
  expect(getDesktopCloudOAuthEnv(null)).toEqual({})
})

test('a switch that the shell was started with wins over the package', () => {
  const config = { mcpToolDefer: 1, mcpDeferThreshold: 0, mivoProactiveReconcileInterval: ' ' }
  // A blank variable counts as not set, so the package's 1 is used. The blank interval gives no
  // variable at all.
  expect(resolveDesktopRuntimeFlagEnv(config, { KAVRO_MCP_TOOL_DEFER: ' ' })).toEqual({
    KAVRO_MCP_TOOL_DEFER: '1',
    KAVRO_MCP_DEFER_THRESHOLD: '0',
  })
  // "0" is text that isn't blank, so it wins. The name is then missing from the result, which
  // holds only what the package adds.
  expect(resolveDesktopRuntimeFlagEnv(config, { KAVRO_MCP_TOOL_DEFER: '0' })).toEqual({
    KAVRO_MCP_DEFER_THRESHOLD: '0',
  })
})

test('a port is a whole number that a user may listen on', () => {
  expect(['8080', 65535, '', null, undefined].map(normalizeConfiguredPort)).toEqual([
    8080,
    65535,
    null,
    null,
    null,
  ])
  // Both neighbours of the range fail. True would become 1 as a number, but only strings and
  // numbers are converted.
  for (const value of [1023, 65536, 3000.5, 'abc', true]) {
    expect(() => normalizeConfiguredPort(value)).toThrow(
      `desktopPort must be an integer from 1024 to 65535, got: ${value}`,
    )
  }
})
