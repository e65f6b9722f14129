import { access } from 'node:fs/promises'

/** False also where the path can't be looked at. */
export function pathExists(path: string | Buffer): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  )
}
