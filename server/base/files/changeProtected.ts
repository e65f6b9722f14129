import { AppError } from '../errors.ts'
import { type IsUntouched, rememberFiles } from './rememberFiles.ts'

const MOST_POINTS = 3

/**
 * Takes a protection point of what is about to go, and lets it go. That takes its time, and what somebody saves there
 * meanwhile would be in no point: `change` leaves it and answers false, and there is another one. Whoever never stops
 * writing to an open file holds up nobody.
 */
export async function changeProtected<Point extends object>(
  paths: readonly string[],
  take: () => Promise<Point>,
  change: (isUntouched: IsUntouched, point: Point) => Promise<boolean>,
): Promise<Point> {
  let newest: Point | null = null
  for (let count = 1; count <= MOST_POINTS; count++) {
    const isUntouched = await rememberFiles(paths, { mayGrow: count === MOST_POINTS })
    const point = await take()
    const isNew = !('committed' in point) || point.committed === true
    if (!newest || isNew) newest = point
    if (await change(isUntouched, newest)) return newest
  }
  throw new AppError('FILES_CHANGING', 'Somebody is saving files there right now. Please try again.', {
    statusCode: 409,
  })
}
