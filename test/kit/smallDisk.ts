import { spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A small disk of its own for one program, which takes no rights but those of the person who tests. */
export const onSmallDisk = (megabytes: number, folder: string, ...command: string[]) =>
  spawnSync('unshare', [
    ...['--map-root-user', '--mount', 'sh', '-c'],
    ...[`mount -t tmpfs -o size=${megabytes}m small "$0" && exec "$@"`, folder, ...command],
  ])

/** The folder for it; null where that can't be had. */
export function findSmallDisk(): string | null {
  const folder = mkdtempSync(join(tmpdir(), 'small-disk-'))
  return process.platform === 'linux' && onSmallDisk(8, folder, 'true').status === 0 ? folder : null
}
