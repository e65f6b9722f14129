import { expect, test } from 'vitest'
import { defineIntent, validateIntentDefinition } from './defineIntent.ts'
import type { IntentDefinition } from './intentDefinition.ts'

const tools = () => ['mcp__pdf__read']
const recall = (fields: object) => ({ sources: { recall: { criterion: '是否要看合同', ...fields } } })
const legacy = (fields: object) => ({ legacy: fields })
const fast = (rule: unknown) => ({ sources: { fast: [rule] } })

test.each<[object, string[]]>([
  [{ exposure: 'pdf' }, ['exposure 必须是对象']],
  [
    { exposure: { toolPack: ' ', alsoEnables: 'runtime' } },
    [
      'exposure.mcpServer 必填',
      'exposure.toolPack 必填',
      'exposure.tools 必须是函数',
      'exposure.alsoEnables 必须是字符串数组',
    ],
  ],
  [{ sources: { suppress: /a/ } }, ['sources.suppress 必须是数组']],
  [{ sources: { explicitPatterns: [/a/, 'b'] } }, ['sources.explicitPatterns[1] 必须是 RegExp']],
  [fast(/合同/g), ['sources.fast[0] 不能带 g/y 标志']],
  [fast('合同'), ['sources.fast[0] 必须是 RegExp']],
  [fast({ patterns: [/a/, /b/y] }), ['sources.fast[0].patterns[1] 不能带 g/y 标志']],
  [
    fast({ pattern: /核对/, requiresMaterial: { extensions: ['pdf'], textPattern: 'pdf' } }),
    [
      "sources.fast[0].requiresMaterial.extensions 必须是以 '.' 开头的非空字符串数组",
      'sources.fast[0].requiresMaterial.textPattern 必须是 RegExp',
    ],
  ],
  [
    recall({ hints: ['', 42, { token: '挑', requires: '图' }, /a/g] }),
    [
      'sources.recall.hints[0] 不能是空串',
      'sources.recall.hints[1] 必须是字符串、RegExp 或 {token, requires}',
      'sources.recall.hints[2].requires 必须是字符串数组',
      'sources.recall.hints[3] 不能带 g/y 标志',
    ],
  ],
  [
    legacy({ colour: 'red', matchedByAlias: { keyword: 'x' }, view: 'table', judgeSwitch: 'all' }),
    [
      'legacy.matchedByAlias.keyword 不是规范 matchedBy',
      'legacy.view 只能是 basic/files/value/snapshot 或函数',
      'legacy.judgeSwitch 只能是 artifact-arbiter/email-arbiter',
      'legacy.colour 不是已声明的差异字段',
    ],
  ],
  [
    legacy({
      missEvidence: {},
      projection: { feild: 'view', field: 'raw', reason: '', candidateField: ' ' },
    }),
    [
      'legacy.missEvidence 必须是函数(每次返回新对象,调用方可能改写返回值)',
      "legacy.projection.reason 只能是 false、'view' 或非空字符串",
      "legacy.projection.field 只能是 'view' 或函数",
      'legacy.projection.candidateField 必须是非空字符串',
      'legacy.projection.feild 不是已声明的投影字段',
    ],
  ],
])('tells every mistake in %o', (fields, errors) => {
  expect(validateIntentDefinition({ key: 'contract', ...fields }).errors).toEqual(errors)
})

test.each<[string, object]>([
  ['a key that no hint or question could carry', { key: 'Contract' }],
  ['a rule with two criteria', fast({ pattern: /合同/, contains: '合同' })],
  ['a rule with conditions only', fast({ requiresAny: [/合同/] })],
  ['a recall net that can catch nothing', recall({ hints: [], names: [] })],
  ['a capability that nobody could call by name', recall({ names: [' '] })],
  ['a performer that the judge does not know', recall({ names: ['核对板'], performer: 'agent' })],
  ['an explicit value that never arrives in capitals', { sources: { explicit: ['PDF'] } }],
  ['an actor list that lets nobody in', { sources: { actor: [] } }],
  ['an actor declaration with a second field', { sources: { actor: { except: ['mivo'], only: ['x'] } } }],
])('refuses %s', (_, fields) => {
  expect(validateIntentDefinition({ key: 'contract', ...fields }).ok).toBe(false)
})

test('a wrong definition fails where it stands, a right one is frozen', () => {
  const definition: IntentDefinition = {
    key: 'contract',
    priority: Number.POSITIVE_INFINITY,
    exposure: { mcpServer: 'pdf', toolPack: 'pdf', tools },
    sources: {
      channel: { email: { exposable: false } },
      files: { extensions: ['.pdf'], textPattern: /\S+\.pdf\b/gi },
      fast: [/合同/, { groupActivity: 'artifact' }, { contains: 'evidence.workspace', value: 'x' }],
      recall: { names: ['合同核对'], criterion: '是否要核对合同', performer: 'user' },
      actor: { except: ['mivo'] },
    },
    legacy: { matchedByAlias: { fast_pattern: 'message_keyword' }, projection: { exposureToolsKey: false } },
  }
  expect(Object.isFrozen(defineIntent(definition))).toBe(true)
  expect(() => defineIntent({ ...definition, sources: { fast: [/g/g] } })).toThrow(
    '[IntentDefinition] contract 非法: sources.fast[0] 不能带 g/y 标志',
  )
})
