import { isRecord } from '../../../../contracts/isRecord.ts'
import type { IntentDefinition } from '../intentDefinition.ts'
import type { RunRequest } from '../runRequest.ts'
import { normalizeExtension, normalizeText } from './intentInputs.ts'
import { fileEvidenceOf, type HitSource } from './sourceHit.ts'

/** What an earlier run of the conversation earned stays, however the next question is worded. */
export const findHint: HitSource = (definition, { run }) => {
  if (!readsHints(definition)) return null
  const { key, sources, legacy } = definition
  const found = readHint(run, key)
  if (found?.hint.availableNextRun !== true) return null
  const { name, hint } = found

  // Hints without evidence carry their file lists themselves.
  const { matchedFiles, matchedExtensions } = isRecord(hint.evidence) ? hint.evidence : hint
  const files = textsOf(matchedFiles).map(normalizeText)
  const extensions = new Set(textsOf(matchedExtensions).map(normalizeExtension))
  const declared = sources?.files?.extensions ?? []
  return {
    by: 'runtime_hint',
    matchedBy: normalizeText(hint.matchedBy),
    reason:
      normalizeText(hint.reason) ||
      legacy?.reasons?.hint ||
      `${key} intent was recommended by a previous run`,
    evidence: {
      hint: name,
      ...fileEvidenceOf(
        definition,
        files,
        [...extensions].filter((extension) => declared.includes(extension)),
      ),
    },
  }
}

/**
 * Only tools that a message earned can be kept: a hint must neither overrule what the workspace or the actor says
 * now nor change a classification.
 */
function readsHints({ exposure, sources = {} }: IntentDefinition): boolean {
  const { explicit, explicitPatterns, files, fast, recall } = sources
  return Boolean(exposure && (explicit || explicitPatterns || files || fast || recall))
}

/** The first slot that holds anything counts, even when that turns out to be unusable. */
function readHint({ runtimeHints, nextRunHints }: RunRequest, key: string) {
  const older = `${key}ToolPack`
  const slots = [
    { name: key, value: runtimeHints?.[key], implied: undefined },
    { name: older, value: runtimeHints?.[older], implied: undefined },
    // Being in this older container meant that the tools stay.
    { name: key, value: nextRunHints?.[key], implied: true },
  ]
  const slot = slots.find(({ value }) => value)
  if (!slot) return null
  const value = slot.value === true ? { availableNextRun: true } : slot.value
  if (!isRecord(value) || Array.isArray(value)) return null
  const hint: Record<string, unknown> = { ...value, availableNextRun: value.availableNextRun ?? slot.implied }
  return { name: slot.name, hint }
}

function textsOf(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((item) => normalizeText(item) !== '') : []
}
