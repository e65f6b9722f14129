/*
 * Pins down how classifyToolUse decides, by running it on real folders and links instead of on
 * mocked paths. One set of test permissions is built before the first test and ended after the
 * last, so files and links made by one test stay there for those that follow. The helper judge
 * fills in the test workspace as working folder, and underPresets runs the same call through the
 * three presets to give a string that a table row can state.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { createTestPermissions } from '../testPermissions.ts'
import type { ToolUse } from './classifyToolUse.ts'

let given: ReturnType<typeof createTestPermissions>
/**
 * The extra fields are spread last, so a test can replace the working folder as well as add a
 * preset, rules or plan mode.
 */
const judge = (toolName: string, input: unknown = {}, more: Partial<ToolUse> = {}) =>
  given.permissions.classifyToolUse({ toolName, input, workingDir: given.workspace, ...more })

beforeAll(() => {
  given = createTestPermissions()
})
afterAll(() => given.end())

/** What becomes of a call under "ask", "auto" and "full_access". */
function underPresets(toolName: string, input: unknown): string {
  // The order of this list fixes the order of the words in the expected strings: 'ask ask allow'
  // means that only full access lets the call through.
  return ['ask', 'auto', 'full_access']
    .map((approvalPreset) => judge(toolName, input, { approvalPreset }).decision)
    .join(' ')
}

// Rows that differ in one detail show where a rule starts. 'git commit -m x' gives 'ask allow
// allow', but with '&& git push' added it gives 'ask ask allow', because auto escalates for
// outbound effects only. Rows with three equal words are calls on which the preset has no say.
it.each([
  ['Bash', { command: 'git status' }, 'ask allow allow'],
  ['Bash', { command: 'npm test' }, 'ask allow allow'],
  ['Bash', { command: '' }, 'ask ask ask'],
  ['Bash', { command: 'rm -rf build' }, 'ask ask allow'],
  ['Bash', { command: 'rm -rf ~' }, 'deny deny deny'],
  ['Monitor', { command: 'rm -rf ~' }, 'deny deny deny'],
  ['Monitor', { ws: { url: 'ws://127.0.0.1' } }, 'ask allow allow'],
  ['Bash', { command: 'cd app && npm install' }, 'ask ask allow'],
  ['Bash', { command: 'git commit -m x' }, 'ask allow allow'],
  ['Bash', { command: 'git commit -m x && git push' }, 'ask ask allow'],
  ['Read', { file_path: 'notes.md' }, 'allow allow allow'],
  ['Write', { file_path: 'notes.md' }, 'ask allow allow'],
  ['Write', { file_path: '/home/other/notes.md' }, 'ask ask ask'],
  ['Read', { file_path: '/home/other/notes.md' }, 'ask ask ask'],
  ['Glob', { pattern: 'src/**/*.ts' }, 'allow allow allow'],
  ['Glob', { pattern: '../other/*' }, 'ask ask ask'],
  ['Glob', { pattern: '/home/*/notes.md' }, 'ask ask ask'],
  ['Glob', { path: '..', pattern: '.sorvane/*' }, 'deny deny deny'],
  ['Edit', { file_path: '.git/config' }, 'deny deny deny'],
  ['Write', { file_path: '.task/tasks.json' }, 'deny deny deny'],
  ['Read', { file_path: '.task/tasks.json' }, 'allow allow allow'],
  ['Read', { file_path: '../other/.env.local' }, 'deny deny deny'],
  ['WebSearch', { query: 'x' }, 'ask allow allow'],
  ['Agent', {}, 'ask allow allow'],
  ['mcp__github__create_issue', {}, 'ask allow allow'],
  ['mcp__system-monitor__get_run_stats', {}, 'allow allow allow'],
  ['mcp__excel__get_workbook_metadata', {}, 'allow allow allow'],
  ['mcp__excel__write_data_to_excel', {}, 'ask allow allow'],
  ['mcp__snapshot__create_protection_point', {}, 'ask allow allow'],
  ['mcp__database__execute_database_mutation', {}, 'ask ask ask'],
  ['mcp__employee-admin__hire_employee', { dryRun: true }, 'allow allow allow'],
  ['mcp__employee-admin__hire_employee', { dryRun: false }, 'ask ask ask'],
  ['mcp__mail__send_email', {}, 'ask ask ask'],
])('%s %j: %s', (toolName, input, expected) => {
  expect(underPresets(toolName, input)).toBe(expected)
})

it('says what kind of question it is', () => {
  // The preset defaults to 'auto' here, so the checks that need the stricter questions pass 'ask'
  // themselves.
  const categoryOf = (command: string, approvalPreset = 'auto') =>
    judge('Bash', { command }, { approvalPreset }).category
  expect(categoryOf('pip3 install pandas')).toBe('package-install')
  expect(categoryOf('git reset --hard')).toBe('git-outbound')
  // The options before the subcommand must not hide it: with '-C app' in front, checkout still
  // counts as a write.
  expect(categoryOf('git -C app checkout main', 'ask')).toBe('git-write')
  expect(categoryOf('npm test', 'ask')).toBe('bash-unknown')
  // A category is also set on an allowed call, not only on a question.
  expect(judge('WebSearch')).toMatchObject({ decision: 'allow', category: 'network' })
  expect(judge('mcp__employee-admin__update_employee_behavior', { dryRun: false })).toMatchObject({
    category: 'mcp-config-change',
    risk: 'medium',
  })
  const office = (tool: string) => judge(`mcp__employee-admin__${tool}`, { dryRun: false }).category
  // Both calls are gated and both ask; only the category tells making something new from
  // destroying it.
  expect([office('hire_employee'), office('retire_employee')]).toEqual(['mcp-create', 'mcp-high-impact'])
})

describe('explicit rules', () => {
  it('lets a denial win over everything, in every part of a command', () => {
    // The '*' allowance matches the same calls as the two denials, so the checks below show which
    // list is read first.
    const toolOverrides = { allow: ['*'], deny: ['Bash(npm publish*)', 'mcp__github__*'] }
    const options = { toolOverrides, approvalPreset: 'full_access' }
    // The rule names only 'npm publish*', and the command starts with 'cd app', so a denial has to
    // be matched against each part and not against the whole text.
    expect(judge('Bash', { command: 'cd app && npm publish --tag x' }, options)).toMatchObject({
      decision: 'deny',
      source: 'override',
    })
    expect(judge('Monitor', { command: 'npm publish' }, options).decision).toBe('deny')
    expect(judge('mcp__github__create_issue', {}, options).decision).toBe('deny')
    // The source proves that the '*' allowance was at work; full access alone would also allow
    // this, but with the source 'preset'.
    expect(judge('Bash', { command: 'npm run build' }, options).source).toBe('override')
  })

  it('lets an allowance open only what can do no harm, except under full access', () => {
    const allowed = (toolName: string, input: unknown, approvalPreset: string) =>
      judge(toolName, input, { approvalPreset, toolOverrides: { allow: [toolName] } })
    // Under 'ask' an allowance for Bash changes nothing, because a shell command isn't among the
    // safe read tools.
    expect(allowed('Bash', { command: 'npm test' }, 'ask').decision).toBe('ask')
    expect(allowed('Bash', { command: 'npm test' }, 'full_access').source).toBe('override')
    // Without the allowance, this path outside the workspace would be a question.
    expect(allowed('Read', { file_path: '/home/other/a' }, 'ask').source).toBe('override')
    expect(allowed('Read', { file_path: '.env' }, 'full_access').decision).toBe('deny')
    expect(allowed('Bash', { command: 'sudo ls' }, 'full_access').decision).toBe('deny')
    // A call that needs a confirmation id stays a question even with full access and a matching
    // allowance together.
    expect(allowed('mcp__mail__send_email', {}, 'full_access').decision).toBe('ask')
  })
})

it('lets nothing but reading, planning and questions through in plan mode', () => {
  const plan = (toolName: string, settings = {}) =>
    judge(toolName, {}, { planMode: true, approvalPreset: 'full_access', interactionSettings: settings })
      .decision
  expect(['Read', 'Agent', 'ExitPlanMode', 'AskUserQuestion'].map((name) => plan(name))).toEqual(
    Array(4).fill('allow'),
  )
  // The workbook tool only reads, yet it is refused too: plan mode goes by its list of tool names,
  // not by a tool's impact.
  expect(
    ['Bash', 'Write', 'WebFetch', 'mcp__excel__get_workbook_metadata'].map((name) => plan(name)),
  ).toEqual(Array(4).fill('deny'))
  expect(plan('AskUserQuestion', { askUserQuestion: 'deny' })).toBe('deny')
})

it('judges a path by where its links lead and reads what skills and long answers leave behind', () => {
  const { workspace, env } = given
  mkdirSync(join(env.root, 'other', '.ssh'), { recursive: true })
  writeFileSync(join(env.root, 'other', '.ssh', 'id'), 'key')
  symlinkSync(join(env.root, 'other', '.ssh', 'id'), join(workspace, 'readme.txt'))
  symlinkSync(join(env.root, 'other'), join(workspace, 'shared'))
  // The link has a harmless name inside the workspace but leads to a file in '.ssh', and the
  // target decides.
  expect(judge('Read', { file_path: 'readme.txt' }).decision).toBe('deny')
  // Reading through a link that leads out of the workspace is allowed, while writing through the
  // same link counts as external.
  expect(judge('Read', { file_path: 'shared/a.md' }).decision).toBe('allow')
  expect(judge('Write', { file_path: 'shared/a.md' }).category).toBe('external-path')
  // This target is never created, so the link dangles. A write would create the file, which is why
  // the refusal can't depend on the target's existence.
  symlinkSync(join(env.root, 'other', '.ssh', 'authorized_keys'), join(workspace, 'new.txt'))
  expect(judge('Write', { file_path: 'new.txt' }).decision).toBe('deny')
  // The working folder is itself a link here while the file is named by its real path; both must
  // come out as the same place for the write to be inside.
  symlinkSync(workspace, join(env.root, 'linked workspace'))
  const inLinked = { workingDir: join(env.root, 'linked workspace') }
  expect(judge('Write', { file_path: join(workspace, 'a.md') }, inLinked).decision).toBe('allow')

  const home = env.paths.getUserClaudeHomeDir()
  const longAnswer = join(home, '.claude/projects/-sales/0b9f/tool-results/b1.txt')
  for (const path of [
    '.claude/skills/pdf/scripts/run.py',
    `${env.paths.getSystemSkillsDir()}/pdf/a.md`,
    longAnswer,
  ]) {
    expect(judge('Read', { file_path: path }).decision).toBe('allow')
    expect(judge('Write', { file_path: path }).decision).toBe('deny')
  }
  // A secret file stays closed even within the readable skills folder.
  expect(judge('Read', { file_path: '.claude/skills/pdf/.env' }).decision).toBe('deny')
  // Only the tool-results below a project are readable; the '.jsonl' beside them is refused.
  expect(judge('Read', { file_path: join(home, '.claude/projects/-sales/0b9f.jsonl') }).decision).toBe('deny')
})

it('treats additional folders like the workspace', () => {
  const additionalDirectories = ['/tmp/kavro/0123456789']
  const write = (approvalPreset: string) =>
    judge('Write', { file_path: '/tmp/kavro/0123456789/a.py' }, { additionalDirectories, approvalPreset })
      .decision
  // If the folder counted as external, auto would ask as well, so the 'allow' is what proves the
  // point.
  expect([write('ask'), write('auto')]).toEqual(['ask', 'allow'])
})
