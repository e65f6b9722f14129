/*
 * Works out which skills suit a workspace from what lies in it. Fixed detectors compare the names
 * in its top folder and the packages in its package.json; the workspace's own rules, if switched
 * on, are then evaluated one by one as short text conditions. The results are joined in that
 * order, without duplicates and without the excluded ones. Unreadable folders and a missing
 * package.json count as empty, so they lead to fewer recommendations and not to an error.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { createPathMatcher } from '../declarations/pathPattern.ts'
import { namesOf, type SkillConfig } from './skillConfig.ts'

/** What tells the kind of a workspace. */
interface Traces {
  /** The names in the folder itself. */
  files: ReadonlySet<string>
  /** The packages that it is built on. */
  packages: ReadonlySet<string>
}

/**
 * One of the names is enough, compared exactly and only in the top folder.
 */
const holds =
  (...names: string[]) =>
  ({ files }: Traces) =>
    names.some((name) => files.has(name))
const isBuiltOn =
  (...names: string[]) =>
  ({ packages }: Traces) =>
    names.some((name) => packages.has(name))

/**
 * Every detector that matches adds its skills, and their order here is the order of the result,
 * which matters where only the first few find a place.
 */
const DETECTORS: { detect: (traces: Traces) => boolean; recommend: string[] }[] = [
  { detect: isBuiltOn('react'), recommend: ['react-best-practices'] },
  { detect: holds('tsconfig.json'), recommend: ['typescript-style'] },
  { detect: isBuiltOn('jest'), recommend: ['testing-jest'] },
  {
    detect: isBuiltOn('express', 'koa', 'fastify', '@nestjs/core'),
    recommend: ['api-design', 'nodejs-best-practices'],
  },
  { detect: holds('pyproject.toml', 'requirements.txt', 'setup.py'), recommend: ['python-style'] },
  { detect: holds('Dockerfile', 'compose.yaml', 'docker-compose.yml'), recommend: ['devops-docker'] },
]

/** A rule looks at no more than this of a workspace. */
const MOST_ENTRIES = 50_000
/**
 * Skipped by name at every depth, neither counted nor entered.
 */
const NOBODYS_WORK = ['.git', 'node_modules']

/** The skills that fit what is in a workspace: those of the detectors first, then those of its own rules. */
export async function detectRecommendedSkills(
  workspacePath: string,
  { skills }: Pick<SkillConfig, 'skills'>,
): Promise<string[]> {
  const traces = await tracesIn(workspacePath)
  const names = DETECTORS.flatMap(({ detect, recommend }) => (detect(traces) ? recommend : []))
  const { enabled, rules } = skills.auto_mount
  // Only a real `true` switches the rules on. They run one after another, so their finds keep the
  // order of the list.
  if (enabled === true && Array.isArray(rules)) {
    for (const rule of rules) {
      const { detect, mount } = recordOf(rule)
      if (await evaluateRule(detect, workspacePath)) names.push(textOf(mount))
    }
  }
  // Applies to the finds of detectors and rules alike.
  const excluded = namesOf(skills.excluded)
  return [...new Set(names)].filter((name) => name !== '' && !excluded.includes(name))
}

/** "README.md exists", "package.json contains vite" or "docs/*.md files > 3". Anything else holds nowhere. */
export async function evaluateRule(condition: unknown, workspacePath: string): Promise<boolean> {
  // The order of the checks matters: a text with "exists" anywhere in it is taken as that kind,
  // with its first word as the path.
  const text = textOf(condition)
  const words = text.split(/\s+/)
  if (text.includes('exists')) {
    const path = join(workspacePath, words[0]!)
    // A path such as `../outside.md` is refused before the disk is asked.
    return isPathInside(workspacePath, path) && pathExists(path)
  }
  if (text.includes('package.json contains')) {
    // Looks for the last word anywhere in the raw text of the file, so `react` is also found
    // within `react-dom`.
    return (await readPackage(workspacePath)).includes(words.at(-1)!)
  }
  // Without " files > " there is no number, parsing gives NaN and the rule doesn't hold; "* files
  // > many" ends the same way.
  const [pattern, number] = text.split(' files > ')
  const least = Number.parseInt(number ?? '', 10)
  return !Number.isNaN(least) && hasMoreThan(least, pattern!, workspacePath)
}

async function tracesIn(workspacePath: string): Promise<Traces> {
  const files = await readdir(workspacePath).catch(() => [])
  const { dependencies, devDependencies } = recordOf(parseJson(await readPackage(workspacePath)))
  // Development packages count just like the others.
  const packages = [dependencies, devDependencies].flatMap((list) => Object.keys(recordOf(list)))
  return { files: new Set(files), packages: new Set(packages) }
}

/** Empty without one. */
function readPackage(workspacePath: string): Promise<string> {
  return readSmallFile(join(workspacePath, 'package.json')).catch(() => '')
}

/** Goes through the workspace alone and compares, so that no pattern can lead out of it. */
async function hasMoreThan(least: number, pattern: string, workspacePath: string): Promise<boolean> {
  const matches = createPathMatcher(pattern)
  // Grows while the loop below runs over it, so folders are visited level by level without
  // recursion.
  const folders = ['']
  let found = 0
  let seen = 0
  for (const folder of folders) {
    const entries = await readdir(join(workspacePath, folder), { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      if (NOBODYS_WORK.includes(entry.name)) continue
      const path = folder === '' ? entry.name : `${folder}/${entry.name}`
      // Folders are compared too, not only files. With `least` 1 the second match ends the search.
      if (matches(path)) found++
      if (found > least) return true
      // A symbolic link doesn't count as a directory here, so the walk can't follow one out of the
      // workspace or round in a circle.
      if (entry.isDirectory()) folders.push(path)
    }
    // Checked after each folder, so one big folder is still looked at in full; after that the
    // search gives up and the rule doesn't hold.
    seen += entries.length
    if (seen > MOST_ENTRIES) break
  }
  return false
}
