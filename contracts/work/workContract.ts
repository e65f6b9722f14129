import { z } from 'zod'
import { isTimeZone } from '../isTimeZone.ts'
import { WorkError } from './workError.ts'

/** Most inputs of one work, those included that the host registers from the conversation. */
export const MAX_INPUT_REFS = 50

/** Most bytes of a contract as JSON, a whole number of KiB. */
export const CONTRACT_MAX_BYTES = 64 * 1024

/** A short text that must say something. */
export const line = (length: number) => z.string().trim().min(1).max(length)
export const units = z.array(line(200)).max(500)

const instant = z
  .string()
  .refine((text) => z.iso.datetime({ offset: true }).safeParse(text).success, {
    error: '要写成带时区的时间，例如 2026-10-19T00:00:00+08:00',
  })
  .meta({ format: 'date-time' })

const period = z
  .strictObject({
    from: instant,
    toExclusive: instant,
    timezone: z.string().refine(isTimeZone, { error: '不认识的时区，例如 Asia/Shanghai' }),
    dateField: line(100).describe('按哪个业务日期算进这个期间'),
    cutoffRule: line(100).describe('例如 fixed_at_acceptance'),
  })
  .refine(({ from, toExclusive }) => Date.parse(from) < Date.parse(toExclusive), {
    error: '期间的结束要晚于开始',
    path: ['toExclusive'],
  })

const datasetId = line(200)

/**
 * Material of a work. Once accepted it is pinned to a version; a revision hands the contract back whole, so
 * the pins may come back with it.
 */
const inputRef = z.discriminatedUnion(
  'kind',
  [
    z.strictObject({
      kind: z.literal('dataset_revision'),
      datasetId,
      revision: z.int().min(0).optional(),
    }),
    z.strictObject({
      kind: z.literal('record'),
      datasetId,
      recordId: line(200),
      revision: z.int().min(0),
      contentHash: line(200).optional(),
    }),
    z.strictObject({
      kind: z.literal('workspace_file'),
      path: line(1024),
      fingerprint: line(200).optional(),
    }),
  ],
  { error: 'kind 只能是 dataset_revision、record 或 workspace_file' },
)
export type WorkInputRef = z.infer<typeof inputRef>

const output = z.strictObject({
  key: line(100).describe('完成声明按它逐项对应成果'),
  required: z.boolean(),
  purpose: z.enum(['deliverable', 'review']).describe('deliverable 正式交付，review 供审阅'),
})

/**
 * What an executor must deliver, as the model writes it. A field that isn't known is refused and not dropped:
 * it may hold something that the user asked for.
 */
export const workContractSchema = z.strictObject({
  goal: line(500).describe('这件工作是什么；会当作工作名给用户看，用业务语言，不写路径、字段名和工具名'),
  period: period.nullable().describe('没有期间就写 null'),
  coverage: z
    .strictObject({ expectedUnits: units.min(1) })
    .nullable()
    .describe('要覆盖的单位；不限定就写 null'),
  inputRefs: z.array(inputRef).max(MAX_INPUT_REFS),
  outputs: z
    .array(output)
    .max(50)
    .refine((outputs) => outputs.some(({ required }) => required), {
      error: '至少要有一项 required=true 的产出',
    }),
  requirements: z.array(line(2000)).max(30).describe('用业务语言'),
  constraints: z.array(line(2000)).max(30).describe('执行者必须遵守的限制'),
})
type ParsedContract = z.infer<typeof workContractSchema>

/** The contract as it is kept: what doesn't apply is absent, never null. */
export type WorkContract = Omit<ParsedContract, 'period' | 'coverage'> & {
  period?: NonNullable<ParsedContract['period']>
  coverage?: NonNullable<ParsedContract['coverage']>
}

/** The other way round, for a model that hands the contract back whole. */
export const writtenContract = (contract: WorkContract): ParsedContract => ({
  period: null,
  coverage: null,
  ...contract,
})

export function normalizeParsedContract(parsed: ParsedContract | WorkContract): WorkContract {
  const { period, coverage, ...rest } = parsed
  const contract: WorkContract = { ...rest, ...(period && { period }), ...(coverage && { coverage }) }
  if (new TextEncoder().encode(JSON.stringify(contract)).length > CONTRACT_MAX_BYTES) {
    throw new WorkError('WORK_SCOPE_UNCLEAR', `工作约定超过 ${CONTRACT_MAX_BYTES / 1024} KiB 上限`)
  }
  return contract
}
