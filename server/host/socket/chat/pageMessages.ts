/*
 * Checks what a page sends against zod schemas and hands typed values to the code that runs,
 * steers or stops a turn. The schemas that carry `options` share one list of run settings;
 * z.object drops keys that aren't on it, so an unlisted top-level setting never gets past parsing.
 * A message goes through parseMessage, which returns the parsed copy or throws an AppError with
 * status 400.
 */
import { z } from 'zod'
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import { AppError } from '../../../base/errors.ts'

const Text = z.string().nullish()
/**
 * A longer id fails the whole message; it isn't cut to 500 characters.
 */
const Id = z.string().max(500).nullish()
const Flag = z.boolean().nullish()
const Settings = z.record(z.string(), z.unknown()).nullish()

/**
 * What a page may say about a run. Whatever only the host decides is not among it: who acts, in which channel,
 * under which run id and outside of which folders.
 */
const Fields = z.object({
  projectName: Text,
  projectDisplayName: Text,
  projectPath: Text,
  cwd: Text,
  sessionId: Id,
  resume: Flag,
  forceNewSession: Flag,
  triggerType: Id,
  employeeId: Id,
  taskIntent: Text,
  // Two users could otherwise call their conversations by one name.
  clientSessionId: Id.transform((id) => (isTemporarySessionId(id) ? id : null)),
  capabilities: z
    .object({
      streamText: z.boolean().optional(),
      decisionProjection: z.boolean().optional(),
      taskProgress: z.boolean().optional(),
    })
    .nullish(),
  images: z.array(z.union([z.string(), z.looseObject({})])).nullish(),
  skillRefs: z.array(z.unknown()).nullish(),
  model: Text,
  effort: Text,
  thinking: z
    .union([
      z.object({ type: z.literal('enabled'), budgetTokens: z.number().int().positive().optional() }),
      z.object({ type: z.enum(['adaptive', 'disabled']) }),
    ])
    .nullish(),
  maxTurns: z.number().int().positive().nullish(),
  maxBudgetUsd: z.number().positive().nullish(),
  approvalPreset: z.enum(['ask', 'auto', 'full_access']).nullish(),
  planMode: Flag,
  permissionMode: Text,
  toolPolicy: Settings,
  toolsSettings: Settings,
  interactionPolicy: Settings,
  autoHandleAskUserQuestion: Flag,
})

/**
 * Missing or null `options` become {}, so readers can take fields from it without a check.
 * Partial, because that empty object lacks even `clientSessionId`.
 */
const Options = Fields.nullish().transform((options): Partial<z.infer<typeof Fields>> => options ?? {})

export const Command = z.object({ command: z.string().nullish(), options: Options, clientRequestId: Id })
export const Compaction = z.object({ instructions: Text, options: Options, clientRequestId: Id })
/**
 * Here null or a missing field fails for `sessionId` and `text`; an empty string still passes.
 */
export const Steering = z.object({ sessionId: z.string(), text: z.string(), uuid: z.uuid().nullish() })
export const Stop = z.object({
  sessionId: Id,
  scope: z.enum(['all', 'reply']).nullish(),
  options: Options,
})
export const DecisionAnswer = z.object({
  sessionId: Id,
  toolUseId: Id,
  decisionId: Id,
  submissionId: Id,
  content: z.unknown(),
  options: Options,
})
export const Prewarm = z.object({ options: Options })
export const Presence = z.object({
  event: z.string().max(40).nullish(),
  visible: z.boolean().nullish(),
  lastInputAt: z.union([z.number(), z.string()]).nullish(),
})
export const StepAcceptance = z.object({
  sessionId: z.string(),
  stepId: z.string(),
  expectedSeq: z.number().int(),
})

/**
 * Shares its name with the schema, so one import serves as value and as type.
 */
export type Command = z.infer<typeof Command>
export type PageOptions = Command['options']

/** What a page sends is taken apart once, here; the page is told what doesn't fit. */
export function parseMessage<Schema extends z.ZodType>(schema: Schema, message: unknown): z.infer<Schema> {
  // A missing message is checked as {}: Command accepts that, while Steering then reports
  // `sessionId` and `text`.
  const parsed = schema.safeParse(message ?? {})
  if (parsed.success) return parsed.data
  const details = { problems: z.prettifyError(parsed.error) }
  // With `maxTurns: 0` in the options this gives "options.maxTurns". An issue with the message as
  // a whole has an empty path, which is filtered out, and the text falls back to 内容.
  const fields = [...new Set(parsed.error.issues.map(({ path }) => path.join('.')))].filter(Boolean)
  const text = `收到的消息不完整或格式不对：${fields.join('、') || '内容'}`
  throw new AppError('INVALID_MESSAGE', text, { statusCode: 400, details })
}
