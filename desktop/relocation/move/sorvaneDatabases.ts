import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'

const SORVANE_DIR = '.sorvane'
/** After a crash the companions hold what the database itself doesn't have yet. */
const DB_FILE_SUFFIXES = ['.db', '.db-wal', '.db-shm']

export async function listSorvaneDatabaseFiles(workspaceDir: string): Promise<string[]> {
  const entries = await readdir(join(workspaceDir, SORVANE_DIR), { withFileTypes: true }).catch(() => [])
  return entries
    .filter((entry) => entry.isFile() && DB_FILE_SUFFIXES.some((suffix) => entry.name.endsWith(suffix)))
    .map(({ name }) => name)
    .sort()
}

/** Fails unless every database file of the source is in the copy, in its full length. */
export async function verifySorvaneDatabases(sourceDir: string, targetDir: string): Promise<void> {
  const different: string[] = []
  for (const name of await listSorvaneDatabaseFiles(sourceDir)) {
    const size = await sizeOf(join(sourceDir, SORVANE_DIR, name))
    // What is gone since it was listed can't be compared.
    if (size !== null && size !== (await sizeOf(join(targetDir, SORVANE_DIR, name)))) different.push(name)
  }
  if (different.length > 0) {
    throw new Error(`复制结果不完整，数据库文件未能完整搬迁：${nameFirst(different)}`)
  }
}

/** The first five, for a message. */
export function nameFirst(names: readonly string[]): string {
  return names.slice(0, 5).join('、') + (names.length > 5 ? ' 等' : '')
}

async function sizeOf(path: string): Promise<number | null> {
  return stat(path).then(
    ({ size }) => size,
    () => null,
  )
}
