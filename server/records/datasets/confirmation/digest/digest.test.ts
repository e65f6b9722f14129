/*
 * Checks the citation lines, the look-up, the digest and the question pattern against a test
 * confirmation that is built anew for each test. Record E-1 is saved before every one of them, so
 * the counts include it. The tests write through helpers such as save, confirm and correct, then
 * compare the finished sentences, so a change of wording fails here. Files and memory are canned
 * answers set on its known object.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor } from '../../testDatasets.ts'
import { createTestConfirmation } from '../testConfirmation.ts'
import { NOT_FOUND_SENTENCE } from './citeStatus.ts'
import { ORG_DIGEST_ASK_PATTERN } from './mivoAskFacts.ts'

let it: ReturnType<typeof createTestConfirmation>
beforeEach(() => {
  it = createTestConfirmation()
  it.save('a', 'E-1')
})
afterEach(() => it.end())

const DAY = 86_400_000
const TIME = String.raw`\d{4}-\d\d-\d\d \d\d:\d\d\(UTC\+8\)`
/**
 * The clock is set a second ahead, so that rows written in the same moment lie before the end of
 * the period.
 */
const digest = async (options = {}) => {
  const now = Date.now() + 1000
  const built = await it.datasets.buildOrgOutputDigest({ now, ...options })
  return { ...built, text: it.datasets.renderOrgOutputDigest(built) }
}

test('each citation of a question gets its line, under the number by which its reader knows it', async () => {
  // E-1 takes the numbers 1 and 2, E-9 is 3, F-1 is 4 and the facts are 5 to 12: twelve citations
  // of eleven things.
  const text =
    '[甲](record:roster/E-1) `record:roster/E-1` [丙\\[旧\\]](record:roster/E-9) record:foreign/F-1 ' +
    Array.from({ length: 8 }, (_, index) => `ledger:fact_${index}`).join(' ')
  // F-1 does exist, but in a foreign dataset, and must get the same answer as E-9, which was never
  // saved.
  it.save('a', 'F-1', 'foreign')
  const lines = (await it.datasets.buildCiteStatusBlock(text)).split('\n')
  expect(lines).toHaveLength(11)
  expect(lines[0]).toMatch(
    new RegExp(
      String.raw`^- 第 1、2 个引用\(同一条\):「花名册」\[E-1\]\(record:roster/E-1\):尚未确认 · 小林 记下 · ${TIME},还没有人确认;还没有人确认，不能作为结论依据。$`,
    ),
  )
  expect(lines.slice(1, 4)).toEqual([
    `- 第 3 个引用「丙[旧]」:${NOT_FOUND_SENTENCE}`,
    `- 第 4 个引用:${NOT_FOUND_SENTENCE}`,
    `- 第 5 个引用:${NOT_FOUND_SENTENCE}`,
  ])
  expect(lines[10]).toBe('- 另有 1 个引用没有核对(一次最多核对 10 个),不要说它们的状态')
  // The slash before it rules out the first; the second looks like a start but holds no token.
  expect(await it.datasets.buildCiteStatusBlock('x/ledger:fact_1 file://a/b')).toBe('')
})

test('whoever corrected a record is not said to have confirmed it', async () => {
  const rule = { actorKind: 'rule', confirmedBy: '核对规则', confirmationRef: 'importer:1' }
  const confirmedAt = '2026-10-02T06:05:00.000Z'
  // The rule signs revision 1, the next save makes revision 2, and the correction then puts a
  // second fact at the head of the chain.
  const factId = it.confirm('E-1', { ...rule, confirmedAt })
  it.save('b', 'E-1')
  const head = it.correct(factId)
  const tokens = [
    { kind: 'record', href: 'record:roster/E-1' },
    { kind: 'ledger', id: head },
    { kind: 'ledger', id: factId },
  ] as const
  const [record, fact, first] = (await it.datasets.describeCiteTokens(tokens)).values()
  // Names both the corrector and the rule that confirmed first, whose 06:05 UTC is shown as 14:05.
  expect(record).toMatch(
    new RegExp(
      String.raw`:已被更正 · 李娜 更正 · ${TIME} · 原确认:规则自动确认\(核对规则\) · 2026-10-02 14:05\(UTC\+8\),确认的是第 1 版;当前第 2 版还没有人确认，[^;]*$`,
    ),
  )
  expect(fact).toMatch(new RegExp(String.raw`^\[E-1\]\(ledger:${head}\):已确认 · 李娜 确认 · ${TIME}$`))
  expect(first).toContain('已被更正 · 规则自动确认(核对规则)')
})

test('files are told of by whoever finalised or made them', async () => {
  // Three different versions show which one is taken: 2, the finalised one, here, and 3, the
  // current one, for the draft that has neither of the others.
  const file = {
    name: 'a.docx',
    kindLabel: '文档',
    state: 'finalized_drifted',
    presence: 'missing',
    currentVersion: 3,
    pinnedVersion: 1,
    finalizedVersion: 2,
    responsible: { kind: 'finalized', name: '周宁', at: null },
  }
  it.known.files = {
    'file:file_a@1': file,
    'file:file_b': {
      ...file,
      state: 'draft',
      presence: 'present',
      finalizedVersion: null,
      pinnedVersion: null,
      responsible: { kind: 'draft', name: null, at: '2026-10-02T06:05:00.000Z', role: 'uploaded' },
    },
  }
  expect((await it.datasets.buildCiteStatusBlock('file:file_a@1 file:file_b')).split('\n')).toEqual([
    '- 第 1 个引用:「文档」[a.docx](file:file_a@1):已定稿(定稿之后有修改) · 周宁 · 时间不详 · 第 2 版 · 不在工作空间',
    '- 第 2 个引用:「文档」[a.docx](file:file_b):草稿 · 第 3 版 · 未署名 上传 · 2026-10-02 14:05(UTC+8)',
  ])
})

test('a look-up finds records by what people call them, each once', async () => {
  it.save('a', 'F-1', 'foreign')
  // E-1 comes as a link and as a key with spaces, yet gets one line; the blank key gets none.
  // Missing are the text without a citation, E-1 in 资产 and the foreign F-1.
  const { text, found, missing } = await it.datasets.buildRecordStatusLookup({
    refs: ['看 [甲](record:roster/E-1)', '没有引用'],
    records: [{ key: ' E-1 ', table: '花名册' }, { key: 'E-1', table: '资产' }, { key: 'F-1' }, { key: ' ' }],
  })
  expect([found, missing]).toEqual([1, 3])
  expect(text.split('\n')).toEqual([
    expect.stringMatching(/^- 「花名册」\[E-1\]\(record:roster\/E-1\):尚未确认/),
    `- 「没有引用」:${NOT_FOUND_SENTENCE}`,
    `- 「资产 · E-1」:${NOT_FOUND_SENTENCE}`,
    `- 「F-1」:${NOT_FOUND_SENTENCE}`,
  ])
  const many = Array.from({ length: 12 }, (_, index) => `第 ${index} 条`)
  const lookup = await it.datasets.buildRecordStatusLookup({ refs: many })
  // The two beyond the limit count as neither found nor missing.
  expect(lookup).toMatchObject({ found: 0, missing: 10 })
  expect(lookup.text).toMatch(/\n- 另有 2 条没有核对\(一次最多核对 10 条\),不要说它们的状态$/)
})

test('the digest counts what was done in its period, and tells what counts today', async () => {
  it.save('a', 'E-2')
  it.save('b', 'E-2')
  it.save('a', 'F-1', 'foreign')
  it.datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'C-1' }, actor })
  it.datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'C-2', name: 'c' }, actor })
  it.datasets.adoptRecord({ datasetId: 'roster', businessKey: 'C-2', actor })
  const factId = it.confirm('E-1')
  it.correct(it.confirm('E-2'), '9')
  // Comes after the confirmation, so E-1 stands at revision 2 while its fact covers revision 1.
  it.save('b', 'E-1')
  const week = await digest()
  // Saved are E-1, E-2 and the adopted C-2; changed are E-1 and E-2. C-1 is only pending and no
  // row, and the foreign F-1 counts nowhere.
  expect(week).toMatchObject({
    period: { days: 7 },
    tables: { count: 1, rows: 3 },
    records: {
      savedInPeriod: 3,
      updatedInPeriod: 2,
      confirmedInPeriod: 2,
      correctedInPeriod: 1,
      voidedInPeriod: 0,
      pendingCandidates: 1,
    },
    ledger: { totalConfirmed: 2 },
  })
  const lines = week.text.split('\n')
  expect(lines[0]).toMatch(/^组织记录摘要/)
  expect(week.text).toContain('新记下 3 条,改过 2 条;首次确认 2 条,更正 1 次,作废 0 次')
  expect(week.text).toContain('还有 1 条记录等人补齐并确认')
  // Cuts out what lies between the heading and the memory line. The correction of E-2 comes before
  // the older confirmation of E-1.
  expect(lines.slice(lines.indexOf('最近确认的:') + 1, -1)).toEqual([
    expect.stringMatching(/^- 「花名册」\[E-2\]\(record:roster\/E-2\) · 周宁 更正 · .*;以更正后/),
    expect.stringMatching(
      /^- 「花名册」\[E-1\]\(record:roster\/E-1\) · 周宁 确认 · .*;当前第 2 版还没有人确认/,
    ),
  ])
  expect(lines.at(-1)).toBe('记忆:这里没有开启记忆')
  expect(it.ledger.getFact(factId)?.status).toBe('active')

  // Ten days on, a period of one day is empty, but the candidate still waits: pending ones are
  // counted whatever the period.
  const later = await digest({ now: Date.now() + 10 * DAY, sinceDays: 1 })
  expect(later.records).toMatchObject({ savedInPeriod: 0, confirmedInPeriod: 0, pendingCandidates: 1 })
  expect(later.text).toContain('没有新记录')
})

test('memory is counted by its kinds, within the time that there is', async () => {
  const now = Date.now()
  const modTime = new Date(now - DAY).toISOString()
  // Two of these are counted as preferences, with or without user-1/ in front, one as stopped and
  // skills/x not at all. The entry from 2020 is too old to be new.
  const entries = [
    { uri: 'user-1/preferences/weekly', modTime },
    { uri: 'preferences/early', modTime: '2020-01-01' },
    { uri: 'user-1/preferences/stopped', modTime },
    { uri: 'skills/x', modTime },
  ]
  const remember = (listMemoryEntries: () => Promise<typeof entries>) => {
    it.known.memory = { ok: true, services: { browseService: { listMemoryEntries } } }
  }
  remember(async () => entries)
  expect((await digest({ now })).text).toMatch(
    /\n记忆:记着关于用户的 2 条\(偏好 2\),这段时间新增 1 条;已停用 1 条$/,
  )
  expect((await digest({ includeMemory: false })).text).not.toContain('记忆')
  // This promise never settles, so only the limit of 5 ms can end the wait.
  remember(() => new Promise(() => {}))
  const late = await digest({ memoryTimeoutMs: 5 })
  expect(late.memory).toEqual({ available: false, reason: 'timeout' })
  expect(late.text).toContain('记忆:暂时读不到')
})

test('what can’t be read is never told as nothing', async () => {
  const path = it.ledger.getLedgerDbPath()
  // Queries that name the status column now fail, while the database itself still opens.
  it.ledger.getLedgerDb().exec('ALTER TABLE records RENAME COLUMN status TO damaged')
  expect((await digest()).records).toEqual({ available: false, reason: 'read_failed' })

  it.ledger.closeLedgerDb()
  writeFileSync(path, 'no database at all, but a text that is long enough to be taken for one'.repeat(20))
  const { text } = await digest()
  expect(text).toContain('记录:暂时读不到(不代表没有)')
  expect(text).not.toContain(' 0 ')

  // Unlike a damaged file, a missing one does mean that there are no tables yet, and reading must
  // not create it.
  rmSync(path)
  expect((await digest()).text).toContain('组织里还没有任何表')
  expect(existsSync(path)).toBe(false)
  it.env.variables.LEDGER_ENABLED = 'false'
  expect((await digest()).text).toContain('没有开启记录功能')
})

test('a question gets what it asks for', async () => {
  const ask = it.datasets.buildMivoAskOrgFacts
  expect(await ask('今天天气怎么样')).toBe('')
  // The s flag lets the dot cross line breaks. The next pattern lacks it, which proves that a
  // citation brings its one line and no digest.
  expect(await ask('我们这周记了什么')).toMatch(/^\[.*\]\n组织记录摘要.*没有开启记忆$/s)
  expect(await ask('[甲](record:roster/E-1) 算数吗')).toMatch(/^\[.*\]\n- 第 1 个引用:「花名册」.*$/)
})

// The last group holds near misses: 标记了 contains 记了, and 等一下 contains 等.
test.each([
  [true, ['我们这周记了什么', '组织积累了什么', '有多少条记录', '台账里有什么', '这周确认了几条']],
  [true, ['有待补的吗', '还有什么等我确认', '上个月更正了哪些']],
  [false, ['今天天气怎么样', '帮我算一下预算', '这个方案怎么样', '我们标记了重点段落', '等一下再说']],
])('asks for the digest: %s', (asks, questions) => {
  expect(questions.filter((question) => ORG_DIGEST_ASK_PATTERN.test(question) !== asks)).toEqual([])
})
