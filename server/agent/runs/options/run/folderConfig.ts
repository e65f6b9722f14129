import { lstat, mkdir, readdir, stat, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { contentHash, toFingerprint } from '../../../../base/data/canonicalJson.ts'
import { isJsonObject, parseJson, recordOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import { writeFileAtomic } from '../../../../base/files/atomicFile.ts'
import { readSmallFile } from '../../../../base/files/readSmallFile.ts'

/** These shape what the agent says. Nothing else in a settings file is taken over, least of all what is new. */
const KEPT_SETTINGS = [
  ...['outputStyle', 'language', 'skillOverrides', 'claudeMdExcludes'],
  ...['attribution', 'includeCoAuthoredBy', 'includeGitInstructions'],
]

/** Commits would name the vendor of the agent program, of which the agent itself is told not to speak. */
const DEFAULTS = { 'settings.json': { includeCoAuthoredBy: false }, 'settings.local.json': {} }

/** The agent program looks for them beside its settings, and for skills, helpers and commands elsewhere, too. */
const LINKED_FOLDERS = ['output-styles', 'workflows']

const INSTRUCTION_FILES = ['CLAUDE.md', 'CLAUDE.local.md', join('.claude', 'CLAUDE.md')]
/** Leads to the repository, unless that lies in the folder itself. */
const REPOSITORY_POINTER = '.git'
const RULES_FOLDER = join('.claude', 'rules')

export interface FolderConfig {
  /** Where the agent program finds the settings of the folder that it works in. */
  root: string
  /** What the folder's own rules forbid. */
  deniedTools: string[]
  /** Changes with what an agent has of the folder only from its start: its instructions, and the right to its repository. */
  instructionsStamp: string
}

/**
 * The settings files of a folder can start programs, send the conversation elsewhere and let commands run unasked,
 * and whoever has made the folder has written them. So the agent program reads the host's copy instead, which holds
 * the harmless part.
 */
export async function prepareFolderConfig(
  { paths, log }: Pick<Environment, 'log' | 'paths'>,
  workingDir: string,
  /** They lie in the folder, and nobody is to be offered them. */
  unmountedSkills: ReadonlySet<string> = new Set(),
): Promise<FolderConfig> {
  const instructionsStamp = stampInstructions(workingDir)
  const root = join(paths.getAgentConfigsDir(), toFingerprint(contentHash({ workingDir }))!)
  const [theirs, ours] = [workingDir, root].map((folder) => join(folder, '.claude')) as [string, string]
  await mkdir(ours, { recursive: true })
  const links = LINKED_FOLDERS.map((name) =>
    // Some disks know no links; the agent can do without these folders.
    linkFolder(join(theirs, name), join(ours, name)).catch((error) =>
      log.warn(`[AgentDiag] The agent does not see the folder's ${name}:`, messageOf(error)),
    ),
  )
  const denied = (['settings.json', 'settings.local.json'] as const).map(async (name) => {
    const settings = parseSettings(await readText(join(theirs, name)))
    const kept = { ...DEFAULTS[name], ...keepHarmless(settings) }
    // What is said in this file goes before the other.
    const isLast = name === 'settings.local.json' && unmountedSkills.size > 0
    const switchedOff = Object.fromEntries([...unmountedSkills].map((skill) => [skill, 'off']))
    const skillOverrides = { ...recordOf(settings.skillOverrides), ...switchedOff }
    await writeChanged(join(ours, name), isLast ? { ...kept, skillOverrides } : kept)
    return deniedBy(settings)
  })
  const [stamp, deniedTools] = await Promise.all([instructionsStamp, Promise.all(denied), ...links])
  return { root, deniedTools: deniedTools.flat(), instructionsStamp: stamp }
}

async function stampInstructions(workingDir: string): Promise<string> {
  const folder = join(workingDir, RULES_FOLDER)
  // A link could lead to the whole disk.
  const entry = await lstat(folder).catch(() => null)
  const rules = entry?.isDirectory() ? await readdir(folder, { recursive: true }).catch(() => []) : []
  const names = [
    REPOSITORY_POINTER,
    ...INSTRUCTION_FILES,
    ...rules.sort().map((name) => join(RULES_FOLDER, name)),
  ]
  const stamps = names.map(async (name) => {
    const file = await findFile(join(workingDir, name))
    return file ? `${file.mtimeMs}:${file.size}` : ''
  })
  return (await Promise.all(stamps)).join('|')
}

export const keepHarmless = (settings: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(settings).filter(([name]) => KEPT_SETTINGS.includes(name)))

function deniedBy({ permissions }: Record<string, unknown>): string[] {
  const deny = isJsonObject(permissions) ? permissions.deny : null
  return Array.isArray(deny) ? deny.filter((rule) => typeof rule === 'string' && rule !== '') : []
}

/** Like the agent program, it passes over a file that can't be read. */
export function parseSettings(text: string | null): Record<string, unknown> {
  const settings = parseJson(text ?? '')
  return isJsonObject(settings) ? settings : {}
}

/** The agent program watches its settings files. */
async function writeChanged(path: string, settings: Record<string, unknown>): Promise<void> {
  const text = JSON.stringify(settings)
  if (text !== ((await readText(path)) ?? '{}')) await writeFileAtomic(path, text)
}

/** The target may come into being later. */
async function linkFolder(target: string, path: string): Promise<void> {
  // On Windows anybody may make a junction, and only administrators a link.
  await symlink(target, path, 'junction').catch((error) => {
    if (codeOf(error) !== 'EEXIST') throw error
  })
}

const readText = (path: string) => readSmallFile(path).catch(() => null)

/** Null for anything else: a device, to which anybody can put a link into a folder, has no end. */
async function findFile(path: string) {
  const entry = await stat(path).catch(() => null)
  return entry?.isFile() ? entry : null
}
