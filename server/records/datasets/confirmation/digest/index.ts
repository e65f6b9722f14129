/*
 * Wires the builders of organisation facts together and returns them as one object. The citation
 * part is made first, because the describer and the organisation resolver it yields go into the
 * parts made after it. The memory reader likewise has to exist before the digest builder that
 * calls it. The facts added to a question are built from the same digest builder and citation
 * block builder that callers get directly, so both routes give the same wording.
 */
import type { RecordReferences } from '../recordReferences.ts'
import type { RecordsLayer } from '../recordsLayer.ts'
import {
  type BuildCiteStatusBlock,
  type CiteStatusNeeds,
  createBuildCiteStatusBlock,
  createCiteStatus,
  type DescribeCiteTokens,
} from './citeStatus.ts'
import { createMemoryReader, type MemoryCountsNeeds } from './memoryCounts.ts'
import { type BuildMivoAskOrgFacts, createBuildMivoAskOrgFacts } from './mivoAskFacts.ts'
import {
  type BuildOrgOutputDigest,
  createBuildOrgOutputDigest,
  ORG_DIGEST_NARRATION_RULES,
  type OutputDigestNeeds,
  RECORD_STATUS_NARRATION_RULES,
  renderOrgOutputDigest,
} from './outputDigest.ts'
import { type BuildRecordStatusLookup, createBuildRecordStatusLookup } from './recordStatusLookup.ts'

/**
 * One object meets the needs of the three factories that take it; each declares only its own part.
 */
export type OrgFactsNeeds = CiteStatusNeeds & MemoryCountsNeeds & OutputDigestNeeds

/**
 * What the assistant may say of the organisation's records, in sentences made here from what is stored, so that
 * it says the same of the same record wherever it is asked.
 */
export interface OrgFacts {
  buildOrgOutputDigest: BuildOrgOutputDigest
  renderOrgOutputDigest: typeof renderOrgOutputDigest
  describeCiteTokens: DescribeCiteTokens
  buildCiteStatusBlock: BuildCiteStatusBlock
  buildRecordStatusLookup: BuildRecordStatusLookup
  buildMivoAskOrgFacts: BuildMivoAskOrgFacts
  ORG_DIGEST_NARRATION_RULES: readonly string[]
  RECORD_STATUS_NARRATION_RULES: readonly string[]
}

export function createOrgFacts(
  needs: OrgFactsNeeds,
  layer: RecordsLayer,
  references: RecordReferences,
): OrgFacts {
  const { log } = layer
  // The resolver isn't exposed in OrgFacts. The digest and the lookup both receive it, so a given,
  // null or absent orgId is read by one rule in both.
  const { describeCiteTokens, resolveOrganisation } = createCiteStatus(needs, layer, references)
  const readMemory = createMemoryReader(needs, log)
  const buildOrgOutputDigest = createBuildOrgOutputDigest(
    needs,
    layer,
    references,
    readMemory,
    resolveOrganisation,
  )
  const buildCiteStatusBlock = createBuildCiteStatusBlock(describeCiteTokens)
  return {
    buildOrgOutputDigest,
    renderOrgOutputDigest,
    describeCiteTokens,
    buildCiteStatusBlock,
    buildRecordStatusLookup: createBuildRecordStatusLookup(layer, describeCiteTokens, resolveOrganisation),
    buildMivoAskOrgFacts: createBuildMivoAskOrgFacts(buildOrgOutputDigest, buildCiteStatusBlock, log),
    ORG_DIGEST_NARRATION_RULES,
    RECORD_STATUS_NARRATION_RULES,
  }
}
