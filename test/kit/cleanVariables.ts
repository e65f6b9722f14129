import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const folders: string[] = []
// Kept until then: a server may be started again on the same files.
process.once('exit', () => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true })
})

/**
 * An environment made from nothing: no credential, agent setting or home folder of the calling shell
 * reaches what is started with it.
 */
export function cleanVariables(variables: Record<string, string | undefined> = {}): Record<string, string> {
  const folder = mkdtempSync(join(tmpdir(), 'workspace-try-'))
  folders.push(folder)
  const clean: Record<string, string | undefined> = {
    PATH: process.env.PATH,
    HOME: join(folder, 'home'),
    TMPDIR: process.env.TMPDIR,
    NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
    SystemRoot: process.env.SystemRoot,
    LANG: 'C.UTF-8',
    WORKSPACE_PATH: join(folder, 'workspace'),
    ...variables,
  }
  return Object.fromEntries(Object.entries(clean).filter((entry): entry is [string, string] => !!entry[1]))
}
