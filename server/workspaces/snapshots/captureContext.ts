/*
 * Keeps one JSON record per snapshot ref under the state directory, with the paths left out and
 * the delivery state. Writing replaces the whole record, renewing reads it first and writes again
 * only when the delivery differs, and reading checks shape and ref before handing it back. Readers
 * get a valid record or a refUnavailable error.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { writeJsonFileAtomic } from '../../base/files/atomicFile.ts'
import { refUnavailable } from './errors.ts'

const fullCommitId = /^[0-9a-f]{40,64}$/i

const CaptureContext = z.looseObject({
  schema: z.literal(1),
  ref: z.string(),
  ignoredPaths: z.array(z.string()),
  delivery: z.unknown(),
})

/** What a protection point can't say by its files: what was kept out, and how far the deliveries were. */
export type CaptureContext = z.infer<typeof CaptureContext>

export async function writeCaptureContext(
  stateDir: string,
  context: Omit<CaptureContext, 'schema'> & { ref: string },
): Promise<void> {
  // JSON leaves out undefined, so an absent delivery is stored as null.
  const { ref, ignoredPaths, delivery = null } = context
  await writeJsonFileAtomic(
    pathOf(stateDir, ref),
    { schema: 1, ref, ignoredPaths, delivery },
    { mode: 0o600 },
  )
}

/** The files are as they were at that point, but the deliveries may have gone on. */
export async function renewCaptureContext(stateDir: string, ref: string, delivery: unknown): Promise<void> {
  const context = await readSnapshotCaptureContext(stateDir, ref).catch(() => null)
  // Without a readable record there are no ignored paths to carry over, so nothing is written.
  if (!context || isDeepStrictEqual(context.delivery, delivery)) return
  await writeCaptureContext(stateDir, { ...context, delivery })
}

export async function readSnapshotCaptureContext(stateDir: string, ref: string): Promise<CaptureContext> {
  // The ref becomes a file name; hex digits alone can't lead out of the folder.
  if (!fullCommitId.test(ref)) throw refUnavailable('invalid snapshot ref')
  try {
    const context = CaptureContext.parse(JSON.parse(await readFile(pathOf(stateDir, ref), 'utf8')))
    if (context.ref !== ref) throw new Error(`it belongs to ${context.ref}`)
    return context
  } catch (cause) {
    throw refUnavailable('snapshot capture context is unavailable', cause)
  }
}

function pathOf(stateDir: string, ref: string): string {
  return join(stateDir, 'capture-contexts', `${ref}.json`)
}
