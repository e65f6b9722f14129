/*
 * Checks intent definitions against one Zod schema and offers small helpers for writing them.
 * `defineIntent` hands a definition to `validateIntentDefinition`, which turns the schema's issues
 * into labelled lines, and then either throws them all in one error or returns a frozen copy. Only
 * the issues are used and the parsed output is dropped, so a schema here can refuse a value but
 * not change what the caller gets. The schemas are constants that build on each other, so each has
 * to stand above those that use it.
 */
import { z } from 'zod'
import { isRecord } from '../../../contracts/isRecord.ts'
import {
  CANONICAL_MATCHED_BY,
  type IntentDefinition,
  type IntentExposure,
  isActorSpec,
  JUDGE_PERFORMERS,
  LEGACY_JUDGE_SWITCHES,
  LEGACY_VIEW_SHAPES,
  type ToolFilters,
} from './intentDefinition.ts'
import { isText } from './ladder/intentInputs.ts'

/** Checks a definition where its module loads: a wrong one stops the start and not some later run. */
export function defineIntent(definition: IntentDefinition): IntentDefinition {
  const { errors } = validateIntentDefinition(definition)
  if (errors.length > 0) {
    throw new Error(`[IntentDefinition] ${definition.key || '(unknown)'} 非法: ${errors.join('; ')}`)
  }
  // The copy leaves the caller's own object unfrozen. The freeze is shallow: `sources` or `legacy`
  // inside it can still be written to, and both objects share them.
  return Object.freeze({ ...definition })
}

/** The tools that the tool registry lists under these conditions. */
export function toolsOf(filters: ToolFilters): IntentExposure['tools'] {
  // The registry is asked only when the returned function is called, so a definition can be built
  // while its module loads, before there are any `needs`.
  return (_run, needs) => needs.tools.listSystemMcpToolNames(filters)
}

/** Guidance that is given only while the tools are there. */
export function whenPresent(lines: readonly string[]): NonNullable<IntentDefinition['guidance']> {
  return ({ present }) => (present ? lines : null)
}

/** Every mistake in a definition, each with the place where it stands. */
export function validateIntentDefinition(definition: unknown): { ok: boolean; errors: string[] } {
  const issues = definitionSchema.safeParse(definition).error?.issues ?? []
  const errors = issues.flatMap((issue) => {
    // Zod reports all unknown keys of an object as one issue whose path ends at that object.
    // Splitting it gives each key its own line: `x` and `y` in `legacy` become `legacy.x` and
    // `legacy.y`.
    const places =
      issue.code === 'unrecognized_keys' ? issue.keys.map((key) => [...issue.path, key]) : [issue.path]
    // An issue with the definition as a whole has an empty path and so an empty label; trimming
    // removes the space left in front of the message.
    return places.map((place) => `${labelOf(place)} ${issue.message}`.trim())
  })
  return { ok: errors.length === 0, errors }
}

/** `sources.recall.hints[2]` */
function labelOf(path: readonly PropertyKey[]): string {
  // Each name brings a dot and each index brackets, so `['sources', 'fast', 0]` first gives
  // `.sources.fast[0]`. The slice drops the leading dot, which is there because a path starts with
  // a field name.
  return path
    .map((part) => (typeof part === 'number' ? `[${part}]` : `.${String(part)}`))
    .join('')
    .slice(1)
}

/**
 * An empty array passes, so a field that needs at least one entry has to check the length itself.
 */
const isTextList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText)
const isFunction = (value: unknown) => typeof value === 'function'

const text = (message = '必须是非空字符串') => z.custom<string>(isText, message)
const textList = z.custom<string[]>(isTextList, '必须是字符串数组')
const flag = z.boolean('必须是布尔值')
const callable = z.custom(isFunction, '必须是函数')
const oneOf = (names: readonly string[]) =>
  z.custom((value) => names.includes(value as string), `只能是 ${names.join('/')}`)
/**
 * Zod drops unknown keys of such an object without an issue, so extra fields pass. Where a
 * misspelt name has to be reported, `closedObject` is used.
 */
const object = <Shape extends z.ZodRawShape>(shape: Shape) => z.object(shape, '必须是对象')
const closedObject = <Shape extends z.ZodRawShape>(shape: Shape, unknownField: string) =>
  z.strictObject(shape, {
    // A strict object fails in two ways, by a key it doesn't know or by not being an object, and
    // each needs its own message.
    error: (issue) => (issue.code === 'unrecognized_keys' ? unknownField : '必须是对象'),
  })

/** The schema that fits the kind of the value speaks alone, where a union would report every branch. */
const byKind = (choose: (value: unknown) => z.ZodType) =>
  z.unknown().superRefine((value, context) => {
    // The inner paths are relative to this value, and Zod puts the outer path in front of them.
    // Only path and message are carried over, so a `closedObject` chosen here would report unknown
    // keys at the object and not key by key.
    for (const { path, message } of choose(value).safeParse(value).error?.issues ?? []) {
      context.addIssue({ code: 'custom', path, message })
    }
  })

/**
 * `abort` keeps later refinements from running on something that isn't a RegExp; taking the flags
 * out of null would throw and not report an issue.
 */
const anyPattern = z.custom<RegExp>((value) => value instanceof RegExp, {
  error: '必须是 RegExp',
  abort: true,
})
/** With these flags a pattern remembers where it stopped, and the next message is searched from there. */
const pattern = anyPattern.refine(({ global, sticky }) => !global && !sticky, '不能带 g/y 标志')
/**
 * An empty list is allowed here; the fields of a fast rule that need an entry add `min(1)`.
 */
const patterns = z.array(pattern, '必须是数组')

/**
 * `isTextList` has to come first among the extension checks, since `startsWith` would throw on a
 * number. `textPattern` may carry the g or y flag, unlike the patterns for messages.
 */
const fileMaterial = object({
  extensions: z.custom(
    (value) => isTextList(value) && value.length > 0 && value.every((extension) => extension.startsWith('.')),
    "必须是以 '.' 开头的非空字符串数组",
  ),
  mimeTypes: textList.optional(),
  textPattern: anyPattern.optional(),
})

const CRITERIA = ['pattern', 'patterns', 'contains', 'groupActivity']
/**
 * Counts which main criteria the rule has as own keys. `pattern` with `requiresAny` counts one and
 * passes, `pattern` with `contains` counts two, and `requiresAny` alone counts none, because the
 * `requires` fields only narrow a criterion.
 */
const fastRule = object({
  pattern: pattern.optional(),
  patterns: patterns.min(1, '不能为空').optional(),
  contains: text().optional(),
  groupActivity: text().optional(),
  requiresAny: patterns.min(1, '不能为空').optional(),
  requiresIntentValue: object({ key: text(), anyOf: textList }).optional(),
  requiresMaterial: fileMaterial.optional(),
  matchedBy: text().optional(),
  reason: text().optional(),
  quote: text().optional(),
  value: text().optional(),
  extensions: textList.optional(),
}).refine(
  (rule) => CRITERIA.filter((name) => Object.hasOwn(rule, name)).length === 1,
  `必须且只能有一个主条件(${CRITERIA.join('/')})`,
)

const weakToken = object({ token: text(), requires: textList.optional() })
/**
 * A record whose token `isText` refuses falls through to the last line, so its author reads which
 * forms are allowed and not a complaint about `token`.
 */
const recallHint = byKind((hint) => {
  if (typeof hint === 'string') return text('不能是空串')
  if (hint instanceof RegExp) return pattern
  if (isRecord(hint) && isText(hint.token)) return weakToken
  return z.never('必须是字符串、RegExp 或 {token, requires}')
})

/**
 * Only `key` is required at the top, but a section that is present must be complete: `recall`
 * needs a criterion and at least one hint or name, so two empty lists fail. `toDefinition` in the
 * artifact definitions leaves `recall` out in that case.
 */
const definitionSchema = object({
  key: z.string('必须是字符串').regex(/^[a-z][a-z0-9._-]*$/, '必须以小写字母开头,只含小写字母、数字和 . _ -'),
  group: text().optional(),
  priority: z.custom((value) => typeof value === 'number' && !Number.isNaN(value), '必须是数字').nullish(),
  exposure: object({
    mcpServer: text('必填'),
    toolPack: text('必填'),
    tools: callable,
    alsoEnables: textList.optional(),
    excludeActors: textList.optional(),
  }).optional(),
  sources: object({
    suppress: patterns.optional(),
    channel: z
      .record(
        z.string(),
        object({
          matched: flag.optional(),
          exposable: flag.optional(),
          ratchet: flag.optional(),
          reason: text().optional(),
        }),
        '必须是对象',
      )
      .optional(),
    explicit: z
      .custom(
        (value) => value === '*' || (isTextList(value) && value.every((name) => name === name.toLowerCase())),
        "必须是 '*' 或小写字符串数组",
      )
      .optional(),
    explicitPatterns: patterns.optional(),
    files: fileMaterial.optional(),
    fast: z
      .array(
        byKind((rule) => (isRecord(rule) && !(rule instanceof RegExp) ? fastRule : pattern)),
        '必须是数组',
      )
      .optional(),
    recall: object({
      hints: z.array(recallHint, '必须是数组').optional(),
      names: textList.optional(),
      criterion: text('必填'),
      performer: oneOf(JUDGE_PERFORMERS).optional(),
    })
      .refine(({ hints, names }) => Boolean(hints?.length || names?.length), '至少要有一个 hints 或 names')
      .optional(),
    snapshot: callable.optional(),
    actor: z.custom(isActorSpec, "必须是 '*'、非空数组或 {except: [...]}").optional(),
  }).optional(),
  ratchet: object({ enabled: flag, excludeMatchedBy: textList.optional() }).optional(),
  trust: object({ untrustedChannel: oneOf(['allow', 'deny']) }).optional(),
  arbiter: object({
    blocking: flag.optional(),
    maxTokens: z.int('必须是正整数').positive('必须是正整数').optional(),
  }).optional(),
  availability: callable.optional(),
  unavailableReason: text().optional(),
  guidance: callable.optional(),
  legacy: closedObject(
    {
      matchedByAlias: closedObject(
        Object.fromEntries(CANONICAL_MATCHED_BY.map((name) => [name, text().optional()])),
        '不是规范 matchedBy',
      ).optional(),
      reasons: object({}).optional(),
      fastText: oneOf(['raw_lowercase']).optional(),
      view: z
        .custom(
          (value) => isFunction(value) || LEGACY_VIEW_SHAPES.some((shape) => shape === value),
          `只能是 ${LEGACY_VIEW_SHAPES.join('/')} 或函数`,
        )
        .optional(),
      defaultValue: text().optional(),
      missEvidence: z.custom(isFunction, '必须是函数(每次返回新对象,调用方可能改写返回值)').optional(),
      judgeSwitch: oneOf(LEGACY_JUDGE_SWITCHES).optional(),
      projection: closedObject(
        {
          mcpServerKey: text().optional(),
          toolPackName: text().optional(),
          exposureToolsKey: z
            .custom((value) => value === false || isText(value), '只能是 false 或非空字符串')
            .optional(),
          reason: z
            .custom((value) => value === false || isText(value), "只能是 false、'view' 或非空字符串")
            .optional(),
          reasonPrefix: text().optional(),
          field: z
            .custom((value) => value === 'view' || isFunction(value), "只能是 'view' 或函数")
            .optional(),
          fieldName: text().optional(),
          candidateField: text().optional(),
        },
        '不是已声明的投影字段',
      ).optional(),
    },
    '不是已声明的差异字段',
  ).optional(),
})
