import type { PaperBlock } from '../../../../../contracts/body/paper.ts'
import { parseJson } from '../../../../base/data/jsonValues.ts'
import { clipLetters } from '../../../../base/text/clipText.ts'
import type { FileEntry, FileManifest } from '../../items/outputFiles.ts'
import type { ItemForBodies } from '../views/itemsForBodies.ts'

const NAMES_MAX = 3
const NAME_CHARS = 60

type OfItem = Pick<ItemForBodies, 'phase' | 'revision' | 'files' | 'files_revision'>

/** What the item has brought at its present revision; null before that is known. */
export function manifestOf({ phase, revision, files, files_revision }: OfItem): FileManifest | null {
  if (phase !== 'closed' || files_revision !== revision) return null
  return (parseJson(files ?? '') as FileManifest | undefined) ?? null
}

/** Of a file a body hears its name and how large it is, never where it lies. */
export function fileBlocksOf(manifest: FileManifest | null, canFetch: boolean): PaperBlock[] {
  if (!manifest) return []
  const offered = canFetch ? manifest.files : []
  const away = [...(canFetch ? [] : manifest.files), ...manifest.skipped].map(({ name }) => name)
  return [
    ...offered.map(({ fileId, name, mime, bytes, preview }: FileEntry) => ({
      type: 'file' as const,
      fileId,
      name,
      mime,
      bytes,
      preview,
    })),
    ...(away.length > 0 ? [{ type: 'paragraph' as const, text: sayWhereTheyAre(away) }] : []),
  ]
}

function sayWhereTheyAre(names: string[]): string {
  const first = names.slice(0, NAMES_MAX).map((name) => `「${clipLetters(name.trim(), NAME_CHARS)}」`)
  const more = names.length > NAMES_MAX ? `等 ${names.length} 个文件` : ''
  return `${first.join('')}${more}回电脑看。`
}
