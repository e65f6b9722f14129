import { readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '../../base/data/jsonValues.ts'
import { nullIfMissing } from '../../base/errors.ts'
import { writeJsonFileAtomic } from '../../base/files/atomicFile.ts'

const text = z.string().nullish()
const UnfinishedWork = z.object({
  /** The workspace's key; absent when the command line has begun it. */
  projectName: text,
  ref: z.string(),
  /** The one file or folder that was to come back; without it all of them. */
  path: text,
  /** The newest protection point when this began. */
  backupRef: text,
  cause: z.object({ actor: text, sessionId: text, runId: text, origin: text, reason: text }),
})

/** What is being put back while files of both states lie in the workspace. */
export type UnfinishedWork = z.infer<typeof UnfinishedWork>

const pathOf = (stateDir: string) => join(stateDir, 'unfinished-rollback.json')
/** The same note once every file is in its place: only the protection point is missing. */
const unrecordedPathOf = (stateDir: string) => join(stateDir, 'unrecorded-rollback.json')

/** Where the contents lie ready meanwhile. */
export const restoringFolder = (stateDir: string) => join(stateDir, 'restoring')

/** The note stays only when the server is killed before all is done, or when the disk has no room for the rest. */
export async function noteDown(stateDir: string, work: UnfinishedWork): Promise<void> {
  await writeJsonFileAtomic(pathOf(stateDir), UnfinishedWork.parse(work), { mode: 0o600 })
}

/** From now on nobody touches the files again for it: what is changed in them is new work. */
export async function noteFilesInPlace(stateDir: string): Promise<void> {
  await rename(pathOf(stateDir), unrecordedPathOf(stateDir))
}

export async function forgetUnfinished(stateDir: string): Promise<void> {
  await rm(pathOf(stateDir), { force: true })
  await rm(unrecordedPathOf(stateDir), { force: true })
}

/** Null when nothing is left to finish. */
export async function readUnfinished(
  stateDir: string,
): Promise<(UnfinishedWork & { areFilesInPlace: boolean }) | null> {
  const work = await readNote(pathOf(stateDir))
  if (work) return { ...work, areFilesInPlace: false }
  const unrecorded = await readNote(unrecordedPathOf(stateDir))
  return unrecorded && { ...unrecorded, areFilesInPlace: true }
}

async function readNote(path: string): Promise<UnfinishedWork | null> {
  const note = await readFile(path, 'utf8').catch(nullIfMissing)
  // It is replaced as a whole, so what can't be read comes from elsewhere.
  return note === null ? null : (UnfinishedWork.safeParse(parseJson(note)).data ?? null)
}
