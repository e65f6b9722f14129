/*
 * Sets up two POST routes that take a multipart form for a project and answer with what was
 * stored. Both look up the project's folder for the caller, have a middleware receive the form,
 * move the files into place, clear the project's file cache and then answer. The received upload
 * is discarded in a finally block, whether the steps before it worked or threw. Registering the
 * stored paths waits until the answer has gone out.
 */
import multipart from '@fastify/multipart'
import type { FastifyPluginAsync, FastifyReply } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { refusal, tellingDiskErrors } from '../errors.ts'
import type { FileIdentities } from '../fileIdentities.ts'
import type { FindItemNeeds } from '../findItem.ts'
import type { SecureItems } from '../protectionPoints.ts'
import { callerOf, type OfProject, PROJECT_PATH } from '../routeRequest.ts'
import { sendStream } from '../sendStream.ts'
import type { FileTreeScans } from '../tree/fileTreeScans.ts'
import { createUploadMiddleware, placeDocuments } from './documents.ts'
import { createImageUploadMiddleware, finalizeUploadedImages, streamUploadedImages } from './images.ts'

type Parts = Pick<FileIdentities, 'registerUploads'> &
  Pick<FileTreeScans, 'clearProjectFileCache'> & { secureItems: SecureItems }

/** How files get into a workspace: pictures for a message, and documents to work with. */
export function createUploadRoutes(
  env: Environment,
  needs: FindItemNeeds,
  { registerUploads, clearProjectFileCache, secureItems }: Parts,
): FastifyPluginAsync {
  const telling = tellingDiskErrors({ EEXIST: 'PARENT_NOT_A_FOLDER', ENOTDIR: 'PARENT_NOT_A_FOLDER' })

  return async (app) => {
    await app.register(multipart)

    // The answer brings the pictures back, which hardly get any smaller.
    const uncompressed = { ...telling, compress: false as const }
    app.post<OfProject>(`${PROJECT_PATH}/upload-images`, uncompressed, async (request, reply) => {
      const { projectName, userId } = callerOf(request)
      const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
      const upload = await createImageUploadMiddleware(env, fullPath)(request)
      try {
        if (upload.files.length === 0) throw refusal('NO_IMAGES')
        const images = await finalizeUploadedImages(fullPath, upload.files).catch((cause) => {
          throw refusal('IMAGES_NOT_STORED', cause)
        })
        clearProjectFileCache(projectName)
        const paths = images.map((image) => image.path)
        // Hooked up before the stream starts, because "finish" may come before sendStream settles,
        // and a listener added after that would not run.
        whenAnswered(reply, () => registerUploads(projectName, userId, fullPath, paths))
        return await sendStream(reply, streamUploadedImages(fullPath, images), {
          headers: { 'content-type': 'application/json; charset=utf-8' },
          failure: 'IMAGES_NOT_STORED',
          log: env.log,
        })
      } finally {
        // The await in the return above matters: without it this would start as soon as sendStream
        // is called, not when its promise settles.
        await upload.discard()
      }
    })

    app.post<OfProject>(`${PROJECT_PATH}/upload-files`, telling, async (request, reply) => {
      const { projectName, userId, actor } = callerOf(request)
      const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
      const upload = await createUploadMiddleware(env, fullPath)(request)
      try {
        const files = await placeDocuments(fullPath, upload, (items) =>
          secureItems({ projectName, actor, reason: 'auto pre-upload', workspacePath: fullPath, items }),
        )
        // A form can hold files and still end here, for example one with nothing but ".DS_Store",
        // as such metadata isn't placed.
        if (files.length === 0) throw refusal('NO_FILES')
        clearProjectFileCache(projectName)
        const paths = files.map((file) => file.path)
        whenAnswered(reply, () => registerUploads(projectName, userId, fullPath, paths))
        return { success: true, files }
      } finally {
        await upload.discard()
      }
    })
  }
}

/**
 * Node emits "finish" once the whole answer is handed to the operating system. For a connection
 * that breaks before that, the work isn't done.
 */
function whenAnswered(reply: FastifyReply, work: () => void): void {
  reply.raw.once('finish', work)
}
