import { z } from 'zod'
import { line, units } from './workContract.ts'

const lines = z.array(line(2000)).max(100)

const gap = z.strictObject({
  key: line(100),
  kind: line(100).optional().describe('缺的是审批时写 approval_required'),
  need: line(1000).describe('缺什么'),
  impact: line(1000).describe('影响什么'),
  // An approval is no material: nobody can supply it to a waiting work.
  resolvableBy: z
    .array(
      z.discriminatedUnion(
        'kind',
        [
          z.strictObject({ kind: z.literal('dataset'), datasetId: line(200) }),
          z.strictObject({ kind: z.literal('file') }),
          z.strictObject({ kind: z.literal('scope_narrowing'), units: units.min(1) }),
        ],
        { error: 'kind 只能是 dataset、file 或 scope_narrowing' },
      ),
    )
    .max(20)
    .default([])
    .describe('用户补上什么就能接着做；审批不能算'),
})

/** An employee's declaration of how far the agreed work was done, once for each attempt. */
export const submissionSchema = z.strictObject({
  outcome: z.enum(['completed', 'partial', 'blocked']),
  summary: line(4000).describe('原样给用户看，用业务语言'),
  coverage: z
    .strictObject({ includedUnits: units.default([]), missingUnits: units.default([]) })
    .default({ includedUnits: [], missingUnits: [] }),
  sourceRefs: lines.default([]).describe('用到的材料'),
  inputRevisionsUsed: z
    .array(z.strictObject({ datasetId: line(200), revision: z.int().min(0) }))
    .max(100)
    .default([]),
  checks: lines.default([]).describe('做过的核对'),
  openIssues: lines.default([]).describe('遗留问题，原样给用户看'),
  outputs: z
    .array(z.strictObject({ key: line(100), deliveryRequestId: line(200) }))
    .max(50)
    .default([])
    .describe('约定的每项产出由哪次正式交付的请求对应'),
  gaps: z.array(gap).max(50).optional().describe('没有全部完成时，缺什么、怎样能补上'),
})
export type Submission = z.infer<typeof submissionSchema>

export function parseSubmission(raw: unknown): Submission {
  return submissionSchema.parse(raw)
}

/** The units that a declaration lists as missing although it says that all was done. */
export function completedButMissingUnits(declaration: {
  outcome?: string | null
  coverage?: { missingUnits?: string[] } | null
}): string[] {
  return declaration.outcome === 'completed' ? (declaration.coverage?.missingUnits ?? []) : []
}

/** Whether the user can clear a gap by supplying something. */
export function isResolvableGap(gap: { resolvableBy?: readonly unknown[] | null }): boolean {
  return (gap.resolvableBy ?? []).length > 0
}
