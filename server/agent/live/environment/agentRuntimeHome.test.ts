import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, it } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createAgentRuntimeHome } from './agentRuntimeHome.ts'

const KEY = 'a key that ends in 01234567890123456789'
const complete = { mcpServers: {}, customApiKeyResponses: { approved: ['01234567890123456789'] } }

it('gives the agents settings with which they ask nobody, and keeps everything else in them', async () => {
  const env = createTestEnvironment({ ANTHROPIC_API_KEY: ` ${KEY} ` })
  const { initializeAgentRuntimeConfig } = createAgentRuntimeHome(env)
  const path = env.paths.getUserClaudeConfigPath('default')
  const read = () => JSON.parse(readFileSync(path, 'utf8'))
  await initializeAgentRuntimeConfig()
  expect(read()).toEqual(complete)

  // What is complete stays untouched.
  utimesSync(path, 1, 1)
  await initializeAgentRuntimeConfig()
  expect(statSync(path).mtimeMs).toBe(1000)

  for (const [found, kept] of [
    ['[]', {}],
    [
      '{"theme":"dark","mcpServers":[],"customApiKeyResponses":{"approved":"x","rejected":["y"]}}',
      { theme: 'dark' },
    ],
  ] as const) {
    writeFileSync(path, found)
    await initializeAgentRuntimeConfig()
    expect(read()).toMatchObject({ ...kept, ...complete })
  }
  expect(read().customApiKeyResponses.rejected).toEqual(['y'])

  writeFileSync(path, '{"theme":')
  await initializeAgentRuntimeConfig()
  expect(read()).toEqual(complete)
  const copy = readdirSync(dirname(path)).find((name) => name.includes('.damaged-'))!
  expect(readFileSync(`${dirname(path)}/${copy}`, 'utf8')).toBe('{"theme":')
  await env.end()
})
