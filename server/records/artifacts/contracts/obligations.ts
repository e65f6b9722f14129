/*
 * Works out which required artifacts a turn hasn't delivered yet and words the matching
 * instructions for the agent. The filter compares trigger facts with what was created, what was
 * returned and what the engagement ledger has noted. The facts it leaves can go into the stop
 * reminder, while the tool guidance takes trigger facts whether fulfilled or not. Both texts point
 * to spec files where a type has one.
 */
import type { ArtifactTypes } from '../types/registry.ts'
import { stageKeyOf } from './engagement.ts'
import type { ArtifactSpecs } from './specFiles.ts'
import type { TriggerFact } from './triggerFacts.ts'

/** What a turn still owes its user. */
export function listUnfulfilledArtifactObligations(turn: {
  triggerFacts: readonly TriggerFact[]
  createdArtifactTypes: readonly string[]
  engagedSkillNames?: readonly string[]
  returnedArtifactTypes?: readonly string[]
  stageReachedKeys?: readonly string[]
}): TriggerFact[] {
  // Leaving out the engaged skills means that none was engaged, so no fact from a skill contract
  // can be owed.
  const { engagedSkillNames = [], returnedArtifactTypes = [], stageReachedKeys = [] } = turn
  const created = new Set(turn.createdArtifactTypes.map((type) => type.trim()))
  return turn.triggerFacts.filter((fact) => {
    const { artifactType, required, source, skillName, stageEvidence } = fact
    // Only facts marked exactly `true` as required bind the turn; optional ones never hold it up.
    if (required !== true || !artifactType || created.has(artifactType)) return false
    // The user has worked with it already, and its result has opened this turn.
    if (returnedArtifactTypes.includes(artifactType)) return false
    // A required fact from any other source, such as a user's request, is owed at once, without
    // engagement or stage.
    if (source !== 'skill_contract') return true
    // To hold up an agent for nothing is worse than to miss one.
    if (!skillName || !engagedSkillNames.includes(skillName)) return false
    // Without stage evidence, engagement alone is enough. With it, the key must be in the ledger,
    // for example `["evidence.finding-review","audit","after_audit"]`. Both sides have to build it
    // with `stageKeyOf`, or they would never match.
    return !stageEvidence || stageReachedKeys.includes(stageKeyOf(fact))
  })
}

const PAYLOAD_DELIVERY_NOTE = [
  'PAYLOAD DELIVERY: for the artifact types above this replaces the general rule that arbitrary structured objects are rejected.',
  'Pass the payload object inline (source.kind "data", source.data) or as a workspace .json file (source.kind "file", source.path), and always pass artifactType.',
  'Never publish the payload file without artifactType: that only makes a plain file card.',
].join(' ')

/** What the agent is told of artifacts that it owes, before it works and when it wants to end without them. */
export interface ObligationTexts {
  /**
   * An empty list still gives the heading and the instructions, so check for open obligations
   * before calling.
   */
  renderObligationStopReminder(unfulfilled: readonly TriggerFact[]): string
  /** Empty in a run that has nothing to do with such a type: what isn't mentioned isn't made. */
  renderGatedArtifactToolGuidance(triggerFacts: readonly TriggerFact[]): string
}

export function createObligationTexts(
  { listArtifactTypeModules }: ArtifactTypes,
  { hasArtifactSpec, getArtifactSpecRelativePath }: ArtifactSpecs,
): ObligationTexts {
  // Names each type once, however many facts share it, and skips types without a spec, so no text
  // sends the agent to a file that isn't there.
  const specsOf = (types: readonly string[]) =>
    [...new Set(types)].filter(hasArtifactSpec).map((type) => getArtifactSpecRelativePath(type))

  return {
    renderObligationStopReminder(facts) {
      const specs = specsOf(facts.map(({ artifactType }) => artifactType))
      return [
        // The page knows the message by its first line, and hides it.
        '本次运行携带尚未履行的硬性产出义务：',
        ...facts.map(({ artifactType, source, skillName, stage }) => {
          const origin = source === 'skill_contract' ? `来自技能契约：${skillName}` : '来自用户的明确要求'
          return `- \`${artifactType}\`（${origin}${stage ? `，约定阶段：${stage}` : ''}）`
        }),
        '立即调用 mcp__artifact__create_artifact 创建上述 artifact，然后再结束。注意：重跑提取、机器结果互相比对、在回复里贴对照表格，都不构成履行——义务是把结果交到用户面前的面板里。若确实无法创建（例如缺少必需的原件材料），必须先在回复中向用户如实说明原因，然后才能结束。',
        'payload 两种交法都可以，但**必须同时传 artifactType**：source.kind="data" 把 payload 对象内联，或 source.kind="file" 让 source.path 指向工作区里那个 .json payload 文件。不带 artifactType 把 payload 文件当普通文件发布，只会生成一张文件元数据卡片——不算履行，用户也看不到面板。',
        ...(specs.length > 0
          ? [
              `完整 payload 规范在 ${specs.map((path) => `\`${path}\``).join('、')}（工作区相对路径）——先 Read 它再调用。`,
            ]
          : []),
      ].join('\n')
    },

    renderGatedArtifactToolGuidance(facts) {
      // Goes through the registered types rather than the facts, so the sections follow the
      // registry's order and several facts of one type share a section. Types that aren't gated,
      // or have no fact in this run, yield nothing.
      const sections = listArtifactTypeModules().flatMap(({ artifactType, trigger }) => {
        const own = facts.filter((fact) => fact.artifactType === artifactType)
        if (trigger?.gated !== true || own.length === 0) return []
        const spec = specsOf([artifactType]).map(
          (path) =>
            `Before your first create_artifact call with this artifactType, Read the full payload spec at "${path}" (workspace-relative) — do not guess the payload shape from memory.`,
        )
        // One preface for each fact, then the type's note and the spec hint; `filter(Boolean)`
        // drops the missing ones so that no blank lines appear.
        return [[...own.map(prefaceOf), trigger.note?.trim() ?? '', ...spec].filter(Boolean).join('\n')]
      })
      // The leading blank line sets the text off from whatever it is appended to. The delivery
      // note stands once at the end, however many sections there are.
      return sections.length === 0 ? '' : `\n\n${sections.join('\n\n')}\n\n${PAYLOAD_DELIVERY_NOTE}`
    },
  }
}

/** Without the skill's name, which often is a customer's. */
function prefaceOf({ artifactType, source, quote, required, stage }: TriggerFact): string {
  // A request by the user is binding in this run, so it is worded as an order and quotes the
  // matched words if there are any. Other facts get a conditional text, because a mounted skill
  // may never be put to work.
  if (source === 'user_request') {
    const words = quote ? ` (matched in their message: "${quote}")` : ''
    return `THIS RUN: the user explicitly asked for the interaction that artifactType="${artifactType}" provides${words}. Creating it IS how you fulfil that request — it is required before you finish.`
  }
  const role = required ? 'as its required output' : 'for its own workflow'
  const when = stage ? ` (contract stage: ${stage})` : ''
  return `CONDITIONAL: a skill mounted in this workspace declares artifactType="${artifactType}" ${role}${when}. This applies ONLY when this run actually performs that workflow. Otherwise ignore this section entirely and never mention it, the contract behind it, or this artifactType to the user.`
}
