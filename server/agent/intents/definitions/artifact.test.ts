/*
 * Runs requests through the projection of the intents and looks at what comes out for artifacts:
 * the published field, the exposed tools, the servers and the overall reason. All tests share one
 * set of definitions, built once with a single made-up artifact type and released at the end.
 */
import { afterAll, expect, test } from 'vitest'
import type { ArtifactTypeModule } from '../intentDefinition.ts'
import type { RunRequest } from '../runRequest.ts'
import { agent, createTestDefinitions, mivo } from './testDefinitions.ts'

/**
 * Because it is gated, `provideArtifactTypeIntents` makes an intent of its own for it. The word 核对
 * only makes it a candidate, while its returned JSON counts as suppressed.
 */
const PANEL: ArtifactTypeModule = {
  artifactType: 'evidence.panel',
  trigger: {
    gated: true,
    intent: {
      suppressPatterns: [/"artifactType":\s*"evidence\.panel"/],
      recallHints: ['核对'],
      criterion: '用户要亲自核对吗',
    },
  },
}
const { intents, project, end } = createTestDefinitions({
  needs: { artifacts: { listArtifactTypeModules: () => [PANEL], getArtifactTypeRegistryVersion: () => 1 } },
})
afterAll(end)

/**
 * The first contract is switched off, so neither `some.chart` nor `off` may show up in a result.
 */
const SKILLS: RunRequest = {
  workspaceCapabilitySnapshot: {
    capabilities: {
      skills: [
        {
          name: 'off',
          artifactContract: { enabled: false, skillName: 'off', artifactTypes: ['some.chart'] },
        },
        {
          name: 'audit',
          artifactContract: { enabled: true, skillName: 'audit', artifactTypes: ['some.report'] },
        },
      ],
    },
  },
}

const rules = intents.listIntentRatchetRules().filter(({ key }) => key === 'artifact')

// The rows also fix which cause wins when several apply: the message before the workbook, and a
// skill's contract before the acting assistant. The last message names an image, which is a
// deliverable, but has no word for producing one, so nothing matches.
test.each<[string, RunRequest, string | null, 'kept' | 'not kept']>([
  ['a keyword', { userMessage: '看看工作台上的产物渲染错误' }, 'message_keyword', 'kept'],
  ['a keyword to the assistant', { ...mivo, userMessage: '看看产物' }, 'message_keyword', 'kept'],
  ['the assistant itself', { ...mivo, userMessage: '看看系统状态' }, 'mivo_actor', 'not kept'],
  ['a workbook', { userMessage: '处理 sales.xlsx' }, 'spreadsheet_intent', 'not kept'],
  [
    'a type that may be meant, even with a workbook',
    { userMessage: '处理 sales.xlsx,我要核对' },
    'gated_artifact_intent',
    'kept',
  ],
  [
    'the result of a panel',
    { userMessage: '{"artifactType": "evidence.panel"}' },
    'gated_artifact_intent',
    'kept',
  ],
  ['something to deliver', { userMessage: '生成一份报告' }, 'deliverable_keyword', 'kept'],
  [
    'a task that ends in something to deliver',
    { userMessage: '准备一下', taskIntent: 'report' },
    'deliverable_task_intent',
    'kept',
  ],
  ['the named task', { taskIntent: 'artifact_media' }, 'explicit_task_intent', 'kept'],
  ['a skill', { ...SKILLS, userMessage: '继续处理' }, 'skill_artifact_contract', 'not kept'],
  [
    'a skill of the assistant',
    { ...SKILLS, ...mivo, userMessage: '继续处理' },
    'skill_artifact_contract',
    'not kept',
  ],
  ['nothing', { userMessage: '读取这张图片的文字' }, null, 'kept'],
])('artifact tools are there because of %s', (_, run, matchedBy, isKept) => {
  const { fields, runtimeExposureTools } = project({ ...agent, ...run })
  expect((fields.artifact as { matchedBy: string } | null)?.matchedBy ?? null).toBe(matchedBy)
  // Without a cause this looks for the text `null`, which isn't in the list, hence `kept` in the
  // last row.
  expect(rules[0]?.excludeMatchedBy.includes(String(matchedBy))).toBe(isKept === 'not kept')
  // More than one tool has to be exposed for a cause to count; without one, a single tool would
  // still pass.
  expect((runtimeExposureTools.artifact ?? []).length > 1).toBe(matchedBy !== null)
})

test('the field carries what the skills have to produce', () => {
  const { fields, reason } = project({ ...agent, ...SKILLS })
  expect(fields.artifact).toEqual({
    matchedBy: 'skill_artifact_contract',
    reason: 'active skill declares structured artifact contract',
    intent: { fastMatches: [], candidates: [], suppressed: [] },
    contracts: [{ enabled: true, skillName: 'audit', artifactTypes: ['some.report'] }],
    artifactTypes: ['some.report'],
    skillNames: ['audit'],
  })
  // The contract intent's `reasonPrefix`, `artifact`, is joined by an underscore to its
  // `matchedBy`.
  expect(reason).toBe('artifact_skill_artifact_contract')
})

test('outsiders get no artifact tools, whatever they write about', () => {
  const outside = { ...agent, externalChannel: 'webhook' }
  const asked = project({ ...outside, userMessage: '帮我核对一遍这批数据' })
  // The match is still published although the channel is denied the tools, since `publishedField`
  // returns null only when the intent is neither enabled nor matched.
  expect(asked.fields.artifact).toMatchObject({
    matchedBy: 'gated_artifact_intent',
    intent: { candidates: [{ artifactType: 'evidence.panel', criterion: '用户要亲自核对吗', hint: '核对' }] },
  })
  expect([asked.mcpServers.artifact, asked.reason]).toEqual([false, 'general_development'])
  const workbook = project({ ...outside, userMessage: '处理 sales.xlsx' })
  expect(workbook.mcpServers).toMatchObject({ excel: true, runtime: true, artifact: false })
  // The workbook opens its own server but doesn't bring artifact along here, and the message alone
  // matches nothing, so the field stays empty.
  expect(workbook.fields.artifact).toBeNull()
})
