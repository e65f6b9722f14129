import type { Revision } from '../store/revisions.ts'
import type { SealedFile } from './capture.ts'
import { buildMemberIndex, type MemberIndexes, treeDigestOf } from './memberIndexes.ts'

/** What a protection point holds of a scope. */
export interface HeldScope {
  members: SealedFile[]
  /** Of these the protection point can't tell what they were: its ignore rules kept them out. */
  isKeptOut(memberPath: string): boolean
  isComplete: boolean
}

/** Whether a revision has the contents of the scope, as far as the protection point can tell. */
export async function hasContentsOf(
  { members, isKeptOut, isComplete }: HeldScope,
  { treeDigest, indexHash }: Pick<Revision, 'treeDigest' | 'indexHash'>,
  { loadMemberIndex }: Pick<MemberIndexes, 'loadMemberIndex'>,
): Promise<boolean> {
  if (treeDigestOf(buildMemberIndex(members)) === treeDigest) return true
  if (isComplete || !indexHash) return false
  const held = new Map(members.map(({ path, sha256 }) => [path, sha256]))
  for (const { path, sha256 } of (await loadMemberIndex(indexHash)).members) {
    if (held.get(path) !== sha256 && (held.has(path) || !isKeptOut(path))) return false
    held.delete(path)
  }
  return held.size === 0
}
