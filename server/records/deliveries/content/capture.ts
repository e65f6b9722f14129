import type { Readable } from 'node:stream'
import type { Environment } from '../../../base/environment.ts'
import type { Versions } from '../../versions/index.ts'
import { type DeliveryDeclaration, lastSegment } from '../declaration/declaration.ts'
import type { DeliveryManifest } from '../declaration/manifest.ts'
import { scopeOfDeclaration } from '../declaration/scopes.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { assertBudgets, type DeliveryBudgets, getDeliveryBudgets, totalOf } from './limits.ts'
import {
  buildMemberIndex,
  type Member,
  type MemberIndex,
  type MemberIndexes,
  treeDigestOf,
} from './memberIndexes.ts'

/** The workspace as it is now, or as a protection point holds it. */
export interface Place {
  /** Null for a folder without one. A faulty one fails. */
  readManifest(root: string): Promise<DeliveryManifest | null>
  open(declaration: Pick<DeliveryDeclaration, 'source'>): MemberSource
}

/** A file that is to become a member. */
export interface Candidate {
  path: string
  size: number
}

export type SealedFile = Omit<Member, 'mediaType'>

/** The files of one scope. */
export interface MemberSource {
  list(budgets: DeliveryBudgets): Promise<Candidate[]>
  /** Hashes the listed files, in any order, and writes nothing. */
  fingerprint(): Promise<SealedFile[]>
  /** Writes the listed files into the blob store. Given fingerprints, only the same contents are taken. */
  seal(expected: readonly SealedFile[] | null): Promise<SealedFile[]>
}

/**
 * Decides before anything is written whether it may be kept. The digest costs a reading of all files, and is only
 * asked for where it matters whether the contents are there already.
 */
export type StorageGuard = (totalBytes: number, treeDigest: () => Promise<string>) => Promise<void>

export interface Captured {
  index: MemberIndex
  /** Under this the index can be loaded, and by this the same contents are recognised. */
  indexHash: string
  totalBytes: number
}

/** Seals everything that a declaration speaks of, or fails: there is no half delivery. */
export type Capture = (
  place: Place,
  declaration: DeliveryDeclaration,
  storageGuard: StorageGuard,
) => Promise<Captured>

export function createCapture(
  { variables }: Pick<Environment, 'variables'>,
  { storeMemberIndex }: MemberIndexes,
): Capture {
  return async (place, declaration, storageGuard) => {
    await assertNoAncestorDeclaration(scopeOfDeclaration(declaration).path, place)
    const budgets = getDeliveryBudgets(variables)
    const source = place.open(declaration)
    const candidates = await source.list(budgets)
    const entry = entryOf(declaration)
    if (!candidates.some(({ path }) => path === entry)) {
      throw new DeliveryError(DELIVERY_ERROR_CODES.ENTRY_MISSING, `成果中没有入口文件 ${entry}`, {
        path: entry,
      })
    }
    assertBudgets(candidates, budgets)
    const totalBytes = totalOf(candidates)
    let fingerprints: SealedFile[] | null = null
    await storageGuard(totalBytes, async () => {
      fingerprints = await source.fingerprint()
      return treeDigestOf(buildMemberIndex(fingerprints))
    })
    const index = buildMemberIndex(await source.seal(fingerprints))
    return { index, indexHash: await storeMemberIndex(index), totalBytes }
  }
}

export const entryOf = ({ source }: Pick<DeliveryDeclaration, 'source'>): string =>
  source.kind === 'file' ? lastSegment(source.path) : source.entry

/** One folder is one delivery: nothing below a manifest is declared again. */
async function assertNoAncestorDeclaration(scopePath: string, { readManifest }: Place): Promise<void> {
  const segments = scopePath.split('/')
  for (let length = 1; length < segments.length; length++) {
    const path = segments.slice(0, length).join('/')
    if (await readManifest(path)) {
      throw new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_CONFLICT, '输出范围位于另一份声明中', { path })
    }
  }
}

/** At most so many members are read and written at the same time. */
export const MEMBERS_AT_ONCE = 4
/** From so many small members on it pays to write them together. */
export const MANY_MEMBERS = 64
/** The most of a member that is held in memory as a whole. */
export const SMALL_MEMBER_BYTES = 1024 * 1024

export interface MemberStoreNeeds {
  versions: Pick<Versions, 'putBlob' | 'putBlobFromStream' | 'putManyFiles'>
}

/** Puts the contents of one member into the blob store. */
export async function storeMember(
  { versions }: MemberStoreNeeds,
  { path, size }: Candidate,
  contents: Buffer | Readable,
  expectedHash: string | undefined,
): Promise<SealedFile> {
  const options = { expectedHash, maxBytes: size }
  const written = Buffer.isBuffer(contents)
    ? await versions.putBlob(contents, options)
    : await versions.putBlobFromStream(contents, options)
  if (written.stored && written.size === size) return { path, sha256: written.hash, sizeBytes: size }
  if (written.stored || written.reason !== 'write_failed') throw memberChanged(path)
  throw new DeliveryError(DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE, `成员 ${path} 写入内容存储失败`, {
    path,
    reason: written.reason,
  })
}

export const memberChanged = (path: string) =>
  new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNSTABLE, `${path} 在捕获期间变化`, { path })

export const unsupported = (path: string, why: string) =>
  new DeliveryError(DELIVERY_ERROR_CODES.MEMBER_UNSUPPORTED, `${path}${why}`, { path })

export const unavailable = (path: string, why: string) =>
  new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNAVAILABLE, `${path}${why}`, { path })

export const nestedDeclaration = (path: string) =>
  new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_CONFLICT, '成果目录内存在另一份声明', { path })
