import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { isDeepStrictEqual } from 'node:util'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { buildLedgerContractJsonSchema } from './ledgerContract.ts'

const FILE = fileURLToPath(new URL('ledger-contract.schema.json', import.meta.url))

/** Writes the schema for those who check submissions elsewhere, or with `check` only tells whether it is current. */
export async function exportLedgerContract({ check = false, file = FILE } = {}): Promise<boolean> {
  const schema = buildLedgerContractJsonSchema()
  if (!check) await writeJsonFileAtomic(file, schema)
  // By what it says: the formatter breaks the lines in its own way.
  return isDeepStrictEqual(JSON.parse(await readFile(file, 'utf8')), schema)
}

if (import.meta.main && !(await exportLedgerContract({ check: process.argv.includes('--check') }))) {
  process.stderr.write(`${FILE} is out of date: run this command without --check\n`)
  process.exitCode = 1
}
