import { realpathSync } from 'node:fs'
import { join, relative } from 'node:path'
import { leadsToDatabaseElsewhere } from '../../../base/data/databasesElsewhere.ts'
import type { Environment } from '../../../base/environment.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { isSystemFolder } from '../../../workspaces/catalogue/projectKey.ts'

/**
 * Whether a path in a folder leads to the keys and databases of the system. Agents write skills, too, and can link what
 * they are not allowed to see: the server would read it for them.
 */
export function leadsToSecrets(
  { paths, variables }: Pick<Environment, 'paths' | 'variables'>,
  folder: string,
  path: string,
): boolean {
  const home = paths.getAppHomeDir()
  const [root, own, real] = [realpathSync(home), realpathSync(folder), realpathSync(path)]
  // A link to what holds them all would make them part of the folder.
  if (isPathInside(own, root) || isPathInside(real, root) || leadsToDatabaseElsewhere(variables, real))
    return true
  const pool = join(root, relative(home, paths.getSystemSkillsDir()))
  return isSystemFolder(root, real) && !isPathInside(own, real) && !isPathInside(pool, real)
}
