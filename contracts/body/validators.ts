/*
 * Binds each schema to a function that takes an unknown value and returns a result which the
 * caller tells apart by `ok`. The binding happens once, when the module loads, and both the
 * imported schemas and the two declared here go through the same helper, so results and issues
 * have one form for the whole contract.
 */
import { z } from 'zod'
import { prefixedId, time } from './bodyFields.ts'
import { FILE_PREVIEW_PREFIX, SHARE_TARGETS } from './bodyProtocol.ts'
import { declarationSchema } from './declaration.ts'
import { itemDetailSchema, itemSchema } from './item.ts'
import { displaySchema, envelopeSchema } from './notification.ts'
import { nowSchema, publicNowSchema } from './now.ts'
import { paperSchema } from './paper.ts'
import { sayRequestSchema, sayResultSchema } from './say.ts'
import { syncSchema } from './sync.ts'

/** The issues name fields, never what they hold, so that they may be logged. */
export type Validated<Value> =
  { ok: true; value: Value } | { ok: false; issues: { path: string; message: string }[] }

/** Lets a device open a file once without a token; the address names neither. */
const fileTicketSchema = z.strictObject({
  ticket: prefixedId('tkt'),
  url: z.string().regex(new RegExp(`^${FILE_PREVIEW_PREFIX}[A-Za-z0-9_-]+$`)),
  expiresAt: time,
})
const fileSharedSchema = z.strictObject({ target: z.enum(SHARE_TARGETS) })

/**
 * These calls may stand above `validator` because a function declaration is hoisted; as a const
 * arrow function it would not be initialised yet.
 */
export const validateDeclaration = validator(declarationSchema)
export const validateNow = validator(nowSchema)
export const validatePublicNow = validator(publicNowSchema)
export const validateItem = validator(itemSchema)
export const validateItemDetail = validator(itemDetailSchema)
export const validatePaper = validator(paperSchema)
export const validateSync = validator(syncSchema)
export const validateDisplay = validator(displaySchema)
export const validateEnvelope = validator(envelopeSchema)
export const validateSayRequest = validator(sayRequestSchema)
export const validateSayResult = validator(sayResultSchema)
export const validateFileTicket = validator(fileTicketSchema)
export const validateFileShared = validator(fileSharedSchema)

function validator<Schema extends z.ZodType>(schema: Schema) {
  return (value: unknown): Validated<z.infer<Schema>> => {
    const parsed = schema.safeParse(value)
    // Hands on what zod parsed, not the argument, so that defaults or transforms of a schema reach
    // the caller.
    if (parsed.success) return { ok: true, value: parsed.data }
    // A path such as ['items', 0, 'id'] becomes 'items.0.id'; an issue with the value as a whole
    // has the empty path ''.
    const issues = parsed.error.issues.map(({ path, message }) => ({
      path: path.map(String).join('.'),
      message,
    }))
    return { ok: false, issues }
  }
}
