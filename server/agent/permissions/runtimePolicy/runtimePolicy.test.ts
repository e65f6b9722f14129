/*
 * Checks the runtime policy from the tool call to what follows from it: the decision, the hook's
 * answer, the log entry and the hints for the next run. Most calls go through the judge helper,
 * which wraps a command as a Bash call with the document tools available, as the rule on PDF
 * library installs requires. Two tests stand apart: one bounds the CPU time spent on a very long
 * pipe, the other covers how a mode is normalized and where it comes from.
 */
import { expect, it } from 'vitest'
import { normalizePolicyMode, resolveWorkspaceRuntimePolicyMode } from './policyMode.ts'
import {
  createWorkspaceRuntimePolicyHookOutput,
  evaluateWorkspaceRuntimePolicy,
  logWorkspaceRuntimePolicyHit,
  type PolicyCall,
  runtimeHintsFromPolicyResult,
} from './workspaceRuntimePolicy.ts'

const judge = (command: string, more: Partial<PolicyCall> = {}) =>
  evaluateWorkspaceRuntimePolicy({
    toolName: 'Bash',
    input: { command },
    documentMcpAvailable: true,
    ...more,
  })

// A row holds a command, the rule it hits or null, and the decisions under `warn` and `enforce`.
// `deny deny` marks a rule with alwaysDeny, `warn warn` one that sets its own decision to warn,
// and `warn deny` one that leaves the decision to the mode.
it.each([
  ['cat report.pdf', 'pdf_direct_read', 'deny deny'],
  ['A=1 /usr/bin/head -c 100 "my report.PDF"', 'pdf_direct_read', 'deny deny'],
  ['pdftotext report.pdf - | tail -20', null, ''],
  ['cat a.pdf b.pdf > all.pdf', null, ''],
  ['cat report.pdf | pdftotext - out.txt', null, ''],
  [
    'python3 -c "import pandas; pandas.read_excel(\'a.xlsx\')"',
    'script_before_spreadsheet_inspection',
    'warn warn',
  ],
  ['head -5 sales.csv', 'script_before_spreadsheet_inspection', 'warn warn'],
  ['ls *.csv', null, ''],
  ['pip install pdfplumber==0.11', 'pdf_library_install_before_document_mcp', 'warn warn'],
  ['git status --short', 'git_status_bash', 'warn deny'],
  ['git commit -m status', null, ''],
  ['ls -R .output', 'recursive_ls_artifact_path', 'warn deny'],
  ['tree .kavro/artifacts', 'tree_artifact_path', 'warn deny'],
  ['rg --files ../.system', 'rg_files_sensitive_path', 'warn deny'],
  ['cat ../.system/users/default/a.json', 'sensitive_system_state_read', 'warn deny'],
  ['ls ../.system', 'sensitive_system_state_enumeration', 'warn deny'],
  ['cat .claude/skills/pdf/SKILL.md', null, ''],
  ['echo "cat report.pdf"', null, ''],
])('%s: %s', (command, ruleId, decisions) => {
  const [warned, enforced] = [judge(command), judge(command, { policyMode: 'enforce' })]
  expect(warned).toMatchObject(ruleId ? { ruleId } : { matched: false })
  if (ruleId) expect(`${warned.decision} ${enforced.decision}`).toBe(decisions)
  // `off` silences the shell rules, the one for PDF files included, in contrast to the image rule
  // for Read.
  expect(judge(command, { policyMode: 'off' }).matched).toBe(false)
})

it('keeps PDF files and, from models that see none, images out of the history', () => {
  const read = (path: string, more: Partial<PolicyCall> = {}) =>
    evaluateWorkspaceRuntimePolicy({ toolName: 'Read', input: { file_path: path }, ...more })
  expect(read('a.pdf')).toMatchObject({ decision: 'deny', alwaysDeny: true, documentMcpAvailable: false })
  expect([null, true].map((modelSupportsVision) => read('a.png', { modelSupportsVision }).decision)).toEqual([
    'allow',
    'allow',
  ])
  const blind = { modelSupportsVision: false, policyMode: 'off' } as const
  expect(read('a.png', { ...blind, ocrServerNames: ['ocr', 'scan'] })).toMatchObject({
    decision: 'deny',
    severity: 'high',
    recommendedTool: 'mcp__ocr__*',
    guidance: expect.stringContaining('（ocr、scan）'),
  })
  expect(read('a.png', blind)).toMatchObject({ recommendedTool: 'OCR MCP' })
  expect(read('logo.svg', blind).decision).toBe('allow')
  // A Read without input has to end as no hit and not as an exception.
  expect(evaluateWorkspaceRuntimePolicy({ toolName: 'Read' }).matched).toBe(false)
})

it('answers the engine for one call and never ends the turn', () => {
  expect(createWorkspaceRuntimePolicyHookOutput(judge('ls'))).toEqual({ continue: true })
  const refused = createWorkspaceRuntimePolicyHookOutput(judge('cat a.pdf'))
  // A refusal carries no `continue` at all; the permission decision stops this one call.
  expect(refused).not.toHaveProperty('continue')
  // Since `.` matches no line break, the pattern holds the text to three lines: verdict with
  // reason, guidance, recommended tool. A line break inside the guidance would fail it.
  expect(refused.hookSpecificOutput).toMatchObject({
    permissionDecision: 'deny',
    permissionDecisionReason: expect.stringMatching(
      /^Runtime Policy deny: .*\n.*\nRecommended tool: mcp__document__inspect_pdf$/,
    ),
  })
  const advised = createWorkspaceRuntimePolicyHookOutput(judge('git log'))
  expect(advised).toMatchObject({ continue: true, hookSpecificOutput: { hookEventName: 'PreToolUse' } })
})

it('logs a hit without what the user works on, and offers the better tool next time', () => {
  const lines: unknown[] = []
  const log = { info: (...line: unknown[]) => lines.push(line), warn: () => {}, error: () => {} }
  const hit = judge('cat customers.pdf')
  logWorkspaceRuntimePolicyHit(log, hit, { conversationId: 'c1', source: 'PreToolUse' })
  logWorkspaceRuntimePolicyHit(log, judge('ls'))
  expect(lines).toHaveLength(1)
  // `cat customers.pdf` has 17 characters; the length is logged in place of the text.
  expect(JSON.stringify(lines)).toContain('"commandLength":17')
  expect(JSON.stringify(lines)).not.toContain('customers')

  const hintOf = (command: string) =>
    runtimeHintsFromPolicyResult(judge(command), { at: '2026-01-01T00:00:00.000Z' })
  expect(hintOf('git diff')).toMatchObject({
    git: {
      matchedBy: 'runtime_policy',
      evidence: { ruleId: 'git_diff_bash' },
      updatedAt: '2026-01-01T00:00:00.000Z',
    },
  })
  // The last two give no hint for different reasons: `head a.csv` hits the spreadsheet rule, for
  // which no hint exists, and `ls` hits nothing.
  const commands = ['cat a.pdf', 'tree .output', 'ls -R ../.system', 'head a.csv', 'ls']
  expect(commands.map((command) => Object.keys(hintOf(command) ?? {})[0])).toEqual([
    ...['document', 'artifact', 'runtime'],
    ...[undefined, undefined],
  ])
})

it('stays fast on a pipe without end', () => {
  // Of this thread alone: the machine may be busy with other things.
  const start = process.threadCpuUsage()
  // All 3001 commands are raw readers, so no converter ends the search early and the PDF rule
  // still has to match.
  expect(judge(`cat a.pdf ${'| cat '.repeat(3000)}`).matched).toBe(true)
  const { user, system } = process.threadCpuUsage(start)
  // The usage comes in microseconds, so the bound is 3000 milliseconds of CPU time.
  expect((user + system) / 1000).toBeLessThan(3000)
})

it('takes its mode from the run, else from the environment', () => {
  // Case and surrounding spaces don't matter, and a word that is not recognized, such as `strict`,
  // falls back to `warn`.
  expect(['DENY', ' block ', 'enforce', '0', 'disabled', 'strict'].map(normalizePolicyMode)).toEqual([
    ...['enforce', 'enforce', 'enforce', 'off', 'off', 'warn'],
  ])
  const variables = { AGENT_WORKSPACE_RUNTIME_POLICY_MODE: 'enforce' }
  expect(resolveWorkspaceRuntimePolicyMode(variables, {})).toBe('enforce')
  const run = { executionPolicy: { runtimePolicy: { workspace: { mode: 'off' } } } }
  expect(resolveWorkspaceRuntimePolicyMode(variables, run)).toBe('off')
})
