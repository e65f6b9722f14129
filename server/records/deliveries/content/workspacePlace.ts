/*
 * Captures members from a live folder and fails when they change on the way. `list` scans the
 * scope and notes a signature for each file; `fingerprint` and `seal` then read those files and
 * compare signatures again. `seal` finally scans once more, since an added file wouldn't show in
 * the ones already read. `list` has to come first: it sets `found` and `budgets`, on which the
 * other two depend.
 */
import { createHash } from 'node:crypto'
import { constants, type Dirent, type Stats } from 'node:fs'
import { type FileHandle, lstat, open, readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { mapInOrder } from '../../../base/async/mapInOrder.ts'
import { codeOf } from '../../../base/errors.ts'
import { lastSegment, scopePathOf } from '../declaration/declaration.ts'
import {
  DELIVERY_MANIFEST_MAX_BYTES,
  DELIVERY_MANIFEST_NAME,
  parseDeliveryManifest,
  tooLargeManifest,
  withRealEntry,
} from '../declaration/manifest.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { isSystemMemberPath, normalizeRelativePath } from '../paths.ts'
import {
  type Candidate,
  MANY_MEMBERS,
  MEMBERS_AT_ONCE,
  type MemberStoreNeeds,
  memberChanged,
  nestedDeclaration,
  type Place,
  type SealedFile,
  SMALL_MEMBER_BYTES,
  storeMember,
  unavailable,
  unsupported,
} from './capture.ts'
import type { DeliveryBudgets } from './limits.ts'

interface FoundFile extends Candidate {
  absolute: string
  /** Changes whenever the file is replaced or written. */
  signature: string
}

interface Scanned {
  /** As the workspace calls the folder. */
  root: string
  extraSystemPrefixes: readonly string[]
  budgets: DeliveryBudgets
}

const LOOKS_AT_ONCE = 16

/**
 * The folder as it is now, while others may be writing to it: whatever changes during the capture fails it. No link is
 * ever followed, so nothing from outside gets in.
 */
export function workspacePlace(
  needs: MemberStoreNeeds,
  workspacePath: string,
  extraSystemPrefixes: readonly string[],
): Place {
  return {
    async readManifest(root) {
      // Stands outside the `try`, so a missing folder is an error, while a missing manifest in an
      // existing folder gives null.
      const folder = await resolveScope(workspacePath, root)
      const path = `${root}/${DELIVERY_MANIFEST_NAME}`
      const file = join(folder, DELIVERY_MANIFEST_NAME)
      try {
        // `lstat` looks at a link itself, so a manifest that is a link is refused as no regular
        // file.
        const status = await lstat(file)
        if (!status.isFile()) throw unsupported(path, ' 不是普通文件')
        if (status.size > DELIVERY_MANIFEST_MAX_BYTES) throw tooLargeManifest()
        const manifest = parseDeliveryManifest(await readFile(file))
        // A folder that can't be read counts as empty here, which leaves the verdict on the entry
        // to `withRealEntry`.
        return await withRealEntry(manifest, (below) => readdir(join(folder, below)).catch(() => []))
      } catch (error) {
        // The refusals above are thrown inside this same `try` and have to pass through unchanged.
        if (error instanceof DeliveryError) throw error
        if (codeOf(error) === 'ENOENT') return null
        throw unavailable(path, ' 不可读')
      }
    },

    open({ source }) {
      const isFile = source.kind === 'file'
      const scopePath = scopePathOf(source)
      let found: FoundFile[] = []
      let budgets: DeliveryBudgets

      async function find(): Promise<FoundFile[]> {
        const absolute = await resolveScope(workspacePath, scopePath)
        const status = await lstat(absolute)
        if (isFile) {
          if (!status.isFile()) throw unsupported(scopePath, ' 不是普通文件')
          return [describe(lastSegment(scopePath), absolute, status)]
        }
        if (!status.isDirectory()) throw unavailable(scopePath, ' 不是目录')
        return scan(absolute, { root: scopePath, extraSystemPrefixes, budgets })
      }

      return {
        async list(given) {
          budgets = given
          found = await find()
          return found
        },
        fingerprint: () =>
          mapInOrder(found, MEMBERS_AT_ONCE, (file) => reading(file, (handle) => hash(handle, file))),
        async seal(expected) {
          const hashes = new Map(expected?.map(({ path, sha256 }) => [path, sha256]))
          const small = found.filter(({ size }) => size <= SMALL_MEMBER_BYTES)
          // Many small files go to the store in one call, by path; fewer are read one by one
          // through handles. In the first case the result has the small files before the large
          // ones, so it isn't in path order overall.
          const areMany = small.length >= MANY_MEMBERS
          const sealed = areMany ? await sealTogether(needs, small, hashes) : []
          const others = areMany ? found.filter(({ size }) => size > SMALL_MEMBER_BYTES) : found
          sealed.push(...(await mapInOrder(others, MEMBERS_AT_ONCE, (file) => sealOne(needs, file, hashes))))
          const linesOf = (files: FoundFile[]) => files.map((file) => `${file.path}|${file.signature}`)
          // Compares path, inode, size and modification time of the whole set, in scan order. A
          // file added since `list` makes the two differ even if the sealed files are unchanged.
          if (linesOf(await find()).join('\n') === linesOf(found).join('\n')) return sealed
          throw new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNSTABLE, '成员集合在捕获期间变化', {
            path: scopePath,
          })
        },
      }
    },
  }
}

async function resolveScope(workspacePath: string, scopePath: string): Promise<string> {
  const workspace = await realpath(workspacePath).catch(() => {
    throw new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNAVAILABLE, '工作空间不可读')
  })
  const wanted = join(workspace, ...scopePath.split('/'))
  const real = await realpath(wanted).catch((error) => {
    throw unavailable(scopePath, codeOf(error) === 'ENOENT' ? ' 不存在' : ' 不可读')
  })
  // The workspace was resolved beforehand, so a link on the way to it is allowed. Below it none
  // is: if `out` links to `/data`, the scope `out/r1` resolves to `/data/r1` instead of the wanted
  // path.
  if (real !== wanted) throw unsupported(scopePath, ' 经过符号链接')
  return real
}

/** Every member below the folder, sorted by path. */
async function scan(absolute: string, { root, extraSystemPrefixes, budgets }: Scanned): Promise<FoundFile[]> {
  const code = DELIVERY_ERROR_CODES.MEMBER_UNSUPPORTED
  const scanLimit = (message: string, details: Record<string, unknown>) =>
    new DeliveryError(DELIVERY_ERROR_CODES.SCAN_LIMIT, message, details)
  const files: string[] = []
  const folders = [{ path: '', depth: 0 }]
  let entries = 0

  // The list grows while it is walked, and `for...of` reaches what is pushed on the way, so
  // folders are visited level by level without recursion.
  for (const { path: folder, depth } of folders) {
    for (const entry of await list(join(absolute, folder), folder ? `${root}/${folder}` : root)) {
      // Counted before system paths are skipped, so those use up the budget too. What lies inside
      // a skipped folder doesn't, as it isn't entered.
      if (++entries > budgets.maxEntries) {
        throw scanLimit(`目录条目超过 ${budgets.maxEntries}`, { limit: 'entries' })
      }
      const path = normalizeRelativePath(folder ? `${folder}/${entry.name}` : entry.name, { code })
      const workspaceWay = `${root}/${path}`
      const isFolder = entry.isDirectory()
      // Has to come before the checks below: a link or a manifest at a system path is passed over
      // instead of failing the scan.
      if (isSystemMemberPath(isFolder ? `${workspaceWay}/_` : workspaceWay, { extraSystemPrefixes })) continue
      if (entry.name === DELIVERY_MANIFEST_NAME) {
        if (folder === '') continue
        throw nestedDeclaration(workspaceWay)
      }
      if (entry.isSymbolicLink()) throw unsupported(workspaceWay, ' 是符号链接')
      if (isFolder) {
        // The root has depth 0. With a `maxDepth` of 2 the folders `a` and `a/b` are entered,
        // while `a/b/c` stops the scan even when it is empty.
        if (depth + 1 > budgets.maxDepth) {
          throw scanLimit(`目录深度超过 ${budgets.maxDepth}`, { limit: 'depth', path: workspaceWay })
        }
        folders.push({ path, depth: depth + 1 })
        continue
      }
      if (!entry.isFile()) throw unsupported(workspaceWay, ' 不是普通文件')
      files.push(path)
    }
  }
  // The walk finds `b.txt` before `a/x.txt`, hence the sorting. A file that vanished or became
  // something else since its folder was listed fails the scan.
  return mapInOrder(files.sort(), LOOKS_AT_ONCE, async (path) => {
    const file = join(absolute, path)
    const status = await lstat(file).catch(() => null)
    if (!status?.isFile()) throw unstable(`${root}/${path}`, ' 在枚举期间变化')
    return describe(path, file, status)
  })
}

async function list(folder: string, shown: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => {
    throw unstable(shown, ' 读取失败')
  })
  // `readdir` promises no order. Sorted, an unchanged folder reports the same entry each time when
  // several would be refused.
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1))
}

/** Opens the very file that was found, and makes sure that it is still the same afterwards. */
async function reading<T>(file: FoundFile, work: (handle: FileHandle) => Promise<T>): Promise<T> {
  // `O_NOFOLLOW` makes the opening fail if a link has taken the file's place. Not every platform
  // defines it, hence the 0.
  const handle = await open(file.absolute, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)).catch(() => {
    throw memberChanged(file.path)
  })
  try {
    const assertSame = async () => {
      if (signatureOf(await handle.stat()) !== file.signature) throw memberChanged(file.path)
    }
    // This check catches a replacement between scan and opening, the one after `work` a write
    // during the reading.
    await assertSame()
    const result = await work(handle)
    await assertSame()
    return result
  } finally {
    await handle.close()
  }
}

async function sealTogether(
  { versions }: MemberStoreNeeds,
  files: readonly FoundFile[],
  hashes: ReadonlyMap<string, string>,
): Promise<SealedFile[]> {
  // Results are matched to files by index. No handle is held here, so the signature is built from
  // the fields that the store returns with each file.
  const read = await versions.putManyFiles(files.map(({ absolute }) => absolute))
  return files.map(({ path, signature }, index) => {
    const file = read[index]
    // Without an expected hash the file's own takes its place, and that part of the check passes.
    const isSame = file && signatureOf(file) === signature && (hashes.get(path) ?? file.hash) === file.hash
    if (!isSame) throw memberChanged(path)
    return { path, sha256: file.hash, sizeBytes: file.size }
  })
}

const sealOne = (needs: MemberStoreNeeds, file: FoundFile, hashes: ReadonlyMap<string, string>) =>
  reading(file, async (handle) => {
    const isSmall = file.size <= SMALL_MEMBER_BYTES
    // `autoClose: false` leaves the handle to `reading`, which still needs it for its second check
    // and closes it itself.
    const contents = isSmall
      ? await handle.readFile()
      : handle.createReadStream({ autoClose: false, start: 0 })
    return storeMember(needs, file, contents, hashes.get(file.path))
  })

async function hash(handle: FileHandle, { path, size }: FoundFile): Promise<SealedFile> {
  const digest = createHash('sha256')
  let read = 0
  for await (const chunk of handle.createReadStream({ autoClose: false, start: 0 })) {
    read += chunk.length
    // Stops at a file that has grown, instead of chasing an end that may keep moving. `read` is
    // then above `size`, and the check below fails it, as it does for a file that became shorter.
    if (read > size) break
    digest.update(chunk)
  }
  if (read !== size)
    throw new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNSTABLE, '成员长度在读取期间变化', { path })
  return { path, sha256: digest.digest('hex'), sizeBytes: size }
}

function describe(path: string, absolute: string, status: Stats): FoundFile {
  return { path, absolute, size: status.size, signature: signatureOf(status) }
}

/**
 * `sealTogether` puts the store's results through this function too, so they must carry the same
 * three fields in the same units as a `Stats`.
 */
const signatureOf = ({ ino, size, mtimeMs }: Pick<Stats, 'ino' | 'size' | 'mtimeMs'>) =>
  `${ino}:${size}:${mtimeMs}`

const unstable = (path: string, why: string) =>
  new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNSTABLE, `${path}${why}`, { path })
