import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { AppError } from '../../base/errors.ts'

const FOLDER = join('docs', 'mivo', 'implementation')

export const CORE_PERSONA_FILE = 'mivo-default.md'

/** Where the texts of the assistant may lie; the first of these that has them counts. */
export interface ResourceRoots {
  /** What a packaged application has beside its program. */
  resourceRoot?: string | undefined
  cwd?: string | undefined
  /** The folder that holds the server's. */
  sourceRoot?: string | undefined
}

/** Where a folder that comes with the program may lie. */
export function resourceFolders(
  name: string,
  {
    resourceRoot = (process as { resourcesPath?: string }).resourcesPath,
    cwd = process.cwd(),
    sourceRoot = fileURLToPath(new URL('../../..', import.meta.url)),
  }: ResourceRoots = {},
): string[] {
  return [resourceRoot, cwd, sourceRoot].flatMap((root) => (root ? [join(root, name)] : []))
}

/** The folder of the assistant's persona and of its duties' texts. Fails when it wasn't installed. */
export function resolveMivoImplementationDir(roots?: ResourceRoots): string {
  const folder = resourceFolders(FOLDER, roots).find((each) => existsSync(join(each, CORE_PERSONA_FILE)))
  if (folder) return folder
  throw new AppError('MIVO_RESOURCES_UNAVAILABLE', 'Mivo implementation resources unavailable')
}
