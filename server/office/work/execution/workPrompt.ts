import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'
import {
  buildInjectedPromptPrefix,
  markHostTurn,
} from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import { clip } from '../clip.ts'
import { WORK_INBOX_DIR } from '../limits.ts'
import { describeContractDiff } from '../reports/workNotice.ts'
import type {
  Blocker,
  ContractDiff,
  DeliveryRef,
  Outcome,
  SupplementBody,
  SupplementItem,
  Work,
  WorkInput,
} from '../store/records.ts'

/**
 * Everything that an executor is told about a work. The same work always gives the same words, so that a repeated
 * prompt costs nothing and tells no time.
 */

/** They hold for every work, before the limits of its own. */
export const FIXED_WORK_LIMITS: readonly string[] = [
  '只做约定里的事；发现别的问题写进完成声明的遗留问题，不要顺手去改。',
  '现在没有人在场：不要提问，也不要等审批。必须由用户批准的操作不要做，写进完成声明的缺口，kind 填 approval_required。',
  '约定里没有写明的，不对外发送邮件或消息，不付款，不签约。',
  '不删除、不改动与这件工作无关的文件和业务数据。',
]

export const WORK_MATERIAL_BOUNDARY = `只用上面列出的输入和交给这件工作的材料（${WORK_INBOX_DIR} 下以本件工作编号命名的子目录）；同一空间里别的工作收到的文件不是你的材料。`

type WorkToPrompt = Pick<
  Work,
  'title' | 'contract' | 'contractRevision' | 'originKind' | 'target' | 'priorDeliveries'
>
type Supplement = Pick<Outcome<'supplement'>, 'body'>

interface PromptOptions {
  workspaceName?: string | null
  /** What another workspace has sent along. */
  carried?: readonly Supplement[]
}

const HEADINGS = {
  begun: `## 这是一件由 ${ASSISTANT_NAME} 跟进的工作`,
  continued: '## 这件工作接着做',
  revised: '## 这件工作按新约定接着做',
}

/** Whether an agent was given the message as one of these prompts, whatever else the host has put in front. */
export const isWorkPrompt = (message: string): boolean =>
  Object.values(HEADINGS).some((heading) => message.includes(`\n${heading}\n`))

export const buildDelegatedSessionTitle = ({ title }: Pick<Work, 'title'>) => `委托 · ${clip(title, 80)}`

export function buildDelegatedWorkPrompt(
  work: WorkToPrompt,
  inputs: readonly WorkInput[],
  { workspaceName = null, carried = [] }: PromptOptions = {},
): string {
  const place = workspaceName ? `，交给「${workspaceName}」空间处理` : ''
  const isWorkspace = work.target.executor.kind === 'workspace'
  const origin =
    work.originKind === 'space_handoff'
      ? `用户在另一个空间的会话里请 ${ASSISTANT_NAME} 把这件事交给这里`
      : `用户把这件事交代给了 ${ASSISTANT_NAME}`
  return [
    HEADINGS.begun,
    `${origin}${place}。`,
    ...(isWorkspace ? ['这件工作没有指定员工：按本空间自己的规则和准则来做。'] : []),
    '',
    '### 约定',
    ...contractLines(work.contract, inputs, carried),
    '',
    '### 怎样算做完',
    ...FINISH_LINES,
  ].join('\n')
}

const FINISH_LINES: readonly string[] = [
  '1. 把每项必需产出做成文件，再用工具 create_artifact 作为正式成果提交：source.kind 用 file，source.path 写文件在空间里的相对路径（用 data 发出的只是展示，不算提交）。记下回执里 delivery 的 requestId。',
  '2. 最后用工具 submit_work_outcome 提交一次完成声明：outputs 按上面产出的 key 逐项填成果的 requestId。',
  '3. 只做完一部分或做不下去，也要如实声明（outcome 用 partial 或 blocked），在 gaps 里写清缺什么、影响什么、怎样能补上；已经做好的部分照样提交。',
]

function contractLines(
  contract: WorkContract | null,
  inputs: readonly WorkInput[],
  carried: readonly Supplement[] = [],
): string[] {
  const { goal, period, coverage, requirements = [], outputs = [], constraints = [] } = contract ?? {}
  const labelled = [
    ['目标', goal],
    ['期间', period && describePeriod(period)],
    ['应覆盖', coverage?.expectedUnits.join('、')],
  ]
  const files = carried.flatMap(({ body }) => body?.items ?? [])
  const inputLines = inputs.map(describeInput).filter(Boolean)
  return [
    ...labelled.flatMap(([label, value]) => (value ? [`- ${label}：${value}`] : [])),
    ...requirements.map((requirement) => `- 要求：${requirement}`),
    '',
    '#### 输入（版本已固定）',
    ...(inputs.length > 0
      ? inputLines.map((line) => `- ${line}`)
      : ['- 没有指定输入：使用本空间已有的资料，并在完成声明里写明用了哪些、版本是什么。']),
    ...files.flatMap((item) =>
      item.kind === 'attachment'
        ? [`- 交接时带来的文件 ${fileText(item.copy)}：原空间的材料，按约定使用`]
        : [],
    ),
    `- ${WORK_MATERIAL_BOUNDARY}`,
    '',
    '#### 产出（完成声明的 outputs 按这里的 key 逐项填请求编号）',
    ...outputs.map(
      ({ key, required, purpose }) =>
        `- ${key}（${required ? '必需' : '可选'}，${purpose === 'review' ? '供审阅' : '正式交付'}）`,
    ),
    '',
    '#### 限制',
    ...[...FIXED_WORK_LIMITS, ...constraints].map((limit) => `- ${limit}`),
  ]
}

function describePeriod({ from, toExclusive, timezone, dateField, cutoffRule }: WorkContract['period'] & {}) {
  // A day begins where the business is, however the instant was written.
  const day = (instant: string) =>
    new Date(instant)
      .toLocaleString('sv-SE', { timeZone: timezone, dateStyle: 'short', timeStyle: 'short' })
      .replace(' 00:00', '')
  const cutoff = cutoffRule === 'fixed_at_acceptance' ? '以受理时的数据为准' : `截止规则：${cutoffRule}`
  return `${day(from)} 起，到 ${day(toExclusive)} 之前（按「${dateField}」算，时区 ${timezone}，${cutoff}）`
}

const shortFingerprint = (fingerprint: string | null) =>
  (fingerprint ?? '').replace(/^sha256:/, '').slice(0, 12)
const fileText = ({ path, fingerprint }: { path: string; fingerprint: string | null }) =>
  `${path}（内容指纹 ${shortFingerprint(fingerprint)}）`

function describeInput(input: WorkInput): string | null {
  const { kind, datasetId, path } = input
  switch (kind) {
    case 'dataset_revision':
      return `业务数据「${datasetId}」，修订号 ${input.datasetRevision}`
    case 'record':
      return `业务数据「${datasetId}」里的记录 ${input.recordId}，第 ${input.recordRevision} 版`
    case 'workspace_file':
      return path && `工作空间文件 ${fileText({ path, fingerprint: input.acceptedFingerprint })}`
  }
}

interface HandoverOptions {
  resumed?: boolean
  /** What has arrived since the job was claimed. */
  supplements?: readonly Supplement[]
  /** The one whose words are the message itself. */
  turn?: Supplement | null
}

/** A job that the assistant follows from here on, continued where it is. */
export function buildClaimHandoverPrompt(
  work: WorkToPrompt,
  inputs: readonly WorkInput[],
  { resumed = true, supplements = [], turn = null }: HandoverOptions = {},
): string {
  const prior = work.priorDeliveries.filter(({ deliveryId }) => deliveryId).slice(0, 20)
  return [
    buildDelegatedWorkPrompt(work, inputs),
    '',
    '### 先核对进展再接着做',
    resumed
      ? '上面的约定就是你在这个会话里一直在做的事：已经做过的不要重做。'
      : '原来的会话接不回来了，这是新开的会话：上面的约定来自用户在那段会话里说过的话。先在空间里找到已经做好的部分，不要从头重做。',
    '1. 已经做完并发布了成果的：直接在完成声明里引用已有成果（outputs 填它的请求编号），不用为了交接再发一版。',
    '2. 没做完的接着做完；缺材料按缺口如实声明。',
    '3. 约定和你理解的不一致时，在完成声明的遗留问题里写明，不要自行改约定。',
    ...(prior.length > 0
      ? ['', '### 这个会话里已经发布过的成果（可以直接引用）', ...prior.map((each) => `- ${versionOf(each)}`)]
      : []),
    ...supplementLines(supplements, turn),
  ].join('\n')
}

const versionOf = ({ title, revision }: Pick<DeliveryRef, 'title' | 'revision'>) =>
  `${title || '成果'}，第 ${revision} 版`

/** What the attempt before has left to one that goes by a changed contract. */
export interface RevisionContext {
  /** It was stopped, it had delivered, or it had come to wait. */
  mode: 'superseded' | 'reopened' | 'waiting'
  diff: ContractDiff
  userQuote: string | null
  deliveries: readonly DeliveryRef[]
}

export interface Continuation {
  work: WorkToPrompt
  /** Why the work has waited. */
  blocker?: Pick<Blocker, 'completedScope'> | null
  supplements?: readonly Supplement[]
  /** The one whose words are the message itself. */
  turn?: Supplement | null
  revision?: RevisionContext | null
  /** Given when the executor has to hear the whole contract again. */
  inputs?: readonly WorkInput[] | null
}

/** For an executor who has worked at it before, and may know nothing of it any more. In the words of the business. */
export function buildContinuationPrompt({
  work,
  blocker = null,
  supplements = [],
  turn = null,
  revision = null,
  inputs = null,
}: Continuation): string {
  const { summary, coverage } = blocker?.completedScope ?? {}
  const hasContract = revision !== null || inputs !== null
  return [
    revision ? HEADINGS.revised : HEADINGS.continued,
    `约定版本：第 ${work.contractRevision} 版`,
    ...(revision ? revisionLines(revision) : []),
    ...(hasContract
      ? [
          '',
          '### 约定',
          ...contractLines(work.contract, inputs ?? []),
          '- 完成声明的 outputs 用上面“产出”里的 key',
        ]
      : []),
    ...(summary || coverage?.includedUnits.length
      ? [
          '',
          '### 上次做到哪里',
          ...(summary ? [`- 上次完成声明的摘要：${summary}`] : []),
          ...(coverage?.includedUnits.length ? [`- 已经完成：${coverage.includedUnits.join('、')}`] : []),
        ]
      : []),
    ...supplementLines(supplements, turn),
    '',
    '已经做过的不要重做。',
    ...FINISH_LINES,
  ].join('\n')
}

function supplementLines(supplements: readonly Supplement[], turn: Supplement | null): string[] {
  const lines = supplements
    .filter(({ body }) => body !== turn?.body)
    .flatMap(({ body }) => (body ? describeSupplement(body) : []))
  if (lines.length === 0 && !turn) return []
  return [
    '',
    '### 这次收到的补充',
    ...lines.map((line) => `- ${line}`),
    ...(turn ? ['- 本轮消息正文就是用户刚说的话'] : []),
    '先核验补充够不够、对不对，再接着做；仍然不够就如实声明缺口。',
  ]
}

function revisionLines({ mode, diff, userQuote, deliveries }: RevisionContext): string[] {
  const versions = deliveries.map(versionOf)
  const told = {
    reopened: [
      '上一版已经交付给用户，用户要求再改一版。',
      ...versions.map((version) => `- ${version}：在这份成果上发新版本`),
    ],
    superseded: [
      '上一次处理已经按用户的要求停下了。必需产出要由这一次处理发布才算数。',
      ...(versions.length > 0 ? [`上一次处理已发布的（只供参考）：${versions.join('、')}`] : []),
    ],
    waiting: versions.length > 0 ? [`到目前为止已经有的成果：${versions.join('、')}`] : [],
  }
  return [
    ...told[mode],
    ...describeContractDiff(diff).map((line) => `- ${line}`),
    ...(userQuote ? [`用户原话：「${userQuote}」`] : []),
  ]
}

function describeSupplement(body: SupplementBody): string[] {
  const { narrowing, text } = body
  return [
    ...body.items.flatMap((item) => describeItem(item, body.source) ?? []),
    ...(narrowing
      ? [
          `用户确认缩小范围：这次不再覆盖 ${narrowing.excludedUnits.join('、')}（约定第 ${narrowing.revision} 版）`,
        ]
      : []),
    ...(body.continue ? ['用户确认接着做'] : []),
    ...(text ? [`用户在这个专业会话里说：「${text}」`] : []),
  ]
}

function describeItem(item: SupplementItem, source: SupplementBody['source']): string | null {
  switch (item.kind) {
    case 'attachment':
      return `用户补充的文件 ${fileText(item.copy)}`
    case 'workspace_file':
      return `用户说已放进本空间的文件 ${fileText(item)}`
    case 'dataset_revision':
      return source === 'material_event'
        ? `业务数据「${item.datasetId}」出现了新修订（修订号 ${item.revision}），可能就是缺的材料`
        : `用户说已经补进业务数据「${item.datasetId}」（当前修订号 ${item.revision}）`
    default:
      return null
  }
}

/** The user's own words, when they are the last that has arrived: then they are the message of the turn. */
export function continuationTurnOf<Given extends Supplement>(supplements: readonly Given[]): Given | null {
  const last = supplements.at(-1)
  return last?.body?.source === 'execution_session' && last.body.text ? last : null
}

/** In the session's history the user has said one sentence, and the employee has gone on. */
export function wrapContinuationTurn(host: string, turn: Supplement | null): string {
  return turn?.body?.text ? buildInjectedPromptPrefix(host) + turn.body.text : markHostTurn(host)
}
