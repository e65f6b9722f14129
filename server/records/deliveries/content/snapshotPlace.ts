/*
 * Lists, hashes and stores the members of a scope from the git tree behind a protection point.
 * `listTree` finds the entries, `toFiles` turns them into members with object ids, and `read`
 * passes the blobs to whichever work is asked for: collecting, hashing or storing. Listings,
 * ignore context and blobs read ahead are shared by the calls on one place and live as long as it
 * does. For an opened scope, `list` has to run first, since `fingerprint` and `seal` work on the
 * files it found.
 */
import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import { mapInOrder } from '../../../base/async/mapInOrder.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Snapshots } from '../../../workspaces/snapshots/index.ts'
import { type DeliveryDeclaration, lastSegment, scopePathOf } from '../declaration/declaration.ts'
import {
  DELIVERY_MANIFEST_MAX_BYTES,
  DELIVERY_MANIFEST_NAME,
  parseDeliveryManifest,
  tooLargeManifest,
  withRealEntry,
} from '../declaration/manifest.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { isBelow, isSameOrBelow, isSystemMemberPath, normalizeRelativePath } from '../paths.ts'
import {
  type Candidate,
  MEMBERS_AT_ONCE,
  type MemberStoreNeeds,
  nestedDeclaration,
  type Place,
  type SealedFile,
  SMALL_MEMBER_BYTES,
  storeMember,
  unavailable,
  unsupported,
} from './capture.ts'
import type { HeldScope } from './heldScope.ts'

export interface SnapshotPlaceNeeds extends MemberStoreNeeds {
  snapshots: Pick<Snapshots, 'listSnapshotTree' | 'readSnapshotBlobs' | 'readSnapshotCaptureContext'>
}

export interface SnapshotPlace extends Place {
  /** For whoever will read many scopes one after the other: to start git for each takes far longer. */
  readAhead(scopePaths: readonly string[]): Promise<void>
  /** Also of a scope that the protection point holds in part, or not at all. */
  readHeld(declaration: Pick<DeliveryDeclaration, 'source'>): Promise<HeldScope>
}

export interface ProtectionPoint {
  workspacePath: string
  snapshotStateDir: string
  ref: string
}

type TreeEntry = Awaited<ReturnType<Snapshots['listSnapshotTree']>>[number]
type StoredBlob = Awaited<ReturnType<ReturnType<Snapshots['readSnapshotBlobs']>['next']>>['value']

interface StoredFile extends Candidate {
  oid: string
}

/** A few files are read by one git; more are shared out. */
const FILES_PER_READER = 64
/** A large workspace isn't listed as a whole for fewer paths. */
const FEW_PATHS = 24
/** The most that is held in memory of what was read ahead. */
const MOST_AHEAD_BYTES = 32 * 1024 * 1024

/** The workspace as a protection point holds it; whatever happens to the folder since then changes nothing. */
export function snapshotPlace(
  needs: SnapshotPlaceNeeds,
  { workspacePath, snapshotStateDir, ref }: ProtectionPoint,
  extraSystemPrefixes: readonly string[],
): SnapshotPlace {
  const options = { snapshotStateDir }
  // Keyed by object id, so files with equal contents share one buffer wherever they lie.
  const ahead = new Map<string, Buffer>()
  let lookedUp = 0
  let whole: Promise<TreeEntry[]> | undefined
  let context: ReturnType<Snapshots['readSnapshotCaptureContext']> | undefined

  const list = (path: string | null) =>
    needs.snapshots.listSnapshotTree(workspacePath, ref, path, options).catch(throwPointGone)

  async function listTree(path: string): Promise<TreeEntry[]> {
    // The first 24 lookups ask for their own path; the 25th lists the whole tree, and later ones
    // search that list. The count runs across scopes and includes the lookups for manifests.
    if (!whole && ++lookedUp <= FEW_PATHS) return list(path)
    // The promise itself is kept, so lookups that arrive while the listing runs share it. The
    // binary search in `selectBelow` relies on this sorting.
    whole ??= list(null).then((entries) => entries.sort((a, b) => (a.path < b.path ? -1 : 1)))
    return selectBelow(await whole, path)
  }

  /** Reads the files in any order, several at a time. */
  async function read<T>(
    files: readonly StoredFile[],
    work: (file: StoredFile, blob: StoredBlob) => Promise<T>,
  ): Promise<T[]> {
    const done: T[] = []
    const unread: StoredFile[] = []
    for (const file of files) {
      const bytes = ahead.get(file.oid)
      // Wrapped to look like a blob that was just read, so `work` needs no second way of handling
      // it.
      if (bytes) done.push(await work(file, { size: bytes.length, bytes: Readable.from([bytes]) }))
      else unread.push(file)
    }
    // If `MEMBERS_AT_ONCE` allows it, 65 unread files get two readers with shares of 33 and 32.
    // With nothing unread there are no shares.
    const readers = Math.min(MEMBERS_AT_ONCE, Math.ceil(unread.length / FILES_PER_READER))
    let hasFailed = false
    const readShare = async (share: readonly StoredFile[]) => {
      const ids = share.map(({ oid }) => oid)
      let next = 0
      for await (const blob of needs.snapshots.readSnapshotBlobs(workspacePath, ids, options)) {
        // Another share has failed, so the result is lost anyway; leaving the loop also ends this
        // share's generator.
        if (hasFailed) return
        // A blob is matched to its file by position alone, so blobs must arrive in the order of
        // `ids`.
        const file = share[next++]!
        if (blob.size !== file.size) throw unstable(file.path)
        done.push(await work(file, blob))
      }
    }
    const shares = Array.from({ length: readers }, (_, reader) =>
      unread.filter((_, index) => index % readers === reader),
    )
    await mapInOrder(shares, readers, (share) =>
      readShare(share).catch((error) => {
        hasFailed = true
        throw error
      }),
    )
    return done
  }

  /** What the ignore rules kept out of a scope when the point was taken: folders end with a slash. */
  async function listKeptOut(scopePath: string): Promise<string[]> {
    context ??= needs.snapshots.readSnapshotCaptureContext(workspacePath, ref, options).catch(throwPointGone)
    return (await context).ignoredPaths.filter((ignored) => {
      const isFolder = ignored.endsWith('/')
      const path = isFolder ? ignored.slice(0, -1) : ignored
      // A folder is tested through a made-up child, `path/_`, because a system rule may match what
      // lies in a folder and not its bare name. System paths are no members, so their absence
      // leaves nothing out.
      if (isSystemMemberPath(isFolder ? `${path}/_` : path, { extraSystemPrefixes })) return false
      // An ignored path counts when it is the scope or lies in it, and an ignored folder also when
      // the scope lies inside it: `out/` keeps out the scope `out/r1`.
      return isSameOrBelow(path, scopePath) || (isFolder && isBelow(scopePath, path))
    })
  }

  // A folder scope yields paths relative to its root, a file scope its last segment. No entries
  // yield an empty list; `list` refuses that case itself, while `readHeld` lets it pass.
  function toFiles({ source }: Pick<DeliveryDeclaration, 'source'>, entries: readonly TreeEntry[]) {
    const scopePath = scopePathOf(source)
    const isOneFile = entries[0]?.path === scopePath
    if (source.kind === 'directory') {
      if (isOneFile) throw unavailable(scopePath, ' 不是目录')
      return entries.flatMap((entry) => toMember(entry, scopePath, extraSystemPrefixes))
    }
    if (entries.length === 0) return []
    if (!isOneFile || !isRegularFile(entries[0]!)) throw unsupported(scopePath, ' 不是普通文件')
    return [toFile(lastSegment(scopePath), entries[0]!)]
  }

  return {
    async readAhead(scopePaths) {
      // Shared by all the scopes, so those named first use it up first. A file that doesn't fit is
      // skipped alone, since smaller ones after it may still fit.
      let left = MOST_AHEAD_BYTES
      const files: StoredFile[] = []
      for (const scopePath of scopePaths) {
        for (const entry of (await listTree(scopePath)).filter(isRegularFile)) {
          const file = toFile(entry.path, entry)
          if (file.size > Math.min(SMALL_MEMBER_BYTES, left)) continue
          left -= file.size
          files.push(file)
        }
      }
      await read(files, async ({ oid }, blob) => void ahead.set(oid, await collect(blob)))
    },

    async readManifest(root) {
      const path = `${root}/${DELIVERY_MANIFEST_NAME}`
      const entry = (await listTree(path)).find((each) => each.path === path)
      if (!entry) return null
      if (!isRegularFile(entry)) throw unsupported(path, ' 不是普通文件')
      // Checked on the listed size, so that an oversized manifest is refused before it is read.
      if ((entry.size ?? 0) > DELIVERY_MANIFEST_MAX_BYTES) throw tooLargeManifest()
      const [bytes] = await read([toFile(path, entry)], (_, blob) => collect(blob))
      return withRealEntry(parseDeliveryManifest(bytes!), async (below) => {
        const folder = below ? `${root}/${below}` : root
        // For the folder `out/r1`, the entry `out/r1/img/a.png` yields the name `img`. Further
        // entries below `img` yield it again, and the set drops the repeats.
        const names = (await listTree(folder)).map(
          (each) => each.path.slice(folder.length + 1).split('/')[0]!,
        )
        return [...new Set(names)]
      })
    },

    async readHeld(declaration) {
      const { source } = declaration
      const scopePath = scopePathOf(source)
      const files = toFiles(declaration, await listTree(scopePath))
      const keptOut = await listKeptOut(scopePath)
      return {
        members: await read(files, hash),
        isComplete: keptOut.length === 0,
        // For a single file the scope is the file itself, so `memberPath` plays no part.
        isKeptOut(memberPath) {
          const path = source.kind === 'file' ? scopePath : `${scopePath}/${memberPath}`
          // An ignored folder keeps its final slash here, so `out/tmp/` covers `out/tmp/a` but not
          // `out/tmp-2`.
          return keptOut.some(
            (ignored) => path === ignored || (ignored.endsWith('/') && path.startsWith(ignored)),
          )
        },
      }
    },

    open(declaration) {
      const scopePath = scopePathOf(declaration.source)
      let found: StoredFile[] = []
      return {
        async list() {
          const entries = await listTree(scopePath)
          // They can't be had from it, and would be missing.
          const [ignored] = await listKeptOut(scopePath)
          // Comes before the check for emptiness, so a scope that was ignored as a whole is
          // reported as such and not as missing.
          if (ignored) throw unsupported(ignored.replace(/\/$/, ''), ' 被保护点的忽略规则排除')
          if (entries.length === 0) throw unavailable(scopePath, ' 不存在')
          found = toFiles(declaration, entries)
          return found
        },
        fingerprint: () => read(found, hash),
        async seal(expected) {
          const hashes = new Map(expected?.map(({ path, sha256 }) => [path, sha256]))
          return read(found, async (file, blob) => {
            // A small file is handed over as one buffer, a larger one as a stream. `Readable.from`
            // defaults to object mode, which has to be turned off for plain bytes.
            const isSmall = file.size <= SMALL_MEMBER_BYTES
            const contents = isSmall ? await collect(blob) : Readable.from(blob.bytes, { objectMode: false })
            return storeMember(needs, file, contents, hashes.get(file.path))
          })
        },
      }
    },
  }
}

/** What lies at a path or below it, in a list that is sorted by paths. */
function selectBelow(entries: readonly TreeEntry[], path: string): TreeEntry[] {
  // Index of the first entry that isn't before `wanted`, or the length of the list when all are
  // before it.
  const placeOf = (wanted: string) => {
    let from = 0
    let to = entries.length
    while (from < to) {
      const middle = (from + to) >> 1
      if (entries[middle]!.path < wanted) from = middle + 1
      else to = middle
    }
    return from
  }
  const itself = entries[placeOf(path)]
  if (itself?.path === path) return [itself]
  // What lies below needs a search of its own, since other paths can sort in between: `out/a-b`
  // comes before `out/a/x`, because `-` precedes `/`. The slash also keeps `out/a-b` out of the
  // result for `out/a`.
  const start = placeOf(`${path}/`)
  let end = start
  while (entries[end]?.path.startsWith(`${path}/`)) end++
  return entries.slice(start, end)
}

/**
 * Gives none or one, so that `flatMap` can drop an entry. System paths are dropped first, so an
 * odd file mode there doesn't fail the capture. The manifest at the root is no member; one deeper
 * down fails the whole scope.
 */
function toMember(entry: TreeEntry, root: string, extraSystemPrefixes: readonly string[]): StoredFile[] {
  if (isSystemMemberPath(entry.path, { extraSystemPrefixes })) return []
  const code = DELIVERY_ERROR_CODES.MEMBER_UNSUPPORTED
  const path = normalizeRelativePath(entry.path.slice(root.length + 1), { code })
  if (path === DELIVERY_MANIFEST_NAME) return []
  if (lastSegment(path) === DELIVERY_MANIFEST_NAME) throw nestedDeclaration(entry.path)
  if (!isRegularFile(entry)) throw unsupported(entry.path, ' 不是普通文件')
  return [toFile(path, entry)]
}

/**
 * An entry without a size counts as 0, which a blob with contents then contradicts when `read`
 * fetches it.
 */
const toFile = (path: string, { oid, size }: TreeEntry): StoredFile => ({ path, oid, size: size ?? 0 })

/**
 * Git's modes for a plain and an executable file. Links (`120000`) and submodules (`160000`) fall
 * outside.
 */
const isRegularFile = ({ mode }: TreeEntry) => mode === '100644' || mode === '100755'

async function collect({ bytes }: StoredBlob): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of bytes) chunks.push(chunk)
  return Buffer.concat(chunks)
}

async function hash({ path, size }: StoredFile, { bytes }: StoredBlob): Promise<SealedFile> {
  const digest = createHash('sha256')
  for await (const chunk of bytes) digest.update(chunk)
  return { path, sha256: digest.digest('hex'), sizeBytes: size }
}

const unstable = (path: string) =>
  new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNSTABLE, '成员长度与固定树不一致', { path })

/**
 * Only an unavailable ref gets a meaning of its own. Other errors go on unchanged, so that they
 * aren't taken for a lost protection point.
 */
function throwPointGone(error: unknown): never {
  if (codeOf(error) !== 'SNAPSHOT_REF_UNAVAILABLE') throw error
  throw new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNAVAILABLE, '保护点已不可用')
}
