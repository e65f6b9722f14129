import { afterAll, beforeAll, expect, it } from 'vitest'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import { createTestPermissions } from '../testPermissions.ts'
import { getPermissionCardCopy } from './permissionCards.ts'
import { buildSdkEscalation, summarizeSdkEscalationForAudit } from './sdkEscalation.ts'

let given: ReturnType<typeof createTestPermissions>
beforeAll(() => {
  given = createTestPermissions()
})
afterAll(() => given.end())

const PLAYBOOK = 'mcp__workspace-admin__apply_org_playbook'
const plan = {
  summary: { plan: { summary: { playbook: { name: '零售门店' }, toolServers: ['notes：node notes.js'] } } },
} as unknown as ConfirmationPlan

it('says what a playbook builds, by its name where one is known', () => {
  const what = (call: object) =>
    getPermissionCardCopy('mcp-high-impact', { toolName: PLAYBOOK, ...call })?.what
  expect(what({ plan })).toMatch(/按蓝图「零售门店」组建团队.*notes：node notes\.js$/)
  expect(what({ input: { playbookId: ' retail ' } })).toContain('「retail」')
  expect(what({})).toContain('按组织蓝图组建团队')
})

it('names the programs that come with an update or a changed tool server, and says which workspace goes for good', () => {
  const what = (tool: string, summary: object) => {
    const plan = { summary } as unknown as ConfirmationPlan
    return getPermissionCardCopy('mcp-config-change', { toolName: `mcp__workspace-admin__${tool}`, plan })
  }
  const update = { changes: [{}], toolServers: ['notes：node notes.js'] }
  const updating = { playbook: { name: '零售门店' }, targetVersion: '2.0.0', plan: update }
  expect(what('update_org_playbook', updating)?.what).toMatch(
    /「零售门店」更新到 2\.0\.0.*notes：node notes\.js$/,
  )
  const after = { type: 'stdio', command: 'node', args: ['notes.js'], url: '', envNames: ['KEY'] }
  const change = { change: 'update', name: 'notes', after }
  expect(what('configure_workspace_mcp', change)?.what).toMatch(
    /修改工具服务「notes」.*：node notes\.js（.*KEY）$/,
  )
  const leaving = { plan: { action: 'delete', displayName: '账房', message: '' } }
  expect(what('manage_workspace_lifecycle', leaving)).toMatchObject({
    what: expect.stringContaining('彻底删除工作空间「账房」'),
    worstCase: expect.stringContaining('无法恢复'),
  })
})

it('says of a restored protection point that it can be taken back, not that something may be lost', () => {
  const call = { toolName: 'mcp__snapshot__restore_protection_point' }
  expect(getPermissionCardCopy('mcp-high-impact', call)?.worstCase).toContain('可以再恢复回来')
})

it('lists the rules of conduct that change and how they come back', () => {
  const copy = getPermissionCardCopy('mcp-config-change', {
    toolName: 'mcp__employee-admin__update_employee_behavior',
    input: { changes: [{ op: 'add', content: '先核对金额' }, { op: 'remove', id: 'tone' }, { op: 'x' }] },
  })
  expect(copy?.what).toMatch(/新增：先核对金额；移除：tone；调整：一条准则$/)
  expect(copy?.worstCase).toContain('恢复历史版本')
})

it('tells how a change is taken back where the tool says so', () => {
  const worstCase = (undo: string) => getPermissionCardCopy('mcp-reversible-write', { undo })?.worstCase
  expect(worstCase(' 在设置里恢复 ')).toBe('改动可以撤销（在设置里恢复），不会对外发送')
  expect(worstCase(' ')).toBe(getPermissionCardCopy('mcp-reversible-write')?.worstCase)
  expect(getPermissionCardCopy('toString')).toBeNull()
})

it('never shows the identifier of a tool', () => {
  const { describeMcpPermissionAction, describeMcpPermissionTarget } = given.permissions
  const labels = (toolName: string) => [
    describeMcpPermissionAction(toolName).summary,
    describeMcpPermissionTarget(toolName, {}, plan).label,
  ]
  expect(labels('mcp__mail__send_email')).toEqual(['发送邮件', '发送邮件'])
  expect(labels(PLAYBOOK)).toEqual(['应用组织蓝图', '零售门店'])
  expect(labels('mcp__github__create_issue')).toEqual([
    '使用外部扩展工具',
    '外部扩展「github」的「create issue」',
  ])
})

it('names whom and what a change concerns, of which the call has only the identifiers', () => {
  const label = (tool: string, summary: object) => {
    const plan = { summary } as unknown as ConfirmationPlan
    return given.permissions.describeMcpPermissionTarget(`mcp__${tool}`, { employeeId: 'emp-1' }, plan).label
  }
  const assigning = { employeeName: '小王', workspaceDisplayName: '账房' }
  expect(label('employee-admin__assign_employee', assigning)).toBe('派驻数字员工「小王」「账房」')
  expect(label('employee-admin__rollback_employee_behavior', { employee: { name: '小王' } })).toMatch(
    /「小王」$/,
  )
  expect(label('employee-admin__retire_employee', { name: '小王' })).toBe('让数字员工退役「小王」')
  expect(label('mail__draft', {})).not.toContain('「」')
})

it('shows why the engine asks, without colours and not at any length', () => {
  const escalation = buildSdkEscalation({
    decisionReason: `\u001b[31m${'a'.repeat(600)}\u001b[0m`,
    blockedPath: '\u001b[0m\u0007',
    matchedAskRule: { source: 'flagSettings', toolName: '' },
  })
  expect(escalation).toEqual({
    decisionReason: `${'a'.repeat(500)}…`,
    ruleForced: { source: 'flagSettings' },
  })
  expect(summarizeSdkEscalationForAudit(escalation)).toEqual({
    sdkDecisionReason: 'a'.repeat(200),
    sdkRuleForced: true,
  })
  expect(buildSdkEscalation({ toolUseID: 'x' })).toBeNull()
  expect(summarizeSdkEscalationForAudit(null)).toEqual({})
})
