import { recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Log } from '../../../base/log.ts'

/** What the memory service won't take; it stays so until the server starts again. Nothing is lost meanwhile. */
export interface ArchiveBreakers {
  /** Why nothing is sent; null while runs are archived. */
  readonly archiveReason: string | null
  /** Whether the service knows what it means to be told the case. */
  readonly takesDeclarations: boolean
  openArchiveBreaker(reason: string): void
  openDeclarationBreaker(reason: string): void
}

export function createArchiveBreakers(log: Log): ArchiveBreakers {
  let archiveReason: string | null = null
  let takesDeclarations = true

  return {
    get archiveReason() {
      return archiveReason
    },
    get takesDeclarations() {
      return takesDeclarations
    },
    openArchiveBreaker(reason) {
      archiveReason ??= `breaker:${reason}`
    },
    openDeclarationBreaker(reason) {
      if (!takesDeclarations) return
      takesDeclarations = false
      log.warn('[OpenViking] 例行归档的案例声明被拒,退回观察式归档(重启或版本更替前不再声明):', reason)
    },
  }
}

/** The service says with these words that it extracts no experiences at all. */
const MARKERS = ['agent_evolution_disabled', 'memory_types_filtered']

export const markerIn = (...reasons: unknown[]): string | null =>
  MARKERS.find((marker) => reasons.some((reason) => stringOf(reason).includes(marker))) ?? null

/** In the record of an extraction that was skipped. */
export function markerInTask(task: unknown): string | null {
  const { result, reason } = recordOf(task)
  const { skipped, reason: why } = recordOf(result)
  return markerIn(reason, skipped, why, recordOf(skipped).reason)
}
