import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { forgetOldLines } from '../../../base/files/forgetOldLines.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { assertRealPathInside } from '../../../base/files/pathInside.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Contacts } from '../contacts/contacts.ts'
import type { Arrivals } from './fetching/arrivals.ts'
import type { MailLocations } from './locations/mailLocations.ts'

export interface TidyNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
}

interface Parts {
  arrivals: Pick<Arrivals, 'forgetSendersBefore'>
  contacts: Pick<Contacts, 'forgetFilterResultsBefore'>
  locations: Pick<MailLocations, 'cleanupOldIndex'>
}

/** Nobody asks any more who has written then, and what has come of it stands in the threads. */
const RETENTION_MS = 90 * 86_400_000
const SENDER_LOGS = ['sender-auth-audit.log', 'security-violations.log']
/** Each mail has one, named after the moment at which it came. */
const MAIL_FOLDER = /^email-(\d{13})-[0-9a-f]{8}$/

/** While no mail is being taken in: others write into the same logs. */
export type Tidy = () => Promise<void>

/**
 * Clears what each mail leaves behind and nobody looks for after a while. Threads with their files stay until somebody
 * deletes them, and so does the trail of what mails have done in a workspace.
 */
export function createTidy(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  { catalogue }: TidyNeeds,
  { arrivals, contacts, locations }: Parts,
): Tidy {
  async function evenAfterFailures(works: (() => unknown)[]): Promise<void> {
    for (const work of works) {
      await Promise.try(work).catch((error) =>
        log.warn('[Mail] What earlier mails have left could not be cleared:', messageOf(error)),
      )
    }
  }

  async function tidyWorkspace(workspacePath: string, oldest: Date): Promise<void> {
    const inbox = join(workspacePath, '.email-inbox')
    const names = await readdir(inbox).catch(() => [])
    if (names.length === 0) return
    await assertRealPathInside(workspacePath, inbox)
    for (const name of names) {
      const cameAt = Number(MAIL_FOLDER.exec(name)?.[1] ?? Number.POSITIVE_INFINITY)
      if (cameAt < oldest.getTime()) await rm(join(inbox, name), { recursive: true, force: true })
    }
    const accesses = join(inbox, 'thread-access.log')
    await assertRealPathInside(workspacePath, accesses)
    await forgetOldLines(accesses, oldest)
    await removeLostFiles(workspacePath, oldest)
  }

  /** Files that came with a thread which somebody has deleted since. */
  async function removeLostFiles(workspacePath: string, oldest: Date): Promise<void> {
    const inbox = join(workspacePath, '.email-inbox')
    const root = join(inbox, 'user-workspaces')
    await assertRealPathInside(workspacePath, root)
    for (const sender of await readdir(root).catch(() => [])) {
      for (const threadId of await readdir(join(root, sender)).catch(() => [])) {
        const folder = join(root, sender, threadId)
        const { mtime } = await lstat(folder)
        if (mtime >= oldest || (await entryAt(join(inbox, 'user-threads', sender, threadId)))) continue
        await assertRealPathInside(workspacePath, folder)
        await rm(folder, { recursive: true, force: true })
      }
    }
  }

  return async () => {
    const oldest = new Date(Date.now() - RETENTION_MS)
    await evenAfterFailures([
      () => arrivals.forgetSendersBefore(oldest),
      () => contacts.forgetFilterResultsBefore(oldest),
      () => locations.cleanupOldIndex(),
      ...SENDER_LOGS.map((name) => () => forgetOldLines(join(paths.getSystemDir(), name), oldest)),
    ])
    const workspaces = await catalogue.listProjectsMetadata()
    await evenAfterFailures(
      workspaces.map(
        ({ fullPath }) =>
          () =>
            tidyWorkspace(fullPath, oldest),
      ),
    )
  }
}
