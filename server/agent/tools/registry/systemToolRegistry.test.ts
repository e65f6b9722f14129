/*
 * Holds the table of built-in tools and the classifier of calls to their rules. It works on the
 * real table, so a new row comes under the row checks without a change here. The first group
 * covers the rows, the filters and the lookup by called name; the second feeds calls to the
 * classifier, which looks each tool up in that same table.
 */
import { describe, expect, it } from 'vitest'
import {
  getSystemToolMetadata,
  getSystemToolMetadataForMcpToolName,
  getSystemToolUserLabel,
  listConfirmationGatedMcpToolNames,
  listSystemMcpToolNames,
  listSystemTools,
} from './systemToolRegistry.ts'
import { classifyToolImpact } from './toolImpact.ts'

/**
 * Plays an organisation that prescribes a single connector, `prescribed`. The check for database
 * changes keeps its default, which takes every mutation for a real one.
 */
const classify = (name: string, input: unknown = null) =>
  classifyToolImpact(name, input, (key) => key === 'prescribed')

describe('the table of built-in tools', () => {
  it('holds together in every row', () => {
    const tools = listSystemTools()
    for (const tool of tools) {
      const { audit } = tool
      const name = `${tool.server}/${tool.name}`
      expect(tool.readOnly, `${name}: a reading tool has no other impact`).toBe(
        audit.operationImpact === 'read_only',
      )
      // The classifier asks for confirmation on either flag, so a reading row with one of them
      // would come out as read-only and yet high impact.
      if (tool.readOnly) expect(tool.requiresConfirmation || tool.destructive, name).toBe(false)
      expect(tool.requiresConfirmation, `${name}: a token without a question`).toBe(
        audit.requiresConfirmationId || name === 'database/execute_database_mutation',
      )
      expect(audit.operationFamily !== undefined, `${name}: gated changes are judged by family`).toBe(
        audit.requiresConfirmationId,
      )
      expect(tool.userLabel, name).toMatch(/^[^_]+$/)
    }
    // Two rows with one called name would both be listed, while the lookup map would keep only the
    // later.
    expect(new Set(listSystemMcpToolNames()).size).toBe(tools.length)
  })

  it('keeps the assistant and the workspace agents apart', () => {
    const names = (actor: string) => new Set(listSystemMcpToolNames({ actor }))
    const assistant = names('mivo')
    const agent = names('workspace_agent')
    expect(assistant.has('mcp__employee-admin__hire_employee')).toBe(true)
    expect(agent.has('mcp__employee-admin__hire_employee')).toBe(false)
    expect(assistant.has('mcp__mail__send_email')).toBe(false)
    // An actor list on a row replaces its server's: this server admits both actors, but two of its
    // rows narrow that to workspace agents and one to the assistant.
    expect(listSystemMcpToolNames({ toolPack: 'academy', actor: 'mivo' })).toEqual([
      'mcp__academy__get_lesson_state',
      'mcp__academy__record_triage_choice',
    ])
  })

  it('finds a tool by the name that the model uses', () => {
    // No row has this name, so the lookup falls back to the server's `*` row. `git` has no such
    // row, which is why `push` finds nothing.
    expect(getSystemToolMetadataForMcpToolName('mcp__excel__write_data_to_excel')?.toolPack).toBe(
      'spreadsheet',
    )
    expect(getSystemToolMetadataForMcpToolName('mcp__git__push')).toBeNull()
    expect(getSystemToolMetadataForMcpToolName('mcp_git_get_git_summary')).toBeNull()
    expect(getSystemToolUserLabel('mcp__mail__send_email')).toBe('发送邮件')
  })

  it('hands out copies', () => {
    getSystemToolMetadata('mail', 'send_email')!.audit.requiresConfirmationId = false
    // Servers share one actor array, so without a copy this push would admit the assistant to all
    // that use it.
    listSystemTools({ server: 'mail' })[0]!.allowedActors.push('mivo')
    expect(listConfirmationGatedMcpToolNames()).toContain('mcp__mail__send_email')
    expect(listSystemTools({ server: 'mail', actor: 'mivo' })).toEqual([])
  })
})

describe('what a call does', () => {
  const activate = 'mcp__connector-activation__activate_connector'
  // The last three columns are the impact, whether to confirm, and high impact. `dryRun` changes
  // nothing, as the classifier doesn't read it; the spaces around `prescribed` are trimmed before
  // the key is compared.
  it.each([
    ['mcp__mail__send_email', null, 'read_write', true, true],
    ['mcp__mail__draft_email', null, 'read_write', false, true],
    ['mcp__mail__get_mail_status', null, 'read_only', false, false],
    ['mcp__snapshot__create_protection_point', null, 'read_write', false, true],
    ['mcp__snapshot__restore_protection_point', { dryRun: true }, 'read_write', true, true],
    ['mcp__ledger__record_fact', { actorKind: 'rule' }, 'read_write', false, true],
    ['mcp__ledger__record_fact', { actorKind: 'human' }, 'read_write', true, true],
    ['mcp__excel__write_data_to_excel', null, 'read_write', false, true],
    ['mcp__excel__create_workbook', null, 'read_write', false, true],
    ['mcp__excel__get_workbook_metadata', null, 'read_only', false, false],
    // Reads by one word and writes by another: the writing counts.
    ['mcp__excel__copy_and_list', null, 'read_write', false, true],
    [activate, { key: ' prescribed ' }, 'config_change', false, false],
    [activate, { key: 'crm' }, 'config_change', true, true],
    [activate, null, 'config_change', true, true],
    ['mcp__connector-activation__deactivate_connector', { key: 'crm' }, 'config_change', false, true],
    ['mcp__somebody__delete_everything', null, 'unknown', false, false],
    ['Bash', null, 'unknown', false, false],
  ])('%s with %j', (name, input, operationImpact, requiresConfirmation, highImpact) => {
    expect(classify(name, input)).toMatchObject({ operationImpact, requiresConfirmation, highImpact })
  })
})
