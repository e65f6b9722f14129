/*
 * Records which files a closed item has brought, once for each revision. Both ways in, a single
 * item and the sweep, go through register, which asks the item's source for candidates and stores
 * the manifest built from them together with its revision. An item whose source has no answer yet
 * stays due, and a later sweep asks again. The owner's devices hear of it only when there are
 * files to tell of, or were before.
 */
import { randomBytes } from 'node:crypto'
import type { ItemKind } from '../../../../contracts/body/item.ts'
import { parseJson } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { AttentionRow, CompanionStore, ItemRow } from '../store/index.ts'
import { createReadContext, type ItemSource } from './itemSource.ts'
import { buildFileManifest, type FileManifest } from './outputFiles.ts'

/** Writes down once for each revision of a closed item what it has brought. */
export interface FileManifests {
  /** True when it has written. Never fails. */
  register(itemId: string): Promise<boolean>
  /** The same for those whose files weren't settled when they closed; answers how many have them now. */
  sweep(): Promise<number>
}

interface Parts {
  store: CompanionStore
  sources: readonly ItemSource[]
  isSystemPath(path: string): boolean
  /** The owner's devices have something to fetch. */
  onChanged(ownerUserId: string): void
  log: Log
  now(): number
}

/** Devices are told of nothing older. */
const RETAIN_MS = 30 * 24 * 60 * 60_000
const SWEPT_AT_ONCE = 20

type ClosedItem = Pick<ItemRow, 'item_id' | 'kind' | 'owner_user_id'> &
  Pick<AttentionRow, 'revision' | 'files' | 'files_revision'>

/**
 * IS NOT also compares null: a row without any manifest yet has files_revision null and is due,
 * while <> would leave it out. Revision 3 with files_revision 2 is due again, 3 with 3 is not.
 */
const CLOSED = `
  SELECT item_id, kind, owner_user_id, revision, files, files_revision
  FROM tp_items JOIN tp_attention USING (item_id) WHERE phase = 'closed' AND files_revision IS NOT revision
`

export function createFileManifests(parts: Parts): FileManifests {
  const { store, log, now } = parts
  const sources = parts.sources.filter(({ files }) => files)
  // Items being written in this process; a second call for one of them answers false at once
  // instead of waiting.
  const underWay = new Set<string>()
  /** Not asked again before the others had their turn. */
  let sweptLast = new Set<string>()

  const find = (itemId: string) => store.prepare<ClosedItem>(`${CLOSED} AND item_id = ?`).get(itemId)
  const fileIdOf = () => `fil_${randomBytes(12).toString('base64url')}`

  async function write(item: ClosedItem): Promise<boolean> {
    const { item_id: itemId, revision } = item
    const source = sources.find(({ kind }) => kind === item.kind)
    const candidates = await source?.files?.(itemId.slice(item.kind.length + 1), createReadContext())
    // Nothing is written, so files_revision stays behind and the item remains due.
    if (!candidates) return false
    const manifest = buildFileManifest(candidates, { fileIdOf, isSystemPath: parts.isSystemPath })
    // Going from some files to none is news as well. From none to none isn't, and devices needn't
    // fetch the item again.
    const isNews = hasAny(manifest) || hasAny(parseJson(item.files ?? '') as FileManifest | undefined)
    // The source was awaited, so the row is read again in the same transaction that writes. It is
    // also missed when this revision has got its manifest meanwhile.
    const isWritten = store.inTransaction(() => {
      // Meanwhile it may have been taken up again.
      if (find(itemId)?.revision !== revision) return false
      // Setting files_revision takes the item out of CLOSED. News draws a new seq, by which
      // devices find the change; otherwise null is passed and coalesce keeps the old one.
      store
        .prepare(
          'UPDATE tp_attention SET files = ?, files_revision = revision, seq = coalesce(?, seq) WHERE item_id = ?',
        )
        .run(JSON.stringify(manifest), isNews ? store.nextSeq() : null, itemId)
      return true
    })
    // Told after the transaction, when the new manifest can be read.
    if (isWritten && isNews) parts.onChanged(item.owner_user_id)
    return isWritten
  }

  async function register(itemId: string): Promise<boolean> {
    if (underWay.has(itemId)) return false
    underWay.add(itemId)
    try {
      const item = find(itemId)
      return item ? await write(item) : false
    } catch (error) {
      log.warn('[Touchpoints] file manifest failed', itemId, messageOf(error))
      return false
    } finally {
      underWay.delete(itemId)
    }
  }

  return {
    register,
    async sweep() {
      const kinds: ItemKind[] = sources.map(({ kind }) => kind)
      // The latest closed come first, without those already asked in this round. If 45 are due and
      // none settles, three sweeps take 20, 20 and 5; the short one ends the round.
      const due = store
        .prepare<{ item_id: string }>(`
          ${CLOSED} AND closed_at >= ? AND kind IN (SELECT value FROM json_each(?))
            AND item_id NOT IN (SELECT value FROM json_each(?))
          ORDER BY closed_at DESC LIMIT ${SWEPT_AT_ONCE}
        `)
        .all(new Date(now() - RETAIN_MS).toISOString(), JSON.stringify(kinds), JSON.stringify([...sweptLast]))
      let count = 0
      // One after another; register answers false on failure, so one bad item doesn't stop the
      // rest.
      for (const { item_id: itemId } of due) if (await register(itemId)) count++
      // All of them were asked once: from the beginning.
      sweptLast =
        due.length < SWEPT_AT_ONCE ? new Set() : new Set([...sweptLast, ...due.map((it) => it.item_id)])
      return count
    },
  }
}

/**
 * Skipped files count, too: a manifest with nothing but those still has something to tell.
 */
const hasAny = (manifest: FileManifest | undefined) =>
  Boolean(manifest && manifest.files.length + manifest.skipped.length > 0)
