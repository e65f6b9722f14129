/*
 * Turns what a run has delivered into the list of files that a device may fetch. createOutputFiles
 * reads the latest revision of each delivery and yields candidates; latestPerDelivery and
 * withinTurn narrow such a list without reading anything; buildFileManifest gives ids to the
 * candidates that pass its checks and notes a reason for the others. Whoever wants the files of a
 * run that has just ended waits with awaitRunDeliveries before reading them.
 */
import { posix } from 'node:path'
import { FILE_LIMITS } from '../../../../contracts/body/bodyProtocol.ts'
import { type BodyFileKind, fileKindOf } from '../../../../contracts/body/fileKindOf.ts'
import type { Progress } from '../../../agent/progress/index.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { DELIVERY_MANIFEST_NAME } from '../../../records/deliveries/declaration/manifest.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import { AGENT_CONTEXT_FILES } from '../../../records/deliveries/runCard/runFileClassification.ts'

export interface OutputFilesNeeds {
  deliveries: Pick<
    Deliveries,
    'getDeliveryRevisionContent' | 'isSystemMemberPath' | 'latestRefPerDelivery' | 'listRunDeliveryRefs'
  >
  progress: Pick<Progress, 'awaitRunDeliveryFinalization'>
}

/** Which delivered bytes a file is. */
export interface FileRef {
  projectName: string
  deliveryId: string
  revision: number
  /**
   * Relative to the delivery, unlike the path: below its root for a folder, just the base name for
   * a single file.
   */
  member: string
}

interface OutputFile {
  name: string
  /** In its workspace. */
  path: string
  mime: string
  bytes: number
  sha256: string
  publishedAt: string
  ref: FileRef
}

/** A delivery of which a phone can take nothing. */
interface OtherOutput {
  name: string
  skip: 'type'
  publishedAt: string
  ref: Omit<FileRef, 'member'> & { member: null }
}

/**
 * The presence of skip tells the two apart, so a file that can be taken must not have that field.
 */
export type FileCandidate = OutputFile | OtherOutput

/** A file that a device may fetch by its id alone. */
export interface FileEntry extends Omit<OutputFile, 'publishedAt'> {
  fileId: string
  kind: BodyFileKind
  preview: true
}

/** What an item has brought at one of its revisions. */
export interface FileManifest {
  files: FileEntry[]
  skipped: { name: string; reason: 'type' | 'size' | 'count' | 'unsafe' }[]
}

export interface OutputFiles {
  /** The files of everything that the run has delivered and nobody has withdrawn. */
  runDeliveryFiles(projectName: string, runId: string): Promise<FileCandidate[]>
  /** Deliveries are recorded a moment after their run has ended. */
  awaitRunDeliveries(runId: string): Promise<'settled' | 'timeout' | 'none'>
}

/** Of a folder only what people open by itself; the rest belongs to its pages. */
const TAKEN_FROM_FOLDERS = /\.(?:xlsx?|csv|pdf|docx?)$/i

export function createOutputFiles({ deliveries, progress }: OutputFilesNeeds): OutputFiles {
  type Ref = ReturnType<typeof deliveries.listRunDeliveryRefs>[number]

  async function filesOf(projectName: string, ref: Ref): Promise<FileCandidate[]> {
    const { deliveryId, revision, publishedAt } = ref
    // A revision that can't be read counts as one without files, so that it doesn't take the run's
    // other deliveries down with it.
    const opened = await deliveries
      .getDeliveryRevisionContent(projectName, deliveryId, revision)
      .catch(() => null)
    const source = opened?.revision.declaration?.source
    if (!opened || !source || opened.delivery.status === 'withdrawn') return []

    const isFolder = source.kind === 'directory'
    const isTaken = (path: string) =>
      isFolder
        ? posix.basename(path) !== DELIVERY_MANIFEST_NAME &&
          TAKEN_FROM_FOLDERS.test(path) &&
          fileKindOf(path) !== null
        : path === posix.basename(source.path)
    const place = { projectName, deliveryId, revision }
    const files = opened.index.members
      .filter(({ path }) => isTaken(path))
      .map((member) => ({
        name: posix.basename(member.path),
        path: isFolder ? posix.join(source.root, member.path) : source.path,
        mime: member.mediaType,
        bytes: member.sizeBytes,
        sha256: member.sha256,
        publishedAt,
        ref: { ...place, member: member.path },
      }))
    // A folder without any document still yields one entry, so that it can be named among the
    // skipped; a single file that isn't in the index yields nothing.
    if (files.length > 0 || !isFolder) return files
    const name = ref.title || opened.revision.title || posix.basename(source.root) || '这份成果'
    return [{ name, skip: 'type', publishedAt, ref: { ...place, member: null } }]
  }

  return {
    async runDeliveryFiles(projectName, runId) {
      // The latest ref is picked before withdrawals are dropped. The other way round, an earlier
      // publication would stand in for a delivery that was withdrawn last.
      const refs = deliveries
        .latestRefPerDelivery(deliveries.listRunDeliveryRefs(projectName, runId))
        .filter(({ kind }) => kind !== 'withdraw')
      return (await Promise.all(refs.map((ref) => filesOf(projectName, ref)))).flat()
    },
    awaitRunDeliveries: (runId) => progress.awaitRunDeliveryFinalization(runId),
  }
}

/** Of each delivery what its last revision holds, so that a table that was changed later stands for the first one. */
export function latestPerDelivery(candidates: readonly FileCandidate[]): FileCandidate[] {
  // The highest revisions must be known before any candidate is judged. With revisions 1 and 2 of
  // one delivery, everything of 1 goes, even members that 2 doesn't have.
  const revisions = new Map<string, number>()
  for (const { ref } of candidates) {
    revisions.set(ref.deliveryId, Math.max(ref.revision, revisions.get(ref.deliveryId) ?? 0))
  }
  const latest = new Map<string, FileCandidate>()
  for (const candidate of candidates) {
    const { deliveryId, revision, member } = candidate.ref
    if (revision !== revisions.get(deliveryId)) continue
    const key = JSON.stringify([deliveryId, member ?? candidate.name])
    // A Map keeps the old place of a key that is set again; deleting it first moves the later
    // candidate to the end.
    latest.delete(key)
    latest.set(key, candidate)
  }
  return [...latest.values()]
}

/** Where all turns of a conversation share one run of deliveries: those that were published in one turn. */
export function withinTurn(
  candidates: readonly FileCandidate[],
  { fromMs, untilMs }: { fromMs: number; untilMs: number | null },
): FileCandidate[] {
  // The end is exclusive: a file published exactly then is no longer in this turn. A time that
  // can't be parsed becomes NaN, fails the first comparison and leaves the file out.
  return candidates.filter(({ publishedAt }) => {
    const at = Date.parse(publishedAt)
    return at >= fromMs && (untilMs === null || at < untilMs)
  })
}

const PATH_MAX = 1024
const NAME_MAX = 255
const MIME_MAX = 120

type IsSystemPath = (path: string) => boolean

export function isPhoneSafePath(path: string, isSystemPath: IsSystemPath): boolean {
  const segments = path.split('/')
  return (
    path.length <= PATH_MAX &&
    !/\\|\0|^[a-z]:/i.test(path) &&
    !segments.some((segment) => ['', '.', '..'].includes(segment)) &&
    !AGENT_CONTEXT_FILES.includes(segments.at(-1)!) &&
    !isSystemPath(path)
  )
}

export function buildFileManifest(
  candidates: readonly FileCandidate[],
  { fileIdOf, isSystemPath }: { fileIdOf(): string; isSystemPath: IsSystemPath },
): FileManifest {
  const manifest: FileManifest = { files: [], skipped: [] }
  const seen = new Set<string>()
  for (const candidate of candidates) {
    const name = firstCharacters(posix.basename(candidate.name), NAME_MAX)
    // The same member of the same revision counts once. The key follows the order of the ref's
    // fields, so refs have to be built in one order; skipped deliveries are told apart by name
    // alone.
    const key = 'skip' in candidate ? name : JSON.stringify(Object.values(candidate.ref))
    if (!name || seen.has(key)) continue
    seen.add(key)
    const kind = fileKindOf(name)
    const reason = 'skip' in candidate ? candidate.skip : whyNot(candidate)
    // The kind is taken from the shortened name, but whyNot looks at the full one. A name that
    // lost its ending to the limit therefore has no reason and no kind, and is put down as a
    // matter of type.
    if (reason || 'skip' in candidate || !kind) {
      manifest.skipped.push({ name, reason: reason ?? 'type' })
      continue
    }
    const { path, mime, bytes, sha256, ref } = candidate
    manifest.files.push({
      fileId: fileIdOf(),
      name,
      path,
      bytes,
      kind,
      preview: true,
      sha256,
      ref,
      mime: mime.slice(0, MIME_MAX) || 'application/octet-stream',
    })
  }
  return manifest

  function whyNot({ name, path, bytes, sha256, ref }: OutputFile) {
    // The path alone doesn't show this: joining out/weekly with ../x.csv gives out/x.csv, which
    // looks harmless, while the member still has its two dots.
    const isMemberSafe = ref.member !== '' && !ref.member.split('/').includes('..')
    if (!isPhoneSafePath(path, isSystemPath) || !isMemberSafe || !/^[0-9a-f]{64}$/.test(sha256))
      return 'unsafe'
    if (!fileKindOf(name)) return 'type'
    if (bytes > FILE_LIMITS.bytesMax) return 'size'
    // Counts what has been let in so far, so each candidate must be judged right before it is
    // added. Coming last, it names only files that would otherwise have passed.
    return manifest.files.length >= FILE_LIMITS.perItemMax ? 'count' : null
  }
}
