import { readdir } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { isProjectScanCandidate } from '../catalogue/projectKey.ts'
import { folderIdOf } from '../catalogue/renamedArchives.ts'
import type { FolderNotes } from './folderNotes.ts'

/** A workspace whose folder lies under another name by now. */
export interface Renamed {
  id: string
  from: string
  to: string
}

const AT_ONCE = 16

const timeOf = (id: string) => id.slice(id.indexOf('-'))

/**
 * Looks for the workspaces that aren't where they were: in the data folder, among the folders that people have added
 * there, and wherever they are if one of the folders on their way got another name. A copy is another folder and takes
 * nothing; what is found nowhere may be on a disk that isn't plugged in, and keeps its name.
 *
 * Some disks number their folders anew whenever they are plugged in, and give all that are made in a moment the same
 * time. There, one of the right time is at home.
 */
export async function findRenamed(
  dataFolder: string,
  { folders }: Pick<FolderNotes, 'folders'>,
  listAdded: () => Promise<string[]>,
): Promise<Renamed[]> {
  const known = Object.entries(folders)
  const ids = await mapInOrder(known, AT_ONCE, ([, path]) => folderIdOf(path))
  const spelled = new Set<string>()
  for (const parent of new Set(known.map(([, path]) => dirname(path)))) {
    for (const name of await readdir(parent).catch(() => [])) spelled.add(join(parent, name))
  }
  // Some disks find `sales` where `Sales` lies by now.
  const isNumberedAnew = !known.some(([id], index) => ids[index] === id)
  const isAtHome = ([id, path]: [string, string], index: number) =>
    spelled.has(path) && (ids[index] === id || (isNumberedAnew && timeOf(ids[index] ?? '') === timeOf(id)))
  const lost = new Map(known.filter((each, index) => !isAtHome(each, index)))
  if (lost.size === 0) return []
  const taken = new Set(known.filter(isAtHome).map(([, path]) => path))
  const places = new Set(await listAdded())
  const ways = await mapInOrder([...lost.values()], AT_ONCE, splitAtMissing)
  for (const way of new Set([dataFolder, ...ways])) {
    const [parent, ...rest] = way.split('\0')
    for (const folder of await foldersIn(parent!)) places.add(join(folder, ...rest))
  }
  const found: Renamed[] = []
  const present = await mapInOrder([...places], AT_ONCE, folderIdOf)
  for (const [index, to] of [...places].entries()) {
    const id = present[index]
    const from = id && !taken.has(to) && lost.get(id)
    // Meanwhile one may be back where it was.
    if (from && from !== to) found.push({ id, from, to })
  }
  // What lies in a renamed folder comes along with it.
  const moved = found.filter(
    ({ from }) => !found.some((other) => other.from !== from && isPathInside(other.from, from)),
  )
  const leaving = new Map(moved.map((renamed) => [renamed.from, renamed]))
  /** How many have to leave before its new name is free; those that have changed places go in circles. */
  function countBefore({ to }: Renamed): number {
    let count = 0
    for (let next = leaving.get(to); next && count < moved.length; next = leaving.get(next.to)) count++
    return count
  }
  return moved.sort((one, other) => countBefore(one) - countBefore(other))
}

/** The last folder that is there, and the names behind the first that is missing; as one text, so that each counts once. */
async function splitAtMissing(path: string): Promise<string> {
  let parent = dirname(path)
  while (!(await pathExists(parent))) parent = dirname(parent)
  const [, ...rest] = relative(parent, path).split(sep)
  return [parent, ...rest].join('\0')
}

async function foldersIn(parent: string): Promise<string[]> {
  const names = await readdir(parent).catch(() => [])
  return names.filter(isProjectScanCandidate).map((name) => join(parent, name))
}
