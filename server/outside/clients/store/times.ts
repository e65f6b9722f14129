/** The database writes its times in UTC without saying so. */
export const toIso = (time: string | null): string | null => time && `${time.replace(' ', 'T')}Z`

export const toSeconds = (time: string | null): number =>
  Math.floor(Date.parse(toIso(time) ?? '') / 1000) || 0

/** As the database writes them, so that both can be compared. */
export const toStored = (time: number): string => new Date(time).toISOString().slice(0, 19).replace('T', ' ')
