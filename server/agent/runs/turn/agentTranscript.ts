import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { pathExists } from '../../../base/pathExists.ts'
import { isPlainName } from '../../../base/pathInside.ts'

/**
 * The file in which the agent program keeps a session of this user; null when it has none. It writes the first words
 * a while after it has named the session.
 */
export async function findAgentTranscript(
  { paths }: Pick<Environment, 'paths'>,
  userId: string,
  sessionId: string,
): Promise<string | null> {
  if (!isPlainName(sessionId)) return null
  paths.ensureUserClaudeHomeStructure(userId)
  const folder = paths.getUserClaudeProjectsDir(userId)
  for (const workspace of await readdir(folder)) {
    const path = join(folder, workspace, `${sessionId}.jsonl`)
    if (await pathExists(path)) return path
  }
  return null
}
