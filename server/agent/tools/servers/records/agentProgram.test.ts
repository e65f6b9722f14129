/*
 * Takes one save through the real agent program, with a scripted model in place of a real one. The
 * model asks for the save, gets a confirmation plan back and repeats the call with the plan's id;
 * `canUseTool` stands between the two and approves the plan as the user would. The record must
 * then be stored as it was given, and the tools' inputs must have no field for an owner or actor.
 */
import { expect, it } from 'vitest'
import { startScriptedModel } from '../../../../../test/kit/scriptedModel.ts'
import { loadAgentSdk } from '../../../live/agentSdk.ts'
import { createTestMcpServers } from '../../../runs/mcp/testMcpServers.ts'
import { applyTurnRefUpdate } from '../../../runs/request/sessionTurnRef.ts'
import { listSystemTools } from '../../registry/systemToolRegistry.ts'
import { startRecordsServers } from './testRecordsServers.ts'

it('lets the agent program save what its user has approved', async () => {
  const given = await startRecordsServers()
  const mcp = createTestMcpServers({ records: given.servers.records })
  const payload = { employee_id: 'E-1', name: '甲' }
  const save = (more: object) => ({
    toolCalls: [{ name: 'mcp__records__save_record', input: { datasetId: 'roster', payload, ...more } }],
  })
  // Answers by the state of the save: no result yet asks for it, a result that wasn't executed
  // sends its plan id back, and an executed one ends the turn with the cite.
  const model = await startScriptedModel(({ toolResults: [result] }) => {
    if (!result) return save({})
    const { executed, confirmationPlanId, data } = JSON.parse(result.text)
    return executed ? `Saved as ${data.cite}` : save({ dryRun: false, confirmationPlanId })
  })
  try {
    const { servers: mcpServers, turnRef } = await mcp.build({
      records: listSystemTools({ server: 'records' }).map(({ name }) => name),
    })
    const context = { userId: '1', conversationId: 'talk', runId: 'run-1', interactive: true }
    // The approval below is given this same context, so the plan and its approval name one user,
    // conversation and run.
    applyTurnRefUpdate(turnRef, { confirmationContext: context })
    const { query } = await loadAgentSdk()
    const turn = query({
      prompt: '把甲记下来',
      options: {
        mcpServers,
        cwd: given.workspacePath,
        permissionMode: 'default',
        env: {
          PATH: process.env.PATH,
          HOME: given.env.root,
          ANTHROPIC_BASE_URL: model.url,
          ANTHROPIC_API_KEY: 'any',
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
          ENABLE_TOOL_SEARCH: 'false',
        },
        async canUseTool(toolName, input) {
          // The first call leaves `dryRun` out, which counts as a dry run here and passes
          // unchanged. Only an explicit `false` needs approval.
          if (input.dryRun !== false) return { behavior: 'allow', updatedInput: input }
          const approval = { input, toolName, context, approvedBy: 'user' } as const
          // The tool runs with `updatedInput`, so what the approval returns takes the place of the
          // model's own input.
          return { behavior: 'allow', updatedInput: given.permissions.approveConfirmationPlan(approval) }
        },
      },
    })
    const results: unknown[] = []
    for await (const message of turn) if (message.type === 'result') results.push(message)
    expect(results).toMatchObject([{ subtype: 'success', result: 'Saved as [E-1](record:roster/E-1)' }])
    expect(given.find('E-1').payload).toEqual(payload)

    // Whose data it is, and who acts, is never for the model to say.
    const tools = model.requests[0]!.body.tools!.filter(({ name }) => name.startsWith('mcp__records__'))
    const inputs = tools.flatMap(({ input_schema }) => Object.keys(input_schema.properties))
    // Without this count, a list left empty by a changed prefix would pass the next check. That
    // check sees only the top-level names of the inputs.
    expect(tools).toHaveLength(8)
    expect(inputs.filter((name) => /org|owner|identity|tenant|user|actor/i.test(name))).toEqual([])
  } finally {
    await model.close()
    await mcp.end()
    await given.end()
  }
})
