import { createHash } from 'node:crypto'

const LONGEST = 64

/** A name for folders and ids. One without any letter that fits, in Chinese for instance, always gets the same one. */
export function slugifyName(value: string, fallbackSeed = ''): string {
  const slug = value
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, LONGEST)
    .replace(/-+$/, '')
  if (slug) return slug
  const digest = createHash('sha256').update(`${value}|${fallbackSeed}`).digest('hex')
  return `ws-${digest.slice(0, 8)}`
}
