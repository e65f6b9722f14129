/*
 * Carries the verdicts of a committed round into the ledger, and later counts what the ledger
 * holds for a board. emitVerdictFacts sees to the fact type first, then hands the rows one by one
 * to writeFact, which records, corrects, voids or skips and names the outcome for the receipt.
 * Writing and summarising hang on the same two marks: a confirmation reference that starts with
 * OWN_REF, and a reference of kind RECEIPT. An active fact with neither mark is not corrected or
 * voided here. A throw while writing is logged and counted as skipped; one while summarising gives
 * null.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { canonicalJson } from '../../../../base/data/canonicalJson.ts'
import { recordOf } from '../../../../base/data/jsonValues.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { UserId } from '../../../../base/installation/userId.ts'
import type { Log } from '../../../../base/log.ts'
import type { Fact, Ledger } from '../../../ledger/index.ts'
import type { VerdictSource } from '../manifest.ts'
import { type LedgerSink, valueAt } from './ledgerSink.ts'
import type { ReviewBoard, VerdictEntry } from './reviewBoard.ts'
import type { CommittedRound } from './reviewBoards.ts'

export interface VerdictFactsNeeds {
  ledger: Pick<
    Ledger,
    | 'isLedgerEnabled'
    | 'getFactType'
    | 'registerFactType'
    | 'backfillFactTypeFieldHints'
    | 'findActiveFact'
    | 'recordFact'
    | 'correctFact'
    | 'voidFact'
    | 'buildFactCite'
    | 'recordFactReferences'
    | 'listFactReferences'
    | 'listFactsByConfirmationRefPrefix'
    | 'listFactsByReference'
    | 'getFactChainHead'
  >
}

type Count = 'recorded' | 'corrected' | 'voided' | 'duplicate' | 'skipped'

/**
 * In a summary `duplicate` and `skipped` stay 0 and `findingId` is null, because there the numbers
 * come from stored facts and not from rows.
 */
interface Receipt extends Record<Count, number> {
  factType: string
  facts: { findingId: string | null; factId: string; status: Fact['status']; cite: string | null }[]
}

const MAX_RECEIPT_FACTS = 50
const MOST_LISTED = 500
/**
 * This and OWN_REF are stored with the facts and searched for again, so a changed value would
 * leave earlier facts unrecognised as the board's own.
 */
const RECEIPT = 'finding_review_receipt'
const OWN_REF = 'finding-review:'

/**
 * Writes the verdicts of boards that ask for it into the organisation's ledger. A side path: whatever fails here costs
 * an entry of the ledger, never a verdict.
 */
export function createVerdictFacts(log: Log, needs: VerdictFactsNeeds) {
  /** Whose it is can't be told by its subject: a person or another skill may keep facts about the same. */
  const isOwn = (fact: Fact) =>
    fact.confirmationRef.startsWith(OWN_REF) ||
    needs.ledger.listFactReferences(fact.id).some(({ sourceKind }) => sourceKind === RECEIPT)

  const toReceiptFact = (fact: Fact, findingId: string | null) => ({
    findingId,
    factId: fact.id,
    status: fact.status,
    cite: needs.ledger.buildFactCite(fact).cite,
  })

  function prepareFactType(sink: LedgerSink): void {
    const { factType: type, fieldHints, description, originRef, skillRef, subjectKeyFrom } = sink
    // A known type isn't registered again; at most its field hints are passed on.
    if (needs.ledger.getFactType(type)) {
      if (fieldHints)
        needs.ledger.backfillFactTypeFieldHints({ type, fieldHints, actor: originRef ?? skillRef ?? null })
      return
    }
    needs.ledger.registerFactType({
      type,
      description: description ?? `由核验台判定回流声明的科目（${type}）`,
      subjectKeyRule: subjectKeyFrom,
      fieldHints,
      origin: 'skill',
      originRef: originRef ?? skillRef?.replace(/@v?\d[\w.+-]*$/, '') ?? null,
    })
  }

  // The outcome depends on whether the sink takes the verdict, whether the subject has an active
  // fact, and whose that is. With a sink that takes `confirmed`, a first confirmation is recorded,
  // a later one with another payload corrects it, and a change to `dismissed` voids it.
  function writeFact(
    { artifactId, findings }: ReviewBoard,
    sink: LedgerSink,
    entry: VerdictEntry,
    source: VerdictSource,
  ): { count: Count; fact?: Fact } {
    const values = findings.find(({ id }) => id === entry.findingId)?.sinkValues ?? {}
    // A finding that isn't on the board, or has no value under `subjectKeyFrom`, gives an empty
    // key and is skipped. A 0 is a value and becomes the key `0`.
    const subjectKey = String(values[sink.subjectKeyFrom] ?? '').trim()
    if (subjectKey === '') return { count: 'skipped' }
    const sourceRef = `${OWN_REF}${artifactId}`
    const { workspaceId, sessionActor } = source
    /** By it later rounds, and whoever opens the board, know the fact for one of its own. */
    const refer = ({ factId }: { factId: string }) =>
      void needs.ledger.recordFactReferences({
        factIds: factId,
        sourceKind: RECEIPT,
        sourceRef,
        workspaceId,
        userId: recordOf(sessionActor).userId as UserId,
      })
    // With `||` an empty string falls back just as null does. Artifact `a1` in round 2 then gets
    // `finding-review:a1#round2`, which isOwn and the summary's prefix search recognise. Where the
    // caller brings its own reference, the link made by `refer` marks the fact instead.
    const stamp = {
      actorKind: 'human',
      confirmedBy: source.confirmedBy || sourceRef,
      confirmationRef: source.confirmationRef || `${sourceRef}#round${entry.round}`,
      workspaceId,
      skillRef: sink.skillRef,
      auditContext: { sessionActor },
      linkInTransaction: refer,
    }
    const active = needs.ledger.findActiveFact({ factType: sink.factType, subjectKey })
    // Has to be settled before `refer` runs: the reference that it writes would itself make isOwn
    // true.
    const isActiveOwn = active !== null && isOwn(active)
    // It may come from another board of the same matter.
    if (isActiveOwn) refer({ factId: active.id })
    if (!sink.verdicts.includes(entry.verdict)) {
      if (!isActiveOwn) return { count: 'skipped' }
      const reason = `verdict retracted to ${entry.verdict} at revision ${entry.revision}`
      const { confirmedBy: voidedBy, confirmationRef, auditContext } = stamp
      const voided = needs.ledger.voidFact({
        factId: active.id,
        voidedBy,
        reason,
        confirmationRef,
        auditContext,
      })
      return voided.ok ? { count: 'voided', fact: voided.fact } : { count: 'skipped' }
    }
    // A path such as `verdict.note` is read from the row, wrapped so that its prefix resolves; any
    // other path is one whole key of the finding's values.
    const fields = Object.entries(sink.payloadFields).map(([key, path]) => [
      key,
      path.startsWith('verdict.') ? valueAt({ verdict: entry }, path) : values[path],
    ])
    const payload = Object.fromEntries(fields.filter(([, value]) => value !== undefined))
    // An equal payload goes to recordFact as well, whose answer tells a repeat from a new fact, so
    // a resubmitted verdict is not treated as a correction.
    if (!active || canonicalJson(active.payload) === canonicalJson(payload)) {
      const written = needs.ledger.recordFact({ ...stamp, factType: sink.factType, subjectKey, payload })
      if (!written.ok) return { count: 'skipped' }
      return { count: written.duplicate ? 'duplicate' : 'recorded', fact: written.fact }
    }
    // The payloads differ here, so somebody else's fact stays as it is and the verdict is not
    // entered.
    if (!isActiveOwn) return { count: 'skipped' }
    const reason = `verdict changed to ${entry.verdict} at revision ${entry.revision}`
    const corrected = needs.ledger.correctFact({ ...stamp, factId: active.id, payload, reason })
    return corrected.ok ? { count: 'corrected', fact: corrected.fact } : { count: 'skipped' }
  }

  return {
    /** Null where there is nothing to do with the ledger. */
    async emitVerdictFacts({ board, rows }: CommittedRound, source: VerdictSource): Promise<Receipt | null> {
      const sink = board.ledgerSink
      if (!sink || rows.length === 0 || !needs.ledger.isLedgerEnabled()) return null
      const receipt = emptyReceipt(sink)
      try {
        // Comes before the rows because their facts are written under this type; if it throws, no
        // row is tried.
        prepareFactType(sink)
      } catch (error) {
        log.warn('[evidence.finding-review] The ledger does not take this account:', messageOf(error))
        return { ...receipt, skipped: rows.length }
      }
      for (const entry of rows) {
        // Each waits for the disk, and there may be hundreds.
        await nextTurn()
        try {
          const { count, fact } = writeFact(board, sink, entry, source)
          receipt[count]++
          // The cap is on the list alone: after 120 written rows the counts cover 120 and `facts`
          // holds 50.
          if (fact && receipt.facts.length < MAX_RECEIPT_FACTS) {
            receipt.facts.push(toReceiptFact(fact, entry.findingId))
          }
        } catch (error) {
          receipt.skipped++
          log.warn('[evidence.finding-review] A verdict did not get into the ledger:', messageOf(error))
        }
      }
      return receipt
    },

    /** What stands in the ledger for a board today, whoever has corrected it since. */
    summarizeReviewLedger({ artifactId, ledgerSink }: ReviewBoard): Receipt | null {
      if (!ledgerSink || !artifactId || !needs.ledger.isLedgerEnabled()) return null
      try {
        const sourceRef = `${OWN_REF}${artifactId}`
        const limit = MOST_LISTED
        // The `#round` ending keeps board `a1` from matching the facts of `a10`. The second search
        // finds facts confirmed under a caller's own reference. Each has its own limit, so beyond
        // that the counts are partial.
        const written = [
          ...needs.ledger.listFactsByConfirmationRefPrefix(`${sourceRef}#round`, { limit }),
          ...needs.ledger.listFactsByReference({ sourceKind: RECEIPT, sourceRef, limit }),
        ]
        const facts = new Map(written.map((fact) => [fact.id, fact]))
        // A superseded fact whose id is in here has its successor in the list already. Otherwise
        // the head of its chain is fetched, so that the correction is counted too.
        const replaced = new Set([...facts.values()].map(({ supersedesId }) => supersedesId))
        for (const fact of written) {
          if (fact.status !== 'superseded' || replaced.has(fact.id)) continue
          const head = needs.ledger.getFactChainHead(fact.id)
          if (head) facts.set(head.id, head)
        }
        const receipt = emptyReceipt(ledgerSink)
        for (const fact of facts.values()) {
          if (fact.status === 'superseded') continue
          // A chain counts once, by its last fact: A corrected to B and then to C is one
          // `corrected`. Voided is asked first, since a voided fact can have a predecessor too.
          receipt[fact.status === 'voided' ? 'voided' : fact.supersedesId ? 'corrected' : 'recorded']++
          if (receipt.facts.length < MAX_RECEIPT_FACTS) receipt.facts.push(toReceiptFact(fact, null))
        }
        return receipt
      } catch (error) {
        log.warn('台账摘要读取失败，核验台状态照常返回', { artifactId, error: messageOf(error) })
        return null
      }
    },
  }
}

const emptyReceipt = ({ factType }: LedgerSink): Receipt => ({
  factType,
  recorded: 0,
  corrected: 0,
  voided: 0,
  duplicate: 0,
  skipped: 0,
  facts: [],
})
