import { extname } from 'node:path'
import { DOCUMENT_EXTENSIONS } from '../../agent/intents/definitions/document.ts'
import { SPREADSHEET_EXTENSIONS } from '../../agent/intents/definitions/spreadsheet.ts'
import { isJsonObject, textOf } from '../../base/jsonValues.ts'
import { stringOf } from './projectEntry.ts'

/** Signs the hints that come from a listing of a workspace's files. */
export const WORKSPACE_FILE_DISCOVERY_HINT_SOURCE = 'workspace_file_discovery'

/**
 * The tool packs whose need shows in file names, the more demanding one first. Anybody can put a file into
 * a workspace, so a listing may never ask for any other pack.
 */
export const FILE_DISCOVERY_HINT_KEYS = ['document', 'spreadsheet'] as const

export type FileDiscoveryKey = (typeof FILE_DISCOVERY_HINT_KEYS)[number]

const EXTENSIONS: Record<FileDiscoveryKey, readonly string[]> = {
  document: DOCUMENT_EXTENSIONS,
  spreadsheet: SPREADSHEET_EXTENSIONS,
}

/** A hint names a few examples, not the whole folder. */
const EXAMPLES = 20

interface HintInput {
  matchedBy: string
  reason: string | null
  evidence: Record<string, unknown>
  /** Null leaves the hint without a time. */
  at: Date | string | null
}

export interface FileDiscoveryNeeds {
  intents: {
    buildRuntimeHint(key: string, input: HintInput): object
    fileEvidence(source: Record<string, unknown>): Record<string, unknown>
  }
}

/** Hints by the tool pack that the next run should have. */
export type ToolPackHints = Partial<Record<FileDiscoveryKey, object>>

/** What a listing tells the next run: which packs its files need. */
export function hintsOfListing(needs: FileDiscoveryNeeds, paths: readonly string[]): ToolPackHints {
  const hints: ToolPackHints = {}
  for (const key of FILE_DISCOVERY_HINT_KEYS) {
    const matched = paths.filter((path) => EXTENSIONS[key].includes(extname(path).toLowerCase()))
    if (matched.length === 0) continue
    hints[key] = needs.intents.buildRuntimeHint(key, {
      matchedBy: WORKSPACE_FILE_DISCOVERY_HINT_SOURCE,
      reason: `${key} files found in the workspace`,
      evidence: {
        matchedFiles: matched.slice(0, EXAMPLES),
        matchedExtensions: [...new Set(matched.map((path) => extname(path).toLowerCase()))],
      },
      at: null,
    })
  }
  return hints
}

/** The hints of a receipt in the form in which a conversation keeps them; null when there is nothing to keep. */
export function persistableFileDiscoveryHints(
  needs: FileDiscoveryNeeds,
  toolPackHints: unknown,
  { at = new Date() }: { at?: Date | string } = {},
): ToolPackHints | null {
  if (!isJsonObject(toolPackHints)) return null
  const kept: ToolPackHints = {}
  for (const key of FILE_DISCOVERY_HINT_KEYS) {
    const hint = toolPackHints[key]
    if (!isJsonObject(hint) || hint.availableNextRun !== true) continue
    kept[key] = needs.intents.buildRuntimeHint(key, {
      matchedBy: textOf(hint.matchedBy) || WORKSPACE_FILE_DISCOVERY_HINT_SOURCE,
      reason: stringOf(hint.reason) || null,
      // Older receipts carry their files at the top.
      evidence: needs.intents.fileEvidence(isJsonObject(hint.evidence) ? hint.evidence : hint),
      at,
    })
  }
  return Object.keys(kept).length > 0 ? kept : null
}
