import { copyFile, mkdir, rm } from 'node:fs/promises'
import { join, parse, relative, sep } from 'node:path'
import { isObeyedByAgents } from '../../../../agent/permissions/actors/outsiderFiles.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { pathExists } from '../../../../base/files/pathExists.ts'
import { assertRealPathInside } from '../../../../base/files/pathInside.ts'
import { safeFileName } from '../../../../base/files/safeFileName.ts'
import type { InboundAttachment } from '../fetching/inboundMail.ts'
import { emailToSafeDirName } from '../threads/safeAddress.ts'

/** Where the files of one sender's thread lie, which nobody else's mail leads to. */
export const senderFolderOf = (workspacePath: string, userEmail: string, threadId: string) =>
  join(workspacePath, '.email-inbox', 'user-workspaces', emailToSafeDirName(userEmail), threadId)

/** Moves the attachments of a mail to where the agent finds them, and answers their paths there. */
export async function moveAttachmentsToIsolatedDir(
  { log }: Pick<Environment, 'log'>,
  workspacePath: string,
  senderFolder: string,
  attachments: readonly InboundAttachment[],
): Promise<string[]> {
  const folder = join(senderFolder, 'attachments')
  await assertRealPathInside(workspacePath, folder)
  await mkdir(folder, { recursive: true })
  const moved: string[] = []
  for (const { filename, path } of attachments) {
    try {
      const target = await freePath(folder, nameOf(filename))
      // The workspace may lie on another disk.
      await copyFile(path, target)
      await rm(path, { force: true })
      moved.push(target)
    } catch (error) {
      log.warn('[Mail] An attachment could not be kept:', messageOf(error))
    }
  }
  return moved
}

/** Never hidden, and nothing that agents take for their instructions. */
function nameOf(filename: string): string {
  const name = safeFileName(filename.split(/[\\/]/).at(-1)!.trim())
  if (!name) return `attachment-${Date.now()}`
  return name.startsWith('.') || isObeyedByAgents(name) ? `attachment-${name}` : name
}

/** "a(1).txt" when "a.txt" is taken. */
export async function freePath(folder: string, fileName: string): Promise<string> {
  const { name, ext } = parse(fileName)
  let path = join(folder, fileName)
  for (let count = 1; await pathExists(path); count++) path = join(folder, `${name}(${count})${ext}`)
  return path
}

/** As the agent and people read it. */
export const inWorkspace = (workspacePath: string, path: string) =>
  relative(workspacePath, path).split(sep).join('/')
