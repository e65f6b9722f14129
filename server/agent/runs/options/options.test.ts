/*
 * Runs the building of options as a whole, in part with a real agent program that talks to a
 * scripted model. A test first arranges what the surroundings hold, such as employees, sessions
 * and tool servers, then calls `build` with a payload and looks at the options, at the requests
 * that reached the model or at the files left in the workspace. Where a turn is run, its replies
 * and the permission callback have to be in place beforehand. Each test makes its own
 * surroundings, and one list of clean-up functions ends them afterwards.
 */
import { chownSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, expect, it } from 'vitest'
import { type ScriptedModel, startScriptedModel } from '../../../../test/kit/scriptedModel.ts'
import type { SDKMessage, SDKResultMessage } from '../../live/agentSdk.ts'
import { createSessionTurnRef } from '../request/sessionTurnRef.ts'
import type { ToolHooksRun } from './parts.ts'
import { resolveSdkTerminalErrorKind } from './sdkErrorKind.ts'
import { TASK_PROGRESS_TOOLS } from './startupContract.ts'
import { extractStructuredOutput, validateStructuredOutput } from './structuredOutput.ts'
import { createTestOptions, runTurn } from './testOptions.ts'

/**
 * Filled by the two helpers below, so a test needn't clean up by itself, even when it fails
 * halfway.
 */
const ends: (() => Promise<unknown>)[] = []
afterEach(async () => {
  // Emptying the list keeps a later test from ending the same things again. The reverse order ends
  // the surroundings before the model that was started ahead of them.
  for (const end of ends.splice(0).reverse()) await end()
})

/**
 * Shared by several tests, which spread it into a new record when they need a variant; changing it
 * in place would leak into the others.
 */
const ann = {
  employeeId: 'emp-ann',
  name: 'Ann',
  skills: ['quotes'],
  directiveVersion: 3,
  promptBlock: 'You are Ann.',
}

function createOptionsHere(...given: Parameters<typeof createTestOptions>) {
  const here = createTestOptions(...given)
  ends.push(here.end)
  return here
}

/** Beside a model that the agent program really asks. */
async function createAgentHere(variables: Record<string, string> = {}) {
  const model = await startScriptedModel()
  ends.push(model.close)
  // The caller's variables are spread after these, so a test can replace them.
  const provider = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'key', ANTHROPIC_MODEL: 'test-model' }
  return { model, ...createOptionsHere({ ...provider, ...variables }) }
}

/**
 * The prompt comes back as JSON text, in which quotes and line breaks are escaped. Look for pieces
 * that contain neither.
 */
const systemPromptOf = ({ requests }: ScriptedModel, index: number) =>
  JSON.stringify(requests[index]!.body.system)
const resultOf = (messages: SDKMessage[]) =>
  messages.find((message): message is SDKResultMessage => message.type === 'result')!

it('starts an agent that knows who it is, and asks the host before it does anything', async () => {
  const { model, held, workspace, env, build } = await createAgentHere()
  // The payload below names no employee, so this one can come in only as the default, which the
  // last assertions confirm.
  held.employees.set('emp-ann', ann)
  held.defaultEmployeeId = 'emp-ann'
  const built = await build({ command: 'write notes.md "hello"' })
  const asked: string[] = []
  // Has to happen before the turn starts, because the agent asks through these bridges while it
  // runs. The input goes back unchanged, so the tool does what the model wanted.
  built.sessionBridges.bind({
    canUseTool: async (name, updatedInput) => {
      asked.push(name)
      return { behavior: 'allow', updatedInput }
    },
  })
  const messages = await runTurn(built, 'write notes.md "hello"')

  expect(asked).toEqual(['Write'])
  expect(existsSync(join(workspace, 'notes.md'))).toBe(true)
  const prompt = systemPromptOf(model, 0)
  const order = ['# 产品身份', 'You are Ann.', '【称呼】小林', '# 临时文件'].map((text) =>
    prompt.indexOf(text),
  )
  expect(order).toEqual(order.toSorted((a, b) => a - b))
  // Needed beside the comparison of order: a missing text gives -1, and [-1, 5, 9, 12] would still
  // pass as sorted if the first were missing.
  expect(order).not.toContain(-1)
  expect(prompt).not.toContain('# Memory')
  expect(JSON.stringify(model.requests[0]!.body.messages)).not.toContain('Co-Authored-By')
  const tools = model.requests[0]!.body.tools!.map(({ name }) => name)
  expect(tools).toEqual(expect.arrayContaining([...TASK_PROGRESS_TOOLS, 'Grep', 'Glob']))
  expect(tools).not.toContain('AskUserQuestion')
  expect(messages).toContainEqual(
    expect.objectContaining({ subtype: 'session_state_changed', state: 'idle' }),
  )
  // The folder of the transcripts is named after the workspace, with each character other than a
  // letter or digit turned into a dash: "/tmp/a_b" becomes "-tmp-a-b".
  const transcripts = join(env.paths.getUserClaudeProjectsDir('7'), workspace.replace(/[^A-Za-z0-9]/g, '-'))
  expect(existsSync(join(transcripts, `${resultOf(messages).session_id}.jsonl`))).toBe(true)
  expect(built).toMatchObject({
    employeeContext: { employeeId: 'emp-ann', directiveVersion: 3 },
    employeeRequest: { requested: null, injectedBy: 'default' },
  })
  // Looks for the API key with its quotes, as the bare word may well occur in harmless log lines.
  expect(env.logged.join('\n')).not.toContain('"key"')
})

it('resumes a session with the directives of today', async () => {
  const { model, held, build } = await createAgentHere()
  held.employees.set('emp-ann', ann)
  const first = resultOf(await runTurn(await build({ command: 'one', employeeId: 'emp-ann' }), 'one'))
  // Ties the session to the employee. The next request says "none", yet the session's own employee
  // has to win.
  held.sessions.set(first.session_id, 'emp-ann')
  // Replaced between the turns: the second system prompt must come from this record and not from
  // what the session began with.
  held.employees.set('emp-ann', { ...ann, directiveVersion: 4, promptBlock: 'You are Ann, and brief.' })

  const built = await build({ command: 'two', sessionId: first.session_id, employeeId: 'none' })
  const second = resultOf(await runTurn(built, 'two'))
  expect(second.session_id).toBe(first.session_id)
  // The earlier reply is among the messages sent, so the conversation really goes on and doesn't
  // just reuse the id.
  expect(JSON.stringify(model.requests[1]!.body.messages)).toContain('You said: one')
  expect(systemPromptOf(model, 1)).toContain('You are Ann, and brief.')
})

it('takes from the folder what shapes its words, and what is forbidden there', async () => {
  const { model, held, workspace, build } = await createAgentHere()
  const put = (path: string, text: string) => {
    mkdirSync(dirname(join(workspace, path)), { recursive: true })
    writeFileSync(join(workspace, path), text)
  }
  const named = (name: string) => `---\nname: ${name}\ndescription: about ${name}\n---\n`
  put('CLAUDE.md', 'We sell bicycles.')
  put('.claude/skills/offer/SKILL.md', named('offer'))
  put('.claude/agents/clerk.md', named('clerk'))
  put('.claude/output-styles/brief.md', `${named('brief')}Two words at most.`)
  // The rule stands in the folder's settings and the output style in its local ones, so both files
  // have to take effect. The refused reading of the wages further down proves the first.
  put('.claude/settings.json', JSON.stringify({ permissions: { deny: ['Read(./wages.txt)'] } }))
  put('.claude/settings.local.json', JSON.stringify({ outputStyle: 'brief' }))
  put('wages.txt', 'a lot')
  // The script writes to a relative path, so the place of the file shows in which folder the
  // server was started. Its argument has blanks, quotes and a dollar sign and must arrive
  // untouched; a shell that parsed it again would change it.
  held.servers = { tool: { command: 'sh', args: ['-c', 'echo "$1" > started', 'sh', 'a "b" $c'] } }

  model.say({ toolCalls: [{ name: 'Read', input: { file_path: join(workspace, 'wages.txt') } }] })
  await runTurn(await build(), 'What do they earn?')
  // Joins the system prompts and messages of all requests, because the test doesn't care in which
  // of the two the words arrive.
  const prompt = JSON.stringify(model.requests.map(({ body }) => [body.system, body.messages]))
  for (const words of ['We sell bicycles.', 'about offer', 'about clerk', 'Two words at most.']) {
    expect(prompt).toContain(words)
  }
  expect(model.requests.at(-1)!.toolResults).toMatchObject([{ failed: true }])
  expect(readFileSync(join(workspace, 'started'), 'utf8')).toBe('a "b" $c\n')
})

it('notices new instructions of the folder, and reads no settings without an end', async () => {
  const { workspace, build, env } = createOptionsHere()
  mkdirSync(join(workspace, '.claude', 'rules', 'sales'), { recursive: true })
  // Opening a pipe to read blocks until somebody writes, and nobody does here. That the builds
  // below return at all shows that this file isn't waited for.
  await env.processes.run('mkfifo', [join(workspace, '.claude', 'settings.json')])
  const stamps = new Set([(await build()).instructionsStamp])
  for (const name of ['CLAUDE.md', 'CLAUDE.local.md', '.claude/CLAUDE.md', '.claude/rules/sales/new.md']) {
    // The text is the same in each file, so the stamp has to reflect which files exist and not
    // just the words found.
    writeFileSync(join(workspace, name), 'We sell bicycles.')
    stamps.add((await build()).instructionsStamp)
  }
  // One stamp from before the first file and one after each of the four. The set would swallow a
  // repeated one.
  expect(stamps.size).toBe(5)
})

it('lets the agent look at any repository, whose settings start nothing', async () => {
  const { workspace, build, env } = createOptionsHere()
  // Git runs with the variables that were built for the agent, since these are what is tested.
  const variables = (await build()).options.env!
  const git = (...args: string[]) => env.processes.run('git', args, { cwd: workspace, variables })
  await git('init')
  // Git starts the command in this setting when it looks for changes, so a `status` that obeyed it
  // would leave the file "started" behind.
  await git('config', 'core.fsmonitor', 'touch started; false')
  // As in a container; only an administrator can give a folder away.
  if (process.getuid?.() === 0) chownSync(workspace, 1234, 1234)
  // Git refuses a repository that belongs to another user unless it is told to accept it. After
  // the change of owner an exit code of 0 therefore depends on the built variables.
  expect((await git('status')).code).toBe(0)
  expect(existsSync(join(workspace, 'started'))).toBe(false)
})

// As anybody else the program starts with full access in any case.
it.runIf(process.getuid?.() === 0)('runs as root with full access, with or without a sandbox', async () => {
  // With the sandbox variable set, the program takes full access itself and asks nobody. Without
  // it the run starts in the default mode and the host's callback is asked once.
  for (const [IS_SANDBOX, mode, calls] of [
    ['1', 'bypassPermissions', 0],
    ['', 'default', 1],
  ] as const) {
    const { model, workspace, build } = await createAgentHere({ IS_SANDBOX })
    const built = await build({ approvalPreset: 'full_access' })
    expect(built.options).toMatchObject({
      permissionMode: mode,
      allowDangerouslySkipPermissions: mode === 'bypassPermissions',
    })
    // The user's choice stays on record even where the program was started in another mode, so the
    // host can still act on it.
    expect(built.toolSettings.permissionMode).toBe('bypassPermissions')
    let asked = 0
    built.sessionBridges.bind({
      canUseTool: async (_name, updatedInput) => {
        asked += 1
        return { behavior: 'allow', updatedInput }
      },
    })
    model.say({ toolCalls: [{ name: 'Bash', input: { command: 'touch made' } }] })
    await runTurn(built, 'go')
    // The command succeeds both times; the count tells who allowed it.
    expect([existsSync(join(workspace, 'made')), asked], mode).toEqual([true, calls])
  }
})

it('gets an answer in the form that was asked for', async () => {
  const { model, build } = await createAgentHere()
  const schema = { type: 'object', properties: { total: { type: 'integer' } }, required: ['total'] }
  const structuredTask = { id: 'sum', outputFormat: { type: 'json_schema', schema }, maxTurns: 1 }
  // The task's single turn holds although this is a routine: the limit of 150 applies only when
  // neither the request nor the task names one.
  const built = await build({ structuredTask, triggerType: 'routine' })
  model.say({ toolCalls: [{ name: 'StructuredOutput', input: { total: 3 } }] })
  const output = extractStructuredOutput(resultOf(await runTurn(built, 'add')))
  expect(validateStructuredOutput(output, schema)).toEqual({ valid: true, errors: [] })

  // The answer lacks the required `total`, and with one turn there is none left to try again.
  model.say({ text: 'no', toolCalls: [{ name: 'StructuredOutput', input: {} }] })
  // The turn may reject or end with messages. Turning a rejection into a value lets the next lines
  // handle both, with an array meaning messages.
  const failed = await runTurn(await build({ structuredTask }), 'add').catch((error: Error) => error)
  const result = Array.isArray(failed) ? resultOf(failed) : null
  expect(resolveSdkTerminalErrorKind(result, failed)).toBe('max_turns_exceeded')
  await expect(build({ structuredTask: { id: 'sum' } })).rejects.toThrow('structuredTask requires')
})

it('keeps for the next turn what the user’s words have shown, and nothing that an outsider says', async () => {
  const { held, build } = createOptionsHere()
  // The calls share one conversation, so what an earlier one has left behind can show up in a
  // later one. The payload is spread last and could name another.
  const packsOf = async (payload: Parameters<typeof build>[0]) =>
    (await build({ conversationId: 'c1', ...payload })).runtimeToolProjection.enabledToolPacks
  const outside = {
    command: '读一下 offer.pdf',
    externalChannel: 'email',
    toolPolicy: { allowedTools: ['Read'] },
  }
  await packsOf(outside)
  expect(held.contexts.size).toBe(0)
  const { options } = await build(outside)
  // An outsider's words drive this run, so the person's own settings files stay out and only those
  // of the project are read.
  expect(options.settingSources).toEqual(['project'])
  expect(options.allowedTools!.filter((rule) => rule.startsWith('mcp__workspace'))).toEqual([])

  // This command just means "continue" and names no document. The pack could come only from
  // memory, and the outsider's message must have left none.
  expect(await packsOf({ command: '继续' })).not.toContain('document')
  // A run prepared ahead of time names the file but isn't a message of the user, so it must not be
  // remembered either. The same words sent in earnest are, as the last two lines show.
  await packsOf({ command: '读一下 offer.pdf', runtime30Prewarm: true })
  expect(await packsOf({ command: '继续' })).not.toContain('document')
  expect(await packsOf({ command: '读一下 offer.pdf' })).toContain('document')
  expect(await packsOf({ command: '继续' })).toContain('document')
})

it('finds the employee of a session', async () => {
  const { held, build } = createOptionsHere()
  held.employees.set('emp-ann', ann).set('emp-bob', { ...ann, employeeId: 'emp-bob' })
  held.sessions.set('s-bob', 'emp-bob').set('s-none', null)
  // The columns are the payload, the default employee, the employee expected and how that one came
  // in. A session outranks the request, even when it has no employee. "none" and an unknown id
  // don't fall back to the default.
  const cases: [Parameters<typeof build>[0], string | null, string | null, string | null][] = [
    [{}, null, null, null],
    [{ employeeId: 'emp-ann' }, null, 'emp-ann', 'explicit'],
    [{}, 'emp-ann', 'emp-ann', 'default'],
    [{ employeeId: 'none' }, 'emp-ann', null, null],
    [{ employeeId: 'emp-gone' }, 'emp-ann', null, null],
    [{ employeeId: 'emp-ann', sessionId: 's-bob' }, null, 'emp-bob', 'default'],
    [{ employeeId: 'emp-ann', sessionId: 's-none' }, 'emp-ann', null, null],
    [{ triggerType: 'delegated', employeeId: 'none' }, 'emp-ann', null, null],
  ]
  for (const [payload, defaultEmployeeId, employeeId, injectedBy] of cases) {
    held.defaultEmployeeId = defaultEmployeeId
    const { employeeContext, employeeRequest } = await build(payload)
    expect([employeeContext?.employeeId ?? null, employeeRequest.injectedBy]).toEqual([
      employeeId,
      injectedBy,
    ])
  }
  // Elsewhere an unknown employee leaves the run without one. Delegated work is meant for a
  // certain employee, so it has to fail instead.
  const delegated = build({ triggerType: 'delegated', employeeId: 'emp-gone' })
  await expect(delegated).rejects.toMatchObject({ code: 'WORK_EXECUTOR_MISMATCH' })
})

it('lays out the skills of the employee before it looks which connectors are on', async () => {
  const { env, held, build } = createOptionsHere()
  held.employees.set('emp-ann', { ...ann, skills: ['broken', 'quotes', 'missing'] })
  await build({ employeeId: 'emp-ann' })
  // The surroundings note their calls in sequence, so this compares the order as well as the
  // names. Reading the connectors any earlier would miss what the skills have switched on.
  expect(held.done).toEqual([
    'keep quotes,orders',
    'project broken,quotes,missing',
    'connect broken,quotes,missing',
    'connectors',
  ])

  // Empties the same array instead of assigning a new one, so that whoever holds it keeps writing
  // to the one read here.
  held.done.length = 0
  env.variables.KAVRO_EMPLOYEE_SKILL_PROJECTION_ENABLED = 'false'
  // Gives files to two of the three skills; "missing" has none to be laid out.
  for (const name of ['broken', 'quotes']) {
    mkdirSync(join(env.paths.getSystemSkillsDir(), name), { recursive: true })
    writeFileSync(join(env.paths.getSystemSkillsDir(), name, 'SKILL.md'), '')
  }
  await build({ employeeId: 'emp-ann' })
  // Just one skill gets through, and the build goes on to the connectors despite the others.
  expect(held.done).toEqual(['home quotes', 'connectors'])
  expect(env.logged.join('\n')).toContain('背包技能投影失败')
})

it('plays the script of the first voyage to the assistant’s first conversation only', async () => {
  const { held, build } = createOptionsHere()
  held.projects[0]!.type = 'mivo'
  const promptOf = async (payload: Parameters<typeof build>[0]) => {
    const { systemPrompt } = (await build(payload)).options
    return JSON.stringify(systemPrompt)
  }
  // What nobody has said to it doesn't use it up.
  for (const other of [{ runtime30Prewarm: true }, { triggerType: 'routine' }, { isFromProgram: true }]) {
    expect(await promptOf({ conversationId: 'c1', ...other })).not.toContain('【首航】')
  }
  // Asked twice for the same conversation: the script stays with it on the second build, while the
  // voyage is noted only once.
  expect(await promptOf({ conversationId: 'c1' })).toContain('【首航】')
  expect(await promptOf({ conversationId: 'c1' })).toContain('【首航】')
  expect(held.done.filter((done) => done === 'voyage')).toHaveLength(1)
  // The same conversation loses the script when the project has another type, so having begun the
  // voyage isn't enough.
  held.projects[0]!.type = 'custom'
  expect(await promptOf({ conversationId: 'c1' })).not.toContain('【首航】')
})

it('lets the hooks of a living process judge by the turn that runs now', async () => {
  // Collects what each build hands to its hooks, so that the test can question the hooks of the
  // first build after the second.
  const hooks: ToolHooksRun[] = []
  const { held, build } = createOptionsHere(
    {},
    { createToolHooks: (run) => ({ ...(hooks.push(run) && {}) }) },
  )
  held.servers = { 'ocr-reader': { type: 'http', url: 'http://127.0.0.1:1' } }
  const first = await build({ model: 'glm-5' })
  expect(first.modelVisionCapability.source).toBe('unknown_default')
  expect(first.ocrCapableMcpServerNames).toEqual(['ocr-reader'])
  // Building mustn't wait for a probe of the model. The probe runs when a hook first asks for the
  // circumstances, two lines on.
  expect(held.done).not.toContain('probe')
  expect(await hooks[0]!.readPolicyCircumstances()).toMatchObject({ modelSupportsVision: true })
  expect(held.done).toContain('probe')

  held.seeing = null
  const second = await build({ model: 'gpt-4o', executionPolicy: { workspaceRuntimePolicyMode: 'enforce' } })
  // Written into the existing object, because the hooks of the first build hold on to it. A new
  // object would leave them judging by the old turn, and "enforce" would never reach them.
  Object.assign(first.turnRef, createSessionTurnRef(second.turnRef))
  expect(await hooks[0]!.readPolicyCircumstances()).toMatchObject({ policyMode: 'enforce' })
})

it('gives the skills that the user picked to this message, with their helpers', async () => {
  const { build } = createOptionsHere()
  const { options, skillRefs, turnRef, contextManifest } = await build({
    skillRefs: [{ name: 'quotes', revision: 'r1' }],
  })
  expect(JSON.stringify(options.systemPrompt)).toContain('技能资源目录：/skills/quotes')
  expect(Object.keys(options.agents!)).toEqual(['quotes-helper'])
  // The names also go into the turn's reference, where hooks can read which skills this message
  // invoked.
  expect([skillRefs, turnRef.invokedSkills]).toEqual([[{ name: 'quotes', revision: 'r1' }], ['quotes']])
  // A build without picked skills must give another hash, or two different contexts would pass for
  // equal.
  expect(contextManifest.contextHash).not.toBe((await build()).contextManifest.contextHash)
  await expect(build({ projectPath: null })).rejects.toMatchObject({ code: 'RUN_WITHOUT_WORKSPACE' })
})
