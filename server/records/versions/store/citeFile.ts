import { buildFileCite } from '../../ledger/cites.ts'
import type { FileObject } from './fileRecords.ts'

/** The link that stands for a file in a text: for one of its versions, or for whichever is current. */
export function citeFile(
  { id, name }: Pick<FileObject, 'id' | 'name'>,
  version?: number | null,
): { cite: string; citeHref: string } {
  // Only an id that is no file's would give none.
  return buildFileCite({ fileId: id, version, label: name }) as { cite: string; citeHref: string }
}
