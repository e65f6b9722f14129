import { randomBytes } from 'node:crypto'
import { readlink, rename, symlink } from 'node:fs/promises'
import type { Replace } from './replaceAllKnown.ts'

/** In a copy, a link with the old path would still lead into the original. */
export async function realignLink(link: string, replace: Replace): Promise<void> {
  const target = await readlink(link)
  const next = replace(target)
  if (next === target) return
  const beside = `${link}.${randomBytes(6).toString('hex')}`
  await symlink(next, beside)
  await rename(beside, link)
}
