import type { BigIntStats } from 'node:fs'
import { lstat, mkdir, readdir, readFile, rename, rm, rmdir } from 'node:fs/promises'
import { dirname, join, parse } from 'node:path'
import { nullIfMissing } from '../../base/errors.ts'

/**
 * Puts a file or folder in the place of another name, and what is there already keeps it: the newcomer then
 * stands beside it, and is noted among the conflicts.
 */
export async function mergePath(source: string, target: string, conflicts: string[]): Promise<void> {
  const from = await lstat(source, { bigint: true })
  const to = await statusOf(target)
  // On some disks two spellings of a name are one folder, which must not be merged into itself.
  if (to === null || (from.isDirectory() && from.ino === to.ino && from.dev === to.dev)) {
    await mkdir(dirname(target), { recursive: true })
    await rename(source, target)
  } else if (from.isDirectory() && to.isDirectory() && !(await isRepository(source))) {
    for (const name of await readdir(source))
      await mergePath(join(source, name), join(target, name), conflicts)
    await rmdir(source)
  } else if (from.isFile() && to.isFile() && from.size === to.size && (await haveSameBytes(source, target))) {
    await rm(source)
  } else {
    const kept = await reserveConflictPath(target)
    await rename(source, kept)
    conflicts.push(kept)
  }
}

/** It keeps its ending, by which it is known. */
async function reserveConflictPath(target: string): Promise<string> {
  const { dir, name, ext } = parse(target)
  for (let number = 1; number <= 999; number++) {
    const path = join(dir, `${name}.migration-conflict-${number}${ext}`)
    if ((await statusOf(path)) === null) return path
  }
  throw new Error(`无法为迁移冲突分配保留文件名：${target}`)
}

/** Two histories mixed file by file would be none. */
async function isRepository(folder: string): Promise<boolean> {
  return (await statusOf(join(folder, 'HEAD'))) !== null
}

async function haveSameBytes(one: string, other: string): Promise<boolean> {
  return (await readFile(one)).equals(await readFile(other))
}

async function statusOf(path: string): Promise<BigIntStats | null> {
  return lstat(path, { bigint: true }).catch(nullIfMissing)
}
