import { createHash } from 'node:crypto'
import { decoded } from '../governance/memoryUris.ts'
import type { ExperienceRow } from './experienceRows.ts'

const PREFIX = 'exp:'
export const EXPERIENCE_TITLE_MAX_CHARS = 40
export const EXPERIENCE_SUMMARY_MAX_CHARS = 120

/** The only name of an experience outside this room: the same for all its versions, and silent about its address. */
export const experienceHandle = (entryUri: string) =>
  createHash('sha256').update(entryUri, 'utf8').digest('hex').slice(0, 12)

export const formatExperienceHandle = (handle: string) => `${PREFIX}${handle}`

/** Null for whatever no index has shown. */
export const parseExperienceHandle = (text: unknown): string | null =>
  typeof text === 'string' ? (/^\s*exp:([0-9a-f]{12})\s*$/.exec(text)?.[1] ?? null) : null

/** What an index shows of a version: what it is called, and in which situation it helps. */
export function deriveExperienceIndexFields({
  entryUri,
  content,
}: Pick<ExperienceRow, 'entryUri' | 'content'>): { title: string; summary: string } {
  const name = entryUri.slice(entryUri.lastIndexOf('/') + 1)
  const title = cut(decoded(name).replace(/\.md$/, ''), EXPERIENCE_TITLE_MAX_CHARS)
  const lines = (content ?? '').split(/\r?\n/).map((line) => line.trim())
  const summary = (situationIn(lines) ?? lines.find(isText) ?? '')
    .replace(/^[-*+]\s+/, '')
    .replace(/^\d+[.)、]\s*/, '')
  return { title: title || '未命名经验', summary: cut(summary, EXPERIENCE_SUMMARY_MAX_CHARS) }
}

const isText = (line: string) => line !== '' && !line.startsWith('#')

function situationIn(lines: string[]): string | undefined {
  const heading = lines.findIndex((line) => /^#{1,6}\s+(?:situation|适用|情形)/i.test(line))
  if (heading < 0) return undefined
  const first = lines.slice(heading + 1).find((line) => line !== '')
  return first?.startsWith('#') ? undefined : first
}

/** Counted as people count: an emoji is one. */
function cut(text: string, limit: number): string {
  const characters = Array.from(text.trim())
  return characters.length > limit ? characters.slice(0, limit).join('') : characters.join('')
}
