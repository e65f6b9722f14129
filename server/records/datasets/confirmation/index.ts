/*
 * Assembles everything about confirming records into one object. The parts are built from the
 * bottom up: first the layer, then standings and access, then whatever depends on them, and their
 * methods are spread into a single result. Building order matters, since each part receives the
 * earlier ones as arguments.
 */
import {
  buildRecordSourceRef,
  type ConfirmationGate,
  type ConfirmationGateNeeds,
  createConfirmationGate,
  parseRecordSourceRef,
} from './confirmationGate.ts'
import { createDatasetAccess, type DatasetAccess } from './datasetAccess.ts'
import { createDescribeRecordFully, type DescriptionNeeds } from './description.ts'
import { createOrgFacts, type OrgFacts, type OrgFactsNeeds } from './digest/index.ts'
import {
  createDrawerConfirmation,
  type DrawerConfirmation,
  type DrawerConfirmationNeeds,
} from './drawerConfirmation.ts'
import {
  createFactRecordBlocks,
  createFactRecords,
  type FactRecordBlocks,
  type FactRecordsNeeds,
} from './factRecords.ts'
import { createRecordReceipts, type RecordReceipts } from './receipts.ts'
import { createRecordReferences, type RecordReferences } from './recordReferences.ts'
import { createQuietly, type RecordsLayer } from './recordsLayer.ts'
import { createRecordView, type RecordView } from './recordView.ts'
import { createStandings, type StandingNeeds, type Standings } from './standing.ts'

/**
 * The caller supplies one object that satisfies each part's needs at once, so a new dependency of
 * a part belongs in that part's own type.
 */
export type ConfirmationNeeds = StandingNeeds &
  DescriptionNeeds &
  FactRecordsNeeds &
  ConfirmationGateNeeds &
  DrawerConfirmationNeeds &
  OrgFactsNeeds

/**
 * A record becomes a conclusion that others may rely on when a fact of the ledger confirms it. Here is how that
 * happens, and how everybody is told whether it still holds.
 */
export interface RecordConfirmation
  extends DatasetAccess,
    ConfirmationGate,
    DrawerConfirmation,
    RecordReceipts,
    FactRecordBlocks,
    RecordView,
    RecordReferences,
    OrgFacts,
    Pick<Standings, 'resolveFactChainHead'> {
  buildRecordSourceRef: typeof buildRecordSourceRef
  parseRecordSourceRef: typeof parseRecordSourceRef
}

export function createRecordConfirmation(
  needs: ConfirmationNeeds,
  below: Omit<RecordsLayer, 'quietly'>,
): RecordConfirmation {
  // Adds the quiet reader to the layer, writing to the layer's own log; the parts below expect it
  // there.
  const layer = { ...below, quietly: createQuietly(below.log) }
  const standings = createStandings(needs, layer)
  const describeRecordFully = createDescribeRecordFully(needs, layer, standings)
  const access = createDatasetAccess(layer)
  const factRecords = createFactRecords(needs, layer)
  // For wiring only. Of the standings, just resolveFactChainHead is passed on to callers, and
  // findRecordOfFact and confirmsLiveRecord stay inside.
  const parts = { ...access, ...standings, ...factRecords }
  const gate = createConfirmationGate(needs, layer, parts)
  const references = createRecordReferences(layer, parts, describeRecordFully)
  // Where two spreads share a method name, the later one wins silently, so names must stay
  // distinct across the parts.
  return {
    ...access,
    ...gate,
    ...createDrawerConfirmation(needs, layer, { ...parts, ...gate }),
    ...createRecordReceipts(layer, standings, describeRecordFully),
    ...createFactRecordBlocks(layer, factRecords, standings),
    ...createRecordView(layer, access, describeRecordFully),
    ...references,
    ...createOrgFacts(needs, layer, references),
    resolveFactChainHead: standings.resolveFactChainHead,
    buildRecordSourceRef,
    parseRecordSourceRef,
  }
}
