import { isRecord } from '../../../../contracts/isRecord.ts'
import type { FileMaterial } from '../intentDefinition.ts'
import type { RunRequest } from '../runRequest.ts'

/** The first that holds a text stands for the file when only its MIME type tells what it is. */
const FILE_FIELDS = ['path', 'filePath', 'relativePath', 'absolutePath', 'name', 'fileName', 'filename']
const MIME_FIELDS = ['mimeType', 'mime_type', 'contentType', 'mediaType', 'type']
/** Up to a bracket or quotation mark that nothing closes: 把【订单.csv】导出 names 订单.csv. */
const WRAPPER = /^.*["'([{（［【〔《〈「『“‘](?=[^"'([{（［【〔《〈「『“‘)\]}）］】〕》〉」』”’]*$)/s

export interface InputFiles {
  refs: string[]
  /** Files that declare what they are. */
  typed: { mimeType: string; ref: string }[]
}

export function rawTaskText(run: RunRequest): string {
  return run.userMessage ?? ''
}

export function normalizeTaskText(run: RunRequest): string {
  return normalizeText(run.userMessage)
}

/** The task as the caller named it, unchanged. */
export function getExplicitTaskIntentValue(run: RunRequest): string | null {
  const values = [run.taskIntent, run.task?.intent, run.executionPolicy?.taskIntent, run.automationKind]
  return values.find((value) => normalizeText(value) !== '') ?? null
}

export function collectInputFiles(run: RunRequest): InputFiles {
  const files: InputFiles = { refs: [], typed: [] }
  for (const item of [run.inputFiles, run.selectedFiles, run.attachments, run.images].flat(Infinity)) {
    if (typeof item === 'string') files.refs.push(item)
    if (!isRecord(item)) continue
    const refs = FILE_FIELDS.map((field) => item[field]).filter(isText)
    files.refs.push(...refs)
    for (const field of MIME_FIELDS) {
      const mimeType = normalizeMimeType(item[field])
      if (mimeType) files.typed.push({ mimeType, ref: refs[0] ?? mimeType })
    }
  }
  return files
}

/** The files of a run, and again those of a declared MIME type. */
export function collectInputFileRefs(
  files: InputFiles,
  { mimeTypes = [] }: { mimeTypes?: readonly string[] },
): { refs: string[]; mimeRefs: string[] } {
  const ofType = files.typed.filter(({ mimeType }) => mimeTypes.includes(mimeType))
  return { refs: files.refs, mimeRefs: ofType.map(({ ref }) => ref) }
}

/** Whether a run has a file of these kinds, if only by name in its message. */
export function hasMaterial(files: InputFiles, rawText: string, material: FileMaterial): boolean {
  const { refs, mimeRefs } = collectInputFileRefs(files, material)
  const isDeclared = (ref: string) => material.extensions.includes(normalizeExtension(ref))
  return (
    refs.some(isDeclared) ||
    mimeRefs.length > 0 ||
    extractReferencedFileRefs(rawText, material.textPattern).some(isDeclared)
  )
}

export function extractReferencedFileRefs(text: string, textPattern: RegExp | null | undefined): string[] {
  if (!(textPattern instanceof RegExp)) return []
  const { source, flags } = textPattern
  const search = new RegExp(source, flags.includes('g') ? flags : `${flags}g`)
  return [...text.matchAll(search)].map(([match]) => match.replace(WRAPPER, ''))
}

export interface FileSummary {
  matchedFiles: string[]
  matchedExtensions: string[]
}

export function summarizeFilesByExtension(
  refs: readonly string[],
  extensions: readonly string[],
): FileSummary {
  const files = new Set<string>()
  const found = new Set<string>()
  for (const ref of refs) {
    const extension = normalizeExtension(ref)
    if (!extensions.includes(extension)) continue
    files.add(ref.trim())
    found.add(extension)
  }
  return { matchedFiles: [...files], matchedExtensions: [...found] }
}

export function normalizeText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

/** ".xlsx" for "xlsx", ".XLSX" and "reports/Q3.xlsx". */
export function normalizeExtension(value: unknown): string {
  const path = normalizeText(value).toLowerCase()
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
  const dot = name.lastIndexOf('.')
  if (dot >= 0) return name.slice(dot)
  return name !== '' && name === path ? `.${name}` : ''
}

export function normalizeMimeType(value: unknown): string {
  return normalizeText(value).split(';', 1)[0]!.trim().toLowerCase()
}

export function isText(value: unknown): value is string {
  return normalizeText(value) !== ''
}
