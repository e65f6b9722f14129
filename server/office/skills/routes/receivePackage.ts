/*
 * Streams the one archive of a multipart request into an uploads folder, hands its path, name and
 * form fields to a callback, and deletes the file once the callback has settled. The form is read
 * to its end before the callback starts, so fields sent after the file are there too. A request
 * that is not multipart, or carries no file, is refused with `NO_FILE`. Any failure drains the
 * rest of the request before the error goes on to the caller.
 */
import { createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { FastifyRequest } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { decodeUploadName } from '../../../base/files/uploadPaths.ts'
import { UPLOADS_FOLDER } from '../pool/packageImport.ts'

const MAX_BYTES = 30 * 1024 * 1024
const EXTENSIONS = ['.zip', '.gz', '.tgz']

export interface ReceivedPackage {
  path: string
  fileName: string
  /** The other fields of the form, wherever they stood in it. */
  fields: Record<string, unknown>
}

/** Stores the archive of a request for as long as the work with it takes. */
export async function withReceivedPackage<T>(
  { paths }: Environment,
  request: FastifyRequest,
  work: (received: ReceivedPackage) => Promise<T>,
): Promise<T> {
  const folder = join(paths.getSystemSkillsDir(), UPLOADS_FOLDER)
  const name = `skill-${Date.now()}-${Math.floor(Math.random() * 1_000_000_001)}`
  const received: ReceivedPackage = { path: '', fileName: '', fields: {} }
  try {
    if (request.isMultipart()) {
      for await (const part of request.parts({ limits: { files: 1, fileSize: MAX_BYTES } })) {
        if (part.type === 'field') {
          received.fields[part.fieldname] = part.value
          continue
        }
        received.fileName = decodeUploadName(part.filename)
        // `pack.tar.gz` gives `.gz`, so the list needs no `.tar.gz`, and the file is stored as
        // `skill-<time>-<random>.gz`.
        const extension = extname(received.fileName).toLowerCase()
        if (!EXTENSIONS.includes(extension)) {
          throw refusal('INVALID_FILE_TYPE', 'Only .zip, .tar.gz, .tgz files are allowed')
        }
        await mkdir(folder, { recursive: true })
        // Set before the first byte is written, so that a transfer that breaks off halfway still
        // gets its partial file removed below.
        received.path = join(folder, name + extension)
        // The loop reaches the next part only once this stream has been consumed. With `wx` an
        // existing file makes the write fail instead of being overwritten.
        await pipeline(part.file, createWriteStream(received.path, { flags: 'wx' }))
        if (part.file.truncated) throw refusal('FILE_TOO_LARGE', 'The file is larger than 30 MB', 413)
      }
    }
    if (received.path === '') throw refusal('NO_FILE', 'No file uploaded')
    // The `await` matters: without it the `finally` would delete the archive while the work is
    // still reading it.
    return await work(received)
  } catch (error) {
    // What still arrives goes nowhere, instead of piling up in front of a parser that has stopped.
    request.raw.unpipe()
    request.raw.resume()
    throw error
  } finally {
    if (received.path !== '') await rm(received.path, { force: true })
  }
}

const refusal = (code: string, message: string, statusCode = 400) =>
  new AppError(code, message, { statusCode })
