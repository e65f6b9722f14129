import { collectInputFileRefs, extractReferencedFileRefs, summarizeFilesByExtension } from './intentInputs.ts'
import type { HitSource } from './sourceHit.ts'

/** A file of the declared kinds: by its name, else by its MIME type, else named in the message. */
export const findFileHit: HitSource = ({ key, sources, legacy }, context) => {
  const material = sources?.files
  if (!material) return null
  const reasons = legacy?.reasons ?? {}
  const { refs, mimeRefs } = collectInputFileRefs(context.files(), material)

  const given = summarizeFilesByExtension(refs, material.extensions)
  if (given.matchedFiles.length > 0) {
    return {
      by: 'input_file',
      reason: reasons.input_file || `${key} file found in input files or attachments`,
      evidence: { files: given.matchedFiles, extensions: given.matchedExtensions },
    }
  }

  const typed = new Set(mimeRefs.map((ref) => ref.trim()))
  if (typed.size > 0) {
    return {
      by: 'input_file_mime',
      reason: reasons.input_file_mime || `${key} file found in input files or attachments by MIME type`,
      // A MIME type doesn't tell which of the extensions it is.
      evidence: { files: [...typed], extensions: [...material.extensions] },
    }
  }

  const named = extractReferencedFileRefs(context.rawText, material.textPattern)
  const referenced = summarizeFilesByExtension(named, material.extensions)
  if (referenced.matchedFiles.length === 0) return null
  return {
    by: 'referenced_file',
    reason: reasons.referenced_file || `${key} file referenced in user message`,
    evidence: { files: referenced.matchedFiles, extensions: referenced.matchedExtensions },
  }
}
