/*
 * Checks that callbacks installed once into an options object find the running turn at the moment
 * they are called. One installed callback is called again and again while the test swaps the
 * implementation held by the bridges and the ledger held by the turn ref, so the steps share state
 * and depend on their order.
 */
import { expect, test } from 'vitest'
import { AppError } from '../../../base/errors.ts'
import type { CanUseTool } from '../../live/agentSdk.ts'
import {
  buildElicitationBridgeUnboundDecline,
  buildPermissionBridgeUnboundDenial,
  createSessionBridges,
} from '../../live/sessions/sessionBridges.ts'
import { createSessionTurnRef } from '../request/sessionTurnRef.ts'
import { installSessionBridgeShells } from './bridgeShells.ts'

const needs = { live: { buildPermissionBridgeUnboundDenial, buildElicitationBridgeUnboundDecline } }

test('the callbacks of a process reach the turn that runs now, and allow nothing between turns', async () => {
  const bridges = createSessionBridges()
  const turnRef = createSessionTurnRef({ runPermissionLedger: { denied: 0, deniedTools: [] } })
  const options = {}
  const installed = installSessionBridgeShells(needs, options, bridges, turnRef)
  expect(installed).toBe(options)
  const { canUseTool, onElicitation } = installed
  const call = { signal: new AbortController().signal, requestId: 'r', toolUseID: 't1' }
  // Null stands for the gap between turns, when no implementation is bound.
  const use = (impl: CanUseTool | null) => {
    bridges.canUseTool.impl = impl
    return canUseTool!('Bash', {}, call)
  }
  const failing = (code: string) => async () => {
    throw new AppError(code, '预览已失效')
  }

  expect(await use(null)).toMatchObject({
    behavior: 'deny',
    message: expect.stringContaining('permission_bridge_unbound'),
  })
  expect(await use(async () => ({ behavior: 'allow' }))).toEqual({ behavior: 'allow' })
  const refusal = { behavior: 'deny', message: '预览已失效', toolUseID: 't1' }
  expect(await use(failing('PLAN_STALE'))).toEqual(refusal)
  // Any code outside the two refusals is thrown on and doesn't become a denial.
  await expect(use(failing('OTHER'))).rejects.toThrow('预览已失效')

  // The first ledger already took the unbound denial and the stale plan. A count of 1 in this new
  // object shows that the ledger is looked up through the ref at each call.
  turnRef.runPermissionLedger = { denied: 0, deniedTools: [] }
  expect(await use(failing('CONFIRMATION_CONTEXT_REQUIRED'))).toEqual(refusal)
  expect(turnRef.runPermissionLedger).toEqual({ denied: 1, deniedTools: ['Bash'] })
  expect(await onElicitation!({ serverName: 'crm', message: '' }, call)).toEqual({ action: 'decline' })
})
