/*
 * Serves the HTTP routes for registered files: link summaries, path lookup, the view of a file,
 * the contents or download of one version, and signing. A hook runs before the handlers and
 * answers 503 while the database is off. The content, download and finalize routes start with
 * loadVersion, which finds file and version together and treats another organisation's file as
 * missing. Refusals are thrown from wherever they arise, and answerRefusals is set up first to
 * answer them. Signing takes two calls in order: what prepareFinalize returns is handed to
 * commitFinalize.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import { isRecord } from '../../../contracts/isRecord.ts'
import type { Environment } from '../../base/environment.ts'
import { normalizeFilePath } from '../../base/files/normalizeFilePath.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import type { WorkspaceList } from '../../workspaces/catalogue/index.ts'
import type { WorkspaceSnapshotService } from '../../workspaces/snapshots/index.ts'
import { buildFactCite } from '../ledger/cites.ts'
import type { BoundOrganisation } from '../ledger/index.ts'
import { answerRefusals, refusal, signerOf, splitList, tooMany } from '../ledger/routes/refusals.ts'
import { type FileVersionBytes, pathInSnapshot, type Unreadable } from './contents/versionBytes.ts'
import type { FileRefs } from './describing/fileRefs.ts'
import type { FileViews, ProbeSnapshot } from './describing/fileView.ts'
import { type Finalizations, isFileVisibleToOrg } from './signing/finalizations.ts'
import type { FileReads } from './store/fileReads.ts'
import type { FilesDatabase } from './store/filesDatabase.ts'

export interface FileVersionRoutesNeeds {
  catalogue: Pick<WorkspaceList, 'resolveProjectFullPath'>
  ledger: Pick<BoundOrganisation, 'readOrgId'>
  snapshots: Pick<WorkspaceSnapshotService, 'fileBytesAtRef'>
}

/**
 * One request shape for all routes, each of which reads only its own part. A repeated query key
 * arrives as an array, so `paths` may be either form.
 */
interface OfFile {
  Params: { id: string; n: string }
  Querystring: { refs?: string; project?: string; paths?: string | string[] }
  Body: unknown
}

const MAX_FILE_REF_SUMMARY = 50
/**
 * Counted after empty entries and duplicates are dropped, so 60 entries that name 40 different
 * paths pass.
 */
const MAX_RESOLVE_PATHS = 50
/**
 * Counted in code points. The refusal text in readNote spells out 200 as well, so the two must
 * change together.
 */
const MAX_FINALIZE_NOTE_CHARS = 200

const ROUTER = {
  tag: '[FilesRoutes]',
  internal: { code: 'FILES_INTERNAL_ERROR', message: '文件服务内部错误，请稍后重试或联系管理员。' },
}

/** What the page shows of known files, and where a person signs one. They stand behind the session check. */
export function createFileVersionRoutes(
  { log }: Environment,
  needs: FileVersionRoutesNeeds,
  parts: {
    database: FilesDatabase
    reads: FileReads
    contents: FileVersionBytes
    refs: FileRefs
    views: FileViews
    finalizations: Finalizations
  },
): FastifyPluginAsync {
  const { database, reads, contents, refs, views, finalizations } = parts

  /** One question to the repository, which reads nothing. */
  const probeSnapshot: ProbeSnapshot = async (file, version) => {
    const path = pathInSnapshot(file, version)
    const options = { maxBytes: 0 }
    // The assertion is a precondition: only a version that has a snapshotRef may be probed.
    const ref = version.snapshotRef!
    const held = await needs.snapshots.fileBytesAtRef(file.workspaceId, ref, path, options)
    // Existence alone isn't enough, since the path may hold other contents at that ref; a
    // different size gives this away.
    return held.exists && held.size === version.sizeBytes
  }

  async function loadVersion({ id, n }: OfFile['Params']) {
    const file = reads.getFileObject(id)
    // Digits only, because Number would also take "1e3" or an empty string. "0" passes the pattern
    // and then simply finds no version.
    const version = /^\d+$/.test(n) ? reads.getFileVersion(id, Number(n)) : null
    // An unknown file, an unknown version and another organisation's file get the same 404, so the
    // answer doesn't tell which it was.
    if (!file || !version || !isFileVisibleToOrg(file, needs.ledger.readOrgId())) {
      throw refusal(404, 'FILE_VERSION_NOT_FOUND', '没有找到这份文件的这一版。')
    }
    // The path may be null, as for an archived workspace. That isn't refused here: the version may
    // still be readable from a blob.
    return { file, version, workspacePath: await needs.catalogue.resolveProjectFullPath(file.workspaceId) }
  }

  return async (app) => {
    answerRefusals(app, ROUTER, log)
    app.addHook('preHandler', async () => {
      // The page must not conclude that there are no files.
      if (!database.isOn())
        throw refusal(503, 'FILES_DISABLED', '组织台账已关闭，文件的版本和定稿暂时查不到。')
    })

    app.get<OfFile>('/api/files/refs/summary', async ({ query }) => {
      const hrefs = splitList(query.refs)
      if (hrefs.length > MAX_FILE_REF_SUMMARY) {
        throw tooMany('FILES_TOO_MANY_REFS', MAX_FILE_REF_SUMMARY, hrefs.length)
      }
      return { ok: true, ...(await refs.resolveFileRefSummaries({ hrefs, orgId: needs.ledger.readOrgId() })) }
    })

    app.get<OfFile>('/api/files/resolve', async ({ query }) => {
      const workspaceId = String(query.project ?? '').trim()
      if (!workspaceId) throw refusal(400, 'FILES_PROJECT_REQUIRED', '缺 project（平台项目标识）。')
      // `paths=a,b&paths=c` arrives as ['a,b', 'c'] and becomes a, b and c; `./a` and `a` then
      // count as one path.
      const given = [query.paths ?? []].flat().flatMap(splitList).map(normalizeFilePath)
      const paths = [...new Set(given.filter(Boolean))]
      if (paths.length > MAX_RESOLVE_PATHS) {
        const message = `一次最多解析 ${MAX_RESOLVE_PATHS} 个路径，收到 ${paths.length} 个。分批请求。`
        throw refusal(400, 'FILES_TOO_MANY_PATHS', message)
      }
      const folder = await needs.catalogue.resolveProjectFullPath(workspaceId)
      // Without a folder the check is null, not a function that says no: "can't be looked up" must
      // stay different from "isn't there".
      const isPathOnDisk = folder === null ? null : (path: string) => pathExists(join(folder, path))
      const orgId = needs.ledger.readOrgId()
      return {
        ok: true,
        resolved: await refs.resolveFilePathRefs({ workspaceId, paths, orgId, isPathOnDisk }),
      }
    })

    app.get<OfFile>('/api/files/:id', async ({ params }) => {
      const orgId = needs.ledger.readOrgId()
      const view = await views.buildFileView({ fileId: params.id, orgId, probeSnapshot })
      if (!view) throw refusal(404, 'FILE_NOT_FOUND', '没有找到这份文件（可能不属于本实例）。')
      return { ok: true, ...view }
    })

    app.get<OfFile>('/api/files/:id/versions/:n/content', async ({ params }) => {
      const { file, version, workspacePath } = await loadVersion(params)
      const content = await contents.openVersionContent(file, version, { workspacePath })
      if (!content.ok) throw unavailable(content)
      // An older version opens just as the current one does, so the answer says which of the two
      // it is.
      return { ...content, version: version.version, isCurrent: version.version === file.currentVersion }
    })

    // Without compression the bytes go out as they are and content-length stays the size of the
    // file.
    app.get<OfFile>('/api/files/:id/versions/:n/download', { compress: false }, async ({ params }, reply) => {
      const { file, version, workspacePath } = await loadVersion(params)
      const read = await contents.readVersionBytes(file, version, { workspacePath })
      if (!read.ok) throw unavailable({ ok: false, reason: 'unavailable' })
      return reply
        .type(version.mimeType ?? 'application/octet-stream')
        .header(
          'content-disposition',
          `attachment; filename*=UTF-8''${downloadName(file.name, version.version)}`,
        )
        .send(read.buffer)
    })

    app.post<OfFile>('/api/files/:id/versions/:n/finalize', async (request) => {
      const { file, version, workspacePath } = await loadVersion(request.params)
      const note = readNote(request.body)
      // The signer is taken from the request's session, so a `confirmedBy` in the body has no
      // effect.
      const confirmedBy = signerOf(request)
      if (!confirmedBy) throw refusal(401, 'FILE_CONFIRMED_BY_REQUIRED', '拿不到鉴权主体，无法签名。')
      const { workspaceId } = file
      const orgId = needs.ledger.readOrgId()
      const userId = request.user.id
      // This registers the file's present state first. If that makes a newer version than the one
      // named in the URL, it throws a 409 and nothing is signed.
      const prepared = await finalizations.prepareFinalize({
        fileId: file.id,
        version: version.version,
        workspaceId,
        workspacePath,
        orgId,
        ctx: { actorType: 'user', actorId: String(userId), ownerOrgId: orgId },
      })
      // The confirmationRef is new for each request. When the version is already signed, the
      // standing fact is returned and this one goes unused.
      const signed = await finalizations.commitFinalize({
        prepared,
        note,
        confirmedBy,
        workspacePath,
        provenance: { workspaceId },
        confirmationRef: `file-ui:${randomUUID()}`,
        auditContext: { channel: 'ui', sessionActor: { userId } },
      })
      const { alreadyFinalized, corrected, fingerprint, stored, cite, citeHref, fact } = signed
      return {
        ok: true,
        alreadyFinalized,
        corrected,
        version: signed.version,
        fingerprint,
        stored,
        cite,
        citeHref,
        fact: { id: fact.id, ...buildFactCite(fact, file.name) },
      }
    })
  }
}

const unavailable = ({ reason }: Unreadable) =>
  refusal(
    404,
    'FILE_VERSION_UNAVAILABLE',
    reason === 'too_large'
      ? '这一版超过留存上限，只记了指纹，内容打不开。'
      : '这一版内容已不可用（没有被留存，保护点里也已经没有了）。',
  )

/** "signed.docx" in its first version as "signed-第1版.docx". */
function downloadName(name: string, version: number): string {
  // Only the last dot counts: "a.tar.gz" in version 2 becomes "a.tar-第2版.gz". A name without a dot
  // gets the suffix at its end.
  const at = name.lastIndexOf('.')
  const [stem, extension] = at < 0 ? [name, ''] : [name.slice(0, at), name.slice(at)]
  return encodeURIComponent(`${stem}-第${version}版${extension}`)
}

/**
 * A missing note, a null one and a blank one all mean no note. Spreading the text counts an emoji
 * such as 😀 as one, where `length` gives two. The count is taken before trimming, so outer spaces
 * use up the limit too.
 */
function readNote(body: unknown): string | null {
  const note = isRecord(body) ? (body.note ?? null) : null
  if (note === null) return null
  if (typeof note === 'string' && [...note].length <= MAX_FINALIZE_NOTE_CHARS) return note.trim() || null
  throw refusal(400, 'FILE_NOTE_INVALID', '定稿说明必须是不超过 200 字的文字。')
}
