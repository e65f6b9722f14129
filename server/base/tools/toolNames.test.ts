/*
 * Checks which server is read out of a tool name and whether it counts as external; a name without
 * a server part, such as `mcp__mail` or `Bash`, gives null and isn't external.
 */
import { expect, it } from 'vitest'
import { isExternalToolName, mcpServerOfToolName } from './toolNames.ts'

it.each([
  ['mcp__mail__send_email', 'mail', false],
  ['mcp__interaction__ask_user_question', 'interaction', false],
  ['mcp__my_crm__find__customer', 'my_crm', true],
  // Runs in a program of its own.
  ['mcp__excel__create_workbook', 'excel', true],
  ['mcp__mail', null, false],
  ['Bash', null, false],
  [undefined, null, false],
])('%s belongs to %s', (toolName, server, isExternal) => {
  expect([mcpServerOfToolName(toolName), isExternalToolName(toolName)]).toEqual([server, isExternal])
})
