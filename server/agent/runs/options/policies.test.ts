/*
 * Pins down how loosely shaped run settings become definite ones: which source wins, what counts
 * as a valid number and where limits cut in. The functions under test are pure, taking environment
 * variables as a plain object, so no case touches the real environment or the disk.
 */
import { expect, it } from 'vitest'
import {
  buildInteractionSettings,
  buildToolSettings,
  normalizeAdditionalDirectories,
  resolveRunMcpTimeoutEnv,
  watchdogLimits,
} from './policies.ts'

// The engine gives no allow list, so that one comes from the tool policy, trimmed and without
// doubles, while the deny list is the engine's.
it('reads the tool settings from wherever they stand, the engine’s own first', () => {
  const mode = 'bypassPermissions'
  expect(
    buildToolSettings(
      {
        permissionMode: 'default',
        toolPolicy: { skipPermissions: false, allowedTools: ['Read', ' Read', ''] },
      },
      { permissionMode: mode, disallowedTools: ['Bash'] },
    ),
  ).toEqual({
    permissionMode: mode,
    approvalPreset: 'auto',
    planMode: false,
    toolOverrides: { allow: ['Read'], deny: ['Bash'] },
    allowedTools: ['Read'],
    disallowedTools: ['Bash'],
    skipPermissions: true,
    enableMcpAutoAuth: true,
  })
  // Without a mode the flag itself decides, and just the boolean true counts, not the text 'true'.
  const withoutMode = { toolPolicy: { skipPermissions: 'true' as never, enableMcpAutoAuth: false } }
  expect(buildToolSettings(withoutMode)).toMatchObject({
    permissionMode: null,
    skipPermissions: false,
    enableMcpAutoAuth: false,
  })
  // The execution policy outranks the mode on the request, so bypassPermissions is passed over and
  // nothing is skipped.
  expect(
    buildToolSettings({ executionPolicy: { permissionMode: 'plan' }, permissionMode: mode }),
  ).toMatchObject({
    permissionMode: 'plan',
    planMode: true,
    skipPermissions: false,
  })
})

it('lets no tool call time out while the user thinks about a question', () => {
  const settings = buildInteractionSettings({ interactionPolicy: { askUserQuestion: 'always' } }, {})
  expect(settings).toMatchObject({ askUserQuestion: 'manual', autoStrategy: 'recommended', timeoutMs: null })
  // The configured 900000 is a quarter of an hour; manual questions raise it to the longer limit.
  const { mcpTimeoutMs, mcpToolTimeoutMs } = resolveRunMcpTimeoutEnv(settings, { MCP_TOOL_TIMEOUT: '900000' })
  expect(Number(mcpToolTimeoutMs)).toBeGreaterThan(86_400_000)
  // A server that never connects would hold up the first turn for as long as this.
  expect(Number(mcpTimeoutMs)).toBeLessThan(300_000)

  const timeoutsWith = (variables: Record<string, string>) =>
    Object.values(resolveRunMcpTimeoutEnv({ askUserQuestion: 'auto' }, variables))
  // Neither text is a positive whole number, so both defaults apply.
  expect(timeoutsWith({ MCP_TIMEOUT: 'soon', MCP_TOOL_TIMEOUT: '1.5' })).toEqual(['60000', '300000'])
  expect(timeoutsWith({ MCP_TIMEOUT: '90000', MCP_TOOL_TIMEOUT: '9999999999' })).toEqual([
    '90000',
    '2147483647',
  ])
})

it('gives a tool longer than the agent, and never more than a timer can hold', () => {
  // The largest of 1800000, 3 × 300000 and 0 + 300000 wins.
  expect(watchdogLimits(300_000, {})).toEqual({ livenessTimeoutMs: 300_000, toolSilenceTimeoutMs: 1_800_000 })
  const limits = watchdogLimits(300_000, { MCP_TOOL_TIMEOUT: '2147483647' })
  expect(limits.toolSilenceTimeoutMs).toBe(2_147_483_647)
})

it('collects the directories beside the workspace, each once', () => {
  const fileAccess = {
    paths: ['data', '/shared', ' ', 7],
    directories: ['/shared', '.'],
    allowedPaths: 'none',
  }
  // '/shared' comes first because the `directories` list is read before `paths`; '.' is the
  // workspace itself, and the blank, the 7 and the bare text 'none' drop out.
  expect(normalizeAdditionalDirectories(fileAccess, '/w')).toEqual(['/shared', '/w/data'])
  expect(normalizeAdditionalDirectories('../other', '/w/sales')).toEqual(['/w/other'])
  expect(normalizeAdditionalDirectories(['/w/'], '/w')).toEqual([])
  expect(normalizeAdditionalDirectories(null, '/w')).toEqual([])
})
