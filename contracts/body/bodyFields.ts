import { z } from 'zod'

/** The forms that the records for devices share. */

/** An id that its maker begins with a prefix of its own. */
export const prefixedId = (prefix: string) => z.string().regex(new RegExp(`^${prefix}_[A-Za-z0-9_-]{8,64}$`))

/** The item's kind, a colon and the id of what it mirrors. */
export const itemId = z.string().min(3).max(500)
export const revision = z.int().min(1)
export const time = z.iso.datetime({ offset: true })
export const text = z.string()
export const count = z.int().min(0)
