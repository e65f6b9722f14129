import { mkdir, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { MultipartFile } from '@fastify/multipart'
import type { FastifyRequest } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { decodeUploadName } from '../../../base/files/uploadPaths.ts'
import { isSystemError, refusal } from '../errors.ts'
import { removeAbandonedUploads, temporaryUploadName } from '../temporaryFile.ts'

const MAX_UPLOAD_BYTES = 100 * 1024 * 1024

/** A file that has arrived whole, and still lies under its temporary name. */
export interface StoredUpload {
  temporaryPath: string
  /** As the client sent it, a path perhaps. */
  fileName: string
  mimeType: string
  size: number
}

export interface ReceivedUploads {
  /** In the order of the request. */
  files: StoredUpload[]
  /** The values of the form's field of this name, in their order. */
  filePaths: string[]
  /** Removes what has not been moved to its place by now. */
  discard(): Promise<void>
}

export type UploadParser = (request: FastifyRequest) => Promise<ReceivedUploads>

interface UploadRules {
  maxFiles: number
  maxBytes?: number
  /** Fails for a file that is not wanted, before anything of it is written. */
  check(part: Pick<MultipartFile, 'fieldname' | 'mimetype'>, fileName: string): void
}

/**
 * Writes the files of one request into the workspace folder as they arrive, so that each gets to its place by
 * a rename. A request that is refused or broken off leaves nothing behind.
 */
export function createUploadParser(
  env: Environment,
  projectRoot: string,
  { maxFiles, maxBytes = MAX_UPLOAD_BYTES, check }: UploadRules,
): UploadParser {
  return async (request) => {
    const temporaryPaths: string[] = []
    const removeAll = async () => {
      for (const path of temporaryPaths) await rm(path, { force: true }).catch(() => {})
    }
    const forget = env.closing.add('an upload', removeAll)
    const upload: ReceivedUploads = {
      files: [],
      filePaths: [],
      async discard() {
        await removeAll()
        forget()
      },
    }

    async function store(part: MultipartFile): Promise<void> {
      const fileName = decodeUploadName(part.filename)
      check(part, fileName)
      const temporaryPath = join(projectRoot, temporaryUploadName(fileName))
      temporaryPaths.push(temporaryPath)
      const target = (await open(temporaryPath, 'wx')).createWriteStream({ flush: true })
      await pipeline(part.file, target)
      if (part.file.truncated) throw refusal('UPLOAD_TOO_LARGE')
      const { mimetype: mimeType } = part
      upload.files.push({ temporaryPath, fileName, mimeType, size: target.bytesWritten })
    }

    if (!request.isMultipart()) return upload
    try {
      await prepareFolder(env, projectRoot)
      const limits = { files: maxFiles, fileSize: maxBytes, parts: Number.POSITIVE_INFINITY }
      for await (const part of request.parts({ preservePath: true, limits })) {
        if (part.type === 'file') await store(part)
        else if (part.fieldname === 'filePaths') upload.filePaths.push(String(part.value))
      }
      return upload
    } catch (error) {
      // What still arrives goes nowhere, instead of piling up in front of a parser that has stopped.
      request.raw.unpipe()
      request.raw.resume()
      await upload.discard()
      throw inParserWords(error)
    }
  }
}

async function prepareFolder(env: Environment, projectRoot: string): Promise<void> {
  try {
    await mkdir(projectRoot, { recursive: true })
  } catch (error) {
    env.log.error('Error creating project directory:', messageOf(error))
    throw new AppError('UPLOAD_REFUSED', messageOf(error), { statusCode: 400, cause: error })
  }
  await removeAbandonedUploads(projectRoot)
}

/** Whatever else goes wrong while a form is taken apart lies in the form. */
function inParserWords(error: unknown): unknown {
  if (error instanceof AppError || isSystemError(error)) return error
  return new AppError(codeOf(error) ?? 'UPLOAD_REFUSED', messageOf(error), { statusCode: 400, cause: error })
}
