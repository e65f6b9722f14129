/*
 * Runs the move on real folders: a new source for each test and, beside it, a target whose path is
 * that of the source with a 2 added. The move helper fills in both roots and the real check of the
 * copy, and a test replaces single steps to make them fail or to act in the middle of a move.
 * Staging and backup folders are made beside the target, so a look into the parent folder shows
 * whether one was left.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDataFolder, type TestDataFolder } from '../../../server/workspaces/place/testDataFolder.ts'
import { atomicPrepareWorkspaceMove, type WorkspaceMove } from './atomicPrepareWorkspaceMove.ts'
import { verifyCopiedWorkspace } from './verifyCopiedWorkspace.ts'

let source: TestDataFolder
let targetRoot: string
beforeEach(() => {
  source = createTestDataFolder()
  targetRoot = `${source.path}2`
})
afterEach(() => source.remove())

const move = (steps: Partial<WorkspaceMove> = {}) =>
  atomicPrepareWorkspaceMove({ sourceRoot: source.path, targetRoot, verify: verifyCopiedWorkspace, ...steps })
const foldersThere = () => readdirSync(dirname(source.path)).sort()

test('what a killed server had not yet written into its database comes along', async () => {
  source.write({ '.sorvane/x': '', 'Sales/x': '' })
  const open = new Sqlite(join(source.path, '.sorvane', 'work.db'))
  open.pragma('journal_mode = WAL')
  open.exec(`CREATE TABLE works (path TEXT); INSERT INTO works VALUES ('${source.path}/Sales')`)
  // The connection stays open across the move: closing the last one would write the log back into
  // work.db, and the row would no longer depend on the copied work.db-wal.
  await move()
  open.close()
  const moved = new Sqlite(join(targetRoot, '.sorvane', 'work.db'))
  expect(moved.prepare('SELECT path FROM works').pluck().all()).toEqual([`${targetRoot}/Sales`])
  moved.close()
})

test.each<[string, Partial<WorkspaceMove>]>([
  ['the copy', { copy: () => Promise.reject(new Error('No space left on device')) }],
  ['the migration', { migrate: () => Promise.reject(new Error('No space left on device')) }],
  [
    'the last step',
    {
      // Here the target has already been set aside when renaming the missing staging folder fails
      // with ENOENT, so the backup has to be renamed back. The two cases above fail before the
      // target is touched.
      migrate: async ({ workspaceDir }) => {
        // Nothing is left that could take the target's place.
        rmSync(workspaceDir, { recursive: true })
        return { alreadyMigrated: true, projectCount: 0, manifestPath: '' }
      },
    },
  ],
])('when %s fails, everything is as before', async (_, steps) => {
  source.write({ 'Sales/x': '' })
  const target = createTargetWith('.DS_Store')
  await expect(move(steps)).rejects.toThrow(/No space left|ENOENT/)
  expect(foldersThere()).toEqual(['root', 'root2'])
  expect(readdirSync(target)).toEqual(['.DS_Store'])
})

test('a file that is put into the target during the copy is not lost', async () => {
  source.write({ 'Sales/x': '' })
  const target = createTargetWith('.DS_Store')
  // The verification runs after the first look into the target and before the target is set aside,
  // so it is the second look, into the backup, that finds mine.txt.
  const verify = async () => writeFileSync(join(target, 'mine.txt'), 'mine')
  await expect(move({ verify })).rejects.toThrow('搬家目标目录不为空')
  expect(readFileSync(join(target, 'mine.txt'), 'utf8')).toBe('mine')
  expect(foldersThere()).toEqual(['root', 'root2'])
  // Both roots are compared after resolving, so a trailing /. doesn't make the source another
  // folder.
  await expect(move({ targetRoot: `${source.path}/.` })).rejects.toThrow('搬家需要两个不同的工作空间根目录')
})

test('a copy in which something is missing is told by its names', async () => {
  const copy = createTestDataFolder()
  const names = ['a', 'b', 'c', 'd', 'e', 'f']
  source.write(Object.fromEntries(names.map((name) => [`${name}/x`, ''])))
  await expect(verifyCopiedWorkspace(source.path, copy.path)).rejects.toThrow(
    '复制结果不完整，缺少：a、b、c、d、e 等',
  )
  for (const folder of [source, copy])
    folder.write(Object.fromEntries(names.map((name) => [`${name}/x`, ''])))
  await verifyCopiedWorkspace(source.path, copy.path)
  // Of b.db-wal 2 of 4 bytes arrived, a.db is whole, and a.txt is missing but is no database file,
  // so one name is told.
  source.write({ '.sorvane/b.db-wal': 'long', '.sorvane/a.db': 'long', '.sorvane/a.txt': 'long' })
  copy.write({ '.sorvane/b.db-wal': 'lo', '.sorvane/a.db': 'long' })
  await expect(verifyCopiedWorkspace(source.path, copy.path)).rejects.toThrow(
    '复制结果不完整，数据库文件未能完整搬迁：b.db-wal',
  )
  copy.remove()
})

function createTargetWith(name: string): string {
  // The path climbs out of the source, named root, to its neighbour root2, which is targetRoot.
  source.write({ [`../root2/${name}`]: '' })
  return targetRoot
}
