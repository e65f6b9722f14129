import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import { createBrakes } from './brakes.ts'

type Parts = Parameters<typeof createBrakes>[0]

const PAUSED = '已暂停周报，回到工作台可以恢复。'
const FAILED = '这次没停成，回到工作台再试一次。'

test.each([
  ['pause', 'pausing', PAUSED],
  // Somebody has asked twice, or it waits for material.
  ['pause', 'waiting_input', PAUSED],
  // It begins as soon as the conversation in which it was taken over is at rest.
  ['pause', 'handover_pending', FAILED],
  ['pause', 'revising', FAILED],
  ['cancel', 'stopped', '已停下周报。'],
  // It was quicker.
  ['cancel', 'delivered', FAILED],
] as const)('to %s a work that is %s then is answered truly', async (action, displayStatus, line) => {
  const env = createTestEnvironment()
  const obey = async () => ({ displayStatus }) as never
  const service = asNeighbours<Parts['service']>({ pauseWork: obey, cancelWork: obey })
  const { apply } = createBrakes({ log: env.log, service, stopConversation: async () => false })
  const item = { kind: 'work', title: '周报', sourceRef: { workId: 'w-1' } }
  expect(await apply({ item, action, ownerUserId: '1' })).toEqual({ ok: line !== FAILED, line })
  await env.end()
})
