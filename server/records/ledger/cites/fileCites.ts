/*
 * Builds, reads and finds addresses of the form `file:<id>` or `file:<id>@<version>`. Building and
 * parsing share one test of what a version is, so an address built with a version that passes it
 * has digits the parser accepts. Finding them in a text is left to extractCiteTokens, whose file
 * tokens are only reshaped here.
 */
import { extractCiteTokens } from '../../../../contracts/conversation/extractCiteTokens.ts'
import { textOrNull } from '../facts/normalise.ts'
import { buildCiteLink, type CiteLink } from './citeLink.ts'

/** A file as it is now, or one of its versions. */
export interface FileCitation {
  fileId: string
  version: number | null
}

interface FileTarget {
  fileId: string | null | undefined
  version?: number | null | undefined
}

/** Empty for what isn't a file's id. */
export function buildFileCiteHref({ fileId, version }: FileTarget): string {
  const id = textOrNull(fileId)
  if (!id?.startsWith('file_')) return ''
  // A version that fails the test is left out, not refused: `file_a` with version 0 gives
  // `file:file_a`.
  return isVersion(version) ? `file:${id}@${version}` : `file:${id}`
}

export function buildFileCite(target: FileTarget & { label?: string | null | undefined }): CiteLink {
  // The empty label is never shown: without a file id there is no address, and buildCiteLink then
  // returns null for both parts.
  return buildCiteLink(textOrNull(target.label) ?? textOrNull(target.fileId) ?? '', buildFileCiteHref(target))
}

/** Null for any other address: a path, a web address, a version that can't be. */
export function parseFileCite(href: string | null | undefined): FileCitation | null {
  const [, fileId, digits] = /^file:(file_[\w-]*)(?:@(\d+))?$/.exec(withSchemeInLowerCase(href)) ?? []
  if (!fileId) return null
  if (digits === undefined) return { fileId, version: null }
  return isVersion(Number(digits)) ? { fileId, version: Number(digits) } : null
}

export function extractFileCitations(text: string | null | undefined): FileCitation[] {
  return extractCiteTokens(text).flatMap((token) =>
    token.kind === 'file' ? [{ fileId: token.id, version: token.version }] : [],
  )
}

/**
 * Only the scheme changes case; the id keeps its own.
 */
const withSchemeInLowerCase = (href: string | null | undefined) =>
  (href ?? '').trim().replace(/^file:/i, 'file:')

/**
 * Beyond the safe integers, different digits could become the same number and name the wrong
 * version.
 */
function isVersion(version: number | null | undefined): version is number {
  return Number.isSafeInteger(version) && version! >= 1
}
