import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { splitFrontmatter } from '../frontmatter/skillFrontmatter.ts'
import { assertSkillName, type PlacedSkill, type PlaceOptions, type SkillPool } from './skillPool.ts'

interface ImportOptions extends PlaceOptions {
  /** Under which name the skill is installed, when its own won't do. */
  skillName?: string
  /** What the archive is called; the last that a skill can be named after. */
  fileName?: string
}

/** Installs the skill in an archive that somebody has brought along: `.zip`, `.tgz` or `.tar.gz`. */
export type ImportFromFile = (archivePath: string, options?: ImportOptions) => Promise<PlacedSkill>

/** In the pool, where their leading dot tells them from skills: archives that arrive, and what is unpacked. */
export const UPLOADS_FOLDER = '.uploads'
export const UNPACKED_FOLDER = '.temp-import'
/** Below the unpacked folder itself. */
const DEEPEST_LEVEL = 2

export function createImportFromFile(
  { paths }: Environment,
  { installFolder }: Pick<SkillPool, 'installFolder'>,
): ImportFromFile {
  return async (archivePath, { skillName, fileName = archivePath, ...options } = {}) => {
    const own = join(paths.getSystemSkillsDir(), UNPACKED_FOLDER, randomUUID())
    const unpacked = join(
      own,
      normalizeSkillName(basename(fileName).replace(/(\.tar)?\.[^.]+$/i, '')) || 'skill',
    )
    try {
      await mkdir(unpacked, { recursive: true })
      const { extractArchiveTo } = await import('../../../base/archives/extractArchiveTo.ts')
      await extractArchiveTo(archivePath, unpacked)
      const root = await findSkillRoot(unpacked)
      if (!root) throw new AppError('SKILL_MD_NOT_FOUND', '压缩包的前三层目录里没有 SKILL.md')
      const given = skillName || extractFrontmatterName(await readFile(join(root, 'SKILL.md'), 'utf8'))
      // The organisation finds its skill by the name that it has given it.
      const name = options.delivery ? given : normalizeSkillName(given || basename(root))
      assertSkillName(name)
      return await installFolder(name, root, options)
    } finally {
      await rm(own, { recursive: true, force: true })
    }
  }
}

/** The uppermost folder that holds a `SKILL.md`. */
async function findSkillRoot(folder: string): Promise<string | null> {
  let level = [folder]
  for (let depth = 0; depth <= DEEPEST_LEVEL; depth++) {
    const next: string[] = []
    for (const candidate of level) {
      if (await pathExists(join(candidate, 'SKILL.md'))) return candidate
      const entries = await readdir(candidate, { withFileTypes: true })
      next.push(...entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(candidate, name)))
    }
    level = next
  }
  return null
}

/** Read line by line: a head that is no proper YAML still says what the skill is called. */
function extractFrontmatterName(content: string): string {
  const lines =
    splitFrontmatter(content)
      ?.yamlSource.split('\n')
      .map((line) => line.trim()) ?? []
  const line = lines.find((candidate) => /^name:/i.test(candidate)) ?? ''
  return line
    .slice('name:'.length)
    .trim()
    .replace(/^['"]|['"]$/g, '')
}

function normalizeSkillName(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
}
