import { lookup } from 'mime-types'
import { canonicalJson, contentHash } from '../../../base/data/canonicalJson.ts'
import type { Versions } from '../../versions/index.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { normalizeRelativePath } from '../paths.ts'

/** One sealed file. */
export interface Member {
  /** Relative to the delivered folder; of a delivered file its name. */
  path: string
  sha256: string
  sizeBytes: number
  mediaType: string
}

/** Everything that a revision holds, sorted by path. Kept as a blob itself, and never changed. */
export interface MemberIndex {
  schema: 1
  members: Member[]
}

export interface MemberIndexNeeds {
  versions: Pick<Versions, 'putBlob' | 'readBlob'>
}

export interface MemberIndexes {
  /** Answers the hash by which it can be loaded, which is also its tree digest. */
  storeMemberIndex(index: MemberIndex): Promise<string>
  loadMemberIndex(indexHash: string): Promise<MemberIndex>
}

const MAX_BYTES = 64 * 1024 * 1024
const INDEX_CACHE_MAX = 32

export function createMemberIndexes(needs: MemberIndexNeeds): MemberIndexes {
  const cache = new Map<string, MemberIndex>()

  function remember(hash: string, index: MemberIndex): void {
    if (cache.size >= INDEX_CACHE_MAX) cache.delete(cache.keys().next().value!)
    cache.set(hash, index)
  }

  return {
    async storeMemberIndex(index) {
      const written = await needs.versions.putBlob(Buffer.from(canonicalJson(index)), { maxBytes: MAX_BYTES })
      if (written.stored) {
        remember(written.hash, index)
        return written.hash
      }
      throw new DeliveryError(DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE, '成员索引写入失败', {
        reason: written.reason,
      })
    },

    async loadMemberIndex(indexHash) {
      const known = cache.get(indexHash)
      if (known) return known
      const bytes = await needs.versions.readBlob(indexHash, { maxBytes: MAX_BYTES })
      if (!bytes) {
        throw new DeliveryError(DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE, '成员索引不可读', {
          indexHash: indexHash.slice(0, 12),
        })
      }
      const index = JSON.parse(bytes.toString()) as MemberIndex
      remember(indexHash, index)
      return index
    },
  }
}

export function buildMemberIndex(members: readonly Omit<Member, 'mediaType'>[]): MemberIndex {
  const code = DELIVERY_ERROR_CODES.MEMBER_UNSUPPORTED
  return {
    schema: 1,
    members: members
      .map(({ path, sha256, sizeBytes }) => ({
        path: normalizeRelativePath(path, { code }),
        sha256,
        sizeBytes,
        mediaType: lookup(path) || 'application/octet-stream',
      }))
      .sort((a, b) => (a.path < b.path ? -1 : 1)),
  }
}

/** The same for the same files, also when nothing has been stored. */
export const treeDigestOf = (index: MemberIndex): string => contentHash(index)

/** By its exact path: what isn't in the index doesn't exist. */
export const findMember = (index: MemberIndex, path: string): Member | null =>
  index.members.find((member) => member.path === path) ?? null
