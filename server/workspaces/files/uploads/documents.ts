import { copyFile, link, lstat, mkdir, rename, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { rememberFiles } from '../../../base/files/rememberFiles.ts'
import { refusal } from '../errors.ts'
import { assertHeldByWorkspace } from '../findItem.ts'
import { normalizeWorkspaceRelativePath, toRelativePath } from '../itemPath.ts'
import { removeUntouched } from '../removeUntouched.ts'
import { replaceByFile } from '../replaceFile.ts'
import { temporaryUploadName } from '../temporaryFile.ts'
import { moveToFreeName } from './moveToFreeName.ts'
import { createUploadParser, type ReceivedUploads, type UploadParser } from './receiveUploads.ts'
import { isFolderMetadata, isUploadName, lastName } from './uploadNames.ts'

/** A whole folder may be dropped into the page. */
const MAX_UPLOAD_FILES = 1000

export interface UploadedDocument {
  name: string
  /** Relative to the workspace. */
  path: string
  size: number
  mimeType: string
}

/** Takes files of every kind, but only under names that can be stored. */
export function createUploadMiddleware(env: Environment, projectRoot: string): UploadParser {
  return createUploadParser(env, projectRoot, {
    maxFiles: MAX_UPLOAD_FILES,
    check(_part, fileName) {
      if (!isUploadName(lastName(fileName))) throw refusal('INVALID_FILE_NAME')
    },
  })
}

/** Tells of each file, by its path in the workspace, whether it can be had back as it is at that moment. */
export type IsSecured = (relativePath: string) => boolean
type Secure = (relativePaths: string[]) => Promise<IsSecured>

/**
 * Moves uploaded files to their places, into new folders where the form asks for them. A file that is there already is
 * replaced once it is secured; otherwise it stays, and the new one gets a number. All of them are stored or none.
 */
export async function placeDocuments(
  projectRoot: string,
  { files, filePaths }: Pick<ReceivedUploads, 'files' | 'filePaths'>,
  secure: Secure,
): Promise<UploadedDocument[]> {
  if (filePaths.length > 0 && filePaths.length !== files.length) throw refusal('FILE_PATHS_INCOMPLETE')
  const wanted = files
    .map((file, index) => ({
      ...file,
      relativePath: toUploadPath(filePaths[index] ?? lastName(file.fileName)),
    }))
    .filter(({ relativePath }) => !isFolderMetadata(lastName(relativePath)))
  const isSecured = await secureReplaced(projectRoot, wanted, secure)
  const documents: UploadedDocument[] = []
  const undo: (() => Promise<unknown>)[] = []
  const replaced: string[] = []
  try {
    for (const { relativePath, temporaryPath, size, mimeType } of wanted) {
      const place = join(projectRoot, relativePath)
      await assertHeldByWorkspace({ root: projectRoot, path: place })
      const made = await mkdir(dirname(place), { recursive: true })
      if (made) undo.push(() => removeEmptyFolders(dirname(place), made))
      // A second upload of that name is no older version of the first: what has just come is in no point.
      if (isSecured(relativePath) && (await entryAt(place))) {
        const former = join(projectRoot, temporaryUploadName(relativePath))
        replaced.push(former)
        await link(place, former).catch(() => copyFile(place, former))
        if (await replaceByFile(place, temporaryPath, () => isSecured(relativePath))) {
          const isOurs = await rememberFiles([place])
          undo.push(() =>
            // Where the disk is full there is no room for another copy.
            replaceByFile(place, former, isOurs).catch(async () => isOurs(place) && rename(former, place)),
          )
          documents.push({ name: lastName(relativePath), path: relativePath, size, mimeType })
          continue
        }
      }
      const path = await moveToFreeName(projectRoot, relativePath, temporaryPath)
      const isOurs = await rememberFiles([path])
      undo.push(() => removeUntouched(path, isOurs))
      const stored = toRelativePath(projectRoot, path)
      documents.push({ name: lastName(stored), path: stored, size, mimeType })
    }
    return documents
  } catch (error) {
    for (const step of undo.reverse()) await step().catch(() => {})
    throw error
  } finally {
    for (const former of replaced) await rm(former, { force: true })
  }
}

/** Of the files that lie in the places of new ones. */
async function secureReplaced(
  projectRoot: string,
  wanted: { relativePath: string }[],
  secure: Secure,
): Promise<IsSecured> {
  const present: string[] = []
  for (const { relativePath } of wanted) {
    const status = await lstat(join(projectRoot, relativePath)).catch(() => null)
    if (status?.isFile()) present.push(relativePath)
  }
  return present.length > 0 ? secure(present) : () => false
}

/** Browsers put a "/" in front of the paths in a dropped folder; they are relative all the same. */
function toUploadPath(path: string): string {
  const relativePath = normalizeWorkspaceRelativePath(path, { allowEmpty: false })
  if (relativePath.split('/').every(isUploadName)) return relativePath
  throw refusal('INVALID_FILE_NAME')
}

/** From the innermost one up to the first that was made; one that somebody else uses by now stays. */
async function removeEmptyFolders(innermost: string, first: string): Promise<void> {
  for (let folder = innermost; isPathInside(first, folder); folder = dirname(folder)) await rmdir(folder)
}
