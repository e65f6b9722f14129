import type { Log } from '../../../base/log.ts'
import type { DatasetCatalogue } from '../catalogue/datasetCatalogue.ts'
import type { ConfirmationLinks } from '../links/confirmationLinks.ts'
import type { RecordHistory } from '../reads/recordHistory.ts'
import type { RecordLookups } from '../reads/recordLookups.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import type { WriteGate } from '../writes/writeGate.ts'
import type { Quietly } from './quietly.ts'

/** What everything here stands on: the records, and a way to read them where no answer may fail by it. */
export interface RecordsLayer
  extends DatasetCatalogue,
    WriteGate,
    ConfirmationLinks,
    RecordLookups,
    RecordHistory {
  records: RecordsDatabase
  quietly: Quietly
  log: Log
}
