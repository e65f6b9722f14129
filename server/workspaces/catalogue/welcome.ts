import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Routines } from '../../office/routines/index.ts'
import type { Skills } from '../../office/skills/index.ts'
import { encodeProjectKey } from './projectKey.ts'

export interface WelcomeNeeds {
  routines: Pick<Routines, 'registerTaskWorkspace'>
  skills: Pick<Skills, 'renewOutdatedCopies'>
}

/**
 * For a workspace that is new, or back: its routines run, and its skills get what they have missed. Never fails: the
 * workspace is there all the same.
 */
export type Welcome = (folder: string) => Promise<void>

export function createWelcome({ log }: Pick<Environment, 'log'>, needs: WelcomeNeeds): Welcome {
  return async (folder) => {
    await needs.routines.registerTaskWorkspace(encodeProjectKey(folder)).catch((error) => {
      log.warn(`The routines of ${folder} wait for the next start:`, messageOf(error))
    })
    void needs.skills.renewOutdatedCopies(folder)
  }
}
