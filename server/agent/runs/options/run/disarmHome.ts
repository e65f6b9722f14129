import { lstat, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { recordOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { writeFileAtomic } from '../../../../base/files/atomicFile.ts'
import { readSmallFile } from '../../../../base/files/readSmallFile.ts'
import { keepHarmless, parseSettings } from './folderConfig.ts'

/** The agent program keeps its own history there. */
const MOST_BYTES = 64 * 1024 * 1024

/**
 * Agents can write in their user's home folder, and the agent program obeys what stands there: one that an outsider has
 * talked into it could send all later conversations, with the key, to a model of theirs. Where a wall stands, they can
 * change these two files no more once they are there.
 */
export async function disarmHome(
  { stateFiles }: Pick<Environment, 'stateFiles'>,
  home: string,
): Promise<void> {
  await Promise.all([
    disarmSettings(join(home, '.claude', 'settings.json')),
    // Where it is there, the program reads it in place of the other one.
    rm(join(home, '.claude', '.config.json'), { recursive: true, force: true }),
    disarmConfig(stateFiles, join(home, '.claude.json')),
    keepNoNotes(home),
  ])
}

/**
 * The program notes for its developers what tool servers say, errors with their passwords and all, where every agent can
 * read it. A file in the place of its folder keeps it from that.
 */
async function keepNoNotes(home: string): Promise<void> {
  const caches = join(home, process.platform === 'darwin' ? 'Library/Caches' : '.cache')
  const path = join(caches, 'claude-cli-nodejs')
  if ((await lstat(path).catch(() => null))?.isFile()) return
  // Whatever an agent has put in the way is in the program's way, too.
  await rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  await mkdir(caches, { recursive: true }).catch(() => {})
  await writeFile(path, '').catch(() => {})
}

async function disarmSettings(path: string): Promise<void> {
  const given = await readPlainFile(path)
  const harmless = JSON.stringify(keepHarmless(parseSettings(given)))
  if (given !== harmless) await writeFileAtomic(path, harmless)
}

async function disarmConfig(stateFiles: Environment['stateFiles'], path: string): Promise<void> {
  const text = await readPlainFile(path)
  if (text !== null && !('env' in parseSettings(text))) return
  // People's tool servers stand there, too.
  await stateFiles.update(path, withoutVariables, { mode: 0o600, withAgent: true })
}

function withoutVariables(config: unknown): object {
  const { env: _, ...others } = recordOf(config)
  return others
}

/** Null without one. Anything else in its place goes, such as a link, whose target could change later. */
async function readPlainFile(path: string): Promise<string | null> {
  const entry = await lstat(path).catch(() => null)
  if (entry?.isFile()) return (await readSmallFile(path, { mostBytes: MOST_BYTES })).replace(/^\uFEFF/, '')
  await rm(path, { recursive: true, force: true })
  return null
}
