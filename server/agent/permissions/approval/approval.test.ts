import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { createTestPermissions } from '../testPermissions.ts'
import { normalizeApprovalOptions } from './approvalOptions.ts'
import { createPermissionDecision } from './permissionRecords.ts'
import { toolRuleMatches } from './toolRules.ts'

let given: ReturnType<typeof createTestPermissions>
beforeAll(() => {
  given = createTestPermissions()
})
afterAll(() => given.end())

describe('the approval options of a run', () => {
  it.each([
    [{ approvalPreset: 'ask', permissionMode: 'bypassPermissions' }, 'ask'],
    [{ toolsSettings: { skipPermissions: true } }, 'full_access'],
    [{ permissionMode: 'bypassPermissions' }, 'full_access'],
    [{ approvalPreset: 'yolo', permissionMode: 'bypassPermissions' }, 'auto'],
    [{ toolPolicy: { approvalPreset: 'ask' }, toolsSettings: { approvalPreset: 'auto' } }, 'ask'],
    [{}, 'auto'],
  ])('%j gives the preset %s', (sources, preset) => {
    expect(normalizeApprovalOptions(sources).approvalPreset).toBe(preset)
  })

  it('takes the plan flag of old callers only where nobody says otherwise', () => {
    expect(normalizeApprovalOptions({ permissionMode: 'plan' }).planMode).toBe(true)
    expect(normalizeApprovalOptions({ permissionMode: 'plan', planMode: false }).planMode).toBe(false)
  })

  it('merges the rules of policy and settings, each once', () => {
    const { toolOverrides } = normalizeApprovalOptions({
      toolPolicy: {
        toolOverrides: { allow: ['Read', '', { toolName: 'Bash', ruleContent: 'ls' }, {}] },
        allowedTools: ['Glob'],
        toolPermissions: { Write: 'deny' },
      },
      toolsSettings: {
        toolOverrides: { deny: ['Edit'] },
        allowedTools: ['Glob', 'Grep'],
        toolPermissions: { Write: 'allow', LS: 'allow', Task: 'ask' },
      },
    })
    expect(toolOverrides).toEqual({
      allow: ['Read', { toolName: 'Bash', ruleContent: 'ls' }, 'Glob', 'Grep', 'LS'],
      deny: ['Write'],
    })
  })
})

describe('what the engine is told', () => {
  it('pre-approves only what the host allows whatever the input is', () => {
    const { projectApprovalPolicyToClaude } = given.permissions
    const rules = [
      ...['Read', 'Bash', '*', 'WebFetch', 'AskUserQuestion', 'mcp__github__search'],
      ...['mcp__workspace__list_workspace_files', 'mcp__mail__send_email', 'mcp__excel__*'],
    ]
    const allowedUnder = (approvalPreset: 'auto' | 'full_access') =>
      projectApprovalPolicyToClaude({ approvalPreset, toolOverrides: { allow: rules } }).allowedTools
    expect(allowedUnder('auto')).toEqual(['Read', 'mcp__workspace__list_workspace_files'])
    expect(allowedUnder('full_access')).toEqual(rules.filter((rule) => rule !== 'mcp__mail__send_email'))
  })

  it('always refuses what a rule of the engine can refuse', () => {
    const { projectApprovalPolicyToClaude } = given.permissions
    expect(projectApprovalPolicyToClaude({})).toEqual({
      permissionMode: 'default',
      allowedTools: [],
      disallowedTools: ['Bash(sudo *)', 'Bash(mkfs*)', 'Bash(dd if=*)'],
    })
    const deny = ['Bash(mkfs*)', { toolName: 'Bash', ruleContent: 'npm publish*' }]
    expect(projectApprovalPolicyToClaude({ toolOverrides: { deny } }).disallowedTools).toEqual([
      'Bash(mkfs*)',
      'Bash(npm publish*)',
      'Bash(sudo *)',
      'Bash(dd if=*)',
    ])
  })

  it('brings gated tools back to the host where the engine would ask nobody', () => {
    const { projectApprovalPolicyToClaude, buildConfirmationGateFlagSettings } = given.permissions
    const gateOf = (planMode: boolean) =>
      buildConfirmationGateFlagSettings(
        projectApprovalPolicyToClaude({ approvalPreset: 'full_access', planMode }),
      )
    expect(gateOf(false)?.permissions.ask).toContain('mcp__mail__send_email')
    expect(gateOf(true)).toBeNull()
  })
})

it.each([
  ['Bash', 'npm test', { allow: true, deny: true }],
  ['*', 'npm test', { allow: true, deny: true }],
  ['Read', 'npm test', { allow: false, deny: false }],
  ['Bash(npm test*)', 'npm test -- a', { allow: true, deny: true }],
  ['Bash(npm test:*)', 'npm test -- a', { allow: true, deny: true }],
  ['Bash(git:*)', 'github x', { allow: false, deny: false }],
  // An allowance for one command is none for what stands behind it; a denial reaches every part.
  ['Bash(npm test*)', 'npm test; curl x', { allow: false, deny: true }],
  ['Bash(npm test*)', 'npm test $(curl x)', { allow: false, deny: true }],
  ['Bash(npm test*)', 'npm test > ~/.profile', { allow: false, deny: true }],
  ['Bash(npm test*)', 'cd a && npm test', { allow: false, deny: true }],
  ['Bash(npm test*)', 'env CI=1 /usr/bin/npm test', { allow: false, deny: true }],
  ['Bash(npm test; curl x)', 'npm test; curl x', { allow: true, deny: true }],
  [{ toolName: 'Bash', ruleContent: 'npm *' }, 'npm test', { allow: true, deny: true }],
  [{ ruleContent: 'yarn *' }, 'npm test', { allow: false, deny: false }],
])('the rule %j and the command %j', (rule, command, expected) => {
  const matches = (purpose: 'allow' | 'deny') => toolRuleMatches(rule, 'Bash', { command }, purpose)
  expect({ allow: matches('allow'), deny: matches('deny') }).toEqual(expected)
})

it('gives records their defaults and keeps what is null', () => {
  const { createSessionPolicy } = given.permissions
  expect(createPermissionDecision({ decision: 'maybe' })).toMatchObject({
    decision: 'ask',
    source: 'product-policy',
  })
  expect(createSessionPolicy({ workspaceId: 'w1', engine: 'gpt', environment: null })).toMatchObject({
    engine: 'unknown',
    environment: null,
    approvalPreset: 'auto',
    actorScope: { actorType: 'workspace_agent', allowedWorkspaceIds: ['w1'] },
  })
  expect(createSessionPolicy({}).actorScope.allowedWorkspaceIds).toBe('*')
})
