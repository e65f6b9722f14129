import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Environment } from '../../../base/environment.ts'
import { refusal } from '../errors.ts'

export type FrozenFiles = ReturnType<typeof createFrozenFiles>

/** The attachments of the outbox, as they were when their mail was written. They are there before their row is. */
export function createFrozenFiles({ paths }: Pick<Environment, 'paths'>) {
  const root = () => join(paths.getSystemDir(), 'email', 'outbox')
  const folderOf = (mailId: string) => join(root(), mailId)
  const remove = (mailId: string) => rm(folderOf(mailId), { recursive: true, force: true })

  return {
    remove,

    /** What the work writes for a mail stays only when the work succeeds. */
    async making<T>(mailId: string, work: () => Promise<T>): Promise<T> {
      try {
        return await work()
      } catch (error) {
        await remove(mailId)
        throw error
      }
    },

    /** Fails with `mail_too_large` as soon as the content has more bytes than there is room for. */
    async write(mailId: string, content: Readable, room: number) {
      await mkdir(folderOf(mailId), { recursive: true, mode: 0o700 })
      const hash = createHash('sha256')
      let size = 0
      const measure = new Transform({
        transform(chunk: Buffer, _encoding, done) {
          size += chunk.length
          hash.update(chunk)
          done(size > room ? refusal('mail_too_large') : null, chunk)
        },
      })
      const arriving = join(folderOf(mailId), 'arriving')
      try {
        await pipeline(content, measure, createWriteStream(arriving, { mode: 0o600, flush: true }))
      } catch (error) {
        await rm(arriving, { force: true })
        throw error
      }
      const sha256 = hash.digest('hex')
      // Under this name nobody touches it, also when the data folder is moved.
      await rename(arriving, join(folderOf(mailId), sha256))
      return { size, sha256 }
    },

    open: (mailId: string, sha256: string) => open(join(folderOf(mailId), sha256)),

    /** For a start: removes what a kill has left of mails that were never written down. */
    async removeOrphans(hasRow: (mailId: string) => boolean): Promise<void> {
      for (const mailId of await readdir(root()).catch(() => [])) {
        if (!hasRow(mailId)) await remove(mailId)
      }
    },
  }
}
