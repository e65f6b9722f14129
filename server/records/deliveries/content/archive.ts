import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import type { RevisionContents } from '../reads/revisionContent.ts'
import type { MemberIndex } from './memberIndexes.ts'

/** The earliest that the format can tell. */
const ENTRY = { date: new Date('1980-01-01T00:00:00.000Z'), mode: 0o644 }

/**
 * All members as a ZIP file, in one folder. The same revision always gives the same bytes: mails recognise an
 * attachment by them. One that lacks a member breaks off, and is never finished.
 */
export async function openArchive(
  { openMemberStream }: Pick<RevisionContents, 'openMemberStream'>,
  { members }: MemberIndex,
  { folderName = 'deliverable' }: { folderName?: string } = {},
): Promise<Readable> {
  const { ZipArchive } = await import('archiver')
  const archive = new ZipArchive({ zlib: { level: 6 } })
  const closed = new AbortController()
  archive.once('close', () => closed.abort())

  async function addMembers(): Promise<void> {
    for (const member of members) {
      const opened = await openMemberStream(member)
      if (!opened) {
        const { path } = member
        throw new DeliveryError(DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE, `成员 ${path} 的内容不可读`, {
          path,
        })
      }
      const { stream } = opened
      stream.once('error', (error) => archive.destroy(error))
      // One after the other, so that never more than one file is open.
      const added = once(archive, 'entry', { signal: closed.signal })
      archive.append(stream, { ...ENTRY, name: `${folderName}/${member.path}` })
      await added.finally(() => stream.destroy())
    }
    await archive.finalize()
  }

  addMembers().catch((error: Error) => archive.destroy(error))
  return archive
}
