/*
 * Refuses an id that could not serve as a single file name, before callers join it into a path.
 */
import { isAbsolute } from 'node:path'
import { RoutineServiceError } from '../errors.ts'

const LONGEST = 120

/** Ids become names of files and folders. */
export function assertRoutineId(id: unknown): asserts id is string {
  if (typeof id !== 'string' || id.trim() === '') throw new RoutineServiceError('routineId is required')
  const isSafe = !/[/\\\0]|\.\./.test(id) && id.trim() !== '.' && !isAbsolute(id)
  // Bytes count here: 240 hold 80 three-byte Chinese characters.
  if (!isSafe || Buffer.byteLength(id) > 2 * LONGEST) throw new RoutineServiceError(`Unsafe routineId: ${id}`)
}
