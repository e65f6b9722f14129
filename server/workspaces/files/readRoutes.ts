/*
 * Serves what the file panel and the editor read: the file tree, a file's text, its raw bytes, a
 * download and a filtered listing. Routes given a path resolve it through findItem for the asking
 * user, look at the item with stat, and only then read or stream it. The tree and the listing ask
 * the catalogue for the project's folder instead. Bytes leave through sendFile or sendStream,
 * which handle failures before and during sending, while refusals thrown here carry codes.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { Readable } from 'node:stream'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { lookup } from 'mime-types'
import type { Environment } from '../../base/environment.ts'
import { fileExtension } from '../../base/fileKinds/fileKinds.ts'
import { sniffFileMimeType } from '../../base/fileKinds/sniffMimeType.ts'
import { resolveLinks } from '../../base/files/pathInside.ts'
import { commaSeparated } from '../../base/text/commaSeparated.ts'
import type { Artifacts } from '../../records/artifacts/index.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { refusal, tellingDiskErrors } from './errors.ts'
import { type FindItem, type FindItemNeeds, resolveInWorkspace } from './findItem.ts'
import { createFolderArchive } from './folderArchive.ts'
import { toRelativePath } from './itemPath.ts'
import { callerOf, type OfProject, PROJECT_PATH } from './routeRequest.ts'
import { sendFile, sendStream } from './sendStream.ts'
import { toJsonPieces } from './tree/fileTree.ts'
import type { FileTreeScans } from './tree/fileTreeScans.ts'

/** An editor in a page gets slow long before; larger files can be downloaded. */
const MOST_TEXT_BYTES = 20 * 1024 * 1024

const NOT_CACHED = {
  'cache-control': 'no-cache, no-store, must-revalidate',
  pragma: 'no-cache',
  expires: '0',
}

export interface ReadRoutesNeeds extends FindItemNeeds {
  catalogue: Pick<Catalogue, 'getProjectByName' | 'listWorkspaceFiles'>
  artifacts: Pick<Artifacts, 'describeHtmlFilePreview'>
}

interface Asked extends OfProject {
  /** A parameter that is given twice arrives as a list. */
  Querystring: Record<string, string | string[] | undefined>
}

/** What the file panel and the editor read. */
export function createReadRoutes(
  env: Environment,
  needs: ReadRoutesNeeds,
  { findItem, readProjectFileTree }: { findItem: FindItem } & Pick<FileTreeScans, 'readProjectFileTree'>,
): FastifyPluginAsync {
  const { log } = env
  // The path is handed on unchecked, so a missing parameter reaches findItem as undefined and a
  // repeated one as a list.
  const find = (request: FastifyRequest<Asked>, itemPath: unknown) => {
    const { projectName, userId } = callerOf(request)
    return findItem(projectName, userId, itemPath)
  }

  return async (app) => {
    app.get<Asked>(`${PROJECT_PATH}/files`, async (request, reply) => {
      const { projectName, userId } = callerOf(request)
      const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
      // Hidden files are in the tree unless the query says exactly 'false'. In the listing route
      // below it is the other way round: only 'true' brings them in.
      const tree = await readProjectFileTree(projectName, fullPath, {
        showHidden: request.query.showHidden !== 'false',
        fresh: request.query.fresh === 'true',
      })
      // Fastify turns plain objects into JSON by itself, but not streams, so the type must be set
      // by hand here.
      return reply.type('application/json; charset=utf-8').send(Readable.from(toJsonPieces(tree)))
    })

    app.get<Asked>(
      `${PROJECT_PATH}/file`,
      tellingDiskErrors({ ENOENT: 'FILE_NOT_FOUND' }),
      async (request) => {
        const { path } = await find(request, request.query.filePath ?? request.query.path)
        const status = await stat(path)
        if (!status.isFile()) throw refusal('NOT_A_FILE')
        // The size is checked before the read, so that a huge file never gets into memory. Exactly
        // 20 MiB (20,971,520 bytes) still passes.
        if (status.size > MOST_TEXT_BYTES) throw refusal('FILE_TOO_LARGE_FOR_EDITOR')
        const content = toText(await readFile(path))
        // A page shows it from an address of its own. What can't be shown that way can still be edited.
        const { projectName } = request.params
        // Runs after the decoding, so an HTML file that is too large or not UTF-8 is refused like
        // other text and gets no preview either.
        const htmlPreview = isHtml(path)
          ? needs.artifacts.describeHtmlFilePreview(content, projectName)
          : null
        return htmlPreview ? { htmlPreview, path } : { content, path }
      },
    )

    app.get<Asked>(
      `${PROJECT_PATH}/files/content`,
      tellingDiskErrors({ ENOENT: 'FILE_NOT_FOUND', EACCES: 'FILE_NOT_FOUND' }),
      async (request, reply) => {
        const { path } = await find(request, request.query.path)
        const status = await stat(path)
        if (!status.isFile()) throw refusal('FILE_NOT_READABLE')
        // Sniffing may fail or find nothing; both end in null, and the type then comes from the
        // name.
        const sniffed = await sniffFileMimeType(path).catch(() => null)
        const headers = { 'content-type': sniffed ?? typeByName(path) }
        return sendFile(reply, path, { size: status.size, headers, log })
      },
    )

    app.get<Asked>(
      `${PROJECT_PATH}/download`,
      // Compressed on the way, a large file would come slowly and without its length.
      { ...tellingDiskErrors({ ENOENT: 'FILE_OR_FOLDER_NOT_FOUND' }), compress: false },
      async (request, reply) => {
        const item = await find(request, request.query.path)
        const status = await stat(item.path)
        // stat follows links, so a link to a file is sent as that file, under the link's own name
        // if findItem keeps it.
        if (status.isFile()) {
          const headers = asAttachment(basename(item.path), typeByName(item.path))
          return sendFile(reply, item.path, { size: status.size, headers, log })
        }
        if (!status.isDirectory()) throw refusal('NOT_A_FILE_OR_FOLDER')
        // A single file may be reached through a link that leads out of the workspace; a folder
        // may not, and is refused here before packing starts.
        const folder = await resolveInWorkspace(item)
        const way = toRelativePath(await resolveLinks(item.root), folder)
        // The length of an archive isn't known beforehand, so none is sent. A failure before the
        // first bytes is told as ARCHIVE_FAILED; a later one can only break the connection.
        return sendStream(reply, createFolderArchive(env, folder, way), {
          headers: asAttachment(`${basename(item.path)}.zip`, 'application/zip'),
          failure: 'ARCHIVE_FAILED',
          log,
        })
      },
    )

    app.get<Asked>(`${PROJECT_PATH}/workspace-files`, async (request, reply) => {
      const { projectName, userId } = callerOf(request)
      const { query } = request
      const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
      // Limit and depth go on as the strings they arrived as, '5' and not 5; reading them as
      // numbers is left to the catalogue.
      const listing = await needs.catalogue.listWorkspaceFiles({
        workspacePath: fullPath,
        limit: stringOf(query.limit),
        maxDepth: stringOf(query.maxDepth),
        fileTypes: listOf(query.fileTypes),
        nameContains: stringOf(query.nameContains),
        pathContains: stringOf(query.pathContains),
        includeExcludedDirs: listOf(query.includeExcludedDirs),
        includeDirectories: query.includeDirectories === 'true',
        showHidden: query.showHidden === 'true',
      })
      return reply.headers(NOT_CACHED).send(listing)
    })
  }
}

/**
 * The text exactly as it stands in the file, a byte-order mark included. Anything else than UTF-8 is refused:
 * shown with replaced letters, it would be saved with them.
 */
function toText(bytes: Uint8Array): string {
  // With ignoreBOM set to true the decoder keeps the mark in its result: the bytes EF BB BF 61
  // become U+FEFF and 'a'. Without it, saving would drop the mark.
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch (cause) {
    throw refusal('FILE_NOT_TEXT', cause)
  }
}

const isHtml = (path: string) => ['.html', '.htm'].includes(fileExtension(path))

/**
 * lookup answers false for an unknown extension, hence the fallback to plain bytes.
 */
const typeByName = (path: string) => lookup(path) || 'application/octet-stream'

function asAttachment(fileName: string, type: string) {
  // encodeURIComponent throws on half a surrogate pair, which toWellFormed replaces first.
  // Encoding also keeps quotes and non-ASCII letters out of the header: a"b becomes a%22b.
  const name = encodeURIComponent(fileName.toWellFormed())
  return { 'content-type': type, 'content-disposition': `attachment; filename="${name}"` }
}

type QueryValue = Asked['Querystring'][string]

/**
 * A parameter given twice counts as not given.
 */
const stringOf = (value: QueryValue) => (typeof value === 'string' ? value : undefined)

/**
 * 'md, .txt,' becomes ['md', '.txt']; a missing parameter stays undefined rather than an empty
 * list.
 */
const listOf = (value: QueryValue) => (typeof value === 'string' ? commaSeparated(value) : undefined)
