import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { encodeProjectKey } from './projectKey.ts'

/** Tells the house of a workspace that is new, or back. Never fails: the workspace is there all the same. */
export type Welcome = (folder: string) => Promise<void>

export function createWelcome({ log, arrivals }: Pick<Environment, 'log' | 'arrivals'>): Welcome {
  return (folder) =>
    arrivals.workspace
      .tell({ projectName: encodeProjectKey(folder), folder })
      .catch((error) => log.warn(`Something in ${folder} waits for the next start:`, messageOf(error)))
}
