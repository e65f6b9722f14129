/*
 * Turns a routine and the recorded outcome of a run into texts for the memory service: a system
 * message that declares the case, a user message that scores the run, and two plain summaries in
 * words. Nothing is stored or sent here. The one-line summary and the scored message both take
 * their label from toTrajectoryOutcome, so they agree on how a run went. Context files appear in
 * the texts as a count and extensions; their full list goes only into a hash.
 */
import { createHash } from 'node:crypto'
import { contextFilesOf, type Routine } from '../../../../contracts/routines/routine.ts'
import type { SessionMessage } from '../service/openVikingClient.ts'

/** How a run has ended in three respects, as far as anybody knows. */
export interface RunOutcome {
  /**
   * The code below knows 'success', 'failed', 'timeout' and 'canceled'; null means that nothing is
   * known.
   */
  execution: string | null
  delivery: string | null
  business: string | null
}

/** What is counted about a run, without a word of it. */
export interface RunStats {
  attempts: number
  toolCalls: number
  failedToolCalls: number
  failedExternalToolCalls: number
  corrections: number
  omittedToolCalls: number
  traceComplete: boolean
}

/** The service knows a declaration and a judgement by these lines. */
export const CASE_SPEC_HEADER = '[Training CaseSpec]'
export const CASE_SPEC_PROTOCOL = 'openviking.training.case_spec.v1'
export const OUTCOME_EVALUATION_HEADER = '[Training OutcomeEvaluation]'

/**
 * The names are repeated as plain strings in outcomeEvaluationMessage, and no type ties the two
 * together: rename a criterion in both places, or its result no longer refers to a declared one.
 */
const CRITERIA = [
  { name: 'run_completed', description: '例行任务按定义执行完毕,没有失败、超时或中断。' },
  { name: 'delivered_as_defined', description: '结果按例行设定交付,没有被拦下或交付失败。' },
  { name: 'business_correct', description: '结果在业务上正确、完整。' },
]

export const textMessage = (role: SessionMessage['role'], text: string): SessionMessage => ({
  role,
  parts: [{ type: 'text', text }],
})

/**
 * JSON.stringify escapes line breaks within strings, so a prompt that has a code fence of its own
 * cannot end this block early. Keys whose value is undefined drop out.
 */
const jsonBlock = (value: unknown) => `\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\``

/** What the employee has written, and of the files that go with it how many there are and of which kind. */
export function buildTaskDefinitionText(task: Routine): string {
  const { count, extensions } = summarizeContextFiles(task)
  const kinds = extensions.length > 0 ? `(${extensions.join('、')})` : ''
  const requirement = task.action.prompt?.trim()
  // A missing name, description, prompt or file count leaves undefined, an empty string or false
  // here, which the filter removes, so that no label stands without its value.
  return [
    '[例行任务定义]',
    task.name && `名称:${task.name}`,
    task.description && `说明:${task.description}`,
    requirement && `要求:\n${requirement}`,
    count > 0 && `附带上下文文件(内容与文件名不出站):${count} 个${kinds}`,
  ]
    .filter(Boolean)
    .join('\n')
}

/**
 * The count covers every file, the extensions only names that end in a dot and one to eight
 * letters or digits. For a.PDF, b.pdf and notes the count is 3 and the extensions are just pdf.
 * Sorting makes the result independent of the order of the files.
 */
function summarizeContextFiles({ action }: Routine): { count: number; extensions: string[] } {
  const files = contextFilesOf(action) ?? []
  const extensions = files.flatMap(
    (file) => /\.([a-z0-9]{1,8})$/i.exec(String(file))?.[1]?.toLowerCase() ?? [],
  )
  return { count: files.length, extensions: [...new Set(extensions)].sort() }
}

const digest = (text: string) => createHash('sha256').update(text, 'utf8').digest('hex')

/** Tells the service what the run was for, so that it needn't guess. How the work should be done is not ours to say. */
export function caseSpecMessage(task: Routine, caseName: string): SessionMessage {
  // Only hashed, never sent as it is. The hash changes with the name, the description, the
  // untrimmed prompt or the context files, and also when the keys here are reordered, because it
  // is taken over the serialized text.
  const definition = {
    name: task.name,
    description: task.description,
    requirement: task.action.prompt,
    contextFiles: contextFilesOf(task.action) ?? [],
  }
  // The signature depends on the case name alone, cut to 24 hex digits (96 bits), so it outlasts
  // edits to the routine; definition_hash is what shows such an edit.
  const spec = {
    protocol: CASE_SPEC_PROTOCOL,
    case: {
      name: caseName,
      task_signature: digest(caseName).slice(0, 24),
      input: {
        routine_id: task.id,
        routine_name: task.name,
        description: task.description ?? null,
        requirement: task.action.prompt,
        context_files: summarizeContextFiles(task),
      },
      metadata: { source: 'kavro.routine', definition_hash: digest(JSON.stringify(definition)) },
      rubric: {
        name: 'kavro-routine-default',
        description: '例行任务的通用评判标准,由宿主按运行结果判分。',
        criteria: CRITERIA.map((criterion) => ({ ...criterion, required: true, weight: 1 })),
      },
    },
  }
  const words = '以下是产生这条轨迹的例行任务题面与评判标准,由宿主声明,是训练管线的控制面元数据。'
  return textMessage('system', [CASE_SPEC_HEADER, words, jsonBlock(spec)].join('\n\n'))
}

type TrajectoryOutcome = 'success' | 'failure' | 'partial' | 'unfinished' | 'unknown'

/**
 * The order decides. A failed or timed-out execution outweighs a business judgement of correct,
 * and a judgement outweighs the delivery: blocked but correct is a success. Delivery counts only
 * when the business side gives no known judgement, so blocked yields partial, while a run that was
 * merely executed and delivered stays unknown.
 */
export function toTrajectoryOutcome({ execution, delivery, business }: RunOutcome): TrajectoryOutcome {
  if (execution === 'failed' || execution === 'timeout') return 'failure'
  if (execution === 'canceled' || business === 'not_performed') return 'unfinished'
  if (business === 'incorrect') return 'failure'
  if (business === 'partial') return 'partial'
  if (business === 'correct') return 'success'
  return delivery === 'blocked' || delivery === 'failed' ? 'partial' : 'unknown'
}

const EXECUTION_LABELS: Record<string, string> = {
  success: '完成',
  failed: '失败',
  timeout: '超时',
  canceled: '已取消',
}
const DELIVERY_LABELS: Record<string, string> = {
  delivered: '已交付',
  held: '挂起待确认',
  none: '无需交付',
  blocked: '被拦下',
  failed: '交付失败',
}
const BUSINESS_LABELS: Record<string, string> = {
  correct: '正确',
  incorrect: '不正确',
  partial: '部分正确',
  not_performed: '没有执行',
}

/**
 * Null is looked up as an empty key, which no table has, and so gets the same fallback word as a
 * value the tables don't know.
 */
export function buildOutcomeFact(outcome: RunOutcome, stats: RunStats): string {
  return [
    `[运行结果] 执行=${EXECUTION_LABELS[outcome.execution ?? ''] ?? '未知'}`,
    `交付=${DELIVERY_LABELS[outcome.delivery ?? ''] ?? '未知'}`,
    `业务=${BUSINESS_LABELS[outcome.business ?? ''] ?? '未裁定'}`,
    `尝试 ${stats.attempts} 次`,
    `工具调用 ${stats.toolCalls} 次,失败 ${stats.failedToolCalls} 次`,
    `轨迹完整=${stats.traceComplete ? '是' : '否'}`,
    `结果标签=${toTrajectoryOutcome(outcome)}`,
  ].join(';')
}

/**
 * Null stands for not judged and must not become 0, which says that the run failed. The Record
 * type makes the compiler ask for a score when an outcome is added.
 */
const SCORES: Record<TrajectoryOutcome, { passed: boolean | null; score: number | null }> = {
  success: { passed: true, score: 1 },
  failure: { passed: false, score: 0 },
  partial: { passed: false, score: 0.5 },
  unfinished: { passed: null, score: null },
  unknown: { passed: null, score: null },
}

/** What the run was worth, for whatever the service makes of it. */
export function outcomeEvaluationMessage(outcome: RunOutcome, stats: RunStats): SessionMessage {
  const { execution, delivery, business } = outcome
  const trajectory = toTrajectoryOutcome(outcome)
  // Without an explicit score, passed gives it: true is 1, false is 0, null stays null. A known
  // value is quoted as evidence, for example delivery=held.
  const result = (
    name: string,
    layer: string,
    value: string | null,
    passed: boolean | null,
    score?: number,
  ) => ({
    criterion_name: name,
    passed,
    score: score ?? (passed === null ? null : Number(passed)),
    feedback: [],
    evidence: value === null ? [] : [`${layer}=${value}`],
  })
  // Everything but blocked and failed passes, so held and none count as delivered too.
  const delivered = delivery === null ? null : !['blocked', 'failed'].includes(delivery)
  // Null and not_performed have no entry and give null; the ?? operator keeps the false of the
  // other entries.
  const correct = { correct: true, incorrect: false, partial: false }[business ?? ''] ?? null
  // The overall score comes from the trajectory and is no average of the criteria: a correct run
  // whose delivery was blocked has 1 overall, although delivered_as_defined has 0.
  const evaluation = {
    ...SCORES[trajectory],
    feedback: [],
    criterion_results: [
      result('run_completed', 'execution', execution, execution === null ? null : execution === 'success'),
      result('delivered_as_defined', 'delivery', delivery, delivered),
      result('business_correct', 'business', business, correct, business === 'partial' ? 0.5 : undefined),
    ],
    metadata: {
      trajectory_outcome: trajectory,
      attempts: stats.attempts,
      tool_calls: stats.toolCalls,
      failed_tool_calls: stats.failedToolCalls,
      trace_complete: stats.traceComplete,
      omitted_tool_calls: stats.omittedToolCalls,
    },
  }
  const words = '以下是宿主对上面这次运行的结果判分(执行、交付、业务裁定),作为提炼经验的训练信号。'
  return textMessage('user', [OUTCOME_EVALUATION_HEADER, words, jsonBlock({ evaluation })].join('\n\n'))
}
