/*
 * Chooses at most one tip for a finished page of results and remembers the choice for each owner
 * in the store's meta. `tipFor` lets through only closed work or answers that ended well, then has
 * `find` reuse the page's tip or assign an unused kind. A failure costs only the tip, not the
 * page.
 */
import type { BodyItem } from '../../../../contracts/body/item.ts'
import { TIP_KINDS, type TipKind } from '../../../../contracts/body/paper.ts'
import { parseJson, recordOf } from '../../../base/data/jsonValues.ts'
import type { Log } from '../../../base/log.ts'
import type { CompanionStore } from '../store/index.ts'
import type { EffectiveDeclaration } from './kinds.ts'

const TIP_TEXT: Record<TipKind, string> = {
  amend: '哪里不对，按住对着这页说就行。',
  share: '下次在别的 App 里点「分享」，选 Oza，也能交给我。',
  widget: '在桌面加一个 Oza 小组件，不打开也看得到我在忙什么。',
}

/**
 * A tip is offered only to a body that was granted what the tip talks about.
 */
const IS_SUPPORTED: Record<TipKind, (body: EffectiveDeclaration) => boolean> = {
  amend: ({ senses }) => senses.includes('voice') || senses.includes('text'),
  share: ({ senses }) => senses.includes('share'),
  widget: ({ expressions }) => expressions.includes('icon_state'),
}

/** Who has found the way by themselves needs no tip. Only the phone knows of its widgets. */
const USED: Partial<Record<TipKind, string>> = {
  amend: `payload ->> '$.context.itemId' IS NOT NULL`,
  share: `payload ->> '$.via' = 'share'`,
}

/** Under a page of results, each once: what else can be done with a phone. */
export function createTips(
  { prepare, inTransaction, readMeta, writeMeta }: CompanionStore,
  isInFirstDays: (ownerUserId: string) => boolean,
  log: Log,
) {
  function find(
    ownerUserId: string,
    effective: EffectiveDeclaration,
    itemId: string,
  ): { kind: TipKind; text: string } | null {
    const key = `first_tips:${ownerUserId}`
    const assigned = recordOf(recordOf(parseJson(readMeta(key) ?? '')).assigned) as Record<string, TipKind>
    // A kind without a clause in `USED`, such as `widget`, never counts as used. The clause is
    // spliced in from that constant; the owner's id is bound.
    const isUsed = (kind: TipKind) =>
      USED[kind] !== undefined &&
      prepare(`SELECT 1 FROM tp_inbound WHERE owner_user_id = ? AND ${USED[kind]} LIMIT 1`).get(
        ownerUserId,
      ) !== undefined
    const isNew = (kind: TipKind) => !Object.values(assigned).includes(kind)
    // A page that has its tip keeps it even after the first days, when new ones are no longer
    // assigned. If page A holds `amend`, page B gets the next kind that is supported and unused,
    // or none.
    const kind =
      assigned[itemId] ??
      (isInFirstDays(ownerUserId)
        ? TIP_KINDS.find((kind) => isNew(kind) && IS_SUPPORTED[kind](effective) && !isUsed(kind))
        : undefined)
    if (!kind) return null
    // Adds to the earlier pages instead of replacing them; without them their tips would be handed
    // out again.
    if (!assigned[itemId]) writeMeta(key, JSON.stringify({ assigned: { ...assigned, [itemId]: kind } }))
    return { kind, text: TIP_TEXT[kind] }
  }

  return {
    /** The same page shows the same tip whenever it is opened. */
    tipFor(
      ownerUserId: string,
      effective: EffectiveDeclaration,
      { itemId, kind, phase, outcome }: Pick<BodyItem, 'itemId' | 'kind' | 'phase' | 'outcome'>,
    ) {
      const isResult =
        (kind === 'work' || kind === 'answer') &&
        phase === 'closed' &&
        (outcome === 'done' || outcome === 'done_review')
      if (effective.homeBase || !isResult) return null
      try {
        // Reading the assignments and writing the new one belong together; otherwise one write
        // could drop the other's.
        return inTransaction(() => find(ownerUserId, effective, itemId))
      } catch (error) {
        log.warn('[Touchpoints] tip check failed:', error)
        return null
      }
    },
  }
}
