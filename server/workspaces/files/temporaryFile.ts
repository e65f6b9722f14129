import { readdir, rm } from 'node:fs/promises'
import { extname, join } from 'node:path'

const LEFT_BEHIND_AFTER_MS = 24 * 60 * 60 * 1000

/** Hidden, and beside the place where the file will end up, so that it gets there by a rename. */
export function temporaryUploadName(fileName: string): string {
  const extension = extname(fileName)
    .replace(/[^.A-Za-z0-9_-]/g, '')
    .replace(/^\.$/, '')
    .slice(0, 32)
  return `.upload-${Date.now()}-${randomLetters()}${extension}`
}

/** As an ignore pattern: half a file belongs in no protection point, and no rollback may take it away. */
export function temporaryUploadPattern(): string {
  return `.upload-${'[0-9]'.repeat(13)}-${'[0-9a-z]'.repeat(8)}*`
}

/** Removes what a server that was killed in the middle of an upload has left in a workspace. */
export async function removeAbandonedUploads(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  for (const name of names) {
    const startedAt = /^\.upload-(\d{13})-[0-9a-z]{8}(\.|$)/.exec(name)?.[1]
    if (startedAt && Date.now() - Number(startedAt) > LEFT_BEHIND_AFTER_MS) {
      await rm(join(folder, name), { force: true }).catch(() => {})
    }
  }
}

const randomLetters = () =>
  Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join('')
