/*
 * Checks what a model hands in for delegating, supplementing, revising, claiming or handing over
 * work. Each parser first runs a strict schema, which throws a ZodError for a wrong shape or an
 * unknown field. Inputs with a contract then pass through withContract, which brings it into its
 * kept form and limits its size; a supplement has no contract and must instead contain something.
 * These later checks throw a WorkError. The exported input types are taken from the parsers'
 * results, so they describe the kept form.
 */
import { z } from 'zod'
import {
  line,
  normalizeParsedContract,
  units,
  type WorkContract,
  workContractSchema,
} from './workContract.ts'
import { WorkError } from './workError.ts'

/**
 * What the assistant and the executing employee may ask of delegated work. Who asks, in which conversation and
 * with which rights is never part of it: the host takes that from the run.
 */

const workId = line(200)
const userQuote = line(4000).describe('用户为这次改动说的原话，逐字引用，不要概括')
/**
 * Versions count from 1 here, so 0 is refused.
 */
const baseRevision = z.int().min(1).describe('最近一次读到的约定版本号')

/**
 * The executor's kind selects the variant, and each variant is strict: "employee" needs an
 * employeeId, "workspace" refuses one. References are trimmed before the prefix is tested, so
 * leading spaces do not hide "summary:".
 */
export const delegateWorkInputSchema = z.strictObject({
  target: z.strictObject({
    workspaceId: line(500),
    executor: z.discriminatedUnion(
      'kind',
      [
        z.strictObject({ kind: z.literal('workspace') }),
        z.strictObject({ kind: z.literal('employee'), employeeId: line(200) }),
      ],
      { error: 'kind 只能是 workspace 或 employee' },
    ),
  }),
  contract: workContractSchema,
  routingId: line(200).describe('选择目标时那次能力目录查询的编号'),
  evidenceRefs: z
    .array(line(500).refine((ref) => !ref.startsWith('summary:'), { error: '摘要只帮助理解，不能当依据' }))
    .max(50)
    .describe('目标卡片上的依据：dataset: / skill: / connector: / staff:'),
  userChoice: z.boolean().optional().describe('有几个空间都合适，问过用户之后由用户选定时为 true'),
  relatedWorkId: workId.optional().describe('沿用哪件工作的要求，例如只换了期间'),
})

/**
 * Every kind of supplement is optional here, so a bare workId passes the schema;
 * parseSupplyWorkInput refuses it afterwards. Whoever calls the schema directly misses that check.
 */
export const supplyWorkInputSchema = z.strictObject({
  workId,
  attachments: z
    .array(z.strictObject({ path: line(1024) }))
    .max(50)
    .optional()
    .describe('用户在会话里上传的文件'),
  placed: z
    .array(
      z.discriminatedUnion(
        'kind',
        [
          z.strictObject({ kind: z.literal('workspace_file'), path: line(1024) }),
          z.strictObject({ kind: z.literal('dataset_revision'), datasetId: line(200) }),
        ],
        { error: 'kind 只能是 workspace_file 或 dataset_revision' },
      ),
    )
    .max(50)
    .optional()
    .describe('用户说已经放进目标空间的文件或业务数据'),
  narrowScope: z
    .strictObject({ expectedUnits: units.min(1) })
    .optional()
    .describe('用户明确不再等时，仍要覆盖的单位；只能从约定里去掉，不能新增'),
  continue: z.boolean().optional().describe('中断或暂停之后，用户明确说继续时为 true'),
})

/** The executing employee's revision: the work and its attempt come from the run. */
export const reviseWorkContractInputSchema = z.strictObject({
  baseRevision,
  contract: workContractSchema.describe('完整的新约定，没有变的部分照抄'),
  userQuote,
})

/**
 * Spreading the shape copies the fields alone; that unknown keys are refused comes from the
 * strictObject around them. A field added to the employee's revision appears here too.
 */
export const reviseWorkInputSchema = z.strictObject({ workId, ...reviseWorkContractInputSchema.shape })

export const claimSessionWorkInputSchema = z.strictObject({
  contract: workContractSchema,
  basisQuotes: z
    .array(z.strictObject({ field: line(100), quote: line(4000) }))
    .min(1)
    .max(50)
    .describe('约定的每一项依据用户在会话里说过的哪句原话'),
})

/** What a conversation hands to another workspace; the files by the names that only this takeover knows. */
export const draftHandoffInputSchema = z.strictObject({
  ...delegateWorkInputSchema.omit({ relatedWorkId: true }).shape,
  materials: z
    .array(z.strictObject({ ref: line(100) }))
    .max(50)
    .default([])
    .describe('要带上的材料：只能填 list_session_materials 给出的 ref'),
})

export function parseDelegateWorkInput(raw: unknown) {
  // A contract written with period: null comes back without the key, so callers test for absence
  // and not for null.
  return withContract(delegateWorkInputSchema.parse(raw))
}
export type DelegateWorkInput = ReturnType<typeof parseDelegateWorkInput>

export function parseSupplyWorkInput(raw: unknown) {
  const input = supplyWorkInputSchema.parse(raw)
  // Only truthiness counts: an empty list has length 0 and continue: false adds nothing, so
  // neither is a supplement. A narrowScope is enough by its presence, as the schema has already
  // asked for at least one unit.
  const given = input.attachments?.length || input.placed?.length || input.narrowScope || input.continue
  if (!given) {
    throw new WorkError(
      'WORK_SUPPLY_REJECTED',
      '没有说明补充了什么：附件、已放好的材料、缩小后的范围或“继续”至少要有一项',
    )
  }
  return input
}
export type SupplyWorkInput = ReturnType<typeof parseSupplyWorkInput>

export function parseReviseWorkInput(raw: unknown) {
  return withContract(reviseWorkInputSchema.parse(raw))
}
export type ReviseWorkInput = ReturnType<typeof parseReviseWorkInput>

export function parseReviseWorkContractInput(raw: unknown) {
  return withContract(reviseWorkContractInputSchema.parse(raw))
}
export type ReviseWorkContractInput = ReturnType<typeof parseReviseWorkContractInput>

export function parseClaimSessionWorkInput(raw: unknown) {
  return withContract(claimSessionWorkInputSchema.parse(raw))
}
export type ClaimSessionWorkInput = ReturnType<typeof parseClaimSessionWorkInput>

export function parseDraftHandoffInput(raw: unknown) {
  // After parsing, materials is an array even if the input left it out. A relatedWorkId is refused
  // as unknown, since the schema omits it.
  return withContract(draftHandoffInputSchema.parse(raw))
}

/**
 * Keeps the type of the other fields and exchanges only that of the contract. Throws a WorkError
 * if the contract exceeds CONTRACT_MAX_BYTES as JSON.
 */
function withContract<Input extends { contract: z.infer<typeof workContractSchema> }>(
  input: Input,
): Omit<Input, 'contract'> & { contract: WorkContract } {
  // The contract has to come after the spread, or the parsed one with its nulls would win.
  return { ...input, contract: normalizeParsedContract(input.contract) }
}
