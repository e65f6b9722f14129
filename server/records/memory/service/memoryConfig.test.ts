/*
 * Runs the real credential lookup and the real configuration together, with only accounts,
 * identity and cloud replaced by fixed answers. Each row gives variables, a cloud plane and a
 * number of organisations, and names the source and the two switches that must come out.
 */
import { expect, test } from 'vitest'
import { createLog } from '../../../base/log.ts'
import { createMemoryAccess } from './memoryAccess.ts'
import { createMemoryConfig } from './memoryConfig.ts'

const plane = { provider: null, baseUrl: 'http://cloud', apiKey: 'c', accountId: 'a', userId: 'u' }
const disabled = { ...plane, status: 'disabled' as const, baseUrl: null, apiKey: '' }
const own = { OPENVIKING_BASE_URL: 'http://own/', OPENVIKING_API_KEY: 'o' }

function configOf(given: { variables?: Record<string, string>; plane?: typeof plane | null; orgs?: number }) {
  const { variables = {}, plane = null, orgs = 1 } = given
  const lines: unknown[] = []
  const env = { variables, log: createLog((_, words) => void lines.push(words)) }
  const access = createMemoryAccess(
    env,
    {
      accounts: { userDb: { getLocalAccount: () => undefined } },
      identity: {
        // The id becomes the owner "account/7", for which alone the key "o" is accepted below.
        boundUserFor: () => ({ id: 7 }) as never,
        // Without a bound organisation the lookup depends on getPrimaryOrg: with orgs = 1 it
        // yields "o-1" and thus the plane, with 2 it yields null and no plane.
        resolveBoundIdentity: () => null,
        kavroDb: {
          getPrimaryOrg: () => ({ orgId: 'o-1', orgCount: orgs }),
          getContextPlane: (org) => (org ? plane : null),
        },
      },
      cloud: { isKavroOAuthConfigured: () => true },
    },
    (key, owner) => key === 'o' && owner === 'account/7',
  )
  const getConfig = createMemoryConfig(env, access)
  // An extra call before the one that is examined, so that a warning repeated at each use would
  // show up twice in lines.
  getConfig()
  return { ...getConfig(), lines }
}

// A cloud source is on unless told otherwise, a key of the environment only when the variables say
// so. The paused row has such a key too, yet must not fall back to it.
test.each([
  ['nothing at all', {}, 'none', false, false],
  ['the cloud', { plane }, 'cloud', true, true],
  ['the cloud, and a stop', { plane, variables: { OPENVIKING_ENABLED: ' OFF ' } }, 'none', false, false],
  ['the cloud beside a key of the machine', { plane, variables: own }, 'cloud', true, true],
  ['a key that nobody has switched on', { variables: own }, 'env', false, false],
  [
    'a key that is on',
    { variables: { ...own, OPENVIKING_ENABLED: '1', OPENVIKING_MEMORY_ENABLED: 'yes' } },
    'env',
    true,
    true,
  ],
  ['two organisations, of which none is chosen', { plane, orgs: 2 }, 'none', false, false],
  ['several people', { plane, variables: { KAVRO_MULTI_USER_MODE: 'true' } }, 'none', false, false],
  [
    'a paused memory',
    { plane: disabled, variables: { ...own, OPENVIKING_ENABLED: 'true' } },
    'cloud-disabled',
    false,
    false,
  ],
])('%s', (_, given, credentialSource, enabled, isOn) => {
  const config = configOf(given as never)
  expect(config).toMatchObject({ credentialSource, enabled, memory: { enabled: isOn } })
  // Told once, however often it is asked.
  expect(config.lines.filter((words) => String(words).includes('OPENVIKING_ENABLED=true'))).toHaveLength(
    credentialSource === 'cloud-disabled' ? 1 : 0,
  )
})
