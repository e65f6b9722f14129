import { z } from 'zod'

/** How much somebody wants to see of what is kept here. */
export const Listed = z.object({ limit: z.coerce.number().int().optional() })
export type Listed = z.infer<typeof Listed>

export const atMost = (limit: number, most: number) => Math.min(Math.max(limit, 1), most)
