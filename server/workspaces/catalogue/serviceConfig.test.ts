/*
 * Checks how a workspace's service file is found, completed, changed and protected when damaged,
 * using real files below a test root. Each test starts with the `.workspace` folder but without
 * `service.json`, and those that need contents write them first.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { createServiceConfigs, type ServiceConfigs } from './serviceConfig.ts'

let env: TestEnvironment
let services: ServiceConfigs
let sales: string
let file: string

beforeEach(() => {
  env = createTestEnvironment()
  services = createServiceConfigs(env)
  sales = join(env.root, 'sales')
  file = join(sales, '.workspace', 'service.json')
  mkdirSync(join(sales, '.workspace'), { recursive: true })
})
afterEach(() => env.end())

test('a workspace id is the name of a folder below the root', () => {
  expect(services.resolveWorkspacePath('sales')).toBe(sales)
  // `a..b` would stay below the root, but two dots in a row are refused wherever they stand;
  // `.system` fails for its leading dot.
  for (const id of ['../x', 'a/b', 'a\\b', 'a..b', '.system', '..']) {
    expect(() => services.resolveWorkspacePath(id), id).toThrow('Invalid workspaceId')
  }
  for (const id of ['', null, 5]) {
    expect(() => services.resolveWorkspacePath(id)).toThrow('workspaceId is required')
  }
})

test('whatever is missing is filled in, and reading writes nothing', async () => {
  const off = { enabled: false }
  const names = { workspaceId: 'sales', workspaceName: 'sales' }
  expect(await services.loadServiceConfig(sales)).toEqual({
    ...names,
    services: { email: { ...off, authCodes: [] }, client: off },
  })
  expect(existsSync(file)).toBe(false)
  // Only whole sections are filled in: the `email` found here is kept as it is and gains no
  // `authCodes`, while the absent `client` gets its default. The unknown member `later` survives.
  writeFileSync(file, JSON.stringify({ services: { email: { enabled: true } }, later: 1 }))
  expect(await services.loadServiceConfig(sales)).toEqual({
    ...names,
    services: { email: { enabled: true }, client: off },
    later: 1,
  })
})

test('the client switch and the authorisation codes never cost each other a change', async () => {
  // Both changes start at once on a missing file. If either worked on contents read before the
  // other was written, the later write would drop the earlier change.
  await Promise.all([
    services.updateServiceConfig(sales, ({ services: { email } }) => {
      email.authCodes = [{ code: 'A1' }]
    }),
    services.setClientServiceEnabled(sales, 'yes'),
  ])
  // Reading accepts nothing but `true` itself, so this also shows that `yes` was turned into a
  // boolean before it was saved.
  expect(await services.isClientServiceEnabled(sales)).toBe(true)
  const saved = JSON.parse(readFileSync(file, 'utf8'))
  expect(saved.services).toEqual({
    email: { enabled: false, authCodes: [{ code: 'A1' }] },
    client: { enabled: true },
  })
})

test('a damaged file reads as the defaults and is never written over', async () => {
  writeFileSync(file, '{"services":')
  const config = await services.loadServiceConfig(sales)
  expect(config.services.client).toEqual({ enabled: false })
  // The complete config just loaded is no way round the refusal: saving goes through the same
  // update of the state file, which fails on the damaged contents.
  await expect(services.saveServiceConfig(sales, config)).rejects.toMatchObject({
    code: 'STATE_FILE_DAMAGED',
  })
  await expect(services.setClientServiceEnabled(sales, true)).rejects.toThrow()
  expect(readFileSync(file, 'utf8')).toBe('{"services":')
})
