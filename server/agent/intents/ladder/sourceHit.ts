import type { IntentDefinition } from '../intentDefinition.ts'
import type { CanonicalMatchedBy } from '../vocabulary.ts'
import type { ResolveContext } from './resolveContext.ts'

/** What a deterministic source found. */
export interface SourceHit {
  by: CanonicalMatchedBy
  /** Where the source has a name of its own for it. */
  matchedBy?: string | undefined
  reason: string
  exposable?: boolean | undefined
  ratchet?: boolean | undefined
  quote?: string | undefined
  evidence?: Readonly<Record<string, unknown>> | undefined
  value?: string | undefined
}

export type HitSource = (definition: IntentDefinition, context: ResolveContext) => SourceHit | null

/** Where files are a source, every hit tells on which files it rests, if only that there are none. */
export function fileEvidenceOf(
  { sources }: IntentDefinition,
  files: readonly string[],
  extensions: readonly string[],
): { files: readonly string[]; extensions: readonly string[] } | undefined {
  return sources?.files && { files, extensions }
}

/** Whether what was found rests on the words of an outsider and the intent trusts none. */
export function isDeniedHere({ trust }: IntentDefinition, { untrusted }: { untrusted: boolean }): boolean {
  return untrusted && trust?.untrustedChannel === 'deny'
}
