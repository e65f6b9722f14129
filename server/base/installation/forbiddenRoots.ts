import { isPathInside, resolveLinks } from '../files/pathInside.ts'

/**
 * Whether a folder would turn everything that people keep into workspaces, if it was the data folder. What surrounds a
 * home is no better, and the shell's own folder goes with the shell. Takes a path without links.
 */
export async function isForbiddenRoot(
  path: string,
  folders: { home: string; userData: string; forbidden: readonly string[] },
): Promise<boolean> {
  const [home, userData] = [await resolveLinks(folders.home), await resolveLinks(folders.userData)]
  if (isPathInside(path, home) || isPathInside(userData, path)) return true
  return (await Promise.all(folders.forbidden.map(resolveLinks))).includes(path)
}
