const EXTENSIONS = {
  spreadsheet: ['xlsx', 'xls', 'csv'],
  document: ['docx', 'doc'],
  presentation: ['pptx', 'ppt'],
  pdf: ['pdf'],
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'heic'],
  text: ['txt', 'md'],
} as const

/** The kinds of file that a device can open; none of them runs anything. */
export const FILE_KINDS = Object.freeze([
  'spreadsheet',
  'document',
  'presentation',
  'pdf',
  'image',
  'text',
] as const satisfies (keyof typeof EXTENSIONS)[])
export type BodyFileKind = (typeof FILE_KINDS)[number]

/** The kind by the name's extension; null for a file that stays on the computer. */
export function fileKindOf(name: string): BodyFileKind | null {
  const extension = /\.([a-z]+)$/i.exec(name)?.[1]?.toLowerCase() ?? ''
  return FILE_KINDS.find((kind) => (EXTENSIONS[kind] as readonly string[]).includes(extension)) ?? null
}
