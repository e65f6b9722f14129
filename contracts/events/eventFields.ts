import { z } from 'zod'

/** The forms that event fields share. */

export const uuid = z.guid()
export const id = z.string().min(1).max(200)

/** An ISO 8601 date-time; producers write UTC with milliseconds. */
export const time = z.iso.datetime({ offset: true })
