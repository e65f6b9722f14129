import { readdir, realpath, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { canReopenWorkPhase, isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Catalogue, Workspace } from '../../../workspaces/catalogue/index.ts'
import type { Clock } from '../../routines/index.ts'
import { revisableSince, WORK_INBOX_DIR } from '../limits.ts'
import type { Work, WorkStore } from '../store/index.ts'
import { isOwnFolder } from './inboxFolder.ts'

export interface ClearInboxesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
}

/** Removes what was brought to works that have ended for good. Answers of how many; what can't go stays for next time. */
export type ClearInboxes = () => Promise<number>

const DAY_MS = 86_400_000

export function createClearInboxes(
  { log }: Pick<Environment, 'log'>,
  needs: ClearInboxesNeeds,
  { store, clock }: { store: WorkStore; clock: Pick<Clock, 'now'> },
): ClearInboxes {
  /** Nobody can take it up again; the day more is for whoever is about to at this moment. */
  function isOver({ phase, finishedAt, pendingRevision }: Work): boolean {
    if (!isTerminalWorkPhase(phase) || pendingRevision !== null) return false
    return (
      !canReopenWorkPhase(phase) || (finishedAt !== null && finishedAt < revisableSince(clock.now() - DAY_MS))
    )
  }

  async function clearIn({ name, fullPath }: Pick<Workspace, 'fullPath' | 'name'>): Promise<number> {
    const inbox = join(await realpath(fullPath), WORK_INBOX_DIR)
    // Behind a link lie files of the user's.
    if (!(await isOwnFolder(inbox))) return 0
    let cleared = 0
    for (const entry of await readdir(inbox, { withFileTypes: true })) {
      // A folder that nobody here knows may belong to records that were set aside.
      const work = entry.isDirectory() ? store.getWorkForHost(entry.name) : null
      if (work?.target.projectName !== name || !isOver(work)) continue
      await rm(join(inbox, entry.name), { recursive: true, force: true })
      cleared += 1
    }
    return cleared
  }

  return async () => {
    let cleared = 0
    for (const workspace of await needs.catalogue.listProjectsMetadata()) {
      cleared += await clearIn(workspace).catch((error) => {
        log.warn('[ContinuousWork] inboxes not cleared:', workspace.name, messageOf(error))
        return 0
      })
    }
    return cleared
  }
}
