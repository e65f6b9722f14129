import {
  ARTIFACT_INTENT_GROUP,
  aggregateGatedArtifactIntent,
  type GatedArtifactIntent,
} from './gatedArtifactIntent.ts'
import type { IntentEngine } from './intentEngine.ts'
import type { IntentRegistry } from './intentRegistry.ts'
import { type FileSummary, summarizeListedFiles } from './ladder/intentInputs.ts'
import type { BasicView, FilesView } from './ladder/legacyView.ts'
import type { RunRequest } from './runRequest.ts'

/** Single questions to the engine, for callers that build no projection. */
export interface IntentDetectors {
  detectArtifactIntent(run: RunRequest): BasicView & { intent: GatedArtifactIntent }
  /** `material` holds the files of the run under their names in the run request. */
  collectGatedArtifactIntent(text: string, material?: RunRequest): GatedArtifactIntent
  detectDocumentIntent(run: RunRequest): FilesView
  detectSpreadsheetIntent(run: RunRequest): FilesView
  detectEmailIntent(run: RunRequest): BasicView
  detectGitIntent(run: RunRequest): BasicView
  detectRuntimeIntent(run: RunRequest): BasicView
  /** The coarse kind of task, such as "general_development". */
  normalizeTaskIntent(run: RunRequest): string
  /** Which files of a folder's listing call for the tools. */
  summarizeDocumentFiles(files: unknown): FileSummary
  summarizeSpreadsheetFiles(files: unknown): FileSummary
}

export function createIntentDetectors(engine: IntentEngine, registry: IntentRegistry): IntentDetectors {
  const viewer =
    <View>(key: string) =>
    (run: RunRequest) =>
      engine.resolveIntentView(key, run) as View
  const summarizer = (key: string) => (files: unknown) =>
    summarizeListedFiles(files, registry.get(key)?.sources?.files?.extensions ?? [])
  return {
    detectArtifactIntent: viewer('artifact'),
    collectGatedArtifactIntent: (text, material) =>
      aggregateGatedArtifactIntent(
        engine.resolveIntentGroup(ARTIFACT_INTENT_GROUP, { ...material, userMessage: text }),
      ),
    detectDocumentIntent: viewer('document'),
    detectSpreadsheetIntent: viewer('spreadsheet'),
    detectEmailIntent: viewer('email'),
    detectGitIntent: viewer('git'),
    detectRuntimeIntent: viewer('runtime'),
    normalizeTaskIntent: viewer('task'),
    summarizeDocumentFiles: summarizer('document'),
    summarizeSpreadsheetFiles: summarizer('spreadsheet'),
  }
}
