import { isRecord } from '../../../../contracts/isRecord.ts'
import { listOf } from '../../../base/data/jsonValues.ts'
import { defineIntent, toolsOf } from '../defineIntent.ts'
import {
  type ArtifactTypeModule,
  type BasicView,
  type DefinitionNeeds,
  type FieldScope,
  type FileMaterial,
  type IntentDefinition,
  type IntentMatch,
  JUDGE_PERFORMERS,
  type RecallHint,
} from '../intentDefinition.ts'
import { keywordPattern } from '../messagePatterns.ts'
import type { SkillArtifactContract, SkillCapability } from '../runRequest.ts'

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

export const ARTIFACT_INTENT_GROUP = 'artifact'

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

export const ARTIFACT_TYPE_CONTRIBUTOR = 'artifact-types'

/** A type keeps its definition as long as it stays registered, whatever types come and go beside it. */
const known = new WeakMap<ArtifactTypeModule, IntentDefinition>()

/** One intent for each artifact type that is only made when somebody asks for it. */
export function provideArtifactTypeIntents({ artifacts }: DefinitionNeeds): IntentDefinition[] {
  return artifacts.listArtifactTypeModules().flatMap((type) => {
    const { gated, intent } = type.trigger ?? {}
    if (gated !== true || !intent) return []
    const definition = known.get(type) ?? Object.freeze(toDefinition(type.artifactType, { ...intent }))
    known.set(type, definition)
    return [definition]
  })
}

/**
 * A definition with one wrong entry is refused whole, and nobody would notice that the type is no longer recognised.
 * So entries that can't be used are left out here.
 */
function toDefinition(artifactType: string, declared: Record<string, unknown>): IntentDefinition {
  const name = artifactType.trim().toLowerCase()
  const material = toMaterial(declared.material)
  const hints = listOf(declared.recallHints).flatMap(toHint)
  const names = trimmedTexts(declared.names)
  const performer = JUDGE_PERFORMERS.find((someone) => someone === declared.performer)
  return {
    key: artifactType,
    group: ARTIFACT_INTENT_GROUP,
    exposure: { mcpServer: 'artifact', toolPack: 'artifact', tools: toolsOf({ toolPack: 'artifact' }) },
    sources: {
      suppress: listOf(declared.suppressPatterns).flatMap(toPattern),
      fast: [
        { contains: name, quote: name, matchedBy: 'explicit_type_name' },
        ...listOf(declared.fastPatterns)
          .flatMap(toPattern)
          .map((pattern) => ({ pattern, ...(material && { requiresMaterial: material }) })),
      ],
      ...((hints.length > 0 || names.length > 0) && {
        recall: {
          hints,
          names,
          criterion: String(declared.criterion ?? ''),
          ...(performer && { performer }),
        },
      }),
    },
    trust: { untrustedChannel: 'deny' },
    // Some models that pass for small ones spend hundreds of tokens before they answer.
    arbiter: { blocking: false, maxTokens: 800 },
    legacy: { judgeSwitch: 'artifact-arbiter' },
  }
}

/** The same pattern without memory of where it stopped. A sticky one starts at the first character. */
function toPattern(value: unknown): RegExp[] {
  if (!(value instanceof RegExp)) return []
  const { source, flags, global, sticky } = value
  if (!global && !sticky) return [value]
  return [new RegExp(sticky ? `(?<![^])(?:${source})` : source, flags.replace(/[gy]/g, ''))]
}

function toHint(value: unknown): RecallHint[] {
  if (typeof value === 'string') return value.trim() === '' ? [] : [value]
  if (!isRecord(value) || typeof value.token !== 'string' || value.token.trim() === '') return []
  return [{ token: value.token.trim(), requires: trimmedTexts(listOf(value.requires).map(String)) }]
}

function toMaterial(value: unknown): FileMaterial | null {
  if (!isRecord(value)) return null
  const extensions = trimmedTexts(value.extensions).map((extension) =>
    extension.startsWith('.') ? extension.toLowerCase() : `.${extension.toLowerCase()}`,
  )
  if (extensions.length === 0) return null
  const mimeTypes = trimmedTexts(value.mimeTypes).map((type) => type.toLowerCase())
  const { textPattern } = value
  return {
    extensions,
    ...(mimeTypes.length > 0 && { mimeTypes }),
    ...(textPattern instanceof RegExp && { textPattern }),
  }
}

function trimmedTexts(value: unknown): string[] {
  return listOf(value).flatMap((item) => (typeof item === 'string' && item.trim() ? [item.trim()] : []))
}

const SKILL_ARTIFACT_CONTRACT_INTENT_KEY = 'skill-artifact-contract'

interface SkillContracts {
  contracts: SkillArtifactContract[]
  artifactTypes: string[]
  skillNames: string[]
}

type SkillContractView = BasicView & SkillContracts

/** Skills that state which artifacts their work has to produce. */
export const skillArtifactContractIntent = defineIntent({
  key: SKILL_ARTIFACT_CONTRACT_INTENT_KEY,
  priority: 65,
  exposure: {
    mcpServer: 'artifact',
    toolPack: 'artifact',
    tools: toolsOf({ toolPack: 'artifact' }),
    // Lets the artifact intent tell where the tools come from.
    alsoEnables: ['artifact'],
  },
  sources: {
    snapshot(snapshot) {
      const { matched, ...evidence } = summarizeSkillArtifactContracts(snapshot?.capabilities?.skills ?? [])
      if (!matched) return null
      return {
        matchedBy: 'skill_artifact_contract',
        reason: 'active skill declares structured artifact contract',
        evidence,
      }
    },
  },
  legacy: {
    view: 'snapshot',
    missEvidence: () => ({ contracts: [], artifactTypes: [], skillNames: [] }),
    projection: { reasonPrefix: 'artifact' },
  },
})

function summarizeSkillArtifactContracts(
  skills: readonly SkillCapability[],
): SkillContracts & { matched: boolean } {
  const contracts = skills.flatMap(({ artifactContract }) =>
    artifactContract?.enabled === true ? [artifactContract] : [],
  )
  return {
    matched: contracts.length > 0,
    contracts,
    artifactTypes: [...new Set(contracts.flatMap(({ artifactTypes }) => artifactTypes ?? []))],
    skillNames: [...new Set(contracts.flatMap(({ skillName }) => skillName || []))],
  }
}

/** What a message says about the artifact types that are only built when somebody asks for them. */
export interface GatedArtifactIntent {
  fastMatches: { artifactType: string; matchedBy: string | null; quote: string | null }[]
  /** Only a model can tell whether these were asked for. */
  candidates: { artifactType: string; criterion: string; hint: string | null }[]
  /** The message is the returned result of these. */
  suppressed: { artifactType: string; matchedBy: 'own_result_return' }[]
}

export function aggregateGatedArtifactIntent(memberMatches: readonly IntentMatch[]): GatedArtifactIntent {
  const intent: GatedArtifactIntent = { fastMatches: [], candidates: [], suppressed: [] }
  for (const {
    key: artifactType,
    matched,
    matchedBy,
    suppressed,
    candidate,
    quote = null,
  } of memberMatches) {
    if (suppressed) intent.suppressed.push({ artifactType, matchedBy: 'own_result_return' })
    else if (matched) intent.fastMatches.push({ artifactType, matchedBy, quote })
    else if (candidate) intent.candidates.push({ artifactType, criterion: candidate.criterion, hint: quote })
  }
  return intent
}
