import { readFile } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import { writeJsonFileAtomic } from '../files/atomicFile.ts'

/** Writes a schema for those who check elsewhere what they send, or with `check` only tells whether it is current. */
export async function exportSchema(
  schema: object,
  { check, file }: { check: boolean; file: string },
): Promise<boolean> {
  if (!check) await writeJsonFileAtomic(file, schema)
  // By what it says: the formatter breaks the lines in its own way.
  return isDeepStrictEqual(JSON.parse(await readFile(file, 'utf8')), schema)
}

/** The same as a command of the shell. */
export async function runSchemaExport(run: (options: { check: boolean }) => Promise<boolean>): Promise<void> {
  if (await run({ check: process.argv.includes('--check') })) return
  process.stderr.write('The schema is out of date: run this command without --check\n')
  process.exitCode = 1
}
