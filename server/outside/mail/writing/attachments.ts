/*
 * Turns a path that somebody wants to attach into an open stream with a name, or refuses it with a
 * code. A path of the form delivery:id@revision goes to the deliveries; any other is taken as a
 * file of the workspace. A workspace file is judged twice, by its written path before the opening
 * and by its real path after it. Whoever gets the result has to read the stream, since it holds
 * the open file.
 */
import { open, realpath, stat } from 'node:fs/promises'
import { basename, isAbsolute, join, relative, sep } from 'node:path'
import type { Readable } from 'node:stream'
import { whyNotAttachable } from '../../../base/files/forbiddenAttachments.ts'
import { normalizeFilePath } from '../../../base/files/normalizeFilePath.ts'
import { WITHOUT_WAITING } from '../../../base/files/openMode.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import { refusal } from '../errors.ts'

export interface AttachmentNeeds {
  deliveries: Pick<Deliveries, 'getRevisionAsFile'>
}

/** Whose files may be attached. */
export interface AttachmentPlace {
  workspaceId: string
  workspacePath: string
  /** A hidden folder of the workspace, from which this mail may take files all the same. */
  openFolder?: string | undefined
}

interface FoundAttachment {
  path: string
  /**
   * The same as path for a workspace file; a delivery may have none.
   */
  sourcePath: string | null
  name: string
  content: Readable
}

/**
 * The id runs to the last @ before the digits: delivery:d-1@2 gives d-1 and 2, and delivery:a@b@3
 * gives a@b and 3.
 */
const DELIVERY = /^delivery:(.+)@(\d+)$/

/** Opens what somebody wants to attach: a file of the workspace, or what was delivered there. */
export async function openAttachment(
  needs: AttachmentNeeds,
  place: AttachmentPlace,
  path: string,
): Promise<FoundAttachment> {
  const [, deliveryId, revision] = DELIVERY.exec(path) ?? []
  if (!deliveryId) return openWorkspaceFile(place, path)
  const file = await needs.deliveries
    .getRevisionAsFile(place.workspaceId, deliveryId, Number(revision))
    .catch((error) => {
      throw Object.assign(refusal('attachment_not_found', path), { cause: error })
    })
  // A single forbidden member refuses the whole delivery, before anything of it is opened.
  for (const memberPath of file.memberPaths) assertAttachable(memberPath)
  const content = await file.open()
  if (!content) throw refusal('attachment_not_found', path)
  return { path, sourcePath: file.sourcePath, name: file.filename, content }
}

async function openWorkspaceFile(
  { workspacePath, openFolder }: AttachmentPlace,
  given: string,
): Promise<FoundAttachment> {
  // An absolute path is accepted if it lies in the workspace; one from elsewhere gets its own code
  // below.
  const path = normalizeFilePath(isAbsolute(given) ? relative(workspacePath, given) : given)
  if (!path) throw refusal(isAbsolute(given) ? 'outside_workspace' : 'invalid_path', given)
  const root = await realpath(workspacePath)
  // If the folder can't be resolved there is no exception, and its files are judged like all
  // others.
  const ownFolder = openFolder && (await realpath(openFolder).catch(() => undefined))
  // Inside the open folder the path is judged from that folder on, so its own hidden name doesn't
  // count: with .email-inbox open, .email-inbox/mail is judged as mail. Hidden or secret names
  // further down still count.
  const assertOpen = (target: string) =>
    assertAttachable(
      relative(ownFolder && isPathInside(ownFolder, target) ? ownFolder : root, target)
        .split(sep)
        .join('/'),
    )
  const file = join(root, path)
  assertOpen(file)
  const handle = await open(file, WITHOUT_WAITING).catch(() => {
    throw refusal('attachment_not_found', given)
  })
  try {
    // Only now: an agent could lead the path elsewhere between the look and the opening.
    const realFile = await realpath(file)
    if (!isPathInside(root, realFile)) throw refusal('outside_workspace', given)
    assertOpen(realFile)
    // The handle was opened before the path was resolved. Only the same inode on the same device
    // proves that the checks above were about the file that will be read; as bigint, large numbers
    // compare exactly.
    const [opened, there] = [await handle.stat({ bigint: true }), await stat(realFile, { bigint: true })]
    if (opened.ino !== there.ino || opened.dev !== there.dev) throw refusal('attachment_not_found', given)
    if (!opened.isFile()) throw refusal('not_a_file', given)
    return { path, sourcePath: path, name: basename(path), content: handle.createReadStream() }
  } catch (error) {
    // After success the stream closes the handle; after a refusal nobody else would.
    await handle.close()
    throw error
  }
}

function assertAttachable(path: string): void {
  const reason = whyNotAttachable(path)
  if (reason) throw refusal(reason, path)
}
