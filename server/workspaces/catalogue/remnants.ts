import { createHash } from 'node:crypto'
import { lstat, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { entryAt } from '../../base/files/pathExists.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'

/**
 * A workspace's folder on its way out. It lies beside its place under a name that tells whose it was and who deletes
 * it, until nothing is kept of the workspace anywhere else: so the next start knows what a kill has left undone. On a
 * full disk nothing could be written down before there is room again.
 */
export interface Remnant {
  path: string
  digest: string
  userId: UserId
}

const LEFT = '.deleted-'
const NAME = /^\.deleted-([0-9a-f]{12})-(.*)$/

/** Stands for the folder in the name, which may be as long as file systems allow. */
export function digestOf(folder: string): string {
  return createHash('sha256').update(folder).digest('hex').slice(0, 12)
}

export function remnantOf(folder: string, userId: UserId): string {
  const name = `${LEFT}${digestOf(folder)}-${encodeURIComponent(userIdText(userId) ?? '')}`
  return join(dirname(folder), name)
}

/** Leaves nothing where the folder was. An earlier try may have done so. */
export async function takeAway(folder: string, remnant: string): Promise<void> {
  if (!(await entryAt(folder))) return void (await mkdir(remnant, { recursive: true }))
  await rm(remnant, { recursive: true, force: true })
  await rename(folder, remnant)
}

const ASIDE = '.moving-'

/** Fails where something holds the folder fast, a program with one of its files open for instance. */
export async function assertMovable(folder: string, remnant: string): Promise<void> {
  if (!(await entryAt(folder))) return
  const aside = join(dirname(remnant), basename(remnant).replace(LEFT, ASIDE))
  await rename(folder, aside)
  await rename(aside, folder)
}

/** For a start: a kill in the middle of that trial has begun no deletion. */
export async function bringBack(folder: string): Promise<void> {
  if (await entryAt(folder)) return
  const names = await readdir(dirname(folder)).catch(() => [])
  const aside = names.find((name) => name.startsWith(`${ASIDE}${digestOf(folder)}-`))
  if (aside) await rename(join(dirname(folder), aside), folder)
}

/** What lies in there is the person's own, or was. */
export const isRemnant = (name: string): boolean => name.startsWith(LEFT) || name.startsWith(ASIDE)

/** For a workspace that lies elsewhere now, and its remnant with it: so that the next start knows it again. */
export async function followMovedWorkspace(remnants: string, before: string, now: string): Promise<void> {
  for (const name of (await readdir(remnants)).filter(isRemnant)) {
    const next = name.replace(`-${digestOf(before)}-`, `-${digestOf(now)}-`)
    if (next !== name) await rename(join(remnants, name), join(remnants, next))
  }
}

/** The name stays. */
export async function emptyRemnant(remnant: string): Promise<void> {
  for (const name of await readdir(remnant)) await rm(join(remnant, name), { recursive: true, force: true })
}

/** What a link leads to is not the workspace's. */
export const isLink = async (remnant: string) => (await lstat(remnant)).isSymbolicLink()

export async function findRemnants(parents: Iterable<string>): Promise<Remnant[]> {
  const found: Remnant[] = []
  for (const parent of new Set(parents)) {
    for (const name of await readdir(parent).catch(() => [])) {
      const [, digest, userId] = NAME.exec(name) ?? []
      if (digest)
        found.push({ path: join(parent, name), digest, userId: decodeURIComponent(userId!) || null })
    }
  }
  return found
}
