import { toNumber } from './toNumber.ts'

/** How many rows were asked for, within 1 and the most; the usual number when it wasn't said as a number. */
export function clampLimit(
  asked: unknown,
  { usual, most, zeroIsUsual = false }: { usual: number; most: number; zeroIsUsual?: boolean },
): number {
  const limit = toNumber(asked)
  if (limit === null || (zeroIsUsual && limit === 0)) return usual
  return Math.min(Math.max(Math.trunc(limit), 1), most)
}
