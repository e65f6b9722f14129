/*
 * Compares the names at the top level of both folders first, and the sizes of the database files
 * after that.
 */
import { readdir } from 'node:fs/promises'
import { IGNORABLE_TARGET_ENTRIES } from './atomicPrepareWorkspaceMove.ts'
import { nameFirst, verifySorvaneDatabases } from './sorvaneDatabases.ts'

/** Fails when the copy lacks a workspace, or a database isn't whole. */
export async function verifyCopiedWorkspace(source: string, target: string): Promise<void> {
  const copied = new Set(await listMeaningfulEntries(target))
  // What the copy has beyond the source is no failure.
  const missing = (await listMeaningfulEntries(source)).filter((name) => !copied.has(name))
  if (missing.length > 0) throw new Error(`复制结果不完整，缺少：${nameFirst(missing)}`)
  await verifySorvaneDatabases(source, target)
}

async function listMeaningfulEntries(folder: string): Promise<string[]> {
  // Left out on both sides, so a .DS_Store that wasn't copied doesn't count as missing.
  return (await readdir(folder)).filter((name) => !IGNORABLE_TARGET_ENTRIES.has(name))
}
