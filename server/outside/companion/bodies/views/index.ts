import { SYNC_PAGE_MAX } from '../../../../../contracts/body/bodyProtocol.ts'
import type { BodyItem, BodyItemDetail, ItemKind } from '../../../../../contracts/body/item.ts'
import type { NoticeDisplay } from '../../../../../contracts/body/notification.ts'
import { type Now, PUBLIC_NOW_KEYS, type PublicNow } from '../../../../../contracts/body/now.ts'
import type { TipKind } from '../../../../../contracts/body/paper.ts'
import type { SayResult } from '../../../../../contracts/body/say.ts'
import type { BodySync } from '../../../../../contracts/body/sync.ts'
import {
  type Validated,
  validateDisplay,
  validateItemDetail,
  validateNow,
  validatePublicNow,
  validateSync,
} from '../../../../../contracts/body/validators.ts'
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { PaperText } from '../../items/itemSource.ts'
import { refusal } from '../../refusal.ts'
import type { CompanionStore } from '../../store/index.ts'
import { fileBlocksOf, manifestOf } from '../files/manifest.ts'
import { canReadContent } from '../gate.ts'
import type { EffectiveDeclaration } from '../kinds.ts'
import type { BodyRecord } from '../registry.ts'
import { type CardParts, createCards } from './cards.ts'
import { displayOf } from './display.ts'
import type { ItemForBodies, ItemsForBodies } from './itemsForBodies.ts'
import { paperOf } from './paper.ts'

const RETAIN_MS = 30 * 24 * 3_600_000
/** Whoever shows a notice on a phone has a few seconds in all. */
const DISPLAY_RECONCILE_MS = 2000

interface Parts extends CardParts {
  store: CompanionStore
  items: ItemsForBodies
  nowOf(ownerUserId: string, options: { homeBase: boolean }): Now
  /** The whole text of an item's page, as its source has it. */
  textOf(kind: ItemKind, key: string): Promise<PaperText | null>
  tipFor(
    ownerUserId: string,
    effective: EffectiveDeclaration,
    item: BodyItemDetail,
  ): { kind: TipKind; text: string } | null
  /** What became of the things said on this body, until it has confirmed that. */
  sayResultsOf(bodyId: string): SayResult[]
  /** Reads one item anew where it is kept. */
  reconcileOne(kind: string, key: string): Promise<unknown>
  log: Log
  now(): number
}

export type BodyViews = ReturnType<typeof createBodyViews>

/** What a body may read. Nothing in here changes anything. */
export function createBodyViews({ store, items, log, ...parts }: Parts) {
  const cards = createCards(parts)

  /** A fault of ours, and worth a line; what is told may be useful all the same. */
  function checked<Value>(
    label: string,
    value: Value,
    validate: (value: unknown) => Validated<unknown>,
  ): Value {
    const validated = validate(value)
    if (!validated.ok) {
      log.warn('[Touchpoints] outgoing body payload off contract:', label, validated.issues.slice(0, 5))
    }
    return value
  }

  function requireItem({ ownerUserId, effective }: BodyRecord, itemId: string) {
    if (!canReadContent(effective)) throw refusal('capability_denied')
    const row = items.find(ownerUserId, itemId)
    if (!row) throw refusal('not_found')
    return { row, card: cards.cardOf(row, effective) }
  }

  /** The whole text; null where it is lost. */
  async function readText({ itemId, kind }: BodyItem): Promise<PaperText | null> {
    try {
      return await parts.textOf(kind, itemId.slice(kind.length + 1))
    } catch (error) {
      log.warn('[Touchpoints] page not read:', itemId, messageOf(error))
      return null
    }
  }

  function now({ ownerUserId, effective }: Pick<BodyRecord, 'ownerUserId' | 'effective'>): Now | PublicNow {
    const whole = parts.nowOf(ownerUserId, { homeBase: effective.homeBase })
    if (canReadContent(effective)) return checked('now', whole, validateNow)
    const shown = Object.fromEntries(PUBLIC_NOW_KEYS.map((key) => [key, whole[key]])) as PublicNow
    return checked('now-public', shown, validatePublicNow)
  }

  const epoch = () => store.readMeta('ledger_epoch') ?? ''

  return {
    now,
    epoch,
    maxSeqOf: items.maxSeqOf,

    sync(body: BodyRecord, since: number, knownEpoch: string): BodySync {
      const { ownerUserId, effective, bodyId } = body
      if (!canReadContent(effective)) throw refusal('capability_denied')
      // A number that was never given comes from a database that has since been replaced by an older copy.
      const isFull = knownEpoch !== epoch() || since > Number(store.readMeta('seq'))
      const start = isFull ? 0 : since
      const closedSince = new Date(parts.now() - RETAIN_MS).toISOString()
      const rows = items.listAfter(ownerUserId, start, closedSince, SYNC_PAGE_MAX)
      const sync = {
        epoch: epoch(),
        seq: rows.at(-1)?.seq ?? start,
        full: isFull,
        now: now(body) as Now,
        items: rows.map((row) => cards.cardOf(row, effective)),
        removed: [],
        sayResults: parts.sayResultsOf(bodyId),
      }
      return checked('sync', sync, validateSync)
    },

    async item(body: BodyRecord, itemId: string): Promise<BodyItemDetail> {
      const before = requireItem(body, itemId)
      const text = pageModeOf(before.row, before.card) === 'native' ? await readText(before.card) : null
      // It may have changed, or been deleted, while its text was read.
      const { row, card } = requireItem(body, itemId)
      const isSame = row.revision === before.row.revision
      const mode = pageModeOf(row, card)
      const detail: BodyItemDetail = { ...card, page: { mode }, paper: null }
      if (mode === 'native') {
        const files = fileBlocksOf(manifestOf(row), cards.canFetch(body.ownerUserId, body.effective))
        const tip = parts.tipFor(body.ownerUserId, body.effective, detail)
        detail.paper = { ...paperOf(card, isSame ? text : null, files), ...(tip && { tip }) }
      }
      return checked('item', detail, validateItemDetail)
    },

    async display(body: BodyRecord, itemId: string, requested: number | null): Promise<NoticeDisplay> {
      if (body.effective.wake !== 'envelope_fetch') throw refusal('capability_denied')
      const { kind } = requireItem(body, itemId).card
      // The notice may come when its source has gone on.
      const reading = parts.reconcileOne(kind, itemId.slice(kind.length + 1))
      await withTimeout(reading, DISPLAY_RECONCILE_MS).catch((error) =>
        log.warn('[Touchpoints] display reconcile failed:', messageOf(error)),
      )
      const { row, card } = requireItem(body, itemId)
      const display = displayOf(row, card, requested, {
        purpose: items.lastPurpose(row),
        unseenLate: parts.readPromise(row)?.unseenLate === true,
      })
      if (!validateDisplay(display).ok) throw refusal('instance_busy')
      return display
    },
  }
}

/** Files stay within reach where the text is lost. */
const pageModeOf = (row: ItemForBodies, { page }: BodyItem): BodyItem['page']['mode'] =>
  page.mode === 'none' && manifestOf(row)?.files.length ? 'native' : page.mode
