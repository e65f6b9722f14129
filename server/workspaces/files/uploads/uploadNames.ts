import { OS_JUNK_FILES } from '../../../base/files/systemPaths.ts'

/** Not every system that a workspace is copied to allows these in a name. */
const FORBIDDEN = /[<>:"|?*\0-\x1f]/g

/** The last component of whatever a client sends as a file's name. */
export function lastName(fileName: string): string {
  return fileName.replaceAll('\\', '/').split('/').at(-1)!.trim()
}

export function isUploadName(name: string): boolean {
  return name !== '' && name !== '.' && name !== '..' && name.search(FORBIDDEN) === -1
}

/** A name that can be shown and stored everywhere, not hidden; empty when nothing is left of it. */
export function toImageName(fileName: string): string {
  return lastName(fileName)
    .replace(FORBIDDEN, '_')
    .replace(/^[.\s]+/, '')
    .trim()
}

/** What operating systems put into folders for themselves, and browsers send along with a whole folder. */
export function isFolderMetadata(name: string): boolean {
  return OS_JUNK_FILES.includes(name) || name === 'desktop.ini' || name.startsWith('._')
}
