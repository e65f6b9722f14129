/*
 * Checks how the declarations in a skill's frontmatter are read: levels of effort, and the shapes
 * of what a run delivers. Delivery goes from validation to a contract, and the contract is then
 * matched against changed paths or a published scope. The fixture is made once for all tests, as
 * they only pass values in and compare what comes out.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createTestSkills } from '../testSkills.ts'
import type { DeliveryContract } from './deliveryShape.ts'

let { skills, end } = {} as ReturnType<typeof createTestSkills>
beforeAll(() => {
  ;({ skills, end } = createTestSkills())
})
afterAll(() => end())

const validate = (delivery?: unknown) => skills.validateSkillDelivery({ metadata: { delivery } })
/**
 * Takes the first contract only. For a refused declaration there is none, whatever the "!" says,
 * so callers must pass a valid one.
 */
const contractOf = (delivery: object): DeliveryContract => validate(delivery).contracts[0]!

test('levels of thinking are read leniently, and one wrong level discards both', () => {
  const check = (own: unknown, called?: unknown) =>
    skills.validateSkillEffort({ metadata: { effort: own }, effort: called })
  // Case and outer spaces don't count. The level under metadata becomes "effort", the one at the
  // top becomes "invocationEffort".
  expect(check('High ', 'low')).toEqual({ effort: 'high', invocationEffort: 'low', errors: [] })
  // The valid "high" is dropped along with the wrong 3. The complaint names the field at fault and
  // quotes only text, so 3 and "3" can be told apart.
  expect(check('high', 3)).toEqual({
    effort: null,
    invocationEffort: null,
    errors: ['effort: 只接受 low / medium / high / xhigh / max，收到 3'],
  })
  expect(check('deep').errors).toEqual([
    'metadata.effort: 只接受 low / medium / high / xhigh / max，收到 "deep"',
  ])
})

test('a run thinks as deeply as it is told, else as its deepest skill wants', () => {
  const declared = [
    { name: 'a', effort: 'high' },
    { name: 'b', effort: 'max' },
    { name: 'c', effort: 'max' },
  ]
  expect(skills.resolveRunEffort({ requested: 'low', skills: declared })).toMatchObject({
    effort: 'low',
    source: 'request',
  })
  // An unknown level in the request is passed over like none at all. "b" and "c" both want max,
  // and the first one named is given as the source.
  expect(skills.resolveRunEffort({ requested: 'odd', skills: declared })).toEqual({
    effort: 'max',
    source: 'skill',
    skillName: 'b',
  })
  const nothing = { effort: null, source: null, skillName: null }
  expect(skills.resolveRunEffort({ requested: null, skills: [{ name: 'a', effort: 'odd' }] })).toEqual(
    nothing,
  )
})

test('a declared delivery becomes a contract', () => {
  // The final slash and the spaces around the title go, and entry and required get their defaults.
  expect(validate({ kind: 'directory', path: 'outputs/a/*/', title: ' 周报 ' })).toEqual({
    contracts: [
      { kind: 'directory', path: 'outputs/a/*', entry: 'index.html', title: '周报', required: true },
    ],
    errors: [],
  })
  const files = ['**/a-*.xlsx', '**/b.md'].map((path) => ({ kind: 'file', path, required: false }))
  expect(validate(files)).toEqual({ contracts: files, errors: [] })
  // Declaring nothing is fine, whereas an empty list is refused in the table below.
  expect(validate()).toEqual({ contracts: [], errors: [] })
})

const file = (path: string) => ({ kind: 'file', path })
const folder = (path: string) => ({ kind: 'directory', path })
// Each row has a declaration and its complaints. Nine equal shapes bring only the complaint about
// their number, not one about repetition.
test.each([
  [[], ['列表不能为空']],
  [Array(9).fill(file('a/b')), ['最多声明 8 种成果形状']],
  ['a/b', ['必须是对象']],
  [
    { kind: 'folder', path: 'a/b', entri: 1, more: 1 },
    ['未知字段 entri, more', 'kind 只能是 directory 或 file'],
  ],
  [file('../a/b'), ['path 含 . 或 .. 段']],
  [{ kind: 'file' }, ['path 不能为空']],
  [folder('a/**'), ['** 只能作为 path 的第一段']],
  [file('a/**/b.md'), ['** 只能作为 path 的第一段']],
  [folder('**/a'), ['directory 的 path 不支持 **：目录范围必须由固定前缀确定']],
  [file('**'), ['** 之后至少还要有一段']],
  [file('**/*'), ['path 末段必须含字面字符，不能是任意文件']],
  [file('a.md'), ['path 至少要有两段（输出根目录 + 成果），不能把工作空间顶层当成果']],
  [folder('out/.task'), ['path 不能落在系统路径里']],
  [[file('a/b'), file('**/.task/*.md')], ['path 不能落在系统路径里']],
  [[file('a/b'), file('a/b')], ['重复的成果形状 a/b']],
  [{ ...folder('a/b'), entry: '../x.html' }, ['entry 含 . 或 .. 段']],
  [{ ...file('a/b'), entry: null }, ['file 类型不需要 entry']],
  [{ ...file('a/b'), title: ' ', required: null }, ['title 必须是非空字符串', 'required 必须是布尔值']],
  [{ ...file('a/b'), title: '长'.repeat(21) }, ['title 超过 20 字符']],
])('a delivery that can’t be kept apart is refused: %j', (declared, complaints) => {
  const { contracts, errors } = validate(declared)
  // One bad shape discards the good ones too, as in the row where "a/b" stands beside a path in a
  // system folder.
  expect(contracts).toEqual([])
  expect(errors.map((error) => error.replace(/^metadata\.delivery(\[\d\])?: /, ''))).toEqual(complaints)
})

test('what a run left behind is matched as folders and as files', () => {
  // A leading "-" marks a path as deleted; the others count as modified.
  const match = (contract: object, ...paths: string[]) =>
    skills.matchDeliveryScopes(
      contractOf(contract),
      paths.map((path) => ({ status: path.startsWith('-') ? 'D' : 'M', path: path.replace(/^-/, '') })),
    )
  const weekly = folder('outputs/weekly-*')
  const changed = ['b/x.html', 'b/img/y.png', 'a/x.html'].map((path) => `outputs/weekly-${path}`)
  // The two files in weekly-b give one folder. weekly-c has only a deletion, weekly-d is itself a
  // file, and the last path doesn't fit the pattern. The answer is sorted, though b was changed
  // first.
  expect(match(weekly, ...changed, '-outputs/weekly-c/x.html', 'outputs/weekly-d', 'outputs/x/y')).toEqual([
    'outputs/weekly-a',
    'outputs/weekly-b',
  ])
  // A star stays within one segment, so the file in "deep" isn't found.
  expect(match(file('out/*.xlsx'), 'out/a.xlsx', 'out/a.csv', 'out/deep/b.xlsx')).toEqual(['out/a.xlsx'])
  const audit = file('**/audit/审核(终)-*.xlsx')
  // "**" stands for no folder as well as for several, and the brackets in the name are plain
  // characters.
  expect(match(audit, 'audit/审核(终)-1.xlsx', 'a/b/audit/审核(终)-2.xlsx', 'audit/别的.xlsx')).toEqual([
    'a/b/audit/审核(终)-2.xlsx',
    'audit/审核(终)-1.xlsx',
  ])
  // Neither may the two ends of a pattern share characters, nor may many stars take forever.
  expect(match(file('out/ab*ba'), 'out/aba', 'out/abba')).toEqual(['out/abba'])
  expect(match(file(`out/${'*a'.repeat(40)}*b`), `out/${'a'.repeat(200)}`)).toEqual([])
})

test('a published delivery is known by its shape and gets its title', () => {
  const weekly = contractOf({ ...folder('outputs/weekly/*'), title: '周报 {name}' })
  expect(skills.scopeMatchesContract(weekly, { kind: 'directory', path: 'outputs/weekly/p1' })).toBe(true)
  expect(skills.scopeMatchesContract(weekly, { kind: 'directory', path: 'outputs/weekly' })).toBe(false)
  expect(skills.scopeMatchesContract(weekly, { kind: 'file', path: 'outputs/weekly/p1' })).toBe(false)
  // As a replacement string, "$&" would bring back the matched "{name}"; the folder's name has to
  // appear literally.
  expect(skills.renderContractTitle(weekly, 'outputs/weekly/$&-1')).toBe('周报 $&-1')
  // The title would have 33 characters, three before the name and 30 in it, and is cut to the 20
  // that a declared title may have.
  expect(skills.renderContractTitle(weekly, `outputs/${'x'.repeat(30)}`)).toHaveLength(20)
})
