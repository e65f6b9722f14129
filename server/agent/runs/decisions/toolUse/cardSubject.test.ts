import { expect, test } from 'vitest'
import { createMcpCardLabels } from '../../../permissions/cards/mcpCardLabels.ts'
import { getSystemToolUserLabel } from '../../../tools/registry/systemToolRegistry.ts'
import { type CardSubjectNeeds, inferPermissionAction, inferPermissionTarget } from './cardSubject.ts'

/**
 * Knows a single database, `c1`, and activates for the session unless the call says otherwise.
 */
const needs: CardSubjectNeeds = {
  permissions: createMcpCardLabels({ tools: { getSystemToolUserLabel } }),
  connectors: {
    resolveDefaultActivationScope: () => 'session',
    describeDatabase: (id) => (id === 'c1' ? '「正式库」的数据库 crm（10.0.0.5）' : null),
  },
}

// Each row gives the tool, its input, the expected summary and the expected target. The database
// row also carries a `path`, to show that the database's description wins over it.
test.each<[string, object, string, object]>([
  ['WebSearch', { query: ' 天气 ' }, '搜索网络资源', { kind: 'search-query', label: '天气', query: '天气' }],
  ['LS', { path: '/ws' }, '读取或搜索工作区内容', { kind: 'directory', label: '/ws', path: '/ws' }],
  [
    'WebFetch',
    { url: 'https://a.test/x' },
    '访问网页内容',
    { kind: 'url', label: 'https://a.test/x', url: 'https://a.test/x', domain: 'a.test' },
  ],
  ['mcp__crm__save', { path: 'a.txt' }, '使用外部扩展工具', { kind: 'file', label: 'a.txt', path: 'a.txt' }],
  ['mcp__crm__save', {}, '使用外部扩展工具', { kind: 'mcp', label: '外部扩展「crm」的「save」' }],
  [
    'mcp__database__execute_database_mutation',
    { connectorInstanceId: 'c1', path: '/x' },
    '修改数据库',
    { kind: 'mcp', label: '「正式库」的数据库 crm（10.0.0.5）' },
  ],
  ['Skill', {}, '使用工具 Skill', { kind: 'unknown', label: 'Skill' }],
])('the card of %s with %o', (toolName, input, summary, target) => {
  const call = { toolName, input, plan: null }
  expect(inferPermissionAction(needs, {}, call).summary).toBe(summary)
  expect(inferPermissionTarget(needs, call)).toEqual(target)
})

test('the card of a connector says how long it stays on', () => {
  const toolName = 'mcp__connector-activation__activate_connector'
  const summaryOf = (input: object) =>
    inferPermissionAction(needs, {}, { toolName, input, plan: null }).summary
  expect(summaryOf({ key: ' crm ' })).toBe('启用企业连接器 crm（仅本次会话有效）')
  // The scope is read whatever its case, and a missing key leaves no gap in the sentence.
  expect(summaryOf({ scope: 'Workspace' })).toMatch(/^启用企业连接器（对该工作空间后续所有会话持续生效/)
})
