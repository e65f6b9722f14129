import { matchesGlob } from 'node:path'
import { z } from 'zod'
import zhCN from 'zod/v4/locales/zh-CN.js'

const text = z.string().trim().min(1)

/**
 * What must have been seen for a stage to count as done: one thing, all of several (also as a plain list) or
 * any of several.
 */
export type ProgressCondition =
  | readonly ProgressCondition[]
  | { all: readonly ProgressCondition[] }
  | { any: readonly ProgressCondition[] }
  /** Ran to its end without an error. */
  | { script: { path: string } }
  /** Was written; the path is relative to the workspace and may be a pattern. */
  | { file: { path: string } }
  | { tool: { name: string } }
  | { artifact: { type: string } }

const conditionSchema: z.ZodType<ProgressCondition> = z.lazy(() => {
  const several = z.array(conditionSchema).min(1)
  return z.union([
    several,
    z.strictObject({ all: several }),
    z.strictObject({ any: several }),
    z.strictObject({ script: z.strictObject({ path: text }) }),
    z.strictObject({ file: z.strictObject({ path: text }) }),
    z.strictObject({ tool: z.strictObject({ name: text }) }),
    z.strictObject({ artifact: z.strictObject({ type: text }) }),
  ])
})

const contractSchema = z.strictObject({
  stages: z
    .array(
      z.strictObject({
        id: text,
        title: text,
        activeForm: text.optional(),
        done: conditionSchema.optional(),
      }),
    )
    .min(1)
    .refine((stages) => new Set(stages.map(({ id }) => id)).size === stages.length, '阶段的 id 不能重复')
    .refine(
      (stages) => new Set(stages.map(({ title }) => title)).size === stages.length,
      '阶段的名称不能重复',
    ),
})

/** The stages by which a skill's work goes, so that the user can follow it and the system can check it. */
export type ProgressContract = z.infer<typeof contractSchema>

/** Checks the `metadata.progress` of a skill's front matter; a skill need not have one. */
export function validateProgressContract(declaration: unknown): {
  contract: ProgressContract | null
  errors: string[]
} {
  if (declaration === undefined || declaration === null) return { contract: null, errors: [] }
  const parsed = contractSchema.safeParse(declaration, { error: zhCN().localeError })
  if (parsed.success) return { contract: parsed.data, errors: [] }
  const errors = parsed.error.issues.map(
    ({ path, message }) => `${['metadata.progress', ...path].join('.')}: ${message}`,
  )
  return { contract: null, errors }
}

/** Something that happened in a turn, as far as conditions ask for it. */
interface Seen {
  kind: 'tool' | 'file' | 'script' | 'artifact'
  ref: string
  artifactType?: string | null | undefined
}

export function progressConditionsPass(condition: ProgressCondition, evidence: readonly Seen[]): boolean {
  const passes = (part: ProgressCondition) => progressConditionsPass(part, evidence)
  const seen = (kind: Seen['kind'], fits: (item: Seen) => boolean) =>
    evidence.some((item) => item.kind === kind && fits(item))
  if (isList(condition)) return condition.every(passes)
  if ('all' in condition) return condition.all.every(passes)
  if ('any' in condition) return condition.any.some(passes)
  if ('script' in condition) return seen('script', ({ ref }) => ref === condition.script.path)
  if ('file' in condition) return seen('file', ({ ref }) => matchesGlob(ref, condition.file.path))
  if ('tool' in condition) return seen('tool', ({ ref }) => ref === condition.tool.name)
  return seen('artifact', ({ artifactType }) => artifactType === condition.artifact.type)
}

/** Every script that the condition speaks of. */
export function scriptsIn(condition: ProgressCondition | undefined): string[] {
  if (!condition) return []
  if (isList(condition)) return condition.flatMap(scriptsIn)
  if ('all' in condition) return condition.all.flatMap(scriptsIn)
  if ('any' in condition) return condition.any.flatMap(scriptsIn)
  return 'script' in condition ? [condition.script.path] : []
}

const isList = (condition: ProgressCondition): condition is readonly ProgressCondition[] =>
  Array.isArray(condition)
