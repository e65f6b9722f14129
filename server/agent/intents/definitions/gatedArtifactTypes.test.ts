/*
 * Checks how artifact types with a gated trigger become intents, and how a message is then sorted
 * into sure matches, candidates for a judge and suppressed types. Each test builds its own
 * definitions over a small registry whose content it can exchange. The read helper flattens the
 * three results into one string, so that a single comparison also shows that nothing else was
 * recognised.
 */
import { afterEach, expect, test } from 'vitest'
import type { ArtifactTypeModule } from '../intentDefinition.ts'
import type { RunRequest } from '../runRequest.ts'
import { createTestDefinitions } from './testDefinitions.ts'

const opened: (() => Promise<void>)[] = []
afterEach(async () => {
  // Taking the entries out of the list while ending them keeps a later test from ending the same
  // set twice.
  for (const end of opened.splice(0)) await end()
})

function gatedType(artifactType: string, intent: object): ArtifactTypeModule {
  return { artifactType, trigger: { gated: true, intent: { criterion: `要${artifactType}吗`, ...intent } } }
}

function createWith(...types: ArtifactTypeModule[]) {
  let version = 0
  const { env, intents, end } = createTestDefinitions({
    needs: {
      artifacts: { listArtifactTypeModules: () => [...types], getArtifactTypeRegistryVersion: () => version },
    },
  })
  opened.push(end)
  return {
    env,
    intents,
    // The list and its version move together, because the contributor reports this number as its
    // version.
    change(...now: ArtifactTypeModule[]) {
      types = now
      version += 1
    },
    /** What a message says about each type. */
    read(userMessage: string, run: RunRequest = {}) {
      const { fastMatches, candidates, suppressed } = intents.collectGatedArtifactIntent(userMessage, run)
      return [
        ...fastMatches.map(({ artifactType, quote }) => `${artifactType} by ${quote}`),
        ...candidates.map(({ artifactType, hint }) => `${artifactType} perhaps by ${hint}`),
        ...suppressed.map(({ artifactType }) => `${artifactType} returned`),
      ].join(', ')
    },
  }
}

const CHECK = gatedType('evidence.check', {
  suppressPatterns: [/"artifactType":"evidence\.check"/],
  fastPatterns: [/核验.{0,6}结果/],
  material: {
    extensions: ['PDF', ' .png '],
    mimeTypes: ['Image/PNG'],
    textPattern: /[^\s]+\.(?:pdf|png)\b/gi,
  },
  recallHints: ['候选图', { token: '挑', requires: ['图片', '照片'] }],
  names: ['核验台'],
  performer: 'user',
})
const REVIEW = gatedType('evidence.review', { fastPatterns: [/核实.{0,4}疑点/] })

// A fast pattern with material needs a fitting file as well as the words. 核验一下识别结果 alone or with
// data.csv gives nothing, while an image/png attachment is enough without an extension. In
// 核验a.pdf的结果 the text itself names the file, and a.pdf的 is exactly the six characters that the
// pattern allows between its words. The suppressing pattern in the last row wins over both the
// type name and the hint 候选图.
test.each<[string, RunRequest, string]>([
  ['帮我开一个EVIDENCE.Check', {}, 'evidence.check by evidence.check'],
  ['核验一下识别结果', {}, ''],
  ['核验一下识别结果', { inputFiles: ['data.csv'] }, ''],
  [
    '核验一下识别结果',
    { images: [{ name: '扫描件', mimeType: 'image/png' }] },
    'evidence.check by 核验一下识别结果',
  ],
  ['核验a.pdf的结果', {}, 'evidence.check by 核验a.pdf的结果'],
  ['挑个时间开会', {}, ''],
  ['挑一下哪张图片好看', {}, 'evidence.check perhaps by 挑'],
  ['打开核验台', {}, 'evidence.check perhaps by 核验台'],
  [
    '核验识别结果,再核实这些疑点',
    { inputFiles: ['a.pdf'] },
    'evidence.check by 核验识别结果, evidence.review by 核实这些疑点',
  ],
  ['{"artifactType":"evidence.check"} 候选图', {}, 'evidence.check returned'],
])('%s %j: %s', (userMessage, run, expected) => {
  expect(createWith(CHECK, REVIEW).read(userMessage, run)).toBe(expected)
})

test('the judge learns the name of the capability and who works with it', () => {
  const { intents } = createWith(CHECK)
  const [question] = intents.collectJudgeQuestions(intents.resolveIntents({ userMessage: '打开核验台' }))
  expect(question).toMatchObject({ names: ['核验台'], performer: 'user', blocking: false, group: 'artifact' })
})

// The definition is remembered by module object, so passing the same CHECK again must give the
// identical definition. A type without a trigger gets none, and with no types left the last fixed
// intent, task, is last again.
test('types come and go while the system runs', () => {
  const { intents, change } = createWith(CHECK)
  const last = () => intents.listIntentDefinitions().at(-1)
  const check = last()
  change({ artifactType: 'plain.thing' }, CHECK, REVIEW)
  expect(last()?.key).toBe('evidence.review')
  expect(intents.getIntentDefinition('evidence.check')).toBe(check)
  expect(intents.getIntentDefinition('plain.thing')).toBeNull()
  change()
  expect(last()?.key).toBe('task')
})

test('entries that make no sense cost a type none of the others', () => {
  const broken = gatedType('evidence.broken', {
    suppressPatterns: [null],
    fastPatterns: ['not a pattern', /^开工/gmy],
    material: { extensions: [' ', 5] },
    recallHints: ['', '  ', 42, /任何/, { token: ' ' }, { token: '收拾', requires: 'x' }, '乱七八糟'],
    names: 'none',
    performer: 'agent',
  })
  const { env, read } = createWith(broken)
  // Reading twice shows that the global and sticky pattern keeps no position between calls. Its
  // unusable material is dropped whole, so no file is needed.
  for (const _ of [1, 2]) expect(read('开工吧')).toBe('evidence.broken by 开工')
  // The m flag alone would let ^ match after the line break. The rebuilt sticky pattern is tied to
  // the first character of the message.
  expect(read('好的\n开工吧')).toBe('')
  expect(read('一堆乱七八糟的东西')).toBe('evidence.broken perhaps by 乱七八糟')
  expect(read('收拾一下')).toBe('evidence.broken perhaps by 收拾')
  expect(read('任何东西')).toBe('')
  expect(env.logged).toEqual([])
})
