/*
 * Lays files and pictures from a conversation into the numbered folder of a supplement, below the
 * inbox of its work. Both ways in end in one shared step: write under a temporary name, take the
 * fingerprint, claim a free name, then rename. So a finished name stands for whole contents, and
 * files that arrive together don't overwrite each other. What comes back describes the copy and
 * where it came from.
 */
import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { copyFile, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { basename, join, parse } from 'node:path'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { extractImageReferenceValue } from '../../../agent/runs/hooks/attachments.ts'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import { WORK_INBOX_DIR } from '../limits.ts'
import type { SupplementItem } from '../store/index.ts'
import { cleanName, makeOwnFolder } from './inboxFolder.ts'
import { resolveWorkspaceFile, sha256File } from './workspaceFiles.ts'

export type Attachment = Extract<SupplementItem, { kind: 'attachment' }>

/** The folder for what comes with one supplement. */
export interface InboxPlace {
  targetPath: string
  workId: string
  supplyNo: number
}

const unavailable = (message: string, cause?: unknown) =>
  new WorkError('WORK_INPUT_UNAVAILABLE', message, {}, { cause })

/** Brings a file from the conversation into the inbox of a work; what lies there already stays. */
export async function copyAttachment(
  /** The folder of the workspace in which the user has attached it. */
  originPath: string,
  requestedPath: string,
  place: InboxPlace,
): Promise<Attachment> {
  const { relativePath, realPath } = await resolveWorkspaceFile(originPath, requestedPath)
  // Taken before the copying, so that a source which changes meanwhile shows up as a difference
  // from the copy.
  const fingerprint = await sha256File(realPath)
  const laid = await layDown(place, basename(relativePath), (path) =>
    copyFile(realPath, path, constants.COPYFILE_EXCL),
  )
  if (laid.copy.fingerprint !== fingerprint) {
    // The copy already has its final name here and must go, or contents that nobody vouched for
    // would stay in the inbox.
    await rm(join(place.targetPath, laid.copy.path), { force: true })
    throw unavailable(`文件交接后内容不一致：${laid.name}`)
  }
  return { ...laid, source: { workspaceId: null, path: relativePath, fingerprint } }
}

/**
 * "data:image/svg+xml;base64,AAAA" gives the kind "svg" and the bytes "AAAA"; what stands between
 * the kind and ";base64," is passed over.
 */
const PICTURE = /^data:image\/([a-z\d]+)[^,]*;base64,(.+)$/is

/** The same for a picture that came with a message: a file of the workspace, or the bytes themselves. */
export async function layPicture(picture: unknown, number: number, place: InboxPlace): Promise<Attachment> {
  const { path, name } = recordOf(picture)
  // A path is looked up in the target workspace itself, not in another one that the conversation
  // may have had.
  if (textOf(path)) return copyAttachment(place.targetPath, textOf(path), place)
  const [, kind, bytes] = PICTURE.exec(extractImageReferenceValue(picture)) ?? []
  const title = textOf(name) || `图片 ${number}`
  if (!kind || !bytes) throw unavailable(`「${title}」没能交给这件工作，请先把它上传到工作空间，再说一次`)
  // "照片" with the kind "png" becomes "照片.png"; a title that has an extension keeps it, whatever
  // the kind says.
  const fileName = parse(title).ext ? title : `${title}.${kind.toLowerCase()}`
  const laid = await layDown(place, fileName, (file) =>
    writeFile(file, Buffer.from(bytes, 'base64'), { flag: 'wx' }),
  )
  return { ...laid, source: { workspaceId: null, path: null, fingerprint: null } }
}

async function layDown(
  { targetPath, workId, supplyNo }: InboxPlace,
  wanted: string,
  write: (path: string) => Promise<void>,
): Promise<Omit<Attachment, 'source'>> {
  // The check for links compares a path with its real one, so it has to start from a real root.
  const root = await realpath(targetPath)
  const folder = `${WORK_INBOX_DIR}/${workId}/${supplyNo}`
  await makeOwnFolder(join(root, folder))
  const name = cleanName(wanted)
  const unfinished = join(root, folder, `.${randomUUID()}.tmp`)
  try {
    await write(unfinished)
    const fingerprint = await sha256File(unfinished)
    const free = await takeFreeName(join(root, folder), name)
    // Replaces the empty file that was holding the name.
    await rename(unfinished, join(root, folder, free))
    return { kind: 'attachment', name: free, copy: { path: `${folder}/${free}`, fingerprint } }
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {})
    throw error instanceof WorkError ? error : unavailable(`文件没能交给目标空间：${name}`, error)
  }
}

/** Two files may have one name, and arrive at the same moment. */
async function takeFreeName(folder: string, wanted: string): Promise<string> {
  const { name, ext } = parse(wanted)
  for (let number = 1; ; number++) {
    // "a.csv" is tried first, then "a-2.csv", "a-3.csv" and so on.
    const free = number === 1 ? wanted : `${name}-${number}${ext}`
    try {
      await writeFile(join(folder, free), '', { flag: 'wx' })
      return free
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error
    }
  }
}
