import { defineIntent, toolsOf } from '../defineIntent.ts'
import {
  ARTIFACT_INTENT_GROUP,
  aggregateGatedArtifactIntent,
  type GatedArtifactIntent,
} from '../gatedArtifactIntent.ts'
import type { FieldScope } from '../intentDefinition.ts'
import type { BasicView } from '../ladder/legacyView.ts'
import { keywordPattern } from '../messagePatterns.ts'
import { SKILL_ARTIFACT_CONTRACT_INTENT_KEY, type SkillContractView } from './skillArtifactContract.ts'

const ARTIFACT_WORDS = keywordPattern([
  'artifact',
  'artifacts',
  'artifact_media',
  'artifactmedia',
  'media ref',
  'media refs',
  'render error',
  'rendering error',
  'preview error',
  'workbench',
  '产物',
  '成果物',
  '媒体引用',
  '渲染诊断',
  '渲染错误',
  '预览错误',
  '工作台',
])

const PRODUCES = keywordPattern([
  'generate',
  'regenerate',
  'create',
  'build',
  'export',
  'prepare',
  'render',
  'publish',
  'attach',
  'deliver',
  '生成',
  '创建',
  '制作',
  '导出',
  '准备',
  '渲染',
  '发布',
  '交付',
])

const DELIVERABLES = keywordPattern([
  'file',
  'document',
  'report',
  'workbook',
  'spreadsheet',
  'presentation',
  'slide',
  'slides',
  'pdf',
  'image',
  'chart',
  'dashboard',
  'table',
  'html',
  'csv',
  'json',
  'output',
  'deliverable',
  '文件',
  '文档',
  '报告',
  '工作簿',
  '表格',
  '演示文稿',
  '幻灯片',
  '图片',
  '图表',
  '看板',
  '网页',
  '输出',
  '结果',
])

const DELIVERABLE_TASKS = ['artifact', 'data_processing', 'spreadsheet', 'document', 'presentation', 'report']
const DELIVERABLE_REASON = 'deliverable action found for a durable output task'

type ArtifactView = BasicView & { intent: GatedArtifactIntent }

/**
 * Publishing results and looking after them. It stands for all artifact types: whether a run has to build one that
 * is only made on request is decided by that type's own intent.
 */
export const artifactIntent = defineIntent({
  key: 'artifact',
  priority: 70,
  exposure: { mcpServer: 'artifact', toolPack: 'artifact', tools: toolsOf({ toolPack: 'artifact' }) },
  sources: {
    explicit: ['artifact', 'artifacts', 'artifact_diagnostics', 'artifact_rendering', 'artifact_media'],
    fast: [
      {
        pattern: ARTIFACT_WORDS,
        reason: 'artifact, media, or rendering keyword found in user message',
      },
      {
        // A returned result counts too: the agent mostly reads the state of the panel once more.
        groupActivity: ARTIFACT_INTENT_GROUP,
        matchedBy: 'gated_artifact_intent',
        reason: 'a trigger-gated artifact type declared a matching intent for this message',
      },
      {
        pattern: PRODUCES,
        requiresAny: [DELIVERABLES],
        matchedBy: 'deliverable_keyword',
        reason: DELIVERABLE_REASON,
      },
      {
        pattern: PRODUCES,
        requiresIntentValue: { key: 'task', anyOf: DELIVERABLE_TASKS },
        matchedBy: 'deliverable_task_intent',
        reason: DELIVERABLE_REASON,
      },
    ],
    actor: ['mivo'],
  },
  // These come back by themselves in every run that has their cause.
  ratchet: {
    enabled: true,
    excludeMatchedBy: ['mivo_actor', 'spreadsheet_intent', 'skill_artifact_contract'],
  },
  trust: { untrustedChannel: 'deny' },
  legacy: {
    matchedByAlias: { fast_pattern: 'message_keyword', actor: 'mivo_actor' },
    reasons: {
      hint: 'artifact tool pack was recommended by a previous run',
      actor: 'mivo system console replies are artifact-dense; artifact tools stay resident',
    },
    view({ matched, matchedBy, reason, source }, { groupMatches }): ArtifactView {
      const intent = aggregateGatedArtifactIntent(groupMatches(ARTIFACT_INTENT_GROUP))
      // Who acts says nothing about the message.
      return matched && source !== 'actor'
        ? { matched, matchedBy, reason, intent }
        : { matched: false, matchedBy: null, reason: '', intent }
    },
    projection: { field: publishedField },
  },
})

function publishedField(scope: FieldScope): object | null {
  if (!scope.enabled && !scope.match.matched) return null
  const { intent } = scope.view as ArtifactView
  const contract = scope.viewOf(SKILL_ARTIFACT_CONTRACT_INTENT_KEY) as SkillContractView | undefined
  const { matchedBy, reason } = causeOf(scope, contract)
  const { contracts = [], artifactTypes = [], skillNames = [] } = contract ?? {}
  return { matchedBy, intent, reason, contracts, artifactTypes, skillNames }
}

/** What the message says comes first, then what brought the tools along, and who acts last. */
function causeOf(
  { match, view, enabledBy }: FieldScope,
  contract: SkillContractView | undefined,
): Pick<BasicView, 'matchedBy' | 'reason'> {
  const own = view as ArtifactView
  if (own.matched) return own
  if (enabledBy.includes('spreadsheet')) {
    return {
      matchedBy: 'spreadsheet_intent',
      reason: 'spreadsheet or workbook tasks can publish artifacts',
    }
  }
  return contract && enabledBy.includes(SKILL_ARTIFACT_CONTRACT_INTENT_KEY) ? contract : match
}
