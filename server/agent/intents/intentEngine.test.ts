/*
 * Resolves small, purpose-built intents against hand-written runs and checks which source decides,
 * what the match carries and what its view publishes. The engines come from createTestIntents, and
 * their end functions collect in one shared list that is emptied after each test. The tables pair
 * a run with the part of the result that matters; the other tests cover trust, groups, rules that
 * read another intent's value, and a source that throws.
 */
import { afterEach, expect, test } from 'vitest'
import { defineIntent } from './defineIntent.ts'
import type { IntentDefinition } from './intentDefinition.ts'
import type { RunRequest } from './runRequest.ts'
import { createTestIntents, testIntent } from './testIntents.ts'

const opened: (() => Promise<void>)[] = []
afterEach(async () => {
  // splice(0) empties the list as it hands the functions over, so a later test doesn't end the
  // same engines again.
  for (const end of opened.splice(0)) await end()
})

function createEngine(...definitions: IntentDefinition[]) {
  const { intents, end } = createTestIntents({ definitions })
  opened.push(end)
  return intents
}

/** The match of a single intent. */
function match(definition: IntentDefinition, run: RunRequest) {
  return createEngine(definition).resolveIntent(definition.key, run)?.match
}

/**
 * Has a source for each step but files, and hints come with the run, so one definition can show
 * the order. A row proves precedence by offering later sources too: the task 'review' and the word
 * 核对 both lose to the webhook channel.
 */
const REVIEW = testIntent('review', {
  sources: {
    suppress: [/"panel":"review"/],
    channel: { webhook: { exposable: false, ratchet: false }, chat: { matched: false } },
    explicit: ['review'],
    explicitPatterns: [/^review-/],
    fast: [/核对/],
    recall: {
      names: ['核对板'],
      hints: ['对一下', { token: '看', requires: ['发票'] }],
      criterion: '是否要核对',
    },
    // An empty capabilities object is truthy and therefore enough. A finding that leaves out
    // matched counts as a hit; null passes the run on to the actor.
    snapshot: (snapshot) => (snapshot?.capabilities ? { matchedBy: 'skill', evidence: { skills: 1 } } : null),
    actor: ['reviewer'],
  },
})
const HINT = { availableNextRun: true, matchedBy: 'intent_arbiter', reason: 'earlier' }

// Rows follow the ladder from suppress to actor. In an explicit hit, value keeps '  Review ' as it
// came, while reason is trimmed and in lower case. The patterns see lower case too, so
// 'REVIEW-weekly' passes /^review-/.
test.each<[string, RunRequest, object]>([
  [
    'the own result before everything else',
    {
      userMessage: '{"panel":"review"} 核对完了',
      runtimeHints: { review: HINT },
      taskIntent: 'review',
      actorType: 'reviewer',
    },
    { matched: false, source: 'suppress', suppressed: true },
  ],
  [
    'the channel, which later sources cannot widen',
    { externalChannel: 'webhook', taskIntent: 'review', userMessage: '核对一下' },
    { source: 'channel', exposable: false, ratchet: false, evidence: { channel: 'webhook' } },
  ],
  ['no channel that is switched off', { externalChannel: 'chat', userMessage: '你好' }, { matched: false }],
  [
    'a hint',
    { runtimeHints: { review: HINT }, userMessage: '核对一下' },
    { source: 'hint', matchedBy: 'intent_arbiter', reason: 'earlier', evidence: { hint: 'review' } },
  ],
  [
    'an explicit task, however it is written',
    { taskIntent: '  Review ', userMessage: '核对一下' },
    { source: 'explicit', matchedBy: 'explicit_task_intent', reason: 'review', value: '  Review ' },
  ],
  [
    'an explicit pattern',
    { automationKind: 'REVIEW-weekly' },
    { source: 'explicit', reason: 'review-weekly' },
  ],
  [
    'a keyword in the middle of Chinese words',
    { userMessage: '麻烦帮我核对下上个月的账' },
    { source: 'fast', quote: '核对', reason: 'review keyword found in user message' },
  ],
  [
    'the workspace, which makes a question needless',
    { userMessage: '对一下这批发票', workspaceCapabilitySnapshot: { capabilities: {} } },
    { source: 'snapshot', matchedBy: 'skill', evidence: { skills: 1 } },
  ],
  [
    'the actor last',
    { userMessage: '你好', actorType: 'reviewer' },
    { source: 'actor', reason: 'reviewer actor keeps review resident' },
  ],
])('decides by %s', (_, run, expected) => {
  const found = match(REVIEW, run)
  expect(found).toMatchObject(expected)
  // Matters for the workspace row: 对一下 first makes recall find a candidate, then the snapshot
  // hits, and the question has to be gone.
  if (found?.matched) expect(found).not.toHaveProperty('candidate')
})

// The weak word 看 needs 发票 beside it: '看看这张发票' gives the quote 看, '看看天气' gives nothing.
test.each([
  ['把这批票对一下', '对一下'],
  ['打开核对板', '核对板'],
  ['看看这张发票', '看'],
  ['看看天气', undefined],
])('%s: a candidate for the judge and never a hit', (userMessage, quote) => {
  // Takes recall alone, since the fast pattern 核对 of the whole REVIEW would already hit on
  // '打开核对板'.
  const recallOnly = testIntent('review', { sources: { recall: REVIEW.sources!.recall! } })
  const found = match(recallOnly, { userMessage })
  expect(found?.matched).toBe(false)
  expect(found?.quote).toBe(quote)
  expect(found?.candidate).toEqual(quote && { key: 'review', criterion: '是否要核对', names: ['核对板'] })
})

test('the words of an outsider bring no tools and go to no model', () => {
  const cautious = testIntent('mail', {
    sources: { fast: [/发邮件/], recall: { hints: ['发给'], criterion: '是否要发邮件' } },
    trust: { untrustedChannel: 'deny' },
  })
  const engine = createEngine(cautious)
  const outside = { untrustedChannel: true }
  const asked = engine.resolveIntent('mail', { ...outside, userMessage: '把附件发给我' })
  expect(asked?.match).toMatchObject({ candidate: { key: 'mail' }, judgeable: false })
  // The match keeps its candidate, but renderView leaves it out when judgeable is false, so the
  // view looks like a plain miss.
  expect(asked?.view).toEqual({ matched: false, matchedBy: null, reason: '' })
  // A hit from outside stays a hit and loses only its tools and its place in later runs.
  expect(engine.resolveIntent('mail', { ...outside, userMessage: '发邮件给我' })?.match).toMatchObject({
    matched: true,
    exposable: false,
    ratchet: false,
  })
  expect(engine.resolveIntent('mail', { userMessage: '发邮件给我' })?.match.exposable).toBe(true)
})

// A name that is present settles the lookup, even with an unusable value: after git: 'yes',
// gitToolPack goes unread. Silence about availableNextRun is a no under runtimeHints and a yes
// under nextRunHints.
test.each<[string, RunRequest, boolean]>([
  ['a bare true', { runtimeHints: { git: true } }, true],
  ['the older name', { runtimeHints: { gitToolPack: { availableNextRun: true } } }, true],
  ['a hint that says no', { runtimeHints: { git: { availableNextRun: false } } }, false],
  ['a hint that says nothing', { runtimeHints: { git: { matchedBy: 'x' } } }, false],
  ['the older container, where saying nothing is a yes', { nextRunHints: { git: { matchedBy: 'x' } } }, true],
  [
    'an unusable value, which hides the older name',
    { runtimeHints: { git: 'yes', gitToolPack: true } },
    false,
  ],
])('hints: %s', (_, run, matched) => {
  // The runs carry no message, so the fast pattern can't hit and the outcome rests on the hint
  // alone.
  expect(match(testIntent('git', { sources: { fast: [/git/] } }), run)?.matched).toBe(matched)
})

test('a hint changes neither a classification nor what the workspace decides', () => {
  const engine = createEngine(
    defineIntent({
      key: 'task',
      sources: { explicit: '*' },
      legacy: { view: 'value', defaultValue: 'general' },
    }),
    testIntent('database', { sources: { snapshot: () => null } }),
  )
  // The same hint is enough for REVIEW. Here task has no tools to bring and falls back to its
  // defaultValue, and database, recognised from the snapshot alone, stays a miss when that source
  // returns null.
  const { byKey } = engine.resolveIntents({ runtimeHints: { task: HINT, database: HINT } })
  expect(byKey).toMatchObject({ task: 'general', database: { matched: false } })
  expect(engine.resolveIntentView('task', { taskIntent: ' Custom_Kind ' })).toBe('Custom_Kind')
})

const SHEETS = testIntent('sheets', {
  sources: {
    files: {
      extensions: ['.xlsx', '.csv'],
      mimeTypes: ['text/csv'],
      textPattern: /[^\s"]+\.(xlsx|csv)\b/i,
    },
    fast: [/表格/],
  },
  legacy: { view: 'files', matchedByAlias: { input_file: 'input_file_extension' } },
})

// Expected are matchedBy, files and extensions. Names are trimmed but keep their case, and b.csv,
// given as path and name, is listed once. A MIME hit reports the extensions of the definition.
// From the hint, the empty name goes, 'csv' gains its dot, and '.pdf', which SHEETS doesn't list,
// is dropped.
test.each<[string, RunRequest, unknown[]]>([
  [
    'attached by name',
    { inputFiles: ['a.pdf', [' data/客户.XLSX ']], attachments: [{ path: 'b.csv', name: 'b.csv' }] },
    ['input_file_extension', ['data/客户.XLSX', 'b.csv'], ['.xlsx', '.csv']],
  ],
  [
    'attached without an extension',
    { attachments: [{ name: 'upload', mimeType: 'Text/CSV; charset=utf-8' }, { contentType: 'text/csv' }] },
    ['input_file_mime', ['upload', 'text/csv'], ['.xlsx', '.csv']],
  ],
  [
    'named in the message, twice',
    { userMessage: '把【订单.csv】和 "报价（终稿）.xlsx" 合并，【订单.csv】在前' },
    ['referenced_file', ['订单.csv', '报价（终稿）.xlsx'], ['.csv', '.xlsx']],
  ],
  ['only spoken of', { userMessage: '做个表格', images: [{ name: 'x.png' }] }, ['fast_pattern', [], []]],
  [
    'earned before',
    {
      runtimeHints: {
        sheets: { availableNextRun: true, matchedFiles: ['old.csv', ''], matchedExtensions: ['csv', '.pdf'] },
      },
    },
    ['runtime_hint', ['old.csv'], ['.csv']],
  ],
  ['absent', { userMessage: '整理一下这份文档' }, [null, [], []]],
])('files: %s', (_, run, [matchedBy, matchedFiles, matchedExtensions]) => {
  const view = createEngine(SHEETS).resolveIntentView('sheets', run)
  expect(view).toMatchObject({ matchedBy, matchedFiles, matchedExtensions })
})

test('a rule counts only with the words, the files and the task that it asks for', () => {
  const rules = testIntent('rules', {
    sources: {
      fast: [
        { pattern: /清单/, requiresAny: [/\.csv\b/, /表格/], matchedBy: 'weak_word' },
        {
          pattern: /验真/,
          requiresMaterial: { extensions: ['.pdf'], mimeTypes: ['image/png'] },
          quote: '验真',
        },
        { contains: 'Evidence.Workspace', matchedBy: 'type_name' },
        { pattern: /准备/, requiresIntentValue: { key: 'task', anyOf: ['report'] }, matchedBy: 'task' },
      ],
    },
  })
  const task = defineIntent({ key: 'task', sources: { explicit: '*' }, legacy: { view: 'value' } })
  const engine = createEngine(rules, task)
  const matchedBy = (run: RunRequest) => engine.resolveIntent('rules', run)?.match.matchedBy
  const image = [{ name: '发票', mimeType: 'image/png' }]
  expect(matchedBy({ userMessage: '导出一份清单' })).toBeNull()
  // JavaScript counts 导 as no word character, so \b holds right after '.csv' in running text.
  expect(matchedBy({ userMessage: '把orders.csv导出一份清单' })).toBe('weak_word')
  expect(matchedBy({ userMessage: '验真' })).toBeNull()
  // The image is named 发票, without an extension, so its MIME type meets the condition. A rule
  // without matchedBy publishes fast_pattern.
  expect(matchedBy({ userMessage: '验真', images: image })).toBe('fast_pattern')
  expect(matchedBy({ userMessage: '建一块evidence.workspace吧' })).toBe('type_name')
  expect(matchedBy({ userMessage: '准备一下' })).toBeNull()
  expect(matchedBy({ userMessage: '准备一下', taskIntent: 'report' })).toBe('task')
})

test('any stir in a group counts, and intents that look at each other end', () => {
  const panel = (key: string, sources: IntentDefinition['sources']) =>
    testIntent(key, { group: 'panels', sources: sources!, trust: { untrustedChannel: 'deny' } })
  const engine = createEngine(
    testIntent('umbrella', { sources: { fast: [{ groupActivity: 'panels' }] } }),
    panel('one', { suppress: [/完成/], fast: [/核对/] }),
    panel('two', { recall: { names: ['候选图'], criterion: '是否要选图' } }),
    testIntent('left', {
      sources: { fast: [{ pattern: /左/, requiresIntentValue: { key: 'right', anyOf: ['x'] } }] },
    }),
    testIntent('right', {
      sources: { fast: [{ pattern: /右/, requiresIntentValue: { key: 'left', anyOf: ['x'] } }] },
    }),
  )
  const stirs = (userMessage: string) =>
    engine.resolveIntents({ userMessage, untrustedChannel: true }).matches[0]?.matched
  // A hit, a suppressed message and a bare candidate all count as a stir. In '左右看看' left asks for
  // right, which asks for left again; the engine answers that second look with a miss, so the run
  // ends, and umbrella stays false because no panel reacts.
  expect(['核对', '核对完成', '看看候选图', '左右看看'].map(stirs)).toEqual([true, true, true, false])
  expect(engine.resolveIntentGroup('panels', { userMessage: '核对' }).map(({ matched }) => matched)).toEqual([
    true,
    false,
  ])
})

test('a source that fails costs its intent and not the run', () => {
  const broken = testIntent('broken', {
    sources: {
      // The ladder consults snapshot before actor, so the throw must still leave the later step
      // its turn.
      snapshot: () => {
        throw new Error('unexpected snapshot')
      },
      actor: '*',
    },
  })
  const { env, intents, end } = createTestIntents({ definitions: [broken] })
  opened.push(end)
  expect(intents.resolveIntent('broken', { actorType: 'mivo' })?.match.source).toBe('actor')
  // Even '*' needs a known actor, and a call without a run brings none.
  expect(intents.resolveIntent('broken')?.match.matched).toBe(false)
  expect(env.logged[0]).toContain('unexpected snapshot')
  expect(intents.resolveIntentView('nobody')).toBeNull()
})
