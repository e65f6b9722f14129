import { afterEach, expect, test } from 'vitest'
import type { Script } from '../../../test/kit/scriptedModel.ts'
import { encodeSplitColorPng, pickColors } from './colorQuestion.ts'
import { createTestModels, type TestModels } from './testModels.ts'

const DAY_MS = 24 * 60 * 60_000

let current: TestModels
const start = async (script: Script) => {
  current = await createTestModels({ script })
  const { endpoint, models } = current
  const baseUrl = endpoint.url
  return { ...current, baseUrl, probe: (model: string) => models.probeModelVision({ baseUrl, model }) }
}
afterEach(() => current.end())

/** Looks at the picture and names the colours of its corners. */
const seeing: Script = ({ body }) => {
  const picture = Buffer.from(
    (body.messages[0]!.content as { source: { data: string } }[])[0]!.source.data,
    'base64',
  )
  const { left, right } = pickColors(`127.0.0.1:${new URL(current.endpoint.url).port}|${body.model}`)
  const same = picture.equals(encodeSplitColorPng(left.rgb, right.rgb))
  return JSON.stringify(same ? { seen: true, left: left.name, right: right.name } : { seen: false })
}

test('a model that names the colours sees; it is asked once, also for a restarted server', async () => {
  const { probe, endpoint, models, restarted, baseUrl } = await start(seeing)
  const [first, second] = await Promise.all([probe('flash[1m]'), probe('flash')])
  expect(first).toMatchObject({ supportsVision: true, reason: 'colors-matched' })
  expect(second).toEqual(first)
  expect(restarted().getProbedVision({ baseUrl, model: 'flash' })).toEqual(first)
  expect(await restarted().probeModelVision({ baseUrl, model: 'flash' })).toEqual(first)
  expect(endpoint.requests.map((request) => request.body.model)).toEqual(['flash'])
  expect(models.getProbedVision({ baseUrl: 'http://127.0.0.1:1', model: 'flash' })).toBeNull()
  expect(await probe(' ')).toBeNull()
})

test.for([
  ['image-rejected-http-400', { error: { status: 400, message: 'image input is not supported' } }],
  ['answer-unparsable-output', 'What a beautiful picture!'],
  ['colors-mismatched', '{"seen": true, "left": "pink", "right": "pink"}'],
] as const)('%s means that the model does not see, for some days', async ([reason, reply]) => {
  const { probe, models, baseUrl } = await start(() => reply)
  expect(await probe('flash')).toMatchObject({ supportsVision: false, reason })
  const inAWeek = { baseUrl, model: 'flash', now: () => Date.now() + 8 * DAY_MS }
  expect(models.getProbedVision({ baseUrl, model: 'flash' })).toMatchObject({ reason })
  expect(models.getProbedVision(inAWeek)).toBeNull()
})

test('trouble with the key says nothing about the eyes, and is not repeated at once', async () => {
  const { probe, endpoint, models, baseUrl } = await start(() => ({ error: { status: 401 } }))
  expect([await probe('flash'), await probe('flash')]).toEqual([null, null])
  expect(endpoint.requests).toHaveLength(1)
  expect(models.getProbedVision({ baseUrl, model: 'flash' })).toBeNull()
  const inAnHour = { baseUrl, model: 'flash', now: () => Date.now() + DAY_MS / 24 }
  expect(await models.probeModelVision(inAnHour)).toBeNull()
  expect(endpoint.requests).toHaveLength(2)
})
