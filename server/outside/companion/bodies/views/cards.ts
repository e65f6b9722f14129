/*
 * Turns one stored row into the card that a body's list shows, and adds a summary of its files
 * where that body may fetch them.
 */
import type { BodyItem, ItemKind } from '../../../../../contracts/body/item.ts'
import { rowToFact } from '../../items/itemFact.ts'
import { lineOf } from '../../now/lines.ts'
import { cardOfItem } from '../../now/project.ts'
import type { Promises } from '../../now/promises.ts'
import { manifestOf } from '../files/manifest.ts'
import { allow } from '../gate.ts'
import type { EffectiveDeclaration } from '../kinds.ts'
import type { OrgPolicyOf } from '../orgPolicy.ts'
import type { ItemForBodies } from './itemsForBodies.ts'

export interface CardParts {
  readPromise: Promises['readPromise']
  orgOf: OrgPolicyOf
}

/** The row of an item in a body's list. */
export function createCards({ readPromise, orgOf }: CardParts) {
  const canFetch = (ownerUserId: string, effective: EffectiveDeclaration) =>
    allow('fetch', effective, { org: orgOf(ownerUserId) }).ok

  return {
    canFetch,

    cardOf(row: ItemForBodies, effective: EffectiveDeclaration): BodyItem {
      const { item_id: itemId, revision } = row
      const kind = row.kind as ItemKind
      const item = { ...rowToFact(row), itemId, kind, revision, seq: row.seq }
      const seen = { seenRevision: row.seen_revision, seenAt: row.seen_at, seenOn: row.seen_on }
      // A promise is looked up for a work alone; for the other kinds the card is built with null.
      const card = cardOfItem(
        item,
        { ...seen, ozaLine: lineOf(row) },
        kind === 'work' ? readPromise(row) : null,
      )
      // Without the right to fetch, the card looks the same as one of an item without files. A row
      // that has no manifest counts as having none, too.
      const files = canFetch(row.owner_user_id, effective) ? (manifestOf(row)?.files ?? []) : []
      if (files.length === 0) return card
      // Three files of the kinds a, b, a give count 3 and kinds [a, b].
      return { ...card, files: { count: files.length, kinds: [...new Set(files.map(({ kind }) => kind))] } }
    },
  }
}
