import { mkdir, readFile, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../../../../base/atomicFile.ts'
import { contentHash, toFingerprint } from '../../../../base/canonicalJson.ts'
import type { Environment } from '../../../../base/environment.ts'
import { codeOf } from '../../../../base/errors.ts'
import { isJsonObject, parseJson } from '../../../../base/jsonValues.ts'

/** These shape what the agent says. Nothing else in a settings file is taken over, least of all what is new. */
const KEPT_SETTINGS = [
  ...['outputStyle', 'language', 'skillOverrides', 'claudeMdExcludes'],
  ...['attribution', 'includeCoAuthoredBy', 'includeGitInstructions'],
]

/** The agent program looks for them beside its settings, and for skills, helpers and commands elsewhere, too. */
const LINKED_FOLDERS = ['output-styles', 'workflows']

export interface FolderConfig {
  /** Where the agent program finds the settings of the folder that it works in. */
  root: string
  /** What the folder's own rules forbid. */
  deniedTools: string[]
}

/**
 * The settings files of a folder can start programs, send the conversation elsewhere and let commands run unasked,
 * and whoever has made the folder has written them. So the agent program reads the host's copy instead, which holds
 * the harmless part.
 */
export async function prepareFolderConfig(
  { paths }: Pick<Environment, 'paths'>,
  workingDir: string,
): Promise<FolderConfig> {
  const root = join(paths.getSystemCacheDir(), 'agent-config', toFingerprint(contentHash({ workingDir }))!)
  const [theirs, ours] = [workingDir, root].map((folder) => join(folder, '.claude')) as [string, string]
  await mkdir(ours, { recursive: true })
  await Promise.all(LINKED_FOLDERS.map((name) => linkFolder(join(theirs, name), join(ours, name))))
  const denied = ['settings.json', 'settings.local.json'].map(async (name) => {
    const settings = parseSettings(await readText(join(theirs, name)))
    await writeChanged(join(ours, name), keepHarmless(settings))
    return deniedBy(settings)
  })
  return { root, deniedTools: (await Promise.all(denied)).flat() }
}

const keepHarmless = (settings: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(settings).filter(([name]) => KEPT_SETTINGS.includes(name)))

function deniedBy({ permissions }: Record<string, unknown>): string[] {
  const deny = isJsonObject(permissions) ? permissions.deny : null
  return Array.isArray(deny) ? deny.filter((rule) => typeof rule === 'string' && rule !== '') : []
}

/** Like the agent program, it passes over a file that can't be read. */
function parseSettings(text: string | null): Record<string, unknown> {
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

const readText = (path: string) => readFile(path, 'utf8').catch(() => null)
