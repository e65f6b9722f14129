/*
 * Saves what a person edited, as text or as base64 bytes. Both routes find the item for the asking
 * user, check the contents, resolve the target within the workspace and replace the file as a
 * whole; tracking comes last, so a failed save isn't tracked. Only the binary route goes through
 * changeProtected, and only when it finds a file there.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { entryAt } from '../../base/files/pathExists.ts'
import { refusal, tellingDiskErrors } from './errors.ts'
import type { FileIdentities } from './fileIdentities.ts'
import { type FindItem, resolveInWorkspace } from './findItem.ts'
import type { ChangeProtected } from './protectionPoints.ts'
import { replaceFile } from './replaceFile.ts'
import { bodyOf, callerOf, type OfProject, PROJECT_PATH } from './routeRequest.ts'

interface Parts extends Pick<FileIdentities, 'trackEditedFile'> {
  findItem: FindItem
  changeProtected: ChangeProtected
}

/** What the editors of text, spreadsheets and pictures send back. */
export function createSaveRoutes(
  env: Environment,
  { findItem, changeProtected, trackEditedFile }: Parts,
): FastifyPluginAsync {
  const telling = tellingDiskErrors({ ENOENT: 'SAVE_TARGET_NOT_FOUND' })

  return async (app) => {
    app.put<OfProject>(`${PROJECT_PATH}/file`, telling, async (request) => {
      const { projectName, userId } = callerOf(request)
      const { filePath, content } = bodyOf(request)
      const item = await findItem(projectName, userId, filePath)
      // An empty string is allowed and empties the file. The binary route refuses empty contents.
      if (typeof content !== 'string') throw refusal('CONTENT_REQUIRED')
      // Reading may follow a link out of the workspace, writing may not. Without isUntouched, the
      // text replaces whatever is there now.
      await replaceFile(await resolveInWorkspace(item), content)
      trackEditedFile(projectName, userId, item.path)
      return { success: true, path: item.path, message: 'File saved successfully' }
    })

    app.put<OfProject>(`${PROJECT_PATH}/file-binary`, telling, async (request) => {
      const { projectName, userId, actor } = callerOf(request)
      const { filePath, base64 } = bodyOf(request)
      const item = await findItem(projectName, userId, filePath)
      if (typeof base64 !== 'string' || base64 === '') throw refusal('BASE64_REQUIRED')
      const target = await resolveInWorkspace(item)
      const isThere = await entryAt(target).catch((error) => {
        env.log.warn('Auto snapshot preflight failed:', messageOf(error))
        return null
      })
      // A data URL names its type first, up to a comma.
      const bytes = Buffer.from(base64.slice(base64.indexOf(',') + 1), 'base64')
      const reason = 'auto pre-binary-save'
      const items = [{ path: target, relativePath: item.relativePath }]
      let snapshot: object | undefined
      // A new file has no earlier contents to keep, so snapshot stays undefined and is left out of
      // the JSON answer.
      if (!isThere) await replaceFile(target, bytes)
      else {
        // replaceFile asks isUntouched right before the rename, so a version saved by somebody
        // else in the meantime stays in place.
        snapshot = await changeProtected({ projectName, actor, reason, items }, (isUntouched) =>
          replaceFile(target, bytes, isUntouched),
        )
      }
      trackEditedFile(projectName, userId, item.path)
      return { success: true, path: item.path, message: 'Binary file saved successfully', snapshot }
    })
  }
}
