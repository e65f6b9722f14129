/*
 * Pins down how far a yes for the session reaches. Sample calls are turned into grants, and these
 * are matched against later calls, described to the user, translated into rules for the engine and
 * kept under conversation keys. The samples differ mainly in what the engine suggested for them,
 * since the rules of a grant start from there.
 */
import { expect, test } from 'vitest'
import type { PermissionUpdate } from '../../../live/agentSdk.ts'
import type { ToolCall } from '../toolUse/toolCall.ts'
import { buildPermissionGrant, engineSessionRules, grantMatchesTool } from './permissionGrant.ts'
import { createSessionGrants } from './sessionGrants.ts'

/**
 * The suggestion aims at the local settings on purpose: a later test expects the same rule to come
 * out with the session as its destination.
 */
const suggestRule = (toolName: string, ruleContent?: string): PermissionUpdate => ({
  type: 'addRules',
  rules: [{ toolName, ...(ruleContent && { ruleContent }) }],
  behavior: 'allow',
  destination: 'localSettings',
})

/**
 * Only what the grant code reads is filled in, hence the cast. The category matters most:
 * 'external-path' marks a file outside the workspace.
 */
function callOf(toolName: string, input: object, suggestions: PermissionUpdate[] = [], category?: string) {
  const toolOptions = { suggestions, toolUseID: 't1', signal: new AbortController().signal }
  const risk = { decision: 'ask', category }
  return {
    toolName,
    input,
    toolOptions,
    risk,
    impact: null,
    plan: null,
    context: null,
  } as unknown as ToolCall
}

const bash = (command: string, rule?: string) =>
  callOf('Bash', { command }, rule === undefined ? [] : [suggestRule('Bash', rule)])
const grantOf = (call: ToolCall, mode?: 'tool') =>
  buildPermissionGrant(call, { nameOf: (name) => name, ...(mode && { mode }) })

const push = bash('git push origin', 'git push *')
/**
 * The suggested `mkdir *` speaks for one command only, so the grant also gets the whole text of
 * the chain as a rule.
 */
const chained = bash('mkdir a && git push', 'mkdir *')
/**
 * With nothing suggested, the rule is the exact text `make test`, which is why `make install`
 * isn't covered.
 */
const unsuggested = bash('make test')
const web = callOf('WebFetch', { url: 'https://a.test/x' }, [suggestRule('WebFetch', 'domain:a.test')])
const docs = callOf('Read', { file_path: '/ws/docs/a' }, [suggestRule('Read', '//ws/docs/**')])
/**
 * A change of mode is not an allow rule and is dropped. No rule is left, so the grant falls back
 * to Write without content, which covers files in the workspace.
 */
const write = callOf('Write', { file_path: '/ws/a' }, [
  { type: 'setMode', mode: 'acceptEdits', destination: 'session' },
])
const outside = (tool: string, path: string) => callOf(tool, { file_path: path }, [], 'external-path')
/**
 * The suggestion would open all of `/other`. The grant ignores it and holds four exact rules for
 * `/other/a`, one each for Read, Write, Edit and MultiEdit.
 */
const outsideFile = callOf(
  'Read',
  { file_path: '/other/a' },
  [suggestRule('Read', '//other/**')],
  'external-path',
)

// In each row the third item is the call that was answered and the fourth the one that comes
// later.
test.each<[boolean, string, ToolCall, ToolCall]>([
  [true, 'a longer command', push, bash('git push origin main')],
  [true, 'the bare command', push, bash('git push')],
  [true, 'an operator in quotes', push, bash('git push -o "a && b"')],
  [false, 'a further command', push, bash('git push; rm -r x')],
  [false, 'a substitution', push, bash('git push "$(rm -r x)"')],
  [false, 'output into a file', push, bash('git push > ~/.bashrc')],
  [false, 'another command', push, bash('git pull')],
  [true, 'the same chain again', chained, bash('mkdir a && git push')],
  [false, 'a chain that goes on', chained, bash('mkdir a && git push && rm -r x')],
  [false, 'another command when none was suggested', unsuggested, bash('make install')],
  [true, 'another page of the same site', web, callOf('WebFetch', { url: 'https://a.test/y' })],
  [false, 'another site', web, callOf('WebFetch', { url: 'https://b.test/a.test' })],
  [true, 'a file of the folder', docs, callOf('Read', { file_path: '/ws/docs/b' })],
  [false, 'a way out of the folder', docs, callOf('Read', { file_path: '/ws/docs/../secret' })],
  [true, 'another file of the workspace', write, callOf('Write', { file_path: '/ws/b' })],
  [false, 'a file elsewhere', write, outside('Write', '/other/a')],
  [false, 'another tool', write, callOf('Edit', { file_path: '/ws/a' })],
  [true, 'a change of the same outside file', outsideFile, outside('Edit', '/other/./a')],
  [false, 'its neighbour', outsideFile, outside('Read', '/other/b')],
  [false, 'a longer name', outsideFile, outside('Read', '/other/a.bak')],
  [false, 'a relative path to it', outsideFile, outside('Read', '../other/a')],
])('a yes for the session covers (%s) %s', (expected, _name, granted, call) => {
  expect(grantMatchesTool(grantOf(granted), call)).toBe(expected)
})

test('a yes to every call of a tool covers them all, but no gated tool', () => {
  expect(grantMatchesTool(grantOf(write, 'tool'), outside('Write', '/other/a'))).toBe(true)
  // This tool needs a confirmation id for its calls. That is checked before the mode, so even a
  // grant for the whole tool doesn't match without a confirmation scope.
  const gated = callOf('mcp__skill-admin__update_skill', { name: 'quotes' })
  expect(grantMatchesTool(grantOf(gated, 'tool'), gated)).toBe(false)
})

test('the user reads what is granted, and the engine learns only rules for the session', () => {
  // Three different rules: the summary names the first two and gives the total.
  const several = callOf(
    'Bash',
    { command: 'a' },
    ['a *', 'b *', 'c'].map((rule) => suggestRule('Bash', rule)),
  )
  expect([several, outsideFile, write].map((call) => grantOf(call).summary)).toEqual([
    '本会话允许：Bash a *、Bash b * 等 3 条规则',
    '本会话允许读取和修改文件 /other/a',
    '本会话允许：Write',
  ])
  expect(grantOf(write, 'tool').summary).toBe('本会话允许所有 Write 调用')

  const rules = [{ toolName: 'Bash', ruleContent: 'git push *' }]
  const session = { type: 'addRules', behavior: 'allow', destination: 'session' }
  expect(engineSessionRules(push, grantOf(push))).toEqual([{ ...session, rules }])
  // Nothing was suggested that is a rule, so the engine learns nothing and goes on asking; the
  // grant itself still answers for Write.
  expect(engineSessionRules(write, grantOf(write))).toEqual([])
  // Passing on the suggestion would let the engine allow the whole folder, so an exact path stays
  // with the host.
  expect(engineSessionRules(outsideFile, grantOf(outsideFile))).toEqual([])
})

test('grants follow a conversation to its real id, the newest first, and no key holds too many', () => {
  const grants = createSessionGrants()
  const [one, two, three] = [push, write, web].map((call) => grantOf(call))
  grants.addPermissionGrantForKeys(['temporary'], one!)
  // Stored under both keys, yet it must appear once when both are read together below.
  grants.addPermissionGrantForKeys(['temporary', 'real'], two!)
  grants.addPermissionGrantForKeys(['real'], three!)
  grants.aliasPermissionGrants('temporary', 'real')
  // An id without grants must leave those of the target as they are.
  grants.aliasPermissionGrants('unknown', 'real')
  expect(grants.getPermissionGrantsForKeys(['real', 'temporary'])).toEqual([two, one, three])

  // Sixty more on top of those already there, of which the key keeps 50.
  for (let count = 0; count < 60; count++) grants.addPermissionGrantForKeys(['real'], grantOf(push))
  expect(grants.getPermissionGrantsForKeys(['real'])).toHaveLength(50)
})
