import type { IntentDefinition } from '../intentDefinition.ts'

/** Under which names an intent stands in the projection of a run. */
export interface ProjectionNames {
  /** The top-level field, which is also the key of the hint that keeps the intent. */
  field: string
  candidateField: string | null
  mcpServerKey: string | null
  toolPackName: string | null
  /** False: the intent has no tool list of its own there. */
  exposureToolsKey: string | false | null
  reason: string | false | undefined
  reasonPrefix: string
}

export function legacyProjectionNames({ key, exposure, legacy }: IntentDefinition): ProjectionNames {
  const names = legacy?.projection ?? {}
  return {
    field: names.fieldName ?? key,
    candidateField: names.candidateField ?? null,
    mcpServerKey: names.mcpServerKey ?? exposure?.mcpServer ?? null,
    toolPackName: names.toolPackName ?? exposure?.toolPack ?? null,
    exposureToolsKey: names.exposureToolsKey ?? exposure?.toolPack ?? null,
    reason: names.reason,
    reasonPrefix: names.reasonPrefix ?? key,
  }
}
