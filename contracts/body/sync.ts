import { z } from 'zod'
import { count, text } from './bodyFields.ts'
import { SYNC_PAGE_MAX } from './bodyProtocol.ts'
import { itemSchema } from './item.ts'
import { nowSchema } from './now.ts'
import { sayResultSchema } from './say.ts'

/** What changed since a device last asked. */
export const syncSchema = z.strictObject({
  /** Names the ledger of items; after a change the device starts over. */
  epoch: text,
  seq: count,
  full: z.boolean(),
  now: nowSchema,
  items: z.array(itemSchema).max(SYNC_PAGE_MAX),
  removed: z.array(text),
  sayResults: z.array(sayResultSchema).max(50),
})
export type BodySync = z.infer<typeof syncSchema>
