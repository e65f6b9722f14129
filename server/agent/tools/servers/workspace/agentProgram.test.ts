/*
 * Runs the agent program against a scripted model and checks that going back to a protection point
 * waits for the user's yes, even with the full access preset. `runAgent` starts the model, hands
 * the snapshot tools and the session bridges to one query and resolves with its result message.
 * The test keeps that promise pending while it answers the card, so the run and the test go
 * forward side by side. A test here has to call `runAgent`, because the clean-up closes the model
 * that it starts.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Script, type ScriptedModel, startScriptedModel } from '../../../../../test/kit/scriptedModel.ts'
import { createTestWorkspace, type TestWorkspace } from '../../../../workspaces/snapshots/testWorkspace.ts'
import { loadAgentSdk } from '../../../live/agentSdk.ts'
import { createSessionBridges } from '../../../live/sessions/sessionBridges.ts'
import { createTestDecisions } from '../../../runs/decisions/testDecisions.ts'
import { createToolServerRun } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import { createSnapshotServer } from './snapshotServer.ts'

let workspace: TestWorkspace
let model: ScriptedModel
let it: ReturnType<typeof createTestDecisions>
beforeEach(() => {
  workspace = createTestWorkspace('sales')
  it = createTestDecisions()
})
afterEach(async () => {
  await model.close()
  await it.end()
  await workspace.env.end()
})

/** One turn of the real agent program in the workspace, with what the user may do and without anything allowed. */
async function runAgent(script: Script) {
  model = await startScriptedModel(script)
  const { folder: workingDir, snapshots } = workspace
  const turn = it.startTurn({ approvalPreset: 'full_access' })
  const { turnRef } = turn.run.built
  turnRef.conversationId = turn.run.conversationId
  const tools = await createSnapshotServer(it.env.log, { snapshots, permissions: it.permissions })(
    createToolServerRun({
      request: turn.run.request,
      place: { workingDir, userId: '1', workspaceKey: 'sales', actor: {} as never },
      turnRef,
      sessionBridges: {} as never,
      projection: {} as never,
    }),
  )
  const { createSdkMcpServer, query } = await loadAgentSdk()
  const options = {
    cwd: workingDir,
    permissionMode: 'default' as const,
    mcpServers: { snapshot: createSdkMcpServer({ name: 'snapshot', tools }) },
    env: {
      PATH: process.env.PATH,
      HOME: join(it.env.root, 'home'),
      ANTHROPIC_BASE_URL: model.url,
      ANTHROPIC_API_KEY: 'any',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    },
  }
  const bridges = createSessionBridges().bind(turn)
  const stream = query({
    prompt: 'go',
    options: it.decisions.installSessionBridgeShells(options, bridges, turnRef),
  })
  // The first result ends the turn for the caller, and leaving the loop also closes the stream. A
  // stream that runs dry without one throws, so nobody gets undefined.
  for await (const message of stream) if (message.type === 'result') return message
  throw new Error('The turn ended without a result')
}

test('an agent with full access goes back to a protection point once the user has said yes', async () => {
  workspace.write({ 'a.md': 'one' })
  const ref = await workspace.take()
  workspace.write({ 'a.md': 'two' })
  const restore = (input: object) => ({
    toolCalls: [{ name: 'mcp__snapshot__restore_protection_point', input: { ref, ...input } }],
  })
  // What the model says depends on the first tool result handed to it. None yet: it calls the tool
  // with the ref alone. A result with a plan id: it calls again with that id and `dryRun: false`.
  // Otherwise it closes with the text that the test expects.
  const ended = runAgent(({ toolResults: [result] }) => {
    if (!result) return restore({})
    const { confirmationPlanId, data } = JSON.parse(result.text)
    return confirmationPlanId ? restore({ confirmationPlanId, dryRun: false }) : `restored: ${data.restored}`
  })
  // `ended` isn't awaited yet, since the run waits for the answer given below.
  const [card] = await it.showsCards(1)
  // The card is on show but unanswered, so the folder must still hold the second text.
  expect(workspace.read()).toEqual({ 'a.md': 'two' })
  await it.answer(card!.toolUseId, { decision: 'allow_once' })
  expect(await ended).toMatchObject({ result: 'restored: true' })
  expect(workspace.read()).toEqual({ 'a.md': 'one' })
})
