/*
 * Checks that callbacks can be bound into the bridges in several steps and are cleared together,
 * and that the denial for an unbound permission slot keeps its exact content.
 */
import { expect, it } from 'vitest'
import { buildPermissionBridgeUnboundDenial, createSessionBridges } from './sessionBridges.ts'

it('changes only the slots that a turn fills, and empties them all', () => {
  const ask = async () => ({ answer: {} })
  const canUseTool = async () => ({ behavior: 'allow' as const })
  const bridges = createSessionBridges().bind({ ask }).bind({ canUseTool })
  // The second bind leaves the ask of the first in place; elicitation was in neither, so it is
  // still null.
  expect([bridges.interaction.ask, bridges.canUseTool.impl, bridges.elicitation.impl]).toEqual([
    ask,
    canUseTool,
    null,
  ])
  bridges.reset()
  expect([bridges.interaction.ask, bridges.canUseTool.impl]).toEqual([null, null])
})

it('tells a call that no turn stands behind from one that the user refused', () => {
  const denial = buildPermissionBridgeUnboundDenial('Bash', { toolUseID: 'toolu_g1' })
  expect(denial).toMatchObject({ behavior: 'deny', toolUseID: 'toolu_g1' })
  expect(JSON.parse('message' in denial ? denial.message : '')).toEqual({
    executed: false,
    reason: 'permission_bridge_unbound',
    detail:
      '工具 Bash 的权限裁决通道尚未就绪，本次调用被拒绝。这是运行时内部时序问题，不代表用户拒绝了该操作；请稍后重试本工具。',
  })
})
