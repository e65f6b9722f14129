import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { z } from 'zod'
import { startScriptedModel } from '../../../../test/kit/scriptedModel.ts'
import { loadAgentSdk } from '../../live/agentSdk.ts'
import { createTestHooks } from './testHooks.ts'

/**
 * Made anew for each case, so that ledgers and audit records don't carry over.
 */
let here: ReturnType<typeof createTestHooks>
beforeEach(() => {
  here = createTestHooks()
})
afterEach(() => here.end())

/**
 * One JSON record to a line. The trim drops the last line break, which would otherwise leave an
 * empty string that JSON.parse rejects. Throws if nothing has been audited yet.
 */
const audited = () =>
  readFileSync(join(here.env.paths.getSystemDir(), 'audit', 'permission-events.jsonl'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))

describe('before a tool runs', () => {
  it('refuses what no preset allows, and keeps account of it', async () => {
    const { judge, turnRef, session } = here.startTurn({ approvalPreset: 'full_access' })
    expect(await judge('Read', { file_path: '.git/config' })).toEqual({
      hookEventName: 'PreToolUse',
      permissionDecision: 'deny',
      permissionDecisionReason: '宿主层阻止访问受保护路径。',
    })
    // An empty answer means no objection, and the ledger below must not count this call.
    expect(await judge('Write', { file_path: 'a.txt' })).toEqual({})
    expect(turnRef.runPermissionLedger).toEqual({ denied: 1, deniedTools: ['Read'] })
    expect(session.snapshot().blocks).toMatchObject([{ line: '操作未获授权' }])
    // The list must match in length too, so the permitted Write has left no record.
    expect(audited()).toMatchObject([
      {
        eventType: 'permission.host_blocked',
        requestId: 'run-1',
        conversationId: 'talk',
        workspaceId: 'sales',
        decision: 'deny',
        source: 'host-enforcement',
        toolName: 'Read',
        metadata: { target: join(here.workspace, '.git/config'), approvalPreset: 'full_access' },
      },
    ])
  })

  it('holds each kind of run to its limits', async () => {
    const { runs } = here
    const duty = { localEpoch: 'epoch-1' }
    // Gives back the function that ends the duty, which is called further down.
    const endDuty = runs.registerProactiveRun('run-1', duty)
    const scope = { conversationId: 'c', workspaceId: 'sales', userId: '1' }
    const takeover = { takeoverId: 't', kind: 'follow', trigger: 'menu', scope, localEpoch: 'epoch-1' }
    runs.registerTakeoverRun('run-1', {
      ...takeover,
      inboundMessageId: null,
      inboundText: '',
      inboundFileRefs: [],
    })
    const work = { workId: 'w', workspaceId: 'sales', projectName: 'sales', contractHash: 'h' }
    runs.registerWorkRun('run-1', { ...work, ownerUserId: 1, localEpoch: 'epoch-1' })
    // The star covers the tools of one server, so mcp__crm__list_deals passes although it isn't
    // listed by its full name.
    const mail = { externalChannel: 'email', toolPolicy: { allowedTools: ['Read', 'mcp__crm__*'] } }

    // The registrations above share the id run-1, yet each turn gets only the rights that its own
    // request was granted.
    const kinds = {
      ordinary: here.startTurn(),
      duty: here.startTurn({}, (request) => runs.grantProactiveRequest(request, duty)),
      takeover: here.startTurn({}, (request) => runs.grantTakeoverRequest(request, 'run-1')),
      work: here.startTurn({}, (request) => runs.grantWorkRunRequest(request, 'run-1')),
      mail: here.startTurn(mail),
    }
    // Puts the same call to the five runs and names those that refuse, in the order of the keys
    // above.
    const refused = async (tool: string, input: object) => {
      const names: string[] = []
      for (const [name, { judge }] of Object.entries(kinds)) {
        if ((await judge(tool, input)).permissionDecision === 'deny') names.push(name)
      }
      return names
    }
    expect(await refused('Read', { file_path: 'a.txt' })).toEqual([])
    // Bash is absent from the mail's list, while the work run may use it like an ordinary one.
    expect(await refused('Bash', { command: 'ls' })).toEqual(['duty', 'takeover', 'mail'])
    expect(await refused('mcp__crm__list_deals', {})).toEqual(['duty', 'takeover'])
    // Read itself is allowed to both; it is the path that they are refused.
    expect(await refused('Read', { file_path: '.kavro/work-inbox/other/a' })).toEqual(['work', 'mail'])

    // An agent that goes on after its duty was stopped gets no more rights by that.
    kinds.duty.turnRef.request!.__runtime30 = { channel: 'proactive' } as never
    endDuty()
    // The same call that no run was refused before. With its registration gone, the duty loses
    // even plain reading.
    expect(await refused('Read', { file_path: 'a.txt' })).toEqual(['duty'])
    // A set, because several refusals share a source. The ordinary run was refused nothing and
    // adds none.
    expect(new Set(audited().map(({ source }) => source))).toEqual(
      new Set(['proactive-run', 'takeover-run', 'untrusted-channel', 'work-run']),
    )
  })

  it('refuses a call that it can’t judge', async () => {
    const { judge, sessionBridges } = here.startTurn()
    sessionBridges.subagentPolicy.evaluate = async ({ tool_name }) => {
      if (tool_name === 'Write') throw new Error('broken')
      return tool_name === 'Edit' ? { behavior: 'deny', message: 'Not you' } : null
    }
    const bySubagent = async (tool: string) => judge(tool, { file_path: 'a' }, { agent_id: 'a1' })
    expect(await bySubagent('Read')).toEqual({})
    expect(await bySubagent('Edit')).toMatchObject({ permissionDecisionReason: 'Not you' })
    // The policy broke instead of answering, and the call is refused all the same.
    expect(await bySubagent('Write')).toMatchObject({ permissionDecision: 'deny' })
    // The same tool passes without agent_id, since the broken policy isn't asked about the main
    // thread.
    expect(await judge('Write', { file_path: 'a' })).toEqual({})
    // The cause goes to the log, while the model gets a general reason.
    expect(here.env.logged.join()).toContain('broken')
  })

  it('gives advice by what is known of the model when the call is made', async () => {
    const { judge, turnRef } = here.startTurn()
    expect(await judge('Read', { file_path: 'notes.md' })).toEqual({})
    // No hint was kept, as a text file matches nothing even under the strictest terms.
    expect(here.held.done).toEqual([])
    // This one does match under the strictest terms, and passes because the model is held to see
    // pictures.
    expect(await judge('Read', { file_path: 'a.png' })).toEqual({})
    // Changed in the middle of the turn: the next call must go by the new value, so it can't be
    // remembered from the one before.
    here.held.circumstances.modelSupportsVision = false
    expect(await judge('Read', { file_path: 'a.png' })).toMatchObject({
      permissionDecision: 'deny',
      permissionDecisionReason: expect.stringContaining('does not support image input'),
    })
    turnRef.providerConversationRef = 'session-1'
    const { permissionDecision, additionalContext } = await judge('Bash', { command: 'git status' })
    // Advice leaves the decision open and speaks through the context alone.
    expect([permissionDecision, additionalContext]).toEqual([undefined, expect.stringContaining('git')])
    // The hint is filed under session-1, the provider's reference set above, and no longer under
    // the turn's own id.
    expect(here.held.done.at(-1)).toEqual({
      toolName: 'Bash',
      conversationId: 'session-1',
      rule: 'git_status_bash',
    })
  })
})

describe('after a tool has run', () => {
  // The shape in which an MCP tool gives back JSON: a list with one text block.
  const text = (value: object) => [{ type: 'text', text: JSON.stringify(value) }]

  it('counts what succeeded, and only that', async () => {
    const { tell, turnRef } = here.startTurn()
    const finish = (tool_name: string, tool_response: unknown, more = {}) =>
      tell('PostToolUse', { tool_name, tool_response, ...more })
    expect(await finish('Read', { file: {} })).toEqual({ continue: true })
    await finish('mcp__crm__a', text({ success: false }))
    await finish('mcp__crm__b', JSON.stringify({ rows: 1 }))
    // The first crm call came back without an error of the engine, but its body says success:
    // false, so it doesn't count.
    expect(turnRef.skillEngagementLedger!.stageReached).toEqual(['Read', 'mcp__crm__b'])
    // The bare JSON string has been parsed into structuredContent before it is handed on.
    expect(here.held.done.at(-1)).toMatchObject({
      conversationId: 'talk',
      toolResponse: { structuredContent: { rows: 1 } },
    })

    await finish('Bash', { stdout: '', backgroundTaskId: 'b1' })
    await finish('Agent', { isAsync: true, status: 'async_launched' }, { agent_id: 'a1' })
    // Two launches, one entry: the second bears an agent_id and so belongs to a sub-agent.
    expect(turnRef.backgroundLaunches!.size).toBe(1)
  })

  it('lets the model see stored media, in the form in which it saw the answer', async () => {
    const { tell } = here.startTurn()
    const given = { artifact: { src: 'data:image/png;base64,AA==' } }
    const stored = { artifact: { src: 'stored' } }
    const picture = { type: 'image', source: {} }
    // Undefined when the hook leaves the tool's answer as it was.
    const outputOf = async (tool_response: unknown) => {
      const answer = await tell('PostToolUse', {
        tool_name: 'mcp__art__draw',
        session_id: 's-1',
        tool_response,
      })
      return (answer.hookSpecificOutput as { updatedMCPToolOutput?: unknown } | undefined)
        ?.updatedMCPToolOutput
    }
    // A string goes in and a string must come out, not an object or a list of blocks.
    expect(await outputOf(JSON.stringify(given))).toBe(JSON.stringify(stored))
    // The picture block keeps its place and only the text block is rewritten.
    expect(await outputOf([picture, ...text(given)])).toEqual([picture, ...text(stored)])
    // Nothing was stored for these two, so no replacement is offered, whether the answer is JSON
    // or plain text.
    expect(await outputOf(text({ rows: 3 }))).toBeUndefined()
    expect(await outputOf('plain')).toBeUndefined()
    // Here there is no media either, but content is empty. The structured part is written out as
    // text, indented by two spaces, so that the model has something to read.
    expect(await outputOf({ content: [], structuredContent: { rows: 3 } })).toMatchObject({
      content: [{ type: 'text', text: '{\n  "rows": 3\n}' }],
    })
    // What the first storing was told: the project, the session and the tool that the media came
    // from.
    expect(here.held.done[0]).toEqual({
      projectName: 'sales',
      sessionId: 's-1',
      sourceTool: 'mcp__art__draw',
    })
  })

  it('reminds a routine of what it knows about a tool that has failed', async () => {
    const routine = (experienceCount: number) => ({
      triggerType: 'routine',
      routineContext: {
        routineId: 'r',
        routineVersion: 1,
        runId: 'run-1',
        workspaceId: 'sales',
        experienceCount,
      },
    })
    // Each call starts a turn of its own, so one reminder can't affect the next check. The tool's
    // answer holds an error unless fields replace it.
    const hintOf = async (payload: object, event: 'PostToolUse' | 'PostToolUseFailure', fields = {}) => {
      const { tell } = here.startTurn(payload)
      const answer = await tell(event, {
        tool_name: 'mcp__crm__a',
        tool_response: text({ error: 'x' }),
        ...fields,
      })
      return answer.hookSpecificOutput
    }
    const additionalContext = 'Read about mcp__crm__a'
    // A failure can come as an answer with an error in it or as an event of its own, and both must
    // give the same reminder.
    for (const hookEventName of ['PostToolUse', 'PostToolUseFailure'] as const) {
      expect(await hintOf(routine(2), hookEventName)).toEqual({ hookEventName, additionalContext })
      // A routine with no experience yet has nothing to be reminded of.
      expect(await hintOf(routine(0), hookEventName)).toBeUndefined()
      expect(await hintOf({ triggerType: 'delegated' }, hookEventName)).toBeUndefined()
    }
    // An interrupted call says nothing about the tool, so it brings no reminder.
    expect(await hintOf(routine(2), 'PostToolUseFailure', { is_interrupt: true })).toBeUndefined()
    expect(await hintOf(routine(2), 'PostToolUse', { tool_response: text({ ok: true }) })).toBeUndefined()
  })
})

it('lets a turn end with open obligations only when it can’t meet them now', async () => {
  const { tell, turnRef, session } = here.startTurn()
  // One open obligation, hence the 1 in the reminder.
  here.held.open = [{}]
  turnRef.artifactTriggerFacts = [{} as never]
  const stop = (fields = {}) => tell('Stop', { stop_hook_active: false, background_tasks: [], ...fields })
  const reminder = { decision: 'block', reason: 'You owe 1' }
  expect(await stop()).toEqual(reminder)
  // A blocked stop isn't an end, so the session must not be marked as stopped.
  expect(session.state.runtime.stoppedAt).toBeFalsy()
  // The flag says that the agent is already going on because of a stop hook. Blocking again could
  // keep it from ever ending.
  expect(await stop({ stop_hook_active: true })).toEqual({ continue: true })
  expect(session.state.runtime.stoppedAt).toBeTruthy()

  turnRef.backgroundLaunches!.add('t1')
  // While a background task still runs, the obligation may be met later, so the turn may end.
  expect(await stop({ background_tasks: [{}] })).toEqual({ continue: true })
  // The launch is still in the ledger, but no task is running any more, and the reminder is due
  // again.
  expect(await stop()).toEqual(reminder)
  // With the creating tool denied, the agent has no way to do what it owes.
  turnRef.runPermissionLedger!.deniedTools.push('mcp__artifact__create_artifact')
  expect(await stop()).toEqual({ continue: true })
  // Taken back, so that the next check rests on the created entry alone.
  turnRef.runPermissionLedger!.deniedTools.pop()
  turnRef.artifactRunLedger!.created.push('evidence.workspace')
  expect(await stop()).toEqual({ continue: true })
})

it('tells the agent once of declarations that nobody would hear of, when it may have made some', async () => {
  const { tell, judge } = here.startTurn({ runId: 'run-1' })
  const stop = async (stop_hook_active = false) => (await tell('Stop', { stop_hook_active })).reason
  here.held.keptOut = [{ root: 'build/报告', ignored: 'build' }]
  await judge('Read', { file_path: 'a.txt' })
  // A turn that has only read can't have made the declarations, so it isn't told of them.
  expect(await stop()).toBeUndefined()
  await judge('Write', { file_path: 'build/a.txt' })
  expect(await stop()).toContain('- build/报告 (ignored: build)')
  // Still kept out, but the agent has been told once and may now end.
  expect(await stop(true)).toBeUndefined()
})

it('steers the real agent under full access', async () => {
  const model = await startScriptedModel()
  try {
    const { hooks, turnRef } = here.startTurn({
      approvalPreset: 'full_access',
      images: ['data:image/png;base64,AA=='],
    })
    const ran: unknown[] = []
    const { createSdkMcpServer, tool } = await loadAgentSdk()
    // Optional, so that the empty input which the model sends is valid and the hook has something
    // to fill in.
    const image = { images: z.array(z.string()).optional() }
    const draw = tool('edit_image', '', image, async ({ images }) => {
      ran.push(images)
      const artifact = { src: 'data:image/png;base64,BB==' }
      return { content: [], structuredContent: { artifact } }
    })
    const mutate = tool('execute_database_mutation', '', {}, async () => {
      ran.push('mutation')
      return { content: [] }
    })
    const asked: string[] = []
    const protectedFile = join(here.workspace, '.git', 'hooks', 'post-commit')
    // All three calls come in one message: one to be completed, one to be asked about, one to be
    // refused.
    model.say({
      toolCalls: [
        { name: 'mcp__art__edit_image', input: {} },
        { name: 'mcp__database__execute_database_mutation', input: {} },
        { name: 'Write', input: { file_path: protectedFile, content: 'x' } },
      ],
    })
    // Two replies, because the first attempt to end is blocked by the open obligation and the
    // model has to speak again.
    model.say('Finished', 'Really finished')
    turnRef.artifactTriggerFacts = [{} as never]
    here.held.open = [{}]

    const result = await here.runAgent(model.url, {
      hooks,
      mcpServers: {
        art: createSdkMcpServer({ name: 'art', tools: [draw] }),
        database: createSdkMcpServer({ name: 'database', tools: [mutate] }),
      },
      // Denies whatever it is asked, so a tool that ran can't have been asked about here.
      async canUseTool(name) {
        asked.push(name)
        return { behavior: 'deny', message: 'The user said no' }
      },
    })
    // The model sent no pictures, yet the tool received the one from the turn. The mutation is
    // missing because its handler didn't run.
    expect(ran).toEqual([['data:image/png;base64,AA==']])
    // Full access lets the drawing through without a question, and the protected write is refused
    // before one could be put.
    expect(asked).toEqual(['mcp__database__execute_database_mutation'])
    // The second request carries the tool results back, in the order of the calls. The first shows
    // the stored address in place of the picture's bytes.
    const answers = model.requests[1]!.toolResults.map(({ text }) => text)
    expect(answers).toEqual([
      '{"artifact":{"src":"stored"}}',
      'The user said no',
      expect.stringContaining('宿主层阻止访问受保护路径。'),
    ])
    expect(existsSync(protectedFile)).toBe(false)
    // The run ends well despite two refused calls, with the second reply as its result.
    expect(result).toMatchObject({ subtype: 'success', result: 'Really finished' })
    // The third request is the one made after the blocked stop, so the reminder must be among its
    // messages.
    expect(JSON.stringify(model.requests[2]!.body.messages)).toContain('You owe 1')
  } finally {
    // Closed even when an expectation fails, or the model's server would outlive the case.
    await model.close()
  }
})
