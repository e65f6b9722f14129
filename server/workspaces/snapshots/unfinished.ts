import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '../../base/data/jsonValues.ts'
import { codeOf } from '../../base/errors.ts'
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

/** Where the contents lie ready meanwhile. */
export const restoringFolder = (stateDir: string) => join(stateDir, 'restoring')

/** The note stays only when the server is killed before the last file is in its place. */
export async function noteDown(stateDir: string, work: UnfinishedWork): Promise<() => Promise<void>> {
  await writeJsonFileAtomic(pathOf(stateDir), UnfinishedWork.parse(work), { mode: 0o600 })
  return () => forgetUnfinished(stateDir)
}

export async function forgetUnfinished(stateDir: string): Promise<void> {
  await rm(pathOf(stateDir), { force: true })
}

/** Null when nothing is left to finish. */
export async function readUnfinished(stateDir: string): Promise<UnfinishedWork | null> {
  const note = await readFile(pathOf(stateDir), 'utf8').catch((error) => {
    if (codeOf(error) === 'ENOENT') return null
    throw error
  })
  // It is replaced as a whole, so what can't be read comes from elsewhere.
  return note === null ? null : (UnfinishedWork.safeParse(parseJson(note)).data ?? null)
}
