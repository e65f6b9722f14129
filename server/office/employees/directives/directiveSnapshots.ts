/*
 * Keeps earlier texts of a rule document in one folder as v1.md, v2.md and so on. The file names
 * are the only index: reading a version first looks for it in the listing.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { readFolder } from '../../../base/files/readFolder.ts'
import { unknownSnapshot } from '../errors.ts'

const pathOf = (folder: string, version: number) => join(folder, `v${version}.md`)

/** The versions of which the folder keeps the text, ascending. */
export async function listSnapshots(folder: string): Promise<number[]> {
  const versions = (await readFolder(folder)).flatMap((name) => /^v(\d+)\.md$/.exec(name)?.[1] ?? [])
  return versions.map(Number).sort((a, b) => a - b)
}

export interface FoundSnapshot {
  version: number
  available: number[]
  text: string
}

export async function readSnapshot(folder: string, asked: number | string): Promise<FoundSnapshot> {
  // Takes '1' as well as 1. Text without a leading number becomes NaN, which is never in the list
  // and so is refused like an unknown version.
  const version = Number.parseInt(String(asked), 10)
  const available = await listSnapshots(folder)
  if (!available.includes(version)) throw unknownSnapshot(version, available)
  return { version, available, text: await readFile(pathOf(folder, version), 'utf8') }
}

export const writeSnapshot = (folder: string, version: number, text: string): Promise<void> =>
  writeFileAtomic(pathOf(folder, version), text)
