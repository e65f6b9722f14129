/*
 * Feeds tool calls and hooks to a progress runtime, as the agent program would, and checks the
 * steps, evidence and blocks that the session shows afterwards. A test goes through the shared
 * session and runtime variables, which begin() replaces together, so the helpers follow whichever
 * turn was begun last. Files are really written to a temporary working directory, because evidence
 * depends on their size and modification time.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ProgressSession } from '../sessions/progressSession.ts'
import { createTestProgress } from '../testProgress.ts'
import type { HookInput, ProgressRuntime, ProgressRuntimeOptions } from './progressRuntime.ts'

let it: ReturnType<typeof createTestProgress>
let workingDir: string
let session: ProgressSession
let runtime: ProgressRuntime
let calls: number
beforeEach(() => {
  it = createTestProgress()
  workingDir = join(it.env.root, 'sales')
  mkdirSync(workingDir)
  calls = 0
  begin()
})
afterEach(() => it.end())

/**
 * Called again within a test, this swaps in a runtime with contracts; the helpers then talk to the
 * new one.
 */
function begin(options: Partial<ProgressRuntimeOptions> = {}): void {
  session = it.open({ runId: `run-${calls}` })
  runtime = it.progress.createProgressRuntime({ session, workingDir, ...options })
}

/** A whole tool call; answers its id. */
function call(
  tool_name: string,
  tool_input: object,
  tool_response: unknown = {},
  hook: HookInput = {},
): string {
  // The same id goes to pre and post, since post finds its call by it.
  calls += 1
  const id = `toolu-${calls}`
  runtime.pre({ tool_name, tool_input, ...hook }, id)
  runtime.post({ tool_name, tool_input, tool_response, ...hook }, id)
  return id
}

/**
 * The text must be on disk before the call is reported, because post takes the file's version from
 * there.
 */
const write = (file: string, text: string) => {
  writeFileSync(join(workingDir, file), text)
  return call('Write', { file_path: join(workingDir, file) })
}
/**
 * Evidence shows on a step once it is in progress, so the step is created and started in two
 * calls.
 */
const planStep = (id: string, subject: string) => {
  call('TaskCreate', { subject }, { task: { id, subject } })
  call('TaskUpdate', { taskId: id, status: 'in_progress' }, { success: true, taskId: id })
}
const stepEvidence = () => session.snapshot().steps[0]!.completion.evidence

test('a written file proves its step as long as it stays as it was written', () => {
  planStep('1', '成表')
  write('a.csv', 'one')
  // The test doesn't create this file, so the call has no version to record and adds no file
  // evidence.
  call('Write', { file_path: join(workingDir, '.kavro/state.json') })
  expect(stepEvidence().filter(({ kind }) => kind === 'file')).toMatchObject([{ ref: 'a.csv', stale: false }])
  // Going from 3 bytes to 5 changes the version even if both writes share a modification time. The
  // audit in post marks the first proof stale, then the new one is recorded.
  write('a.csv', 'other')
  const files = () => stepEvidence().flatMap(({ kind, stale }) => (kind === 'file' ? [stale] : []))
  expect(files()).toEqual([true, false])
  writeFileSync(join(workingDir, 'a.csv'), 'changed by hand')
  // No tool call follows the change by hand, so this last audit is what notices it.
  runtime.finalizeEvidence()
  expect(files()).toEqual([true, true])
})

test('a tool that says itself that it failed has done nothing', () => {
  planStep('1', '写入')
  // The hook reports no failure here; the error sits in JSON inside the response's text. The call
  // then becomes the step's issue and leaves no evidence.
  const id = call('mcp__crm__create_deal', {}, { content: [{ type: 'text', text: '{"error":"full"}' }] })
  expect(session.snapshot().steps[0]).toMatchObject({
    issue: { toolUseId: id, line: '调用 crm失败', error: 'full' },
    completion: { evidence: [] },
  })
  // A finished call isn't finished again.
  runtime.post({ tool_response: {} }, id)
  expect(stepEvidence()).toEqual([])
})

test('a refusal stands in the way until the tool is allowed', () => {
  // There is no post for this call: it was bound, then refused. The binding is what later tells
  // which tool the block belongs to.
  runtime.pre({ tool_name: 'Bash', tool_input: { command: 'rm a' } }, 'refused')
  runtime.hook('PermissionDenied', {}, 'refused')
  call('Read', {})
  expect(session.snapshot()).toMatchObject({ semantic: 'blocked', blocks: [{ line: '操作未获授权' }] })
  // The refusal ends by tool name, not by command: ls lifts the block that rm caused, while the
  // Read before it did not.
  call('Bash', { command: 'ls' }, { stdout: '', stderr: '', interrupted: false })
  expect(session.snapshot().blocks).toEqual([])
  runtime.hook('StopFailure', {}, '')
  expect(session.snapshot().blocks).toMatchObject([{ line: '运行未能正常结束' }])
})

test('what a sub-agent does belongs to the call that launched it', () => {
  runtime.hook('SubagentStart', { agent_id: 'a1' }, 'launch')
  // Both ways of naming a launch fill the same map. Agent a3 is in neither, so it gets a
  // placeholder parent, and a call without an agent has none.
  runtime.observeSubtask('a2', 'other-launch')
  const parentOf = (hook: HookInput) => runtime.binding(call('Read', {}, {}, hook))!.parentToolUseId
  expect([{ agent_id: 'a1' }, { agent_id: 'a2' }, { agent_id: 'a3' }, {}].map(parentOf)).toEqual([
    'launch',
    'other-launch',
    'unknown-agent:a3',
    null,
  ])
})

test('a skill leads through its stages, and its script proves the one that asks for it', async () => {
  const done = { script: { path: 'check.py' } }
  const contract = {
    stages: [
      { id: 'read', title: '读取' },
      { id: 'check', title: '核对', done },
    ],
  }
  begin({
    contracts: [{ skillName: 'audit', contract }],
    // TaskCreate and Bash inputs below don't contain "audit", so those calls engage nothing and
    // get no additional context.
    detectEngagement: (_toolName, input) => (JSON.stringify(input).includes('audit') ? ['audit'] : []),
    estimateTypical: async (skillName) =>
      skillName ? { tier: 'skill', samples: 5, p25Ms: 1, p50Ms: 2, p75Ms: 3 } : null,
  })
  const pre = (tool_name: string, tool_input: object, id: string) =>
    runtime.pre({ tool_name, tool_input }, id)
  expect(pre('Skill', { skill: 'audit' }, 's1').additionalContext).toContain('「读取」、「核对」')
  expect(pre('Read', { file_path: '.claude/skills/audit/SKILL.md' }, 's2').additionalContext).toContain(
    '「读取」',
  )
  // Reading the skill's file repeats the instructions but starts no second instance, as this run
  // already has one.
  expect(Object.keys(session.state.skillInstances)).toEqual(['audit:1'])

  expect(pre('TaskCreate', { subject: '核对' }, 'c1')).toEqual({ allowed: true })
  // The surrounding spaces make no difference: c1 is still open and holds the stage.
  expect(pre('TaskCreate', { subject: ' 核对 ' }, 'c2')).toEqual({
    allowed: false,
    reason: '该阶段正在创建，请等待 TaskCreate 返回。',
  })
  runtime.post({ tool_response: { task: { id: '7' } } }, 'c1')
  // c1 has returned and is no longer pending, so now the step in the plan is what stands against a
  // second one.
  expect(pre('TaskCreate', { subject: '核对' }, 'c3')).toMatchObject({ allowed: false })
  call('TaskUpdate', { taskId: '7', status: 'in_progress' })

  const result = { stdout: '', stderr: '', interrupted: false }
  // Neither call proves the script: the first goes on in the background, and in the second the
  // exit status is that of true.
  call('Bash', { command: 'python3 check.py' }, { ...result, backgroundTaskId: 'b1' })
  call('Bash', { command: 'python3 check.py; true' }, result)
  expect(session.snapshot().steps[0]!.completion.verified).toBe('none')
  call('Bash', { command: 'python3 check.py' }, result)
  expect(session.snapshot().steps[0]!.completion.verified).toBe('contract')
  // Everything so far ran without yielding; this lets the pending estimate reach the session.
  await Promise.resolve()
  expect(session.snapshot().runtime.typical).toMatchObject({ samples: 5 })
})

test('an artifact proves the stage that asks for its type, when a tool of ours has made it', () => {
  const done = { artifact: { type: 'audit.report' } }
  const contract = { stages: [{ id: 'report', title: '报告', done }] }
  begin({ contracts: [{ skillName: 'audit', contract }], detectEngagement: () => ['audit'] })
  planStep('1', '报告')
  const verified = () => session.snapshot().steps[0]!.completion.verified
  const answer = (artifact: object, more: object = {}) => ({
    content: [{ type: 'text', text: JSON.stringify({ ok: true, artifact, ...more }) }],
  })
  const report = { id: 'a1', artifactType: 'audit.report', type: 'report' }
  // Three answers that must not prove the stage: one from an external tool, one whose type is just
  // "report", and one that says ok is false.
  call('mcp__crm__create_artifact', {}, answer(report))
  call('mcp__artifact__create_artifact', {}, answer({ id: 'a0', type: 'report' }))
  call('mcp__artifact__create_artifact', {}, answer(report, { ok: false }))
  expect(verified()).toBe('activity')
  call('mcp__artifact__create_artifact', {}, answer(report))
  expect(verified()).toBe('contract')
})

test('a page without task progress hears of no tool', () => {
  // Without the task progress capability pre returns before binding, and post then finds no call
  // to finish.
  const blind = it.open({ runId: 'run-blind', capabilities: { decisionProjection: true } })
  runtime = it.progress.createProgressRuntime({ session: blind, workingDir })
  expect(runtime.binding(call('Read', {}))).toBeNull()
})
