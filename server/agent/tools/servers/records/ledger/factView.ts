import { describeFactInUserWords } from '../../../../../../contracts/records/factWording.ts'
import { describeRecordConclusion } from '../../../../../../contracts/records/recordConclusion.ts'
import type { FactRecordBlock } from '../../../../../records/datasets/confirmation/factRecordBlocks.ts'
import { type NameOf, signerNameOf } from '../../../../../records/ledger/actorNames.ts'
import { buildFactCite } from '../../../../../records/ledger/cites/factCites.ts'
import type { Fact } from '../../../../../records/ledger/facts/fact.ts'
import type { LedgerServerNeeds } from './ledgerSession.ts'

/** A fact as the model gets it. Its whole hashes would only cost tokens: the fingerprint stands for them. */
export function showFact({ contentHash: _, boundRecordHash: __, ...fact }: Fact) {
  return { ...fact, ...buildFactCite(fact) }
}

/** How the facts of a query are shown: with what to tell the user of each, and the record that it confirms. */
export function createShowFacts(
  { datasets }: Pick<LedgerServerNeeds, 'datasets'>,
  nameOf: NameOf,
  workspaceNames: ReadonlyMap<string, string>,
) {
  return (facts: readonly Fact[]) => {
    const bound = datasets.buildFactRecordBlocks(facts.map(({ id }) => id))
    return facts.map((fact) => {
      // A record stays bound to the fact that confirmed it first, also when another stands in its place.
      const record = bound.get(fact.id) ?? (fact.supersedesId ? datasets.buildFactRecordBlock(fact.id) : null)
      const { workspaceId } = fact
      return {
        ...showFact(fact),
        ...(workspaceId && { workspaceDisplayName: workspaceNames.get(workspaceId) ?? workspaceId }),
        inUserWords: describeFactInUserWords(fact, signerNameOf(fact, nameOf)),
        ...(record && { record: showRecord(record) }),
      }
    })
  }
}

function showRecord(record: FactRecordBlock) {
  const { state, coversCurrent, confirmedRevision, currentRevision: revision } = record
  const { usable, sentence } = describeRecordConclusion({ state, coversCurrent, confirmedRevision, revision })
  return { ...record, usableAsConclusion: usable, inUserWords: { conclusion: sentence } }
}
