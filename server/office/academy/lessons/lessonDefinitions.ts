/*
 * Finds the lessons on disk and says which of them can be used. Two folders are scanned, the
 * built-in one and the one in the academy's directory; a lesson.json in a subfolder is checked
 * against the schema and becomes a valid or an invalid record. Where both places hold the same id,
 * one record is chosen by validity and version. Nothing is cached, so a changed file counts from
 * the next call on.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { readFolderEntries } from '../../../base/files/readFolder.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { resolveUnpackedResourcePath } from '../../../base/files/resolveUnpackedResourcePath.ts'

/** Each in a folder of its own, which is named after it. */
export const BUILTIN_LESSONS_DIR = resolveUnpackedResourcePath(
  fileURLToPath(new URL('./builtin', import.meta.url)),
)

const PLATFORMS = ['desktop_local', 'container_managed'] as const
/**
 * 1 to 64 characters, beginning with a small letter or a digit: "intro-2" passes, "-intro" and
 * "Intro" don't.
 */
const Key = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/)
/**
 * A set drops duplicates: the keys a, b, a give 2 against 3 items, and the list is refused.
 * Progress is stored by these keys, so two equal ones couldn't be told apart.
 */
const keyed = <Item extends { key: string }>(items: Item[]) =>
  new Set(items.map(({ key }) => key)).size === items.length

const Lesson = z.object({
  id: Key,
  version: z.string().min(1),
  title: z.string().min(1),
  summary: z.string().default(''),
  /** The skill by which it is taught; without one anybody can. */
  skillName: z.string().default(''),
  platforms: z.array(z.enum(PLATFORMS)).default([...PLATFORMS]),
  /** In the order in which they are taught. */
  acts: z
    .array(z.object({ key: Key, title: z.string().min(1) }))
    .min(1)
    .refine(keyed, '幕的 key 重复'),
  /** What has to be true in the end. */
  completion: z
    .array(z.object({ key: Key, check: z.string().min(1) }))
    .default([])
    .refine(keyed, '完成检查的 key 重复'),
})
export type Lesson = z.infer<typeof Lesson>

/** A folder that holds a lesson, or was meant to. */
export type LessonRecord = { id: string; source: 'builtin' | 'runtime'; dir: string } & (
  | { valid: true; lesson: Lesson; mtimeMs: number }
  | { valid: false; error: string }
)
export type ValidLesson = Extract<LessonRecord, { valid: true }>

export interface LessonDefinitions {
  /** Those that came with the program and those that were laid down here, each id once. */
  listLessonDefinitions(): Promise<LessonRecord[]>
  listValidLessons(): Promise<ValidLesson[]>
}

export function createLessonDefinitions({ paths }: Pick<Environment, 'paths'>): LessonDefinitions {
  async function listLessonDefinitions(): Promise<LessonRecord[]> {
    const found = await Promise.all([
      scan(BUILTIN_LESSONS_DIR, 'builtin'),
      scan(join(paths.getMivoAcademyDir(), 'lessons'), 'runtime'),
    ])
    const lessons = new Map<string, LessonRecord>()
    for (const record of found.flat()) {
      const present = lessons.get(record.id)
      // The built-in record comes first. A valid one from here replaces it at the same or a higher
      // version: 1.2.0 replaces 1.2.0, 1.1.9 doesn't. An invalid one never replaces anything, and
      // an invalid one gives way to any valid version.
      if (!present || (record.valid && isAtLeastAsNew(record, present))) lessons.set(record.id, record)
    }
    return [...lessons.values()]
  }
  return {
    listLessonDefinitions,
    listValidLessons: async () =>
      (await listLessonDefinitions()).filter((record): record is ValidLesson => record.valid),
  }
}

async function scan(folder: string, source: LessonRecord['source']): Promise<LessonRecord[]> {
  const folders = (await readFolderEntries(folder)).filter((entry) => entry.isDirectory())
  const records = await Promise.all(folders.map(({ name }) => readLesson(join(folder, name), name, source)))
  return records.filter((record) => record !== null)
}

async function readLesson(
  dir: string,
  id: string,
  source: LessonRecord['source'],
): Promise<LessonRecord | null> {
  const path = join(dir, 'lesson.json')
  const read = await Promise.all([readSmallFile(path), stat(path)]).catch(() => null)
  // A folder whose lesson.json can't be read is passed over without a record; one that is read but
  // wrong is reported as invalid below.
  if (!read) return null
  const [text, { mtimeMs }] = read
  try {
    const lesson = Lesson.parse(JSON.parse(text))
    // Records are merged by folder name while progress is looked up by lesson id, so the two have
    // to be the same.
    if (lesson.id !== id) throw new Error(`目录名 ${id} 与 lesson.id ${lesson.id} 不一致`)
    return { id, source, dir, valid: true, lesson, mtimeMs }
  } catch (error) {
    const reason = error instanceof z.ZodError ? z.prettifyError(error) : messageOf(error)
    return { id, source, dir, valid: false, error: reason }
  }
}

const isAtLeastAsNew = (record: ValidLesson, present: LessonRecord) =>
  !present.valid || compareVersions(record.lesson.version, present.lesson.version) >= 0

/** By their first three numbers; what is missing counts as 0. */
function compareVersions(one: string, other: string): number {
  // "1.10.0-beta.2" becomes 1, 10, 0: what follows the first hyphen is dropped, and a part that
  // doesn't begin with a number counts as 0.
  const numbersOf = (version: string) =>
    version
      .split('-')[0]!
      .split('.')
      .map((part) => Number.parseInt(part, 10) || 0)
  const [a, b] = [numbersOf(one), numbersOf(other)]
  // The first difference that isn't 0 decides: 1.10.0 against 1.9.3 gives 0, 1, -3, and so 1.
  // Without one the versions are equal.
  return [0, 1, 2].map((at) => (a[at] ?? 0) - (b[at] ?? 0)).find((difference) => difference !== 0) ?? 0
}
