import { copyFile, cp, lstat, readlink, realpath, rename, symlink, unlink, writeFile } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { removeFolder, replaceFolder } from '../../../base/files/replaceFolder.ts'
import { leadsToSecrets } from '../registry/leadsToSecrets.ts'
import { isMarker, ORIGIN_STAMP } from './markers.ts'

type Place = Pick<Environment, 'stateFiles' | 'paths' | 'variables'>

export interface SkillCopy {
  source: string
  /**
   * Somebody else's work: the platform's own marks in it would lock it or claim it for the platform, and a link
   * that leads out of it would bring along what its author must not see.
   */
  isForeign?: boolean
  /** Of a foreign one: it was taken from this very place, and those marks are its own. */
  keepsMarks?: boolean
  /** To the last link, as a backup has to be. */
  isExact?: boolean
  /** The file that tells whose copy it is. */
  marker?: { file: string; facts: object }
  /** Once the copy is whole, and before it takes its place; a failure leaves everything as it was. */
  beforePlacing?: () => Promise<unknown>
  /** The new copy says what the old one said about where the workspace got the skill from. */
  keepsOrigin?: boolean
}

/**
 * Puts a copy of a skill into its place as a whole: whoever reads there finds the old one or the new one. What comes
 * there is decided when nobody else changes the place any more; null, or a failure, leaves it as it is.
 */
export function replaceSkillFolder(
  env: Place,
  target: string,
  decide: () => Promise<SkillCopy | null>,
): Promise<boolean> {
  const { stateFiles } = env
  return stateFiles.inTurn(target, async () => {
    const copy = await decide()
    if (!copy) return false
    const { source, marker } = copy
    await replaceFolder(target, async (staging) => {
      // Replaced in the middle of it, the source would give half of each.
      await stateFiles.inTurn(source, async () =>
        copy.isExact ? copyExactly(source, staging) : copyFiles(env, await realpath(source), staging, copy),
      )
      if (copy.keepsOrigin) await copyIfThere(join(target, ORIGIN_STAMP), join(staging, ORIGIN_STAMP))
      if (marker) {
        const facts = { managedBy: 'kavro-tembry', ...marker.facts }
        await writeFile(join(staging, marker.file), JSON.stringify(facts, null, 2))
      }
      await copy.beforePlacing?.()
    })
    return true
  })
}

/** Of a link only the link goes. False when there is nothing to remove, or when it may not go. */
export function removeSkillFolder(
  { stateFiles }: Place,
  target: string,
  mayGo: () => Promise<boolean> = async () => true,
): Promise<boolean> {
  return stateFiles.inTurn(target, async () => (await mayGo()) && removeFolder(target))
}

/** Relative, so that the workspace root can be moved, except where the folder is itself reached through a link. */
export async function linkSkill(source: string, target: string): Promise<void> {
  await symlink(relative(dirname(target), source), target, 'dir')
  if (await pathExists(join(target, 'SKILL.md'))) return
  await unlink(target)
  await symlink(source, target, 'dir')
}

/** Agents at work look anew at a skill whose place changes. What lies behind a link, they don't watch. */
export async function touchLink(target: string): Promise<void> {
  const link = await readlink(target).catch(() => null)
  if (link === null) return
  const renewed = join(dirname(target), `.${basename(target)}.${process.pid}.link`)
  await symlink(link, renewed, 'dir')
  await rename(renewed, target)
}

/** What links lead to is copied, not the links: a copy stands alone. */
async function copyFiles(
  env: Place,
  root: string,
  staging: string,
  { isForeign = false, keepsMarks = false }: SkillCopy,
): Promise<void> {
  const refuse = (path: string, why: string) =>
    new AppError('SKILL_LINK_REFUSED', `技能里的链接 ${relative(root, path)} ${why}`, { statusCode: 400 })
  const leadsOut = (target: string) =>
    isForeign ? !isPathInside(root, target) : leadsToSecrets(env, root, target)
  if (leadsOut(root)) throw refuse(root, '指向技能目录之外')
  await cp(root, staging, {
    recursive: true,
    dereference: true,
    async filter(path) {
      if (isForeign && !keepsMarks && dirname(path) === root && isMarker(basename(path))) return false
      if (!(await lstat(path)).isSymbolicLink()) return true
      const target = await realpath(path).catch(() => null)
      if (target === null) return false
      if (leadsOut(target)) throw refuse(path, '指向技能目录之外')
      for (let folder = dirname(path); isPathInside(root, folder); folder = dirname(folder)) {
        if ((await realpath(folder)) === target) throw refuse(path, '指回自己的上级目录')
      }
      return true
    },
  })
}

export async function copyExactly(source: string, target: string): Promise<void> {
  await cp(source, target, { recursive: true, verbatimSymlinks: true })
}

async function copyIfThere(source: string, target: string): Promise<void> {
  await copyFile(source, target).catch((error) => {
    if (codeOf(error) !== 'ENOENT') throw error
  })
}
