/*
 * Checks that a slot name resolves through its environment variable, an unset slot gives empty
 * text, and other names only lose their suffix.
 */
import { expect, test } from 'vitest'
import { resolveProbeModelName } from './modelChoice.ts'

test.for([
  ['sonnet', 'gateway-large'],
  ['opus[1m]', ''],
  [' deepseek-flash[1m] ', 'deepseek-flash'],
])('the page says %j, the endpoint is asked for %j', ([name, model]) => {
  expect(resolveProbeModelName(name, { ANTHROPIC_DEFAULT_SONNET_MODEL: 'gateway-large[1m]' })).toBe(model)
})
