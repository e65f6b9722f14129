import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Routines } from '../../office/routines/index.ts'
import type { Place } from '../place/index.ts'
import type { FollowFolders } from './followFolders.ts'
import { encodeProjectKey } from './projectKey.ts'

/** Tells the house of a workspace that is new, or back. Never fails: the workspace is there all the same. */
export type Welcome = (folder: string) => Promise<void>

export function createWelcome(
  { log, arrivals }: Pick<Environment, 'log' | 'arrivals'>,
  needs: {
    place: Pick<Place, 'listArrivals' | 'noteWelcomed'>
    routines: Pick<Routines, 'registerTaskWorkspace'>
  },
  { remember }: Pick<FollowFolders, 'remember'>,
): Welcome {
  return async (folder) => {
    try {
      await remember([folder])
      const ways = (await needs.place.listArrivals()).filter(({ to }) => to === folder)
      const before = ways.map(({ from }) => from).filter((from) => from !== folder)
      try {
        // Whoever has heard of a name in between knows it by that.
        for (const from of before) {
          await arrivals.workspace.tell({ ...placeOf(folder), formerly: placeOf(from) })
        }
        if (before.length === 0) await arrivals.workspace.tell(placeOf(folder))
      } finally {
        // What has waited in the queue begins at once, and finds its things only then.
        await needs.routines.registerTaskWorkspace(encodeProjectKey(folder))
      }
      if (ways.length > 0) await needs.place.noteWelcomed(folder)
    } catch (error) {
      log.warn(`Something in ${folder} waits for the next start:`, messageOf(error))
    }
  }
}

const placeOf = (folder: string) => ({ projectName: encodeProjectKey(folder), folder })
