import { extname } from 'node:path'

export const FILE_KINDS = ['document', 'spreadsheet', 'image', 'video', 'code', 'other'] as const

export type FileKind = (typeof FILE_KINDS)[number]

/** The only words in which people see a kind. A spreadsheet must not sound like a table of records. */
export const FILE_KIND_LABELS: Readonly<Record<FileKind, string>> = Object.freeze({
  document: '文档',
  spreadsheet: '表格文件',
  image: '图片',
  video: '视频',
  code: '代码',
  other: '文件',
})

const EXTENSIONS = {
  spreadsheet: ['.xlsx', '.xlsm', '.xls', '.csv'],
  document: ['.docx', '.doc', '.md', '.pdf', '.txt', '.pptx', '.rtf'],
  image: ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp', '.svg'],
  video: ['.mp4', '.webm', '.mov', '.mkv', '.avi', '.m4v'],
  code: [
    ...['.js', '.mjs', '.cjs', '.jsx', '.ts', '.tsx', '.py', '.sh', '.html', '.htm', '.css', '.json'],
    ...['.yaml', '.yml', '.sql', '.java', '.go', '.rs', '.rb', '.php', '.c', '.cpp', '.h'],
  ],
} as const

const kindOfExtension = new Map<string, FileKind>(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.map((extension) => [extension, kind as FileKind]),
  ),
)

/** In lower case with its dot; empty for a name like `README` or `.bashrc`. */
export function fileExtension(path: unknown): string {
  return extname(String(path ?? '')).toLowerCase()
}

/** What kind of file a path names, by its extension alone. */
export function classifyFileKind(path: unknown): FileKind {
  return kindOfExtension.get(fileExtension(path)) ?? 'other'
}

/** The three kinds that the evidence lines of a run speak of; null for every other file. */
export function classifyEvidenceKind(path: unknown): 'spreadsheet' | 'document' | 'image' | null {
  const kind = classifyFileKind(path)
  return kind === 'spreadsheet' || kind === 'document' || kind === 'image' ? kind : null
}

export function fileKindLabel(kind: unknown): string {
  return FILE_KINDS.includes(kind as FileKind) ? FILE_KIND_LABELS[kind as FileKind] : FILE_KIND_LABELS.other
}
