/*
 * Hands the ledger contract's JSON Schema to the shared exporter, by default for a file beside
 * this module, and starts the export only when the module is run directly, so that tests can
 * import it.
 */
import { fileURLToPath } from 'node:url'
import { exportSchema, runSchemaExport } from '../../../base/data/exportSchema.ts'
import { buildLedgerContractJsonSchema } from './ledgerContract.ts'

const FILE = fileURLToPath(new URL('ledger-contract.schema.json', import.meta.url))

/** For those who check submissions elsewhere. */
export const exportLedgerContract = ({ check = false, file = FILE } = {}): Promise<boolean> =>
  exportSchema(buildLedgerContractJsonSchema(), { check, file })

if (import.meta.main) await runSchemaExport(exportLedgerContract)
