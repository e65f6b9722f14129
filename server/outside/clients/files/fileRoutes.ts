/*
 * Offers other programs upload, listing, lookup, download and deletion of files, each behind the
 * 'files' scope. An upload goes through two stages: the bytes are taken in first, and the file is
 * kept under its purpose once the whole form has been read. Downloads and deletions look up the
 * record before they touch the disk. Answers with file data are built by describe, so that stored
 * records don't go out as they are.
 */
import { extname } from 'node:path'
import multipart from '@fastify/multipart'
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import mime from 'mime-types'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { decodeUploadName } from '../../../base/files/uploadPaths.ts'
import { contentDispositionFor } from '../../../base/http/contentDisposition.ts'
import { commaSeparated } from '../../../base/text/commaSeparated.ts'
import type { ClientAccess } from '../access.ts'
import { refusal } from '../errors.ts'
import type { ClientFile, ClientFiles } from '../store/files.ts'
import { type ArrivedFile, type FileStorage, MAX_FILE_SIZE_MB } from './fileStorage.ts'

/**
 * Compared with the lower-cased extension of the decoded name, so 'Scan.PDF' passes.
 */
const ACCEPTED = ['.pdf', '.docx', '.md', '.txt', '.png', '.jpg', '.jpeg']
/** It becomes the name of a folder. */
const PURPOSE = /^[a-z_-]{1,64}$/
/**
 * The size is in bytes: 50 * 1024 * 1024 = 52,428,800.
 */
const LIMITS = { files: 1, fileSize: MAX_FILE_SIZE_MB * 1024 * 1024 }

interface OfFile {
  Params: { fileId: string }
  Querystring: { inline?: string; preview?: string }
}

export function createFileRoutes(
  { requireScope }: Pick<ClientAccess, 'requireScope'>,
  files: ClientFiles,
  storage: FileStorage,
): FastifyPluginAsync {
  /** The form's fields may follow the file, which therefore waits. */
  async function receive(request: FastifyRequest): Promise<ClientFile> {
    const { client } = request
    // Stays null until the bytes are on disk; from then on a failure has to discard them.
    let arrived: ArrivedFile | null = null
    let mimeType = ''
    let purpose = 'input'
    try {
      for await (const part of request.parts({ limits: LIMITS })) {
        if (part.type === 'field') {
          if (part.fieldname === 'purpose') purpose = String(part.value)
          continue
        }
        const filename = decodeUploadName(part.filename)
        if (!ACCEPTED.includes(extname(filename).toLowerCase())) throw uploadFailed('Invalid file type')
        arrived = await storage.takeIn(client, filename, part.file)
        // Truncation shows only once the stream has been read, so this follows takeIn. As arrived
        // is set by now, the catch block removes the cut-off file.
        if (part.file.truncated) throw uploadFailed(`The file is larger than ${MAX_FILE_SIZE_MB} MB`)
        mimeType = part.mimetype || mime.lookup(filename) || 'application/octet-stream'
      }
      if (!arrived) throw refusal('missing_file')
      // Checked after the loop, since the field may come last. The pattern admits no dot or slash,
      // so a purpose can name neither '.arriving' nor a path.
      if (!PURPOSE.test(purpose)) throw uploadFailed('Invalid purpose')
      return await storage.keepFile(client, arrived, { mimeType, purpose })
    } catch (error) {
      // What still arrives goes nowhere.
      request.raw.unpipe()
      request.raw.resume()
      if (arrived) await storage.discard(client, arrived)
      // Whatever else goes wrong while a form is taken apart lies in the form.
      const isOurs = error instanceof AppError || /^E[A-Z]+$/.test(codeOf(error) ?? '')
      // Our own refusals and system errors such as ENOSPC go on unchanged. A code with an
      // underscore, such as FST_FILES_LIMIT, doesn't match the pattern and becomes a 400
      // upload_failed.
      throw isOurs ? error : uploadFailed(messageOf(error))
    }
  }

  async function send(request: FastifyRequest<OfFile>, reply: FastifyReply): Promise<FastifyReply> {
    const { client, params, query } = request
    const file = storage.requireFile(client.place, params.fileId)
    const isInline = query.inline === '1' || query.preview === '1'
    // Opened before any header is set, so that missing bytes still end in a plain file_not_found.
    const content = await storage.openFile(client, file)
    return reply
      .header('content-type', typeOf(file))
      .header('content-length', file.size)
      .header('content-disposition', contentDispositionFor(file.filename, isInline ? 'inline' : 'attachment'))
      .header('x-content-type-options', 'nosniff')
      .send(content)
  }

  // Multipart is registered before the routes, because the upload relies on the isMultipart and
  // parts methods it adds to requests.
  return async (app) => {
    await app.register(multipart)
    const scope = requireScope('files')

    app.get<{ Querystring: { purpose?: string } }>('/files', scope, async ({ client, query }) => {
      const wanted = commaSeparated(query.purpose)
      // No filter lets everything through. A file without a purpose counts as 'assistants', and
      // 'input' finds those too, as keepFile puts both in one folder. The reverse doesn't hold:
      // 'assistants' leaves out files marked 'input'.
      const isWanted = ({ purpose }: ClientFile) =>
        wanted.length === 0 ||
        wanted.includes(purpose ?? 'assistants') ||
        (wanted.includes('input') && (purpose ?? 'assistants') === 'assistants')
      const data = files.listClientFiles(client.place).filter(isWanted).map(describe)
      return {
        object: 'list',
        data,
        has_more: false,
        first_id: data[0]?.id ?? null,
        last_id: data.at(-1)?.id ?? null,
      }
    })

    app.post('/files', scope, async (request, reply) => {
      if (!request.isMultipart()) throw refusal('missing_file')
      // The answer to an upload leaves out mime_type, which listing and lookup do show.
      const { mime_type: _, ...file } = describe(await receive(request))
      return reply.code(201).send(file)
    })
    app.get<OfFile>('/files/:fileId', scope, async ({ client, params }) =>
      describe(storage.requireFile(client.place, params.fileId)),
    )
    app.get<OfFile>('/files/:fileId/content', scope, send)
    app.delete<OfFile>('/files/:fileId', scope, async ({ client, params }) => {
      await storage.removeFile(client, storage.requireFile(client.place, params.fileId))
      return { id: params.fileId, object: 'file', deleted: true }
    })
  }
}

const uploadFailed = (message: string) =>
  new AppError('upload_failed', message || 'File upload failed', { statusCode: 400 })

const typeOf = ({ mimeType, filename }: ClientFile) =>
  mimeType || mime.lookup(filename) || 'application/octet-stream'

const describe = (file: ClientFile) => ({
  id: file.fileId,
  object: 'file',
  bytes: file.size,
  created_at: file.createdAt,
  filename: file.filename,
  purpose: file.purpose ?? 'assistants',
  status: 'processed',
  mime_type: typeOf(file),
})
